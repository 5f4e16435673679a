/*
 * Builds the cash flow statement of an import from two independent sources: the balances of its
 * treasury accounts and the flows that the books attribute to the accounts on the other side. Each
 * flow gets an activity and a label, is grouped within its activity, and the three activities are
 * added up to the net flow. That sum is then set against the change of the balances, and the gap
 * between them is reported rather than corrected.
 */
import type {
  CashFlowGroup,
  CashFlowSection,
  CashFlowStatement,
  TreasuryAccount,
} from '../../../contract/statements.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { round2, sumOf } from '../../utils/money.ts';
import {
  isGuarantee,
  openBooks,
  startsWithAny,
  TREASURY_PREFIXES,
  type Books,
  type TreasuryFlow,
} from '../books/index.ts';
import { importRecord } from '../books/record.ts';

/** Where the money of an import came from and where it went, by the direct method. */
export async function generateCashFlow(importId: number): Promise<CashFlowStatement> {
  const { company_name, cui, perioada, period_start, period_end, currency } = await importRecord(
    importId,
    'whole ledger',
  );
  const books = openBooks(importId);
  const detail = await treasuryAccounts(books);
  // Closing balances only, and only of accounts already picked as treasury.
  const closingOf = (...prefixes: string[]) =>
    sumOf(
      detail.filter(({ account_id }) => startsWithAny(account_id, prefixes)),
      'sold_final',
    );
  const [soldInitial, soldFinal] = [sumOf(detail, 'sold_initial'), sumOf(detail, 'sold_final')];
  // What is neither of these two ends up in "alte" by subtraction, so the three parts add up to
  // the total whatever other treasury accounts there are.
  const [banca, casa] = [closingOf('512', '511'), closingOf('531')];

  // Being a guarantee is read from the chart of accounts, not from the code alone, and it goes
  // before the tables of prefixes below.
  const guarantees = new Set(
    (await books.chartOfAccounts()).filter(isGuarantee).map(({ account_id }) => account_id),
  );
  const flows = (await books.treasury()).map((flow) => ({
    ...flow,
    ...(guarantees.has(flow.account_id) ? ofGuarantee : classifyAccount(flow.account_id)),
  }));
  const operating = section(flows, 'operating');
  const investing = section(flows, 'investing');
  const financing = section(flows, 'financing');
  const sections = [operating, investing, financing];
  const fluxNet = sumOf(sections, 'flux');
  // The change as the balances show it. For an opening of 950 and a closing of 5619.7 it is
  // 4669.7, and flows of the same sum make "diferenta" 0.
  const variatieNumerarEfectiva = round2(soldFinal - soldInitial);
  return {
    company: {
      name: company_name,
      cui,
      perioada,
      periodStart: period_start,
      periodEnd: period_end,
      currency: currency || 'RON',
    },
    summary: {
      soldInitial,
      soldFinal,
      variatieNumerarCalculata: fluxNet,
      variatieNumerarEfectiva,
      diferenta: round2(Math.abs(fluxNet - variatieNumerarEfectiva)),
    },
    operating,
    investing,
    financing,
    treasury: { detail, banca, casa, alte: round2(soldFinal - banca - casa), total: soldFinal },
    totals: {
      totalIncasari: sumOf(sections, 'totalIncasari'),
      totalPlati: sumOf(sections, 'totalPlati'),
      fluxNet,
    },
  };
}

type Activity = 'operating' | 'investing' | 'financing';

const ofGuarantee = { category: 'operating', label: 'Garanții primite și reținute' } as const;

/** What a movement of money was for, by the account on the other side: the longest beginning of its code decides. */
export function classifyAccount(accountId: string): { category: Activity; label: string } {
  // The first activity with a matching prefix ends the search, so the longest beginning is chosen
  // within one table and not across all three.
  for (const [category, accounts] of activities) {
    // filter returns a new array, so sorting it leaves the shared table as it was. For 4312 both
    // 431 and 4312 remain, and the longer one comes first.
    const [match] = accounts
      .filter(([prefix]) => accountId.startsWith(prefix))
      .sort(([a], [b]) => b.length - a.length);
    if (match) return { category, label: match[1] };
  }
  // An account that no table knows still counts, as operating, so that its money is not missing
  // from the net flow.
  return { category: 'operating', label: `Cont ${accountId}` };
}

