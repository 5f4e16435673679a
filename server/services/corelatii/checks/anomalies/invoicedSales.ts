/*
 * Looks for two patterns in the sales invoices of a run: a high share of negative invoices, and a
 * quarter whose value piles up in its last two days. Both checks take the amounts from the sales
 * totals, keyed by invoice id, and go to the sales_invoices table for numbers and dates. Each
 * hands its result to report with its own rule. Both leave without a row when the question does
 * not arise: with fewer than 20 invoices, or when the period does not end with a quarter.
 */
import { round2 } from '../../../../utils/money.ts';
import type { ResultSubject } from '../../results.ts';
import { counted, markup, placeholders, report, rulesOf, type Run } from '../shared.ts';
import { periodOf } from '../figures.ts';

export const invoicedSalesRules = rulesOf({
  'STR-001': {
    finds: 'Multe facturi de vânzare negative (stornări).',
    needs: 'all documents',
    category: 'Stornări vânzări',
    status: 'avertisment',
    law: 'Legea 82/1991; practică de audit — analiza stornărilor',
    allClear: { title: 'Stornări în limite normale' },
  },
  'EOQ-001': {
    finds: 'O mare parte din facturile lunii, emise în ultimele două zile ale trimestrului.',
    needs: 'all documents',
    category: 'Facturare finală de trimestru',
    status: 'info',
    law: 'Analiză de risc — comportament de raportare',
  },
});

/** STR-001: what is sold is seldom taken back. */
export async function verifyStornariVanzari(run: Run): Promise<void> {
  const totals = await run.books.sales.totals();
  const all = totals.size;
  // Among few invoices a single reversal weighs too much: 1 of 5 is already 20%. Below 20 there is
  // no row at all, not even the all-clear.
  if (all < 20) return;
  const negative = [...totals]
    .map(([id, { base }]) => ({ id, total: round2(base) }))
    .filter(({ total }) => total < 0);
  // The unrounded share decides, the percent is only for the text. 13 of 125 is 0.104, which
  // prints as 10% and is still a finding.
  const share = negative.length / all;
  const percent = Math.round(share * 100);
  // Exactly 10% is still clear: 2 of 20 gives the all-clear, 3 of 20 an 'info' and 4 of 20 an
  // 'avertisment'.
  if (share <= 0.1) {
    report(run, invoicedSalesRules['STR-001'], {
      allClear: {
        details: `Facturi negative: ${negative.length} din ${all} (${percent}%) — sub pragul de 10%.`,
      },
    });
    return;
  }
  const examples = await someOf(
    run,
    negative.slice(0, 6).map(({ id }) => id),
  );
  const sum = round2(negative.reduce((value, { total }) => value + total, 0));
  report(run, invoicedSalesRules['STR-001'], {
    findings: {
      title: `${negative.length} din ${counted(all, 'factură', 'facturi')} de vânzare sunt negative (${percent}%)`,
      status: share > 0.15 ? 'avertisment' : 'info',
      details:
        `Proporție ridicată de facturi de vânzare cu total negativ (stornări): ${negative.length}/${all} ` +
        `(${percent}%), ` +
        markup`valoare cumulată ${sum} RON. Exemple: ${examples.map(({ code }) => code).join(', ')}. ` +
        'Poate indica anulări repetate după emitere (risc de manipulare a veniturilor) sau o lună de ' +
        'regularizări/retururi — verificați motivele stornărilor.',
      found: negative.length,
      subject: examples[0],
    },
  });
}

/**
 * The rows come back by id, not in the order of the ids passed in, so the subject of the finding
 * is the lowest id among the six looked up.
 */
async function someOf({ db, importId }: Run, ids: number[]): Promise<ResultSubject[]> {
  const rows = await db.all<{ id: number; code: string }>(
    `SELECT id, invoice_no AS code FROM sales_invoices WHERE import_id = ? AND id IN (${placeholders(ids)}) ORDER BY id`,
    [importId, ...ids],
  );
  return rows.map((invoice) => ({ kind: 'sales', ...invoice }));
}

/** EOQ-001: a quarter's sales are not made in its last two days. */
export async function verifyFacturareFinalTrimestru(run: Run): Promise<void> {
  const { lastMonth, year } = await periodOf(run);
  if (![3, 6, 9, 12].includes(lastMonth)) return;
  const month = `${year}-${String(lastMonth).padStart(2, '0')}`;
  // Date.UTC counts months from zero, so lastMonth points at the month after, and its day 0 is the
  // last day of the month wanted: 2024 and 3 give 31 March, so late invoices start at 2024-03-30.
  const lastDay = new Date(Date.UTC(year, lastMonth, 0)).getUTCDate();
  const from = `${month}-${lastDay - 1}`;

  const totals = await run.books.sales.totals();
  const inMonth = { count: 0, total: 0 };
  const atEnd = { count: 0, total: 0 };
  let largest = { value: 0, code: '', id: 0 };
  for await (const invoices of run.books.slices<{ id: number; code: string; date: string }>({
    select: 'id, invoice_no AS code, invoice_date AS date',
    from: 'sales_invoices',
    where: 'SUBSTR(invoice_date, 1, 7) = ?',
    parameters: [month],
  })) {
    for (const { id, code, date } of invoices) {
      // Reversals count by their size, so they add to the volume instead of hiding it. An invoice
      // without totals counts as one of value 0.
      const value = Math.abs(totals.get(id)?.base ?? 0);
      const isLate = date.slice(0, 10) >= from;
      if (isLate && value > largest.value) largest = { value, code, id };
      // A late invoice belongs to both sums, which keeps the closing part within the whole.
      for (const sum of isLate ? [inMonth, atEnd] : [inMonth]) {
        sum.count += 1;
        sum.total += value;
      }
    }
  }
  const [whole, closing] = [round2(inMonth.total), round2(atEnd.total)];
  // An empty month makes this NaN, which does no harm: the count and the value are tested before
  // the share.
  const share = closing / whole;
  report(run, invoicedSalesRules['EOQ-001'], {
    findings: inMonth.count >= 10 &&
      whole > 50_000 &&
      share > 0.4 && {
        title: `${Math.round(share * 100)}% din valoarea facturată a lunii, emisă în ultimele 2 zile de trimestru`,
        details:
          `Facturi emise în ultimele 2 zile ale trimestrului: ${atEnd.count}, ` +
          markup`în valoare de ${closing} RON, ` +
          markup`din totalul lunar de ${whole} RON. ` +
          'Concentrarea la final de trimestru poate fi facturare lunară normală (abonamente, chirii), dar și ajustare ' +
          'de plafoane/rezultate — verificați substanța.',
        found: closing,
        subject: { kind: 'sales', code: largest.code, id: largest.id },
      },
  });
}
