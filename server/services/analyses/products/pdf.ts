/*
 * Prints the product analysis of a firm as a landscape PDF in Romanian. The analysis is computed
 * first; a heading and a line of totals follow, and then the tables, one after the other on the
 * same document. Each table goes through `list`, which numbers the rows and leaves out a table
 * that has none. Columns and rows are built apart and matched only by position, so a change to one
 * needs the same change to the other. Nothing is sorted here: tables take the first rows in the
 * order the analysis gives.
 */
import { counted } from '../../../../contract/counts.ts';
import { shortMonthText } from '../../../../contract/months.ts';
import type { PartnerEntry, ProductEntry, ProductQuery } from '../../../../contract/analyses/products.ts';
import {
  drawTable,
  fmt,
  fmtPct,
  openPdf,
  paragraph,
  pdfPalette,
  section,
  type Pdf,
  type TableCell,
  type TableColumn,
} from '../../../base/documents/pdf.ts';
import type { Document } from '../../../base/documents/wholeFile.ts';
import { romanianDate, withShownDays } from '../../../utils/clock.ts';
import { computeProductAnalysis } from './index.ts';

/** What the analysis found first of each kind, to print or to send. */
export async function generateProductPdf(
  userId: number,
  cui: string,
  query: ProductQuery,
): Promise<Document> {
  // Comes before the PDF is opened, so a failure here leaves no document half drawn.
  const analysis = await computeProductAnalysis(userId, cui, query);
  const { company_name: company, months, imports, totals, productCounts, abc, alerts } = analysis;
  const pdf = await openPdf({
    title: `Analiză produse — ${company || cui}`,
    landscape: true,
    end: 540,
    footer: {
      rule: false,
      cells: () => [
        { text: withShownDays(`Generat de Corvanta · ${romanianDate()}`), align: 'center', share: 1 },
      ],
      style: { face: 'Italic' },
    },
  });
  paragraph(pdf, `Analiză produse — ${company} (CUI ${cui})`, { face: 'Bold', size: 15, after: 4 });
  // With a single month both ends are the same; without months both are a dash.
  const [first, last] = [months[0], months.at(-1)].map((month) => (month ? shortMonthText(month) : '—'));
  paragraph(
    pdf,
    `Perioade: ${first} … ${last} · ${counted(imports, 'declarație', 'declarații')} SAF-T · Monedă: RON`,
    { size: 9, colour: pdfPalette.gray500, after: 4 },
  );
  paragraph(
    pdf,
    [
      `Total vânzări: ${fmt(totals.sales)}`,
      `Total achiziții: ${fmt(totals.purchases)}`,
      `Produse vândute: ${productCounts.sales}`,
      `Produse cumpărate: ${productCounts.purchases}`,
      `ABC: A=${abc.a} / B=${abc.b} / C=${abc.c}`,
    ].join('   ·   '),
    { size: 10, after: 8 },
  );

  const { economii, totalEconomii } = analysis.oportunitati;
  const { clients, suppliers } = analysis.partners;
  // The total goes along because the share of a product is worked out here, while partners bring
  // theirs with them.
  await list(
    pdf,
    'Top 25 produse vândute (după valoare, fără TVA)',
    productColumns('% CA', 'Clienți'),
    productRows(analysis.topSales, totals.sales),
  );
  await list(
    pdf,
    'Top 25 produse cumpărate (după valoare, fără TVA)',
    productColumns('% achiziții', 'Furnizori'),
    productRows(analysis.topPurchases, totals.purchases),
  );
  // `diffPct` is already in percent and is printed without multiplying.
  await list(
    pdf,
    '⚠ Vânzare sub costul de achiziție',
    [
      text('Produs'),
      figure('Preț mediu achiziție', 100),
      figure('Preț mediu vânzare', 100),
      figure('Diferență', 70),
      figure('Valoare vânzări', 90),
    ],
    alerts.subCost
      .slice(0, 20)
      .map((one) => [one.name, fmt(one.avgBuy), fmt(one.avgSell), fmtPct(one.diffPct), fmt(one.salesAmount)]),
  );
  await list(
    pdf,
    '⚠ Cote TVA diferite pe același produs',
    [text('Produs'), text('Parte', 70), text('Coduri TVA', 150), figure('Valoare', 90)],
    alerts.tvaInconsistent
      .slice(0, 20)
      .map((one) => [one.name, one.side, one.taxCodes.join(', '), fmt(one.amount)]),
  );
  await list(
    pdf,
    '⚠ Dispersie mare de preț (vânzări)',
    [
      text('Produs'),
      figure('Preț minim', 90),
      figure('Preț maxim', 90),
      figure('Factor', 60),
      figure('Valoare', 90),
    ],
    alerts.dispersie
      .slice(0, 20)
      .map((one) => [one.name, fmt(one.pmin), fmt(one.pmax), factor(one.factor), fmt(one.amount)]),
  );
  // This `share` is in percent, unlike that of a `PartnerEntry`, which is a fraction: 72.6 prints
  // as 73%. The 70 in the title is only text; the choice was made by the analysis.
  await list(
    pdf,
    '⚠ Concentrare pe un singur client (≥70%)',
    [text('Produs'), text('Client', 220), figure('Pondere', 60), figure('Valoare', 90)],
    alerts.concentrare
      .slice(0, 20)
      .map((one) => [one.name, one.partner, `${one.share.toFixed(0)}%`, fmt(one.amount)]),
  );
  await list(
    pdf,
    'Top 20 clienți (cu produsul principal)',
    partnerColumns('Client', '% CA'),
    partnerRows(clients),
  );
  await list(
    pdf,
    'Top 20 furnizori (cu produsul principal)',
    partnerColumns('Furnizor', '% achiziții'),
    partnerRows(suppliers),
  );
  // `toFixed` writes a minus by itself but no plus, so that one is added: 25 becomes +25% and -30
  // becomes -30%. The limit in the title is text here too, and must be kept in step with the
  // analysis by hand.
  await list(
    pdf,
    '⚠ Prețuri preferențiale pe client (abatere ≥20% față de prețul mediu al produsului)',
    [
      text('Produs'),
      text('Client', 190),
      figure('Preț client', 70),
      figure('Preț mediu', 70),
      figure('Abatere', 60),
      figure('Valoare', 80),
    ],
    alerts.preturiPreferentiale
      .slice(0, 20)
      .map((one) => [
        one.name,
        one.partner,
        fmt(one.clientPrice),
        fmt(one.avgPrice),
        `${one.devPct > 0 ? '+' : ''}${one.devPct.toFixed(0)}%`,
        fmt(one.amount),
      ]),
  );
  // The total in the title comes from the analysis and is not added up from the rows, of which at
  // most 20 are shown.
  await list(
    pdf,
    `💰 Economii potențiale la achiziții (total: ${fmt(totalEconomii)} RON)`,
    [
      text('Produs'),
      text('Furnizorul cel mai ieftin', 190),
      figure('Preț minim', 70),
      figure('Preț plătit (mediu)', 90),
      figure('Economie', 80),
    ],
    economii
      .slice(0, 20)
      .map((one) => [
        one.name,
        one.minSupplier,
        fmt(one.minPrice),
        one.avgPaid === null ? '—' : fmt(one.avgPaid),
        fmt(one.saving),
      ]),
  );
  // Every table has been awaited by now, so the caller gets the document after the last of them.
  return pdf.doc;
}