async function treasuryAccounts(books: Books): Promise<TreasuryAccount[]> {
  const accounts = await books.chartOfAccounts();
  // Codes are compared as text, which puts 5121 before 519 and 519 before 5311.
  return accounts
    .filter(({ account_id }) => startsWithAny(account_id, TREASURY_PREFIXES))
    .sort((a, b) => (a.account_id < b.account_id ? -1 : 1))
    .map(({ account_id, description, sid, sic, sfd, sfc }) => {
      // One signed figure for each balance: an account in credit, such as 519 owing 50, comes out
      // as -50 and lowers the treasury.
      const [sold_initial, sold_final] = [round2(sid - sic), round2(sfd - sfc)];
      return {
        account_id,
        description: description && decodeXmlReferences(description),
        sold_initial,
        sold_final,
        variatie: round2(sold_final - sold_initial),
      };
    });
}

type ClassifiedFlow = TreasuryFlow & ReturnType<typeof classifyAccount>;

/**
 * Both sides are kept as positive amounts and only the flow has a sign: receipts of 1190 and
 * payments of 820.3 give 369.7. Without flows of the activity the lists are empty and the sums 0.
 */
function section(flows: ClassifiedFlow[], activity: Activity): CashFlowSection {
  const own = flows.filter(({ category }) => category === activity);
  const incasari = grouped(own, 'incasari');
  const plati = grouped(own, 'plati');
  const [totalIncasari, totalPlati] = [sumOf(incasari, 'amount'), sumOf(plati, 'amount')];
  return { incasari, plati, totalIncasari, totalPlati, flux: round2(totalIncasari - totalPlati) };
}

/** By the first four signs of the account, the largest first; the first account of a group names it. */
function grouped(flows: ClassifiedFlow[], side: 'incasari' | 'plati'): CashFlowGroup[] {
  // An object keeps keys that are whole numbers in their order, which decides between equal amounts.
  const groups: Record<string, CashFlowGroup> = {};
  for (const flow of flows) {
    const count = flow[`nr_${side}`];
    // The count decides, not the amount: a flow without movements on this side is left out, but
    // movements that cancel out to 0 are still listed.
    if (count === 0) continue;
    // The cut is by signs, not by digits: 4821.07 joins 4821, while 401.02 gives "401." and a
    // group apart from 401.
    const key = flow.account_id.slice(0, 4);
    const group = (groups[key] ??= { key, label: flow.label, amount: 0, count: 0 });
    // Rounding at every step keeps binary remainders from piling up over many flows.
    group.amount = round2(group.amount + flow[side]);
    group.count += count;
  }
  // The sort is stable, so groups of equal amount stay in key order, 401 before 404, with keys
  // such as "401." after the whole numbers.
  return Object.values(groups).sort((a, b) => b.amount - a.amount);
}

/**
 * The order of the entries has no effect, since length decides. The entry 2 catches every fixed
 * asset account without a closer one, such as 2152. Of the 409 accounts only 4093 and 4094 are
 * claimed here; the others go on to the operating table.
 */
const INVESTING_PREFIXES: [prefix: string, label: string][] = [
  ['201', 'Cheltuieli de constituire'],
  ['203', 'Cheltuieli de dezvoltare'],
  ['205', 'Concesiuni, brevete'],
  ['207', 'Fond comercial'],
  ['208', 'Alte imobilizări necorporale'],
  ['211', 'Terenuri'],
  ['212', 'Construcții'],
  ['213', 'Instalații tehnice'],
  ['214', 'Mobilier, aparatură'],
  ['231', 'Imobilizări corporale în curs'],
  ['232', 'Avansuri pt imobilizări corporale'],
  ['233', 'Imobilizări necorporale în curs'],
  ['234', 'Avansuri pt imobilizări necorporale'],
  ['2', 'Alte imobilizări'],
  ['26', 'Imobilizări financiare'],
  ['261', 'Acțiuni deținute la filiale'],
  ['263', 'Acțiuni deținute la entități asociate'],
  ['265', 'Alte titluri imobilizate'],
  ['266', 'Certificate verzi'],
  ['267', 'Creanțe imobilizate'],
  ['269', 'Ajustări depreciere imobilizări financiare'],
  ['404', 'Furnizori de imobilizări'],
  ['405', 'Efecte de plătit imobilizări'],
  ['4093', 'Avansuri pt imobilizări corporale'],
  ['4094', 'Avansuri pt imobilizări necorporale'],
  ['50', 'Investiții pe termen scurt'],
];

