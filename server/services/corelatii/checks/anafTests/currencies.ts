import { fixedNumber, plainNumber, shownInHtml } from '../shared.ts';
import { journalAmount, type Line, type LineTest, type Objection } from './lines.ts';
import { oneBan, oneLeu } from './test.ts';

/** ANAF-018 and ANAF-019: a line's amount is in lei, its currency amount in the currency of the document. */
export const currencyTests: LineTest[] = [
  {
    code: 'ANAF-018',
    number: 17,
    title: 'Amount ≠ CurrencyAmount în moneda RON',
    allClear: 'Toate tranzacțiile în RON au Amount = CurrencyAmount',
    journal: unequalLei(journalAmount, (amount) => fixedNumber(amount, 2)),
    purchases: unequalLei('amount', plainNumber),
    sales: unequalLei('amount', plainNumber),
  },
  {
    code: 'ANAF-019',
    number: 18,
    title: 'Amount = CurrencyAmount în monedă străină',
    allClear: 'Toate tranzacțiile în valută au Amount (RON) diferit de CurrencyAmount (valută)',
    journal: unconverted(
      journalAmount,
      (amount) => fixedNumber(amount, 2),
      ' (Amount trebuie să fie în RON)',
    ),
    purchases: unconverted('amount', plainNumber),
    sales: unconverted('amount', plainNumber),
  },
];

function unequalLei(amount: string, written: (amount: number) => string): Objection<Line> {
  return {
    where: `currency_amount <> 0 AND ABS(${amount} - currency_amount) > ${oneLeu}
      AND UPPER(currency_code) = 'RON'`,
    finding: (line) => ({
      details: `RON dar Amount=${written(line.amount)} ≠ CurrencyAmount=${plainNumber(line.currency_amount)}`,
      expected: line.currency_amount,
      found: line.amount,
    }),
  };
}

function unconverted(amount: string, written: (amount: number) => string, advice = ''): Objection<Line> {
  return {
    where: `currency_amount <> 0 AND ABS(${amount} - currency_amount) < ${oneBan}
      AND currency_code <> '' AND UPPER(currency_code) <> 'RON'`,
    finding: (line) => ({
      details:
        `${shownInHtml(line.currency_code)} dar Amount=${written(line.amount)} ≈ ` +
        `CurrencyAmount=${plainNumber(line.currency_amount)}${advice}`,
    }),
  };
}
