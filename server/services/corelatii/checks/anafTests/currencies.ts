import { anafTestRules } from '../../rules/anafTests.ts';
import { toInvoices, type InvoiceLine, type JournalLine, type LineRule } from '../lineRules.ts';
import { escaped, exceedsCondition, fixedNumber, plainAmount, type Notice } from '../shared.ts';
import { amountOf, entryOf, itemOf, journalAmount } from './naming.ts';

/** ANAF-018 and ANAF-019: a line's amount is in lei, its currency amount in the currency of the document. */
export const currencyTests: LineRule[] = [
  {
    rule: anafTestRules['ANAF-018'],
    ...toEveryLine(
      (amount) => `currency_amount <> 0 AND ${exceedsCondition(`${amount} - currency_amount`, 1)}
        AND UPPER(currency_code) = 'RON'`,
      ({ name, amount, written, currency_amount }) => ({
        details: escaped`${name}: RON dar Amount=${written} ≠ CurrencyAmount=${currency_amount}`,
        expected: currency_amount,
        found: amount,
      }),
    ),
    allClear: { details: 'Toate tranzacțiile în RON au Amount = CurrencyAmount' },
  },
  {
    rule: anafTestRules['ANAF-019'],
    ...toEveryLine(
      (amount) => `currency_amount <> 0 AND NOT ${exceedsCondition(`${amount} - currency_amount`, 0.01)}
        AND currency_code <> '' AND UPPER(currency_code) <> 'RON'`,
      ({ name, written, currency_code, currency_amount, advice }) => ({
        details: escaped`${name}: ${currency_code} dar Amount=${written} ≈ CurrencyAmount=${currency_amount}${advice}`,
      }),
    ),
    allClear: { details: 'Toate tranzacțiile în valută au Amount (RON) diferit de CurrencyAmount (valută)' },
  },
];

/** What findings tell of a line, wherever it stands. */
interface NamedLine {
  name: string;
  amount: number;
  written: string;
  currency_code: string;
  currency_amount: number;
  advice: string;
}

function toEveryLine(where: (amount: string) => string, finding: (line: NamedLine) => Notice) {
  const ofEntry = (line: JournalLine) => ({
    ...line,
    name: `Jurnal – ${entryOf(line)}`,
    amount: amountOf(line),
    written: fixedNumber(amountOf(line), 2),
    advice: ' (Amount trebuie să fie în RON)',
  });
  const ofItem = (line: InvoiceLine) => ({
    ...line,
    name: itemOf(line),
    written: plainAmount(line.amount),
    advice: '',
  });
  return {
    journal: { where: where(journalAmount), finding: (line: JournalLine) => finding(ofEntry(line)) },
    ...toInvoices({ where: where('amount'), finding: (line) => finding(ofItem(line)) }),
  };
}