/**
 * There is no entry for 1 alone, so an account such as 1511 passes through here and ends as
 * operating under its own code.
 */
const FINANCING_PREFIXES: [prefix: string, label: string][] = [
  ['101', 'Capital social'],
  ['104', 'Prime de capital'],
  ['106', 'Rezerve'],
  ['109', 'Acțiuni proprii'],
  ['117', 'Rezultatul reportat'],
  ['121', 'Profit și pierderi'],
  ['161', 'Împrumuturi din emisiuni de obligațiuni'],
  ['162', 'Credite bancare pe termen lung'],
  ['166', 'Dobânzi la împrumuturi'],
  ['167', 'Alte împrumuturi'],
  ['168', 'Dobânzi la credite'],
  ['169', 'Prime rambursare obligațiuni'],
  ['451', 'Decontări în cadrul grupului'],
  ['452', 'Decontări cu asociații'],
  ['453', 'Decontări cu entitățile asociate'],
  ['455', 'Sume datorate asociaților/acționarilor'],
  ['456', 'Decontări cu asociații privind capitalul'],
  ['457', 'Dividende de plată'],
];

/**
 * 6 and 7 take in the expenses and income that have no closer entry: 628 is labelled by 6, but 627
 * by its own, and 704 by 70.
 */
const OPERATING_PREFIXES: [prefix: string, label: string][] = [
  ['3', 'Stocuri și producție'],
  ['401', 'Furnizori'],
  ['403', 'Efecte de plătit'],
  ['408', 'Furnizori – facturi nesosite'],
  ['409', 'Furnizori – debitori'],
  ['411', 'Clienți'],
  ['413', 'Efecte de primit'],
  ['418', 'Clienți – facturi de întocmit'],
  ['419', 'Clienți – creditori'],
  ['421', 'Personal – salarii'],
  ['423', 'Personal – ajutoare'],
  ['424', 'Participarea personalului la profit'],
  ['425', 'Avansuri personal'],
  ['426', 'Drepturi de personal neridicate'],
  ['427', 'Rețineri din salarii'],
  ['428', 'Alte datorii față de personal'],
  ['431', 'Asigurări sociale'],
  ['4311', 'CAS'],
  ['4312', 'CAS angajator'],
  ['4313', 'CAS angajat'],
  ['436', 'Contribuția asiguratorie pentru muncă'],
  ['437', 'Ajutor de șomaj'],
  ['438', 'Alte datorii sociale'],
  ['4315', 'CAS'],
  ['4316', 'CASS'],
  ['441', 'Impozit pe profit'],
  ['4418', 'Impozit pe venit'],
  ['4423', 'TVA de plată'],
  ['4424', 'TVA de recuperat'],
  ['4426', 'TVA deductibilă'],
  ['4427', 'TVA colectată'],
  ['4428', 'TVA neexigibilă'],
  ['444', 'Impozit pe salarii'],
  ['445', 'Subvenții'],
  ['446', 'Alte impozite și taxe'],
  ['447', 'Fonduri speciale'],
  ['448', 'Alte datorii buget'],
  ['461', 'Debitori diverși'],
  ['462', 'Creditori diverși'],
  ['471', 'Cheltuieli înregistrate în avans'],
  ['472', 'Venituri înregistrate în avans'],
  ['473', 'Decontări operațiuni în curs'],
  ['6', 'Cheltuieli diverse'],
  ['627', 'Comisioane bancare'],
  ['666', 'Dobânzi plătite'],
  ['7', 'Venituri diverse'],
  ['70', 'Vânzări încasate direct'],
  ['74', 'Subvenții de exploatare'],
  ['766', 'Dobânzi încasate'],
];

/**
 * The order is part of the rule. A short prefix added to an earlier table would take accounts away
 * from a longer one in a later table, so 409 under investing would also claim 4091.
 */
const activities: [Activity, [prefix: string, label: string][]][] = [
  ['investing', INVESTING_PREFIXES],
  ['financing', FINANCING_PREFIXES],
  ['operating', OPERATING_PREFIXES],
];
