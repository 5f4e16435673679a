import { addDays } from '../../../../contract/calendar.ts';
import { monthText } from '../../../../contract/months.ts';
import { vatRates, vatRatesSince, type VatRate } from '../../../data/legalLimits.ts';

/** What is said of VAT rates, from their table. */

/** Those that a file may hold, corrections of some years included: "0%, 5%, 9%, 11%, 19%, 21%". */
export function lawfulRates(): string {
  return listed([0, ...sinceNewCode()].sort((one, other) => one - other));
}

/** Those that corrections of older invoices alone have: "5%, 9%, 19%, 20%, 24%". */
export function ratesOfOldInvoices(): string {
  const today = vatRatesSince('9999');
  const old = vatRatesSince('').filter((rate) => !today.includes(rate));
  return listed(old.sort((one, other) => one - other));
}

/** "Din 1 august 2025 cota standard este 21%, iar cea redusă 11%; înainte au fost 19%, 9% și 5%." */
export function latestRates(): string {
  const changed = vatRates.reduce((latest, { from = '' }) => (from > latest ? from : latest), '');
  const today = (counts: (rate: VatRate) => boolean) =>
    joined(vatRates.filter((one) => !one.until && counts(one)).map(({ rate }) => rate));
  const before = vatRates.filter(({ until }) => until === addDays(changed, -1)).map(({ rate }) => rate);
  return (
    `Din ${inWords(changed)} cota standard este ${today(({ isStandard }) => isStandard === true)}, iar cea redusă ` +
    `${today(({ isStandard }) => !isStandard)}; înainte ${before.length === 1 ? 'a' : 'au'} fost ` +
    `${joined(before.sort((one, other) => other - one))}.`
  );
}

/** The years that can still be corrected. */
const sinceNewCode = () => vatRatesSince('2017');

const listed = (rates: number[]) => rates.map((rate) => `${rate}%`).join(', ');

function joined(rates: number[]): string {
  return [listed(rates.slice(0, -1)), listed(rates.slice(-1))].filter(Boolean).join(' și ');
}

/** "1 august 2025". */
function inWords(day: string): string {
  return `${Number(day.slice(8))} ${monthText(day.slice(0, 7)).toLowerCase()}`;
}
