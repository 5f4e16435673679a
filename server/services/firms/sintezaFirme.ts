/*
 * Joins, for each firm of a user, what its books say with what the tax authority and the trade
 * register say. The companies are chosen first; then the books and both registries are read side
 * by side and merged into one row per firm. Amounts that build up over the year are summed over
 * its periods, while balances come from the last period or its balance sheet. The result of the
 * year can also be asked for alone and goes through the same calculation, so both places show the
 * same figure.
 */
import type { AnafEntry } from '../../../contract/anaf.ts';
import type { AuditLimits, FirmSynthesis } from '../../../contract/portfolio.ts';
import {
  isNegativeState,
  onrcStateText,
  problemOfState,
  type OnrcBatchEntry,
} from '../../../contract/tradeRegister.ts';
import { inForce, legalLimits } from '../../data/legalLimits.ts';
import { romanianDate, withShownDays } from '../../utils/clock.ts';
import { round2, sumOf } from '../../utils/money.ts';
import {
  hasFigures,
  companiesOf,
  figuresOfPeriods,
  monthsLacking,
  monthsOf,
  type Company,
  type FirmPeriod,
  type PeriodFigures,
} from '../books/index.ts';
import { anafStareActiva, effectiveInactiveDate } from '../registries/anafApi.ts';
import {
  amountOf,
  balanceSheetOf,
  balanceSheetsOf,
  profitToShare,
  type SheetAccount,
} from '../statements/balanceSheet.ts';
import { taxAuthorityOn, tradeRegisterOn } from './firmRegistries.ts';

export interface Sinteza {
  firme: FirmSynthesis[];
  /** Firms without books of the month that was asked for. */
  fara_date: { cui: string; denumire: string }[];
  /**
   * Sources of either registry that gave no answer; without them a reader could take a missing
   * state for a finding.
   */
  surse_fara_raspuns: string[];
}

/**
 * All firms of which a user holds books, by name, with what their latest year came to. With a month those whose books
 * end then, as they stood at that time.
 */
export async function buildSintezaFirme(
  userId: number,
  month?: { an: number; luna: number },
): Promise<Sinteza> {
  // Read without a filter, so that the firms left out below can still be named in fara_date.
  const all = await companiesOf(userId);
  const companies = month ? await companiesUpTo(userId, month) : await companiesOf(userId, hasFigures);
  const [figures, taxAuthority, tradeRegister] = await Promise.all([
    readFigures(companies),
    taxAuthorityOn(companies.map(({ cui }) => cui)),
    tradeRegisterOn(companies.map(({ cui }) => cui)),
  ]);
  // Figures are matched by position, which holds because readFigures gives one row per company in
  // the order it was handed; registry entries are looked up by cui.
  return {
    firme: companies.map(({ cui }, index) => ({
      ...(figures[index] as BookFigures),
      ...taxState(taxAuthority.entryOf(cui)),
      ...registerState(tradeRegister.entryOf(cui)),
    })),
    fara_date: all
      .filter(({ cui }) => !companies.some((company) => company.cui === cui))
      .map(({ cui, name }) => ({ cui, denumire: name })),
    surse_fara_raspuns: [...taxAuthority.silent, ...tradeRegister.silent],
  };
}

/** Those that hold for a year that ends on that day. */
export function auditLimits(day = romanianDate()): AuditLimits {
  // Where no limit is in force on that day, Infinity stands in, which no amount exceeds.
  return {
    cifra_afaceri: inForce(legalLimits.auditTurnover, day) ?? Infinity,
    total_activ: inForce(legalLimits.auditAssets, day) ?? Infinity,
  };
}

async function companiesUpTo(userId: number, { an, luna }: { an: number; luna: number }): Promise<Company[]> {
  // The month is padded so that comparing text compares time: unpadded, "2025-9" would come after
  // "2025-12".
  const end = `${an}-${String(luna).padStart(2, '0')}`;
  // Files that end after the month are left out, so a firm is shown as it stood then and not as it
  // stands now.
  const companies = await companiesOf(
    userId,
    (file) => hasFigures(file) && (monthsOf(file).at(-1) ?? '') <= end,
  );
  // A firm whose books stop earlier is dropped: asked for 2025-03, one that ends with 2025-02 is
  // listed in fara_date instead.
  return companies.filter(({ periods }) => latestOf(periods).months.at(-1) === end);
}

/**
 * The last period is the latest, so the periods must be in order. The fallback is for the type, as
 * at() does not know that the list holds at least one.
 */
