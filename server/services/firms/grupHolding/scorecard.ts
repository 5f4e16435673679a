/*
 * Turns what a member firm's periods brought, and the balance sheet at their end, into one set of
 * indicators. scoreOf adds up revenue, expenses and account turnover over the periods in `held`,
 * while sheetOf sorts the balance sheet into the rows of the group's sheet; liquidity,
 * indebtedness, payment days and the Z-score then combine the two. A ratio whose base is zero or
 * negative comes out null, not zero. The firm must hold at least one import, because the file in
 * `import_id` is picked by a reduce without a starting value, which throws on an empty list.
 */
import type { FirmScore, GroupSheet } from '../../../../contract/groups.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { isChecked, type FirmPeriod, type PeriodFigures } from '../../books/index.ts';
import { amountOf, type SheetAccount } from '../../statements/balanceSheet.ts';
import { latestOf, type MemberWithBooks } from './members.ts';

/** What a firm's turnover is asked for; the last three tell dividends. */
export const scoredTurnover = ['70', '641', '457', '463', '761'] as const;

export type ScoredFigures = ReadonlyMap<FirmPeriod, PeriodFigures<never, (typeof scoredTurnover)[number]>>;

/** A firm's indicators, from what its months brought and the balance sheet at their end. */
export function scoreOf(member: MemberWithBooks, figures: ScoredFigures, sheet: SheetAccount[]): FirmScore {
  const { cui, name, isMother, held } = member;
  // Rounds once, after all periods are added, so that cents lost per period do not pile up.
  const sum = (figure: (of: PeriodFigures<never, (typeof scoredTurnover)[number]>) => number) =>
    round2(held.reduce((total, period) => total + valueIn(figures.get(period), figure), 0));
  const venituri = sum(({ revenue }) => revenue);
  const cheltuieli = sum(({ expenses }) => expenses);
  // Net of what was booked on the debit side: 1000 credited and 50 debited make 950.
  const turnover = sum(({ turnover }) => turnover['70'].credit - turnover['70'].debit);
  const profit = round2(venituri - cheltuieli);

  const bl = sheetOf(sheet);
  const has = (...accounts: string[]) => amountOf(sheet, 'assets', accounts);
  const owes = (...accounts: string[]) => amountOf(sheet, 'debts', accounts);
  const trade = { customers: has('411', '413', '418'), suppliers: owes('401', '403', '404', '408') };
  // Fixed assets stay out of the first, long-term loans and provisions out of the second.
  const current = {
    assets: bl.stocuri + bl.creante + bl.cash,
    debts: bl.datorii_comerciale + bl.alte_datorii,
  };
  const debts = current.debts + bl.imprumuturi_lt;
  // Counts months, not periods, since a period may span several. The Z-score stretches profit to a
  // year with it: 50 earned in 6 months enters as 50 * 12 / 6 = 100.
  const months = held.reduce((total, period) => total + period.months.length, 0);
  // At least one month, so that the payment days never come from zero days. Three months give 90
  // days; customers owing 3000 on a turnover of 9000 then make a `dso` of 30.
  const days = Math.max(1, months) * 30;
  const files = held.flatMap(({ imports }) => imports);
  // One unchecked file makes both counts null, as a sum over the others would pass for the whole.
  const wereChecked = files.every(isChecked);
  // Where error counts are equal, `import_id` goes to the later file, the comparison being >=.
  const errorsOf = ({ errors_count }: (typeof files)[number]) => errors_count ?? 0;

  return {
    cui,
    denumire: name,
    is_mama: isMother,
    import_id: files.reduce((worst, file) => (errorsOf(file) >= errorsOf(worst) ? file : worst)).id,
    perioada: latestOf(member).imports[0].perioada ?? '',
    bl,
    cifra_afaceri: turnover,
    venituri,
    cheltuieli,
    profit,
    marja_neta: ratio(100 * profit, venituri),
    salarii: sum(({ turnover }) => turnover['641'].debit - turnover['641'].credit),
    cash: has('512', '531'),
    creante_clienti: trade.customers,
    stocuri: bl.stocuri,
    datorii_furnizori: trade.suppliers,
    datorii_stat: round2(owes('43', '44') - owes('4428')),
    capitaluri_proprii: bl.capitaluri,
    lichiditate_curenta: ratio(current.assets, current.debts),
    grad_indatorare: ratio(100 * debts, bl.total_activ),
    dso: ratio(trade.customers * days, turnover),
    dpo: ratio(trade.suppliers * days, cheltuieli),
    zscore:
      bl.total_activ > 0 && debts > 0
        ? round2(
            (6.56 * (current.assets - current.debts) +
              3.26 * amountOf(sheet, 'equity', ['117']) +
              // Its bands are those of a year's profit.
              6.72 * profit * (12 / (months || 12))) /
              bl.total_activ +
              (1.05 * bl.capitaluri) / debts,
          )
        : null,
    tva_de_plata: owes('4423'),
    tva_de_recuperat: has('4424'),
    imprumuturi_afiliati_dat: owes('451', '455'),
    imprumuturi_afiliati_acordat: has('451', '461'),
    dividende_de_plata: owes('457'),
    erori_verificare: wereChecked ? sumOf(files, 'errors_count') : null,
    avertismente_verificare: wereChecked ? sumOf(files, 'warnings_count') : null,
  };
}

