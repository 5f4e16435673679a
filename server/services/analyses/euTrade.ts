/*
 * Adds up what a firm traded with other EU states in a quarter and prints it as a PDF. The quarter
 * is settled first, then the firm's imports with documents are read for sales and purchases;
 * tradeOf yields sums by partner, account and month, and its caller merges them by country.
 * Account names, rounding and totals come only after the last import has been read. The PDF is
 * drawn from the finished statistics, without another look at the database.
 */
import type { EuMonth, EuStatistics, EuTradeRow } from '../../../contract/analyses/euTrade.ts';
import type { Sides } from '../../../contract/analyses/products.ts';
import { monthText } from '../../../contract/months.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import {
  drawTable,
  fmt,
  openPdf,
  paragraph,
  pdfPalette,
  section,
  type TableColumn,
} from '../../base/documents/pdf.ts';
import type { Document } from '../../base/documents/wholeFile.ts';
import { getDatabase } from '../../config/database.ts';
import { romanianDate, withShownDays } from '../../utils/clock.ts';
import { placeholders } from '../../utils/lists.ts';
import { slicesInTurns } from '../../utils/longLists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { hasDocuments, invoiceTables, openBooks, periodsOf, type InvoiceKind } from '../books/index.ts';
import { COUNTRY_NAMES } from '../registries/viesApi.ts';

/**
 * Decides both which countries count and what they are called: a country without an entry here is
 * left out by tradeOf.
 */
const { RO: _own, XI: _outside, ...EU_COUNTRY_NAMES } = COUNTRY_NAMES;

/**
 * What a firm sold to the other member states in a quarter and bought from them: by month, account of the invoice
 * lines and country of the partner. Whatever names no quarter or year means the last one that has ended.
 */
export async function computeStatisticaUe(
  userId: number,
  cui: string,
  trim?: unknown,
  an?: unknown,
): Promise<EuStatistics> {
  const quarter = quarterOf(trim, an);
  const periods = await periodsOf(userId, cui, hasDocuments);
  const files = periods.flatMap(({ imports }) => imports);
  // Quarter 3 gives (3 - 1) * 3 + 1 = 7, so the months 07, 08 and 09.
  const months = [1, 2, 3].map(
    (month) => `${quarter.an}-${String((quarter.trimestru - 1) * 3 + month).padStart(2, '0')}`,
  );
  // Each month has its map from the start, so one without trade still appears, with zero totals.
  const rows = new Map(months.map((month) => [month, new Map<string, EuTradeRow>()]));
  // Periods outside the quarter are read too: a March file may hold an invoice dated in February.
  for (const { id } of files) {
    for (const side of ['sales', 'purchase'] as const) {
      for await (const { month, account, country, amount } of tradeOf(id, side, months)) {
        const ofMonth = rows.get(month);
        if (!ofMonth) continue;
        // Once the month has 5,000 rows, only keys already there keep growing; a new account goes
        // to Altele of its country. The size can pass the limit by one such row for each country.
        const hasRoom = ofMonth.size < mostRows || ofMonth.has(`${account} ${country}`);
        const account_id = hasRoom ? account : 'Altele';
        const key = `${account_id} ${country}`;
        const row = ofMonth.get(key) ?? {
          account_id,
          account_description: '',
          tara: country,
          tara_nume: EU_COUNTRY_NAMES[country] ?? country,
          sales: 0,
          purchases: 0,
        };
        // Kept unrounded until the end, so that small rounding errors do not pile up.
        row[side === 'sales' ? 'sales' : 'purchases'] += amount;
        ofMonth.set(key, row);
      }
    }
  }
  const names = await accountNames(
    files.map(({ id }) => id),
    [...rows.values()].flatMap((ofMonth) => [...ofMonth.values()].map(({ account_id }) => account_id)),
  );
  const ofMonths = months.map((month): EuMonth => {
    // Sorted as text by account, then country: 371 DE, 707 DE, 707 EL, Altele DE.
    const ofMonth = [...(rows.get(month) ?? [])]
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([, row]) => ({
        ...row,
        account_description: names.get(row.account_id) ?? '',
        sales: round2(row.sales),
        purchases: round2(row.purchases),
      }));
    // Totals are taken from the rounded rows, so they match what is shown.
    return { month, rows: ofMonth, totals: totalsOf(ofMonth) };
  });
  return {
    cui,
    ...quarter,
    company_name: files.at(-1)?.company_name ?? '',
    // A month in segments is one.
    imports: periods.filter((period) => period.months.some((month) => months.includes(month))).length,
    months: ofMonths,
    grandTotals: totalsOf(ofMonths.map(({ totals }) => totals)),
  };
}

/** Of a month. Further accounts are added up by country. */
const mostRows = 5000;

const totalsOf = (rows: Sides[]): Sides => ({
  sales: sumOf(rows, 'sales'),
  purchases: sumOf(rows, 'purchases'),
});

/** The last quarter that has ended, unless another one is named. */
function quarterOf(trim: unknown, an: unknown): { trimestru: number; an: number } {
  const [year = 0, month = 0] = romanianDate().split('-').map(Number);
  // Counts the quarters of this year that have ended: 0 in February, 1 in May.
  const last = Math.floor((month - 1) / 3);
  const named = [1, 2, 3, 4].find((quarter) => String(quarter) === String(trim).trim());
  const namedYear = /^\d{4}$/.test(String(an)) ? Number(an) : null;
  const trimestru = named ?? (last || 4);
  // Without a named year, a quarter that has not ended this year is that of last year: in May
  // 2025, 1 means 2025 and 3 means 2024. From January to March none has ended, so the default is 4
  // of the year before.
  return { trimestru, an: namedYear ?? (trimestru <= last ? year : year - 1) };
}

