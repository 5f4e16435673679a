/*
 * Checks how the title and details of a result lead to a piece of XML. The tables at the top need
 * no file: they fix which terms a text yields and which element is cut out of a string. The later
 * tests write XML or a PDF into the shared test folder and run the whole path through
 * `locateFragment`, from the text over its terms to the fragment. Each of them writes its own file
 * name, so they do not depend on their order.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { pdfForm } from '../../../test/fixtures/declarations.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { extractXmlBlock, getSearchTerms, locateFragment } from './xmlFragment.ts';

const invoices = ['PurchaseInvoice', 'SalesInvoice'];

// Terms come in the order of the patterns in `getSearchTerms`, not of the words: "Tranzacția 77,
// cont 4427" puts the account first. Empty lists mark texts that name nothing usable: "cont 40"
// has fewer than three digits, and "12345" is a bare number of five digits, which could stand
// anywhere in a file.
test.each([
  ['Cont neînchis: 4426', 'Cont 4426 (TVA)', [['AccountID>4426<', ['Account']]]],
  ['Neconcordanță cont 401.10', null, [['AccountID>401.10<', ['Account']]]],
  ['Conturi 401', 'cont 40', []],
  ['Factura 12345', null, []],
  ['Factura A-123 din listă', null, [['A-123', invoices]]],
  ['Cont lipsă', 'Factura cumpărare F/7/2025-03-05: contul lipsește', [['F/7', invoices]]],
  ['Cont lipsă', 'Factura cumpărare F/7/05.03.2025: contul lipsește', [['F/7', invoices]]],
  ['Debit ≠ Credit: tranzacția 77', 'Plată', [['77', ['Transaction']]]],
  [
    'Test',
    'Tranzacția 77, cont 4427: TaxCode=301, gol',
    [
      ['AccountID>4427<', ['Account']],
      ['77', ['Transaction']],
      ['TaxCode>301<', ['TaxTableEntry', 'TaxCodeDetails']],
      ['TaxCode>301<', ['InvoiceLine', ...invoices]],
    ],
  ],
  [
    'CUI invalid',
    'CUI: 12345678 - format',
    [['12345678', [...invoices, 'SupplierOpeningBalance', 'CustomerOpeningBalance']]],
  ],
])('terms of "%s" with "%s"', (regula, detalii, terms) => {
  // `exact` is left out of the comparison; the test of series and numbers below covers its effect.
  expect(getSearchTerms({ regula, detalii }).map(({ term, blockTypes }) => [term, blockTypes])).toEqual(
    terms,
  );
});

describe('the enclosing element', () => {
  const account = '<Account><AccountID>401</AccountID></Account>';
  test.each([
    ['found', `<a>${account}</a>`, 'AccountID>401<', undefined, account],
    ['with a prefix', '<n:Account>\n 401 </n:Account>', '401', ['Account'], '<n:Account>\n 401 </n:Account>'],
    ['with attributes', '<Account x="1">401</Account>', '401', ['Account'], null],
    [
      'not around the first occurrence',
      '<Payment>1</Payment>77<Payment>77</Payment>',
      '77',
      ['Payment'],
      '<Payment>77</Payment>',
    ],
    [
      'preferred by its place in the list',
      '<Entry><Code>5</Code></Entry>',
      '5',
      ['Code', 'Entry'],
      '<Code>5</Code>',
    ],
    [
      'of the outer type',
      '<Entry><Code>5</Code></Entry>',
      '5',
      ['Entry', 'Code'],
      '<Entry><Code>5</Code></Entry>',
    ],
    ['never closed', '<Entry><Code>5</Code>', '5', ['Entry', 'Code'], '<Code>5</Code>'],
    ['an invoice as files name it', '<Invoice>F-1</Invoice>', 'F-1', invoices, '<Invoice>F-1</Invoice>'],
    ['too far back', `<Account>${' '.repeat(50_000)}401</Account>`, '401', undefined, null],
    ['without a term', account, '', undefined, null],
    ['in no text', '', '401', undefined, null],
  ])('%s', (_name, xml, term, types, fragment) => {
    // The string counts as the first and last part at once. That is why an `Entry` that never
    // closes gives way to the `Code` inside it: at the end of the text the best closed element is
    // taken.
    expect(extractXmlBlock(xml, term, types)).toBe(fragment);
  });

  test('longer than 2000 characters is cut', () => {
    const block = `<Payment>77${'x'.repeat(5000)}</Payment>`;
    expect(extractXmlBlock(`${block}<b/>`, '77')).toBe(`${block.slice(0, 2000)}\n... (trunchiat)`);
    // 9 characters of opening tag, 2 digits, 1979 times "x" and 10 of closing tag make exactly
    // 2000, the longest block that stays uncut.
    const exact = `<Payment>77${'x'.repeat(1979)}</Payment>`;
    expect(extractXmlBlock(exact, '77')).toBe(exact);
  });
});

test('a large file is searched in pieces; the first term that leads to a fragment wins', async () => {
  // Each one is 377 characters long, so 6000 of them make about 2.26 million and reach past the
  // second megabyte.
  const transaction = (id: number) =>
    `<Transaction><TransactionID>${id}</TransactionID><Line>${'y'.repeat(300)}</Line></Transaction>\n`;
  const file = join(testFolder, 'mare.xml');
  const all = Array.from({ length: 6000 }, (_, i) => transaction(10_000 + i));
  all.push('<Transaction><TransactionID>555</TransactionID></Transaction>');
  writeFileSync(file, `<Journal>${all.join('')}</Journal><Account><AccountID>401</AccountID></Account>`);
  const locate = (regula: string, detalii = '') => locateFragment(file, { regula, detalii });

  // The transactions around the places where the file is cut when it is read.
  for (const megabyte of [1, 2]) {
    // 1048576 / 377 gives 2781 and 2097152 / 377 gives 5562. Two neighbours on either side make up
    // for the few characters of `<Journal>` in front.
    const cut = Math.floor((megabyte * 1024 * 1024) / transaction(10_000).length);
    for (let id = 10_000 + cut - 2; id <= 10_000 + cut + 2; id += 1) {
      expect(await locate(`tranzacția ${id}`)).toBe(transaction(id).trim());
    }
  }
  // The account stands behind the transaction in the file but wins, because its term comes earlier
  // in the list. A search that stopped at the first hit would fail here.
  expect(await locate('tranzacția 15999', 'Cont 401 greșit')).toBe(
    '<Account><AccountID>401</AccountID></Account>',
  );
  // No account 402 exists, so the transaction found on the way remains the answer.
  expect(await locate('tranzacția 15999', 'Cont 402 greșit')).toBe(transaction(15_999).trim());
  // "555" also stands inside 10555, much earlier in the file. Searching for `>555<` ahead of the
  // bare digits leads to the right one.
  expect(await locate('tranzacția 555')).toBe(
    '<Transaction><TransactionID>555</TransactionID></Transaction>',
  );
  expect(await locate('tranzacția X-1')).toBe(null);
  expect(await locate('fără termeni')).toBe(null);
  await expect(
    locateFragment(join(testFolder, 'lipsă.xml'), { regula: 'cont 401', detalii: null }),
  ).rejects.toThrow();
});

test.each([
  ['Factura cumpărare GA 22 - 2 apariții', null],
  ['TaxCode 000000 pe factură cumpărare: GA 22/2025-03-26', 'Factura cumpărare GA 22 — contul 624'],
  ['TaxCode 000000 pe cont cheltuieli: 7/2025-03-26', 'Factura GA 22 - Contul de cheltuieli'],
])('an invoice is found by series and number: %s', async (regula, detalii) => {
  const invoice = (number: string) => `<Invoice><InvoiceNo>${number}</InvoiceNo></Invoice>`;
  const file = join(testFolder, 'serii.xml');
  // The order matters: "GA" comes before "GA 22", and "GA 221" begins like it. Only trying the
  // longest run of words first, as a whole `InvoiceNo`, gets past both.
  writeFileSync(file, ['GA 21', 'GA', 'GA 221', 'GA 22'].map(invoice).join(''));
  expect(await locateFragment(file, { regula, detalii })).toBe(invoice('GA 22'));
});

test('a file attached to a PDF form is searched like any other', async () => {
  const account = '<Account><AccountID>401</AccountID></Account>';
  const file = join(testFolder, 'formular.pdf');
  writeFileSync(file, pdfForm(`<?xml version="1.0"?><AuditFile>${account}</AuditFile>`));
  expect(await locateFragment(file, { regula: 'cont 401', detalii: null })).toBe(account);
});
