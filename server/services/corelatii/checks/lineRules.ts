import type { Value } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { sumOf } from '../../../utils/money.ts';
import { report, reportEach, reportFinding, type Notice, type Outcome } from '../report.ts';
import { refuseTooMany, Results, type ResultSubject } from '../results.ts';
import type { Rule } from '../rules/rule.ts';
import { firstOf, invoiceKinds, placeholders, slicesOf, type SliceQuery, type Run } from './shared.ts';

/** A rule about single lines of the journal or of invoices. Findings speak of the line's entry or invoice. */
export interface LineRule extends Outcome {
  rule: Rule;
  journal?: Objection<JournalLine>;
  purchases?: Objection<InvoiceLine>;
  sales?: Objection<InvoiceLine>;
  /** What the lines give together, once all are read. */
  summary?: () => Iterable<Notice>;
}

export interface Objection<Line> {
  /** The condition in the database, where lines are called `line` and their invoices `invoice`. */
  where: string;
  parameters?: Value[];
  /** Lines that are equal in these fields are one finding. */
  once?: (keyof Line)[];
  /** Tells the lines that are right after all, given the rest of their transactions. */
  explained?: (lines: Line[]) => Promise<(line: Line) => boolean>;
  /** None where a closer look finds nothing wrong. */
  finding: (line: Line) => Notice | null;
}

/** An objection to the invoices of both kinds. */
export function toInvoices(objection: Objection<InvoiceLine>) {
  return { purchases: objection, sales: objection };
}

export interface JournalLine extends Line {
  tranzactie_id: number;
  transaction_id: string;
  /** That of its own entry, for ids recur; known to findings only. */
  date: string;
  supplier_id: string;
  customer_id: string;
  debit_amount: number;
  credit_amount: number;
}

export interface InvoiceLine extends Line {
  kind: 'purchase' | 'sales';
  invoice_id: number;
  invoice_no: string;
  invoice_date: string;
  partner_id: string;
  /** The name of the supplier or customer, "" where he has none; known to findings only. */
  partner: string;
  line_number: number;
  quantity: number;
  unit_price: number;
  amount: number;
}

interface Line {
  /** The row of the line. */
  line_id: number;
  account_id: string;
  description: string;
  currency_code: string;
  currency_amount: number;
  exchange_rate: number;
  tax_type: string;
  tax_code: string;
  tax_amount: number;
}

/** What a family's conditions speak of besides the lines and their invoices. */
interface Joined {
  join: string;
  parameters: Value[];
}

/**
 * Reads the journal and the invoices once, puts every line before all rules, and reports in the order of
 * the rules.
 */
export async function applyRules(run: Run, rules: LineRule[], joined?: Joined): Promise<void> {
  const collectors = rules.map(collector);
  const found = [run.results, ...collectors.map(({ results }) => results)];
  await read(journal, ({ journal }) => journal);
  await read(invoices('purchase'), ({ purchases }) => purchases);
  await read(invoices('sales'), ({ sales }) => sales);
  for (const { lineRule, results } of collectors) {
    const { rule, summary, findings, allClear } = lineRule;
    if (results.length === 0 && summary) {
      await reportEach({ results }, rule, summary(), (finding) => finding, allClear);
    } else if (results.length === 0) report({ results }, rule, { findings, allClear });
    run.results.append(results);
  }

  async function read<Line>(
    source: Source<Line>,
    objectionOf: (rule: LineRule) => Objection<Line> | undefined,
  ) {
    const objections = collectors.flatMap(({ lineRule, add }) => {
      const objection = objectionOf(lineRule);
      return objection ? { ...objection, add, isNew: firstOf(objection.once) } : [];
    });
    if (objections.length === 0) return;
    const query = queryOf(source, objections, joined);
    for await (const lines of run.books.slices<Line & Objected>(query)) {
      await turnOfEventLoop();
      for (const [i, { explained, isNew, finding, add }] of objections.entries()) {
        const taken = lines.filter((line) => fulfils(line, i));
        // Writing of them takes longer than reading them.
        for (const part of slicesOf(taken, 1000)) {
          const isExplained = await explained?.(part);
          const broken = isExplained ? part.filter((line) => !isExplained(line)) : part;
          if (broken.length > 0) await source.complete(run, broken);
          for (const line of broken.filter(isNew)) {
            const notice = finding(line);
            if (notice) add(notice, source.subjectOf(line));
          }
          refuseTooMany({ length: sumOf(found, 'length'), letters: sumOf(found, 'letters') });
          await turnOfEventLoop();
        }
      }
    }
  }
}

