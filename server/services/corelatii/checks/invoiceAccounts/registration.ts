import { periodOf } from '../figures.ts';
import { prefixCondition, type Run } from '../shared.ts';

/** Companies whose expenses and revenues bear no tax code, by the tax type of their header. */
export const withoutVat: Readonly<Record<string, string>> = {
  '100020': 'este scutită de TVA',
  '100050': 'nu este persoană impozabilă',
};

/** How the company stands to VAT, as far as its own file tells. */
export interface Registration {
  /** Why it has no VAT at all, for details. */
  exemption?: string;
  /** What it did before it registered, where the file begins earlier. */
  before: () => Promise<BeforeVat>;
}

interface BeforeVat {
  /** "YYYY-MM", the first with VAT; "" where that is the file's first. */
  month: string;
  /** Rows of journal entries. */
  entries: Set<number>;
}

export function registrationOf(run: Run, taxType: string): Registration {
  const reason = withoutVat[taxType];
  let before: Promise<BeforeVat> | undefined;
  return {
    exemption: reason && `Firma ${reason} (TaxRegistration TaxType ${taxType})`,
    before: () => (before ??= beforeVat(run)),
  };
}

/** Who registers in the middle of a quarter posts no VAT in the months before. */
async function beforeVat(run: Run): Promise<BeforeVat> {
  const entries = new Set<number>();
  const month = await firstMonthWithVat(run);
  if (month === '') return { month, entries };
  for await (const rows of run.books.slices<{ id: number }>({
    select: 'id',
    from: 'tranzactii',
    where: "transaction_date <> '' AND transaction_date < ?",
    parameters: [month],
  })) {
    for (const { id } of rows) entries.add(id);
  }
  return { month, entries };
}

async function firstMonthWithVat(run: Run): Promise<string> {
  const { year, firstMonth, months } = await periodOf(run);
  if (months < 2) return '';
  let first = '';
  for await (const [row] of run.books.slices<{ date: string }>({
    select: 'MIN(entry.transaction_date) AS date',
    from: 'transaction_lines',
    join: 'JOIN tranzactii AS entry ON entry.id = line.tranzactie_id',
    where: `${prefixCondition('line.account_id', ['442'])} AND (debit_amount <> 0 OR credit_amount <> 0)
      AND entry.transaction_date <> ''`,
    groupBy: 'line.import_id',
  })) {
    if (row && (first === '' || row.date < first)) first = row.date;
  }
  const month = first.slice(0, 7);
  return month > `${year}-${String(firstMonth).padStart(2, '0')}` ? month : '';
}
