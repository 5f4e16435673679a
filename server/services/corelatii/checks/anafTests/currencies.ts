/*
 * Sets up two tests that compare a line's amount with its currency amount, on journal and invoice
 * lines alike. Each test is written once, as an SQL condition that picks the faulty lines and a
 * function that words the finding; `toEveryLine` fits both to the two kinds of line. Lines with a
 * currency amount of 0 are not looked at.
 */
import { toInvoices, type InvoiceLine, type JournalLine, type LineRule } from '../lineRules.ts';
import { exceedsCondition, markup, rulesOf, type Notice } from '../shared.ts';
import { amountOf, entryOf, itemOf, journalAmount, testNumber } from './naming.ts';

/**
 * The number given to `testNumber` is one below that in the code: 17 for ANAF-018 and 18 for
 * ANAF-019.
 */
export const currencyTestRules = rulesOf({
  'ANAF-018': {
    finds: 'Test de consistență ANAF: sume în lei care diferă de suma în valută, deși moneda este leul.',
    needs: 'books',
    ...testNumber(17),
    title: 'Amount ≠ CurrencyAmount în moneda RON',
    tips: [
      'La o linie în lei, <code>Amount</code> și <code>CurrencyAmount</code> trebuie să fie aceeași sumă: corectați-o pe cea care diferă de document.',
      'Dacă documentul este în valută, puneți pe linie moneda și cursul lui, nu RON.',
      'La facturi, verificați ca ambele sume să fie fără TVA.',
    ],
  },
  'ANAF-019': {
    finds: 'Test de consistență ANAF: sume în lei egale cu cele în valută, deși moneda este străină.',
    needs: 'books',
    ...testNumber(18),
    title: 'Amount = CurrencyAmount în monedă străină',
    tips: [
      '<code>Amount</code> este întotdeauna în lei: linia are aceeași sumă în lei și în valută, deci lipsește conversia.',
      'Verificați cursul BNR cu care a fost înregistrat documentul: când lipsește, programul exportă aceeași sumă în ambele câmpuri.',
      'Dacă documentul este de fapt în lei, schimbați moneda liniei în RON.',
    ],
  },
});

/** ANAF-018 and ANAF-019: a line's amount is in lei, its currency amount in the currency of the document. */
export const currencyTests: LineRule[] = [
  {
    rule: currencyTestRules['ANAF-018'],
    ...toEveryLine(
      (amount) => `currency_amount <> 0 AND ${exceedsCondition(`${amount} - currency_amount`, 1)}
        AND UPPER(currency_code) = 'RON'`,
      ({ name, amount, currency_amount }) => ({
        details: markup`${name}: RON dar Amount=${amount} ≠ CurrencyAmount=${currency_amount}`,
        expected: currency_amount,
        found: amount,
      }),
    ),
    allClear: {
      details: 'Liniile în RON cu CurrencyAmount îl au egal cu Amount (cu o abatere de cel mult 1 leu)',
    },
  },
  {
    rule: currencyTestRules['ANAF-019'],
    ...toEveryLine(
      (amount) => `currency_amount <> 0 AND NOT ${exceedsCondition(`${amount} - currency_amount`, 0.01)}
        AND currency_code <> '' AND UPPER(currency_code) <> 'RON'`,
      ({ name, amount, currency_code, currency_amount, advice }) => ({
        details: markup`${name}: ${currency_code} dar Amount=${amount} ≈ CurrencyAmount=${currency_amount}${advice}`,
      }),
    ),
    allClear: { details: 'Liniile în valută cu CurrencyAmount îl au diferit de Amount, care este în RON' },
  },
];

/** What findings tell of a line, wherever it stands. */
interface NamedLine {
  name: string;
  amount: number;
  currency_code: string;
  currency_amount: number;
  /**
   * Text added to the end of a finding; only ANAF-019 uses it.
   */
  advice: string;
}

/**
 * `where` takes the SQL for the amount because journal lines and invoice lines get it in different
 * ways. For ANAF-018, a RON line with 500 against 498 is picked, being off by 2; for ANAF-019, a
 * EUR line with 100 against 100 is.
 */
function toEveryLine(where: (amount: string) => string, finding: (line: NamedLine) => Notice) {
  // The amount worked out here has to agree with `journalAmount` in the condition; otherwise a
  // finding would show another figure than the one it was picked for.
  const ofEntry = (line: JournalLine) => ({
    ...line,
    name: `Jurnal – ${entryOf(line)}`,
    amount: amountOf(line),
    advice: ' (Amount trebuie să fie în RON)',
  });
  // An invoice line brings its own `amount`, so only the name and an empty advice are added.
  const ofItem = (line: InvoiceLine) => ({
    ...line,
    name: itemOf(line),
    advice: '',
  });
  return {
    journal: { where: where(journalAmount), finding: (line: JournalLine) => finding(ofEntry(line)) },
    ...toInvoices({ where: where('amount'), finding: (line) => finding(ofItem(line)) }),
  };
}