const latestOf = (periods: Company['periods']): FirmPeriod => periods.at(-1) ?? periods[0];

type RegistryState =
  | 'stare_anaf'
  | 'stare_anaf_label'
  | 'data_inactivare'
  | 'stare_onrc'
  | 'stare_onrc_label'
  | 'stare_onrc_negative';
type BookFigures = Omit<FirmSynthesis, RegistryState>;
/** Taxes and contributions that are paid; VAT that is only collected or deducted is none yet. */
const duties = ['431', '436', '437', '438', '441', '4423', '444', '446', '447', '448'] as const;
type Duty = (typeof duties)[number];
type Figures = PeriodFigures<'1' | '5311' | '4411' | Duty, '70' | '641' | '4411' | Duty>;

async function readFigures(companies: Company[]): Promise<BookFigures[]> {
  // Just the periods that end in the same year as the latest: with 2025-06-30 as the last day,
  // 2025-03-31 stays and 2024-12-31 goes.
  const years = companies.map(({ periods }) => {
    const year = latestOf(periods).lastDay.slice(0, 4);
    return periods.filter(({ lastDay }) => lastDay.startsWith(year));
  });
  // One call for the periods of all firms together; its answers are taken by position.
  const figures = await figuresOfPeriods(years.flat(), {
    balances: ['1', '5311', '4411', ...duties],
    turnover: ['70', '641', '4411', ...duties],
  });
  // The keys are the period objects themselves, so rowOf finds figures only with these same
  // objects, not with copies.
  const known = new Map(years.flat().map((period, index) => [period, figures[index] as Figures]));
  const rows: BookFigures[] = [];
  // Sheets are taken one by one in the order of the companies, so the number of rows made so far
  // is the index of the next company.
  for await (const sheet of balanceSheetsOf(companies.map(({ periods }) => latestOf(periods)))) {
    const index = rows.length;
    rows.push(rowOf(companies[index] as Company, years[index] ?? [], known, sheet));
  }
  return rows;
}

function rowOf(
  { cui, name, periods: all }: Company,
  periods: FirmPeriod[],
  known: ReadonlyMap<FirmPeriod, Figures>,
  sheet: SheetAccount[],
): BookFigures {
  const latest = latestOf(all);
  // Periods without figures drop out here instead of putting undefined into the sums.
  const figures = periods.flatMap((period) => known.get(period) ?? []);
  const { lastDay, months, imports } = latest;
  const equity = (...accounts: string[]) => amountOf(sheet, 'equity', accounts);
  const owes = (...accounts: string[]) => amountOf(sheet, 'debts', accounts);
  // Adds up over the year's periods and rounds once at the end, so that rounding errors do not
  // pile up.
  const moved = (figure: (turnover: Figures['turnover']) => number) =>
    round2(figures.reduce((sum, { turnover }) => sum + figure(turnover), 0));

  // From "2025-03-31" come 2025 and 3, which give "03/2025" for reading and 202503 for sorting.
  const [year = 0, month = 0] = lastDay.split('-').map(Number);
  const turnover = moved(({ 70: { credit, debit } }) => credit - debit);
  const assets = amountOf(sheet, 'assets', ['']);
  const netAssets = equity('');
  const capital = equity('101');
  const till = figures.at(-1)?.balances['5311'];
  // Below zero when the credit side is larger: 0 less 200 gives -200.
  const cash = till ? round2(till.sfd - till.sfc) : 0;
  // The limits are those of the period's last day, not of today.
  const limits = auditLimits(lastDay);
  // Counts the limits exceeded, from 0 to 2, and picks the audit answer with it: turnover alone
  // above its limit gives 1, "Posibil". An amount equal to the limit does not count.
  const criteria = Number(turnover > limits.cifra_afaceri) + Number(assets > limits.total_activ);

  return {
    cui: imports[0].cui ?? cui,
    firma: name,
    import_id: imports[0].id,
    ultima_luna: `${lastDay.slice(5, 7)}/${year}`,
    ultima_luna_num: year * 100 + month,
    luni_perioada: months.length,
    cifra_afaceri: turnover,
    ...yearBooked(periods, figures, sheet),
    are_salariati: moved(({ 641: { debit, credit } }) => debit - credit) > 0,
    datorii_stat: round2(owes('43', '44') - owes('4428')),
    datorii_stat_restante: overdueOf(figures.at(-1), month),
    active_nete: netAssets,
    capital_social: capital,
    eligibil_dividende: profitToShare(sheet, lastDay) > 0,
    imprumut_asociati: owes('455'),
    sold_casa: cash,
    sold_casa_peste_limita: cash > (inForce(legalLimits.cashDesk, lastDay) ?? Infinity),
    total_activ: assets,
    audit_obligatoriu: (['Nu', 'Posibil', 'Da'] as const)[criteria] ?? 'Nu',
    nr_importuri_ytd: periods.flatMap(({ imports: files }) => files).length,
  };
}

