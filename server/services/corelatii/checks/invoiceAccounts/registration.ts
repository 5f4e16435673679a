import type { ImportRow } from '../../../../../contract/imports.ts';
import { periodEndingBefore } from '../continuity.ts';
import { periodOf } from '../figures.ts';
import { figuresOfPeriod, prefixCondition, type Account, type Run } from '../shared.ts';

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
  /** "YYYY-MM-DD", the first with VAT; "" where the company had it when the file begins. */
  day: string;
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

/** Who registers in the middle of a month or quarter posts no VAT in the days before. */
async function beforeVat(run: Run): Promise<BeforeVat> {
  const entries = new Set<number>();
  const day = await firstDayWithVat(run);
  if (day === '') return { day, entries };
  for await (const rows of run.books.slices<{ id: number }>({
    select: 'id',
    from: 'tranzactii',
    where: "transaction_date <> '' AND transaction_date < ?",
    parameters: [day],
  })) {
    for (const { id } of rows) entries.add(id);
  }
  return { day, entries };
}

async function firstDayWithVat(run: Run): Promise<string> {
  const { year, firstMonth } = await periodOf(run);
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
  if (first.slice(0, 7) > `${year}-${String(firstMonth).padStart(2, '0')}`) return first;
  return (await hadVat(run)) ? '' : first;
}

/** Anybody's first invoice may come some days into the month: who brings VAT forward, or had some the month before, was registered. */
async function hadVat({ db, importId, books }: Run): Promise<boolean> {
  const isVat = ({ account_id, sid, sic }: Account) =>
    account_id.startsWith('442') && (sid !== 0 || sic !== 0);
  if ((await books.chartOfAccounts()).some(isVat)) return true;
  const file = await db.get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId]);
  const previous = file?.cui && file.period_start ? await periodEndingBefore(file) : undefined;
  if (!previous) return false;
  const { vat } = await figuresOfPeriod(previous);
  return vat.collected !== 0 || vat.deductible !== 0;
}
