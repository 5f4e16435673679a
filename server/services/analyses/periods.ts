/*
 * Turns the periods of a firm into rows for comparison: figures from the books, counts of invoices
 * and the outcome of the checks. `comparedPeriods` builds the rows by pairing periods and figures
 * by their place in the list, and `evolutionOf` splits the VAT of each into due and recoverable.
 * `checkHistoryOf` needs no figures and works from the check counts alone. A period may consist of
 * several imports: counts are added over all of them, while its id and name come from the first.
 */
import type {
  CheckHistory,
  ComparedCompany,
  ComparedPeriod,
  PeriodRoutes,
} from '../../../contract/analyses/periods.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { round2, sumOf } from '../../utils/money.ts';
import {
  hasFigures,
  companiesOf,
  figuresOfPeriods,
  isChecked,
  periodsOf,
  type Balances,
  type FirmPeriod,
  type PeriodFigures,
} from '../books/index.ts';

/** The companies of which a user holds books, by name. */
export async function comparedCompanies(userId: number): Promise<ComparedCompany[]> {
  return (await companiesOf(userId)).map(({ cui, name }) => ({ cui, company_name: name }));
}

export async function evolutionOf(
  userId: number,
  cui: string,
): Promise<PeriodRoutes['GET /comparatie/:cui/evolutie']> {
  const periods = await periodsOf(userId, cui, hasFigures);
  const figures = await figuresOfPeriods(periods, { balances: moneyAccounts });
  // The VAT comes with a sign and leaves as two amounts of which at least one is 0: -120 becomes 0
  // to pay and 120 to recover.
  const evolutie = comparedPeriods(periods, figures).map((period) => ({
    ...period,
    tvaDePlata: Math.max(period.tvaDePlata, 0),
    tvaDeRecuperat: Math.max(0 - period.tvaDePlata, 0),
  }));
  return { cui: cui.trim(), evolutie };
}

export async function checkHistoryOf(userId: number, cui: string): Promise<CheckHistory> {
  const trend = (await periodsOf(userId, cui)).map((period) => {
    const counts = checkCounts(period);
    const { erori, avertismente, ok } = counts;
    const total = erori + avertismente + ok;
    // Null sets a period without check results apart from one where nothing conformed, which has
    // 0.
    const conformRate = total > 0 ? Math.round((ok / total) * 100) : null;
    return { ...named(period), ...counts, total, conformRate, dataImport: period.imports[0].data_import };
  });
  // Newest first, leaving out periods without a rate, so the two compared need not follow each
  // other.
  const [last, before] = trend.filter(({ conformRate }) => conformRate !== null).toReversed();
  // Fewer errors give -1 and the arrow down, whatever the rate does; with fewer than two checked
  // periods it stays level.
  const change = last && before ? Math.sign(last.erori - before.erori) : 0;
  return { cui: cui.trim(), trend, trendDirection: change < 0 ? '↓' : change > 0 ? '↑' : '→' };
}

export const moneyAccounts = ['5311', '5121'] as const;
type MoneyAccount = (typeof moneyAccounts)[number];

/** What comparison and dashboard have in common; the VAT due is below zero where there is some to recover. */
export function comparedPeriods(
  periods: FirmPeriod[],
  figures: PeriodFigures<MoneyAccount>[],
): Omit<ComparedPeriod, 'tvaDeRecuperat'>[] {
  return periods.flatMap((period, index) => {
    // The figures must come in the order of the periods; a period without any is dropped.
    const own = figures[index];
    if (!own) return [];
    // '2025-08' gives 2025 and 8.
    const [year = 0, month = 0] = (period.months[0] ?? '').split('-').map(Number);
    const { revenue, expenses, result, vat, balances } = own;
    return {
      ...named(period),
      periodStart: month,
      periodStartYear: year,
      luni: period.months.length,
      venituri: revenue,
      cheltuieli: expenses,
      profit: result,
      tvaColectat: vat.collected,
      tvaDeductibil: vat.deductible,
      tvaDePlata: vat.due,
      casa: netDebit(balances['5311']),
      banca: netDebit(balances['5121']),
      facturiEmise: issuedInvoices(period),
      facturiPrimite: sumOf(period.imports, 'total_invoices') - issuedInvoices(period),
      ...checkCounts(period),
    };
  });
}

/** The file's own name of the period, which it need not have written. */
function named({ months, imports: [file] }: FirmPeriod): { importId: number; perioada: string } {
  const [first = '', last = first] = [months[0], months.at(-1)];
  // '2025-08' becomes '8/2025', since `Number` drops the leading zero.
  const written = [first, last].map((month) => month.split('-').map(Number).toReversed().join('/'));
  return { importId: file.id, perioada: file.perioada || written.join(' - ') };
}

/** Of all segments, once each of them has been checked. */
function checkCounts({ imports }: FirmPeriod) {
  // One unchecked segment empties the list, so all counts are 0 and the history shows no rate for
  // a period checked in part.
  const checked = imports.every(isChecked) ? imports : [];
  const sum = (column: keyof ImportRow & `${string}_count`) =>
    checked.reduce((total, file) => total + (file[column] || 0), 0);
  return { erori: sum('errors_count'), avertismente: sum('warnings_count'), ok: sum('ok_count') };
}

export function netDebit({ sfd, sfc }: Pick<Balances, 'sfd' | 'sfc'>): number {
  // Below zero where credit outweighs debit. Rounding removes what subtraction leaves: 0.3 - 0.1
  // would otherwise be 0.19999999999999998.
  return round2(sfd - sfc);
}

/**
 * Received invoices are the total less these: 7 in all with 3 issued leave 4.
 */
export const issuedInvoices = ({ imports }: FirmPeriod): number => sumOf(imports, 'total_sales_invoices');
