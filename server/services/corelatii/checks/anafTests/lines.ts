import type { Database, Value } from '../../../../config/database.ts';
import type { Results } from '../../results.ts';
import { invoiceKinds, shownInHtml, siftLines } from '../shared.ts';
import { taxTableJoin } from './taxTable.ts';
import { reportOf, type Finding, type Test } from './test.ts';

/** A test of single lines, in the journal and on invoices. */
export interface LineTest extends Test {
  journal?: Objection<JournalLine>;
  purchases?: Objection<InvoiceLine>;
  sales?: Objection<InvoiceLine>;
}

export interface Objection<L> {
  /** The condition in the database, which also knows the columns of `taxTableJoin`. */
  where: string;
  parameters?: Value[];
  /** Its details go on after the name of the line. None where a closer look finds nothing wrong. */
  finding: (line: L) => Finding | Finding[] | null;
}

/** What findings tell of a line, wherever it stands. */
export interface Line {
  amount: number;
  currency_code: string;
  currency_amount: number;
  tax_type: string;
  tax_code: string;
  tax_amount: number;
}

export interface JournalLine extends Line {
  transaction_id: string;
  account_id: string;
}

export interface InvoiceLine extends Line {
  invoice_no: string;
  line_number: number | null;
}

/** Reads the journal and the invoices once, puts every line before all tests, and answers what each gives. */
export async function testLines(db: Database, importId: number, tests: LineTest[]): Promise<Results[]> {
  const reports = tests.map((test) => ({ test, ...reportOf(test) }));
  await read(journal, (test) => test.journal);
  await read(purchases, (test) => test.purchases);
  await read(sales, (test) => test.sales);
  return reports.map(({ results }) => results());

  async function read<L>(source: Source<L>, objectionOf: (test: LineTest) => Objection<L> | undefined) {
    const sieves = reports.flatMap(({ test, add }) => {
      const objection = objectionOf(test);
      if (!objection) return [];
      const take = (lines: L[]) => {
        for (const line of lines) {
          for (const finding of [objection.finding(line) ?? []].flat()) {
            // Joined into one text, for a test can object to every line: the parts need not be kept.
            add({ ...finding, details: [source.nameOf(line, test), finding.details].join(': ') });
          }
        }
      };
      return [{ ...objection, take }];
    });
    await siftLines(db, importId, { ...source, join: taxTableJoin, parameters: [importId] }, sieves);
  }
}

interface Source<L> {
  select: string;
  from: string;
  nameOf: (line: L, test: LineTest) => string;
}

/** The amount of a journal line, in conditions. */
export const journalAmount = '(COALESCE(debit_amount, 0) + COALESCE(credit_amount, 0))';

const fields = 'currency_code, currency_amount, tax_type, tax_code, tax_amount';

const journal: Source<JournalLine> = {
  select: `transaction_id, account_id, ${journalAmount} AS amount, ${fields}`,
  from: 'transaction_lines',
  nameOf({ transaction_id, account_id }, test) {
    const place = test.purchases ? 'Jurnal – ' : '';
    return `${place}Tranzacția ${shownInHtml(transaction_id)}, cont ${shownInHtml(account_id)}`;
  },
};

const purchases = invoices('purchase', 'cumpărare');
const sales = invoices('sales', 'vânzare');

function invoices(kind: keyof typeof invoiceKinds, name: string): Source<InvoiceLine> {
  return {
    select: `invoice_no, line_number, amount, ${fields}`,
    from: invoiceKinds[kind].lines,
    nameOf: ({ invoice_no, line_number }) =>
      `Factură ${name} ${shownInHtml(invoice_no)} linia ${line_number ?? ''}`,
  };
}
