/*
 * Drives importSteps as a reader of the file would, with entered and left around each section, and
 * collects what the progress callback is given. One test compares the step names for several
 * orders of sections, the other the messages and where the counts appear among them.
 */
import { expect, it } from 'vitest';
import { importSteps } from './steps.ts';

const order = [
  'import_accounts',
  'import_suppliers',
  'import_customers',
  'import_tax',
  'import_journal',
  'import_purchase',
  'import_sales',
  'import_payments',
];
const schema = [
  'MasterFiles/GeneralLedgerAccounts',
  'MasterFiles/Customers',
  'MasterFiles/Suppliers',
  'MasterFiles/TaxTable',
  'GeneralLedgerEntries',
  'SourceDocuments/SalesInvoices',
  'SourceDocuments/PurchaseInvoices',
  'SourceDocuments/Payments',
];

it.each([
  ['in the order of the schema', schema],
  ['the other way round', schema.toReversed()],
  ['without suppliers and purchases', schema.filter((section) => !/Suppliers|Purchase/.test(section))],
  ['without any section', []],
])('tells every stage once in the fixed order: a file %s', (_form, sections) => {
  const told: string[] = [];
  const steps = importSteps((step) => told.push(step));
  for (const section of sections) {
    steps.entered(section);
    steps.left(section, null);
  }
  // Tells the stages whose sections never came; for the file without any section these are all
  // eight.
  steps.finished();
  expect(told).toEqual(order);
});

it('tells the contents of a section after its own stage, also when it was read before its turn', () => {
  const told: string[] = [];
  const steps = importSteps((_step, message) => told.push(message));
  for (const section of schema) {
    steps.entered(section);
    // What is being read now, or what comes next in the order, is what the user sees.
    if (section === 'GeneralLedgerEntries') expect(told.at(-1)).toBe('Import note contabile...');
    // Sales are left while purchases are still the stage being told, so their counts wait. Leaving
    // purchases then tells the purchase counts, the sales stage and the sales counts, in that
    // order.
    steps.left(section, section.endsWith('Invoices') ? { invoices: 2000, lines: 1 } : null);
  }
  expect(told.slice(-5)).toEqual([
    'Import facturi cumpărare...',
    'Import facturi cumpărare... 2000 facturi, 1 linii',
    'Import facturi vânzare...',
    'Import facturi vânzare... 2000 facturi, 1 linii',
    'Import plăți...',
  ]);
});
