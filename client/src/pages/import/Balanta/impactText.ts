/*
 * Builds one paragraph in Romanian from an account and the changes of its two closing balances.
 * The first digit of the code picks a general sentence and also decides whether a concrete
 * consequence follows: profit for classes 6 and 7, assets or debts for 1 to 5. Parts that do not
 * apply come out as false, undefined or empty and are dropped before joining. The signs of the
 * changes choose the words, while the amounts are printed without a sign.
 */
import type { TrialBalanceAccount } from '../../../../../contract/importViews.ts';
import { round2 } from '../../../../../contract/money.ts';
import { formatAmount } from '../../../parts/ledger/ledger.ts';
import { classOf } from './accounts.ts';

/** What other closing balances of an account would mean, for people who are no accountants. */
export function balanceImpactText(
  account: TrialBalanceAccount,
  debitChange: number,
  creditChange: number,
): string {
  if (debitChange === 0 && creditChange === 0) return '';
  // An empty description falls back to the code just as null does. The name appears in the debit
  // sentence alone.
  const name = account.account_description || `Contul ${account.account_id}`;
  return [
    debitChange !== 0 && `Soldul final debitor al contului „${name}" ${wouldMove(debitChange)}.`,
    creditChange !== 0 && `Soldul final creditor ${wouldMove(creditChange)}.`,
    classSentences[classOf(account)],
    consequence(account, debitChange, creditChange),
  ]
    .filter(Boolean)
    .join(' ');
}

const wouldMove = (change: number) => `ar ${change > 0 ? 'crește' : 'scădea'} cu ${lei(change)}`;
/**
 * The sign is left out because the verb or the comparison beside the amount already tells the
 * direction.
 */
const lei = (change: number) => `${formatAmount(Math.abs(change))} lei`;

const classSentences: Record<string, string> = {
  1: 'Aceasta ar afecta structura capitalurilor proprii ale firmei — adică sursele de finanțare pe termen lung, cum ar fi capitalul social sau rezervele.',
  2: 'Aceasta ar modifica valoarea investițiilor pe termen lung (clădiri, echipamente, licențe) — reprezentând capacitatea productivă a firmei.',
  3: 'Aceasta ar influența valoarea bunurilor din stoc (materii prime, produse finite, mărfuri) — afectând direct capitalul de lucru disponibil.',
  4: 'Aceasta ar modifica sumele datorate de sau către partenerii comerciali (clienți, furnizori, stat, angajați) — influențând fluxul de numerar al firmei.',
  5: 'Aceasta ar afecta direct banii disponibili (casă, conturi bancare) — modificând capacitatea de plată imediată a firmei.',
  6: 'Aceasta ar modifica cheltuielile firmei. Mai multe cheltuieli înseamnă profit mai mic, iar mai puține cheltuieli înseamnă profit mai mare.',
  7: 'Aceasta ar modifica veniturile firmei. Mai multe venituri înseamnă profit mai mare, iar mai puține venituri înseamnă profit mai mic.',
  8: 'Aceasta ar modifica angajamentele extrabilanțiere — elemente care nu apar direct în bilanț, dar pot reprezenta obligații viitoare.',
  9: 'Aceasta ar afecta doar contabilitatea internă de gestiune, fără impact asupra situațiilor financiare oficiale.',
};

/** What the company would own, owe or earn. */
function consequence(account: TrialBalanceAccount, debitChange: number, creditChange: number): string {
  // Expenses count by their debit side and revenues by their credit side. A change on the other
  // side alone falls through to the class test and gives no consequence.
  const accountClass = classOf(account);
  if (accountClass === '6' && debitChange !== 0) return profitSentence('cheltuielile', debitChange, -1);
  if (accountClass === '7' && creditChange !== 0) return profitSentence('veniturile', creditChange, 1);
  if (!/[1-5]/.test(accountClass)) return '';

  // Debit less credit, so equal changes on both sides cancel out. Rounding comes first, or a trace
  // below a cent would pass for a change.
  const net = round2(debitChange - creditChange);
  if (net === 0) return '';
  if (account.account_type === 'Activ')
    return `Practic, activele firmei (ce deține) ar fi cu ${lei(net)} ${moreOrLess(net, 'mari', 'mici')}.`;
  // Debts grow with credit, hence the turned sign: 500 more on the debit side makes them 500
  // smaller.
  if (account.account_type === 'Pasiv')
    return `Practic, datoriile firmei (ce datorează) ar fi cu ${lei(net)} ${moreOrLess(-net, 'mari', 'mici')}.`;
  // Accounts of another type, or of none, have no side that could be called owned or owed.
  return '';
}

/**
 * The effect is -1 where growth lowers the profit: expenses up by 1000 give -1000 and so "mai
 * mic", and revenues down by 40 give the same word.
 */
function profitSentence(what: string, change: number, effect: 1 | -1): string {
  const verb = change > 0 ? 'crește' : 'scădea';
  return `Concret, dacă ${what} ar ${verb} cu ${lei(change)}, profitul firmei ar fi cu aceeași sumă ${moreOrLess(change * effect, 'mare', 'mic')}.`;
}

/**
 * Zero would count as less; the callers return or choose another branch before that can happen.
 */
const moreOrLess = (change: number, more: string, less: string) => `mai ${change > 0 ? more : less}`;