/** A rule with the results of its findings. */
function collector(lineRule: LineRule) {
  const { rule } = lineRule;
  const results = new Results();
  const add = (finding: Notice, subject: ResultSubject) => {
    finding.subject ??= subject;
    finding.law ??= rule.laws?.[subject.kind];
    reportFinding({ results }, rule, finding);
  };
  return { lineRule, results, add };
}

/** The lines that fulfil some condition, with the conditions that they fulfil: every column costs time. */
function queryOf<Line>(source: Source<Line>, objections: Objection<Line>[], joined?: Joined): SliceQuery {
  const parameters = objections.flatMap((objection) => objection.parameters ?? []);
  const columns = [...slicesOf(objections, bitsPerColumn)].map((part, column) => {
    const bits = part.map(({ where }, bit) => `CASE WHEN ${where} THEN ${1 << bit} ELSE 0 END`);
    return `${bits.join(' + ')} AS objections_${column}`;
  });
  return {
    select: [source.select, ...columns].join(', '),
    selectParameters: [...parameters, ...(joined?.parameters ?? [])],
    from: source.from,
    join: [source.join, joined?.join].join(' '),
    where: objections.map(({ where }) => `(${where})`).join(' OR '),
    // A rule can object to all lines of a file, and then each comes with all its columns.
    length: 5000,
    parameters,
  };
}

/** Conditions come as the bits of numbers, which JavaScript tests up to the 31st. */
const bitsPerColumn = 31;

type Objected = Record<`objections_${number}`, number>;

function fulfils(line: Objected, condition: number): boolean {
  const bits = line[`objections_${Math.floor(condition / bitsPerColumn)}`] ?? 0;
  return (bits & (1 << (condition % bitsPerColumn))) !== 0;
}

interface Source<Line> {
  select: string;
  from: string;
  join?: string;
  subjectOf: (line: Line) => ResultSubject;
  /** Adds what stands in other tables. */
  complete: (run: Run, lines: Line[]) => Promise<void>;
}

const journal: Source<JournalLine> = {
  select: `line.id AS line_id, tranzactie_id, transaction_id, account_id, supplier_id, customer_id, description, debit_amount, credit_amount, currency_code,
    currency_amount, exchange_rate, tax_type, tax_code, tax_amount`,
  from: 'transaction_lines',
  subjectOf: ({ transaction_id, tranzactie_id, line_id }) => ({
    kind: 'transaction',
    code: transaction_id,
    id: tranzactie_id,
    line: line_id,
  }),
  async complete({ db }, lines) {
    const dates = new Map<number, string | null>();
    for await (const ids of slicesInTurns(new Set(lines.map(({ tranzactie_id }) => tranzactie_id)))) {
      const entries = await db.all<{ id: number; date: string | null }>(
        `SELECT id, transaction_date AS date FROM tranzactii WHERE id IN (${placeholders(ids)})`,
        ids,
      );
      for (const { id, date } of entries) dates.set(id, date);
    }
    for (const line of lines) line.date = dates.get(line.tranzactie_id) ?? '';
  },
};

function invoices(kind: InvoiceLine['kind']): Source<InvoiceLine> {
  const { lines: from, ofLine: join, partner, partners } = invoiceKinds[kind];
  return {
    select: `'${kind}' AS kind, line.id AS line_id, line.invoice_id, invoice.invoice_no, invoice.invoice_date, invoice.${partner} AS partner_id,
      line.line_number, line.account_id, line.description, line.quantity, line.unit_price, line.amount,
      line.currency_code, line.currency_amount, line.exchange_rate, line.tax_type, line.tax_code, line.tax_amount`,
    from,
    join,
    subjectOf: ({ invoice_no, invoice_id, line_id }) => ({
      kind,
      code: invoice_no,
      id: invoice_id,
      line: line_id,
    }),
    async complete({ books }, lines) {
      const names = await books[partners].names();
      for (const line of lines) line.partner = names.get(line.partner_id) ?? '';
    },
  };
}