/**
 * A period without figures adds zero and does not stop the sum.
 */
function valueIn<Figures>(figures: Figures | undefined, figure: (of: Figures) => number): number {
  return figures ? figure(figures) : 0;
}

const ratio = (part: number, whole: number) => (whole > 0 ? round2(part / whole) : null);

/** In which row of the group's sheet an account stands that is no stock, by the beginning of its code; the last takes the others. */
const places = {
  assets: [
    ['2', 'imobilizari'],
    ['5', 'cash'],
    ['', 'creante'],
  ],
  debts: [
    ['40', 'datorii_comerciale'],
    ['419', 'datorii_comerciale'],
    ['15', 'provizioane'],
    ['16', 'imprumuturi_lt'],
    ['', 'alte_datorii'],
  ],
  equity: [['', 'capitaluri']],
} as const satisfies Record<SheetAccount['side'], [start: string, row: keyof GroupSheet][]>;

function sheetOf(sheet: SheetAccount[]): GroupSheet {
  const rows = {
    imobilizari: 0,
    stocuri: 0,
    creante: 0,
    cash: 0,
    capitaluri: 0,
    provizioane: 0,
    imprumuturi_lt: 0,
    datorii_comerciale: 0,
    alte_datorii: 0,
  };
  for (const { account_id, side, amount, isGuarantee, isStock } of sheet) {
    // The first match wins, so the empty beginning has to stay last. On the debts side 4191 passes
    // '40', matches '419' and lands in datorii_comerciale, while 4423 falls through to
    // alte_datorii. A guarantee skips the named beginnings and goes straight to the last row.
    const place = places[side].find(
      ([start]) => start === '' || (!isGuarantee && account_id.startsWith(start)),
    );
    const row = isStock ? 'stocuri' : place?.[1];
    if (row) rows[row] = round2(rows[row] + amount);
  }
  const { imobilizari, stocuri, creante, cash } = rows;
  const { capitaluri, provizioane, imprumuturi_lt, datorii_comerciale, alte_datorii } = rows;
  return {
    ...rows,
    total_activ: round2(imobilizari + stocuri + creante + cash),
    total_pasiv: round2(capitaluri + provizioane + imprumuturi_lt + datorii_comerciale + alte_datorii),
    participatii_26x: amountOf(sheet, 'assets', ['261', '262', '263', '265']),
    capital_social: amountOf(sheet, 'equity', ['101']),
    afiliati_451d: amountOf(sheet, 'assets', ['451']),
    afiliati_451c: amountOf(sheet, 'debts', ['451']),
  };
}