interface BookedYear {
  /** Months of the year of which there are no books. */
  luni_lipsa: string[];
  /** Below zero: a loss. */
  profit_pierdere: number;
}

/** What a firm's year has brought until the last of its periods, which are given in order. */
export async function resultOfYear(periods: FirmPeriod[]): Promise<BookedYear | null> {
  const latest = periods.at(-1);
  // Without a period, or without a last day on it, there is no year to speak of.
  if (!latest?.lastDay) return null;
  const figures = await figuresOfPeriods(periods, { balances: ['1'] });
  return yearBooked(periods, figures, await balanceSheetOf(latest));
}

function yearBooked(periods: FirmPeriod[], figures: PeriodFigures<'1'>[], sheet: SheetAccount[]): BookedYear {
  const luni_lipsa = monthsLacking(periods, figures[0]?.balances['1']);
  // Last year's result stands on 121 until it is moved; but only 121 knows what the missing months have brought.
  const profit_pierdere =
    luni_lipsa.length === 0 ? sumOf(figures, 'result') : amountOf(sheet, 'equity', ['121', '6', '7']);
  return { luni_lipsa, profit_pierdere };
}

/**
 * What a period's payments left of the duties with which it began: those of its own fall due after its end, and the tax
 * on last year's profit (4411) with its return, until June.
 */
function overdueOf(figures: Figures | undefined, month: number): number {
  if (!figures) return 0;
  // What was owed at the start less what was paid: 500 owed and 300 paid leave 200. Paying 700
  // leaves 0 and not -200, so too much paid on one duty does not hide another that is open.
  const unpaid = (account: Duty | '4411') => {
    const { sic, sid } = figures.balances[account];
    return Math.max(0, sic - sid - figures.turnover[account].debit);
  };
  // Until May the part on 4411 is taken off 441: with 500 unpaid on 441, of which 300 on 4411, 200
  // are overdue. From June on it is the full 500.
  const overdue = (duty: Duty) =>
    duty === '441' && month < 6 ? Math.max(0, unpaid(duty) - unpaid('4411')) : unpaid(duty);
  return round2(duties.reduce((sum, duty) => sum + overdue(duty), 0));
}

function taxState(entry: AnafEntry | null | undefined) {
  // Undefined and null are kept apart: the first leaves the label null, the second shows a dash.
  if (entry === undefined) return { stare_anaf: null, stare_anaf_label: null, data_inactivare: null };
  if (entry === null) return { stare_anaf: null, stare_anaf_label: '—', data_inactivare: null };
  const state = entry.date_generale?.stare_inregistrare ?? '';
  return {
    stare_anaf: state,
    stare_anaf_label: taxLabel(state, entry.stare_inactiv?.statusInactivi === true),
    data_inactivare: effectiveInactiveDate(entry.stare_inactiv),
  };
}

function taxLabel(written: string, isInactive: boolean): string {
  const state = written.toUpperCase();
  // The inactive flag goes before the written state, so a firm with both reads as inactive.
  if (isInactive) return 'Inactivă';
  // "RADIERE din data ..."
  if (state.includes('RADI')) return 'Radiată';
  // A state that is neither struck off nor active is shown in its own words.
  return anafStareActiva(written) === 1 ? 'Activă' : withShownDays(written) || '—';
}

function registerState(entry: OnrcBatchEntry | null | undefined) {
  if (!entry) {
    return { stare_onrc: null, stare_onrc_label: entry === null ? '—' : null, stare_onrc_negative: false };
  }
  const state = onrcStateText(entry.stari);
  // "Funcțiune" needs both an active entry and no problem in its state; otherwise the register's
  // own text is shown.
  return {
    stare_onrc: state || null,
    stare_onrc_label: entry.is_active && problemOfState(entry) === null ? 'Funcțiune' : state || '—',
    stare_onrc_negative: isNegativeState(entry),
  };
}