/**
 * Without a width the column leaves it to `drawTable`; the product names make use of that.
 */
const text = (header: string, width?: number): TableColumn => ({ header, width });
/**
 * Aligned to the right, so that the digits of a column stand under each other.
 */
const figure = (header: string, width: number): TableColumn => ({ header, width, align: 'right' });

/** A numbered table under its title; without rows there is neither. */
async function list(pdf: Pdf, title: string, columns: TableColumn[], rows: TableCell[][]): Promise<void> {
  if (rows.length === 0) return;
  section(pdf, title);
  // The number is put in front of both the columns and the cells, so callers pass neither. It is
  // awaited because all tables draw on the same document and must not mix.
  await drawTable(pdf, {
    columns: [text('#', 24), ...columns],
    rows: rows.map((cells, index) => [index + 1, ...cells]),
    size: 8,
    greyHead: true,
    headHeight: 16,
    rowHeight: 13,
    padding: [3, 2],
  });
}

/**
 * Made once for all rows. At most two decimals, and thousands are always grouped: 1234.5 becomes
 * 1.234,5.
 */
const quantities = new Intl.NumberFormat('ro-RO', { maximumFractionDigits: 2, useGrouping: 'always' });
/**
 * One decimal with the Romanian comma: 3.46 becomes ×3,5.
 */
const factor = (value: number) => `×${value.toFixed(1).replace('.', ',')}`;

/**
 * The order is that of the cells in `productRows`; only the headings of share and partners differ
 * between sales and purchases.
 */
const productColumns = (share: string, partners: string) => [
  text('Produs'),
  figure('Valoare', 90),
  figure(share, 60),
  figure('Cantitate', 80),
  figure('Preț mediu', 70),
  figure(partners, 60),
];

/**
 * An amount of 250 in a total of 1000 is given to `fmtPct` as 25. A total of zero or less has no
 * meaningful share and prints a dash, as does a missing average price.
 */
function productRows(products: ProductEntry[], total: number): TableCell[][] {
  return products
    .slice(0, 25)
    .map(({ name, amount, qty, avgPrice, partnersCount }) => [
      name,
      fmt(amount),
      total > 0 ? fmtPct((amount / total) * 100) : '—',
      quantities.format(qty),
      avgPrice === null ? '—' : fmt(avgPrice),
      partnersCount,
    ]);
}

/**
 * The narrow column without a heading keeps the right-aligned count apart from the product name
 * beside it; `partnerRows` has an empty cell for it.
 */
const partnerColumns = (partner: string, share: string) => [
  text(partner, 260),
  figure('Valoare', 100),
  figure(share, 60),
  figure('Produse', 70),
  text('', 12),
  text('Produs principal'),
];

/**
 * The share is a fraction here, so 0.125 becomes 12.5 before it is formatted. The main product is
 * the first of `topProducts`, which come largest first; a partner without any gets a dash.
 */
function partnerRows(partners: PartnerEntry[]): TableCell[][] {
  return partners
    .slice(0, 20)
    .map(({ name, amount, share, productsCount, topProducts: [main] }) => [
      name,
      fmt(amount),
      fmtPct(share * 100),
      productsCount,
      '',
      main?.name ?? '—',
    ]);
}