interface EuTrade {
  partner: string;
  month: string;
  account: string;
  amount: number;
}

async function* tradeOf(importId: number, side: InvoiceKind, months: string[]) {
  const { invoices, partner } = invoiceTables[side];
  // Some dates bring their hour.
  const quarter = [`${months.at(0)}-01`, `${months.at(-1)}-31Z`];
  // A cheap look first, so that an import without invoices in the quarter goes no further. Dates
  // compare as text: 2025-03-31T23:59 sorts before 2025-03-31Z, and the day 31 does no harm in
  // shorter months.
  const any = await getDatabase().get(
    `SELECT id FROM ${invoices} WHERE import_id = ? AND invoice_date BETWEEN ? AND ? LIMIT 1`,
    [importId, ...quarter],
  );
  if (!any) return;
  const books = openBooks(importId);
  const identityOf = await books[side === 'sales' ? 'customers' : 'suppliers'].identities();
  // Only groups whose lines are all zero fall away: 100 and its reversal of -100 still come
  // through as a sum of 0.
  for await (const sums of books[side === 'sales' ? 'sales' : 'purchases'].slices<EuTrade>({
    select: `COALESCE(invoice.${partner}, '') AS partner, SUBSTR(invoice.invoice_date, 1, 7) AS month,
      line.account_id AS account, SUM(line.base) AS amount`,
    where: 'invoice.invoice_date BETWEEN ? AND ?',
    parameters: quarter,
    groupBy: `invoice.${partner}, SUBSTR(invoice.invoice_date, 1, 7), line.account_id`,
    having: 'SUM(ABS(line.base)) > 0',
  })) {
    // The partner gives way to its country here, so two partners from one country are yielded
    // separately and meet in the caller's row.
    for (const { partner: code, ...sum } of sums) {
      const { country } = identityOf(code);
      if (country in EU_COUNTRY_NAMES) yield { ...sum, country };
    }
  }
}

/** As the latest import names them. */
async function accountNames(importIds: number[], accounts: string[]): Promise<Map<string, string>> {
  const names = new Map<string, string>();
  for await (const ids of slicesInTurns(importIds)) {
    for await (const codes of slicesInTurns(new Set(accounts))) {
      // Rows come in the order of their imports and a later one overwrites the name before it;
      // empty descriptions are left out, lest they wipe a known name.
      const rows = await getDatabase().all<{ account: string; name: string }>(
        `SELECT account_id AS account, account_description AS name FROM conturi
         WHERE import_id IN (${placeholders(ids)}) AND account_id IN (${placeholders(codes)})
           AND account_description <> '' ORDER BY import_id, id`,
        [...ids, ...codes],
      );
      for (const { account, name } of rows) names.set(account, decodeXmlReferences(name));
    }
  }
  return names;
}

export async function generateEuTradePdf(statistics: EuStatistics): Promise<Document> {
  const { company_name: company, cui, trimestru, an, months, grandTotals } = statistics;
  const pdf = await openPdf({
    title: `Statistica UE — ${company || cui}`,
    end: 780,
    footer: {
      rule: false,
      cells: () => [
        {
          text: withShownDays(`Generat cu Corvanta — ${romanianDate()}. Valori exprimate în RON (lei).`),
          align: 'center',
          share: 1,
        },
      ],
      style: { face: 'Italic', size: 8 },
    },
  });
  paragraph(pdf, 'Statistică UE — intracomunitar', { face: 'Bold', size: 18, after: 4 });
  paragraph(pdf, [company, `CUI ${cui}`].filter(Boolean).join('  ·  '), { size: 11, after: 4 });
  const { primary, gray500 } = pdfPalette;
  paragraph(pdf, `Trimestrul ${trimestru} / ${an}`, { face: 'Bold', size: 12, colour: primary, after: 4 });
  paragraph(
    pdf,
    'Cumpărări și vânzări cu parteneri din state membre UE (fără RO). Moneda de raportare: RON (lei).',
    { face: 'Italic', size: 9, colour: gray500, after: 12 },
  );
  for (const { month, rows, totals } of months) {
    // Months without trade are left out here, though the statistics do list them.
    if (rows.length === 0) continue;
    section(pdf, monthText(month));
    await drawTable(pdf, {
      columns,
      rows: rows.map((row) => [
        row.account_id,
        row.account_description || '—',
        `${row.tara_nume} (${row.tara})`,
        fmt(row.sales),
        fmt(row.purchases),
      ]),
      totals: ['', `Total ${monthText(month)}`, '', fmt(totals.sales), fmt(totals.purchases)],
      size: 8,
    });
    pdf.doc.y += 14;
  }
  paragraph(
    pdf,
    `TOTAL Trimestrul ${trimestru}/${an} — Vânzări: ${fmt(grandTotals.sales)} RON   ·   Achiziții: ${fmt(grandTotals.purchases)} RON`,
    { face: 'Bold', size: 11 },
  );
  return pdf.doc;
}

/**
 * Same order as the five cells of each row and of the totals above.
 */
const columns: TableColumn[] = [
  { header: 'Cont', width: 60 },
  { header: 'Denumire cont' },
  { header: 'Țara', width: 95 },
  { header: 'Val. vânzări', width: 80, align: 'right' },
  { header: 'Val. achiziții', width: 80, align: 'right' },
];
