import type { ProductAnalysis, ProductQuery } from '../../../../contract/analyses/products.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { singleRuns } from '../../../base/work/singleRuns.ts';
import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { placeholders, slicesOf } from '../../../utils/lists.ts';
import { periodsOf, type InvoiceKind } from '../../books/index.ts';
import { madeOfImports } from '../../books/record.ts';
import { findingsAmong } from './findings.ts';
import { sumsOfFirm } from './firmSums.ts';
import { ensureImportSums, productKey, type ImportSums } from './importSums.ts';
import { largestPartners, priceOf, productEntry, rankingOf } from './lists.ts';
import { Trade } from './trade.ts';

/**
 * What a firm sells and buys, by product, from the invoice lines of all its periods. Each import is read once, when
 * somebody first asks; `prepareProducts` does that beforehand and tells which part of it is done. What all of them
 * come to is kept too; for a filter the sums of the imports are added up once more.
 */
export async function computeProductAnalysis(
  userId: number,
  cui: string,
  query: ProductQuery = {},
): Promise<ProductAnalysis> {
  const files = await filesOf(userId, cui);
  if (query.cont || query.from || query.to) return analyse(files, cui, query);
  const whole = await wholeRuns.run(namesOf(files), async () => {
    const kept = await keptAnalysis(files);
    if (kept) return kept;
    const analysis = await analyse(files, cui, {});
    await keepAnalysis(files, analysis);
    return analysis;
  });
  if (!query.q && !query.limit) return { ...whole, cui };
  // These change nothing but the two lists.
  await ensureImportSums(files);
  const trades = tradesOf(await sumsOfFirm(idsOf(files)), {});
  await trades.purchase.sumProducts();
  await trades.sales.sumProducts();
  return { ...whole, cui, ...(await largestProducts(trades, query)) };
}

const wholeRuns = singleRuns<ProductAnalysis>();

/** Reads what the analysis of a firm still lacks, until nobody wants it any more. */
export async function prepareProducts(
  userId: number,
  cui: string,
  tell: (part: number) => void,
  unwanted: AbortSignal,
): Promise<void> {
  await ensureImportSums(await filesOf(userId, cui), tell, unwanted);
}

async function analyse(files: ImportRow[], cui: string, query: ProductQuery): Promise<ProductAnalysis> {
  await ensureImportSums(files);
  const trades = tradesOf(await sumsOfFirm(idsOf(files)), query);
  const { purchase: purchases, sales } = trades;
  const monthly = { purchases: await purchases.sumMonths(), sales: await sales.sumMonths() };
  const [clients, suppliers] = [largestPartners(sales), largestPartners(purchases)];
  const findings = findingsAmong(sales, purchases);
  await purchases.eachProduct((product, deals) => {
    suppliers.look(product, deals);
    findings.bought(product, deals);
  });
  const purchasePrice = pricesInStep(purchases);
  await sales.eachProduct((product, deals) => {
    clients.look(product, deals);
    findings.sold(product, deals, purchasePrice(product.key));
  });
  return {
    cui,
    company_name: files.at(-1)?.company_name ?? '',
    imports: files.length,
    months: sales.months,
    totals: { sales: sales.total, purchases: purchases.total },
    productCounts: { sales: sales.keys.length, purchases: purchases.keys.length },
    ...(await largestProducts(trades, query)),
    monthlyTotals: sales.months.map((luna, place) => ({
      luna,
      sales: monthly.sales[place] ?? 0,
      purchases: monthly.purchases[place] ?? 0,
    })),
    partners: { clients: clients.list(), suppliers: suppliers.list() },
    ...findings.list(),
  };
}

/** What a query asks for, not yet added up. */
function tradesOf(
  imports: ImportSums[],
  { cont = '', from = '', to = '' }: ProductQuery,
): Record<InvoiceKind, Trade> {
  const isInTime = (month: string) => month >= from && (!to || month <= to);
  const months = new Set(
    imports.flatMap((sums) => [...sums.sales.kinds, ...sums.purchase.kinds].map(({ month }) => month)),
  );
  const tradeOf = (side: InvoiceKind) =>
    new Trade(
      imports.map((sums) => sums[side]),
      [...months].filter(isInTime).sort().slice(-mostMonths),
      cont.replace(/[^A-Za-z0-9.]/g, ''),
    );
  return { purchase: tradeOf('purchase'), sales: tradeOf('sales') };
}

/** Dates that nobody meant would add thousands, each with figures of all partners and products that are shown. */
const mostMonths = 1200;

async function largestProducts(
  { purchase, sales }: Record<InvoiceKind, Trade>,
  { q = '', limit = '' }: ProductQuery,
): Promise<Pick<ProductAnalysis, 'topSales' | 'topPurchases' | 'abc'>> {
  const search = productKey(q);
  const most = Math.min(Number.parseInt(limit, 10) > 0 ? Number.parseInt(limit, 10) : 200, 500);
  const shown = async (trade: Trade, ranking: ReturnType<typeof rankingOf>) => {
    const found = search === '' ? null : await trade.productsCalled(search);
    const places = ranking.largest(most, (place) => !found || found.has(trade.keys[place] ?? 0));
    const entries = [];
    for (const [index, place] of places.entries()) {
      entries.push({ place, entry: productEntry(trade, trade.keys[place] ?? 0) });
      if (index % 50 === 49) await turnOfEventLoop();
    }
    await turnOfEventLoop();
    return entries;
  };
  const ofSales = rankingOf(sales);
  const [sold, bought] = [await shown(sales, ofSales), await shown(purchase, rankingOf(purchase))];
  return {
    topSales: sold.map(({ place, entry }) => ({ ...entry, abc: ofSales.classOf(place) })),
    topPurchases: bought.map(({ entry }) => entry),
    abc: ofSales.classes,
  };
}

/** Raised whenever an analysis comes to say something else. */
const currentAnalysis = 3;

/** Without filters a firm's analysis stays the same until it has other periods. */
async function keptAnalysis(files: ImportRow[]): Promise<ProductAnalysis | null> {
  const kept = await getDatabase().get<{ analiza: string }>(
    'SELECT analiza FROM analize_produse WHERE import_id = ? AND importuri = ?',
    [files[0]?.id ?? 0, namesOf(files)],
  );
  return kept && JSON.parse(kept.analiza);
}

async function keepAnalysis(files: ImportRow[], analysis: ProductAnalysis): Promise<void> {
  await getDatabase().runTransaction(async (transaction) => {
    for (const ids of slicesOf(idsOf(files), 500)) {
      await transaction.run(`DELETE FROM analize_produse WHERE import_id IN (${placeholders(ids)})`, ids);
    }
    // Nothing is kept with an import that has gone meanwhile.
    await transaction.run(
      'INSERT INTO analize_produse (import_id, importuri, analiza) SELECT id, ?, ? FROM imports WHERE id = ?',
      [namesOf(files), JSON.stringify(analysis), files[0]?.id ?? 0],
    );
  });
}

const idsOf = (files: ImportRow[]) => files.map(({ id }) => id);
const namesOf = (files: ImportRow[]) => [`v${currentAnalysis}`, ...idsOf(files), ''].join(' ');

async function filesOf(userId: number, cui: string) {
  const files = (await periodsOf(userId, cui)).flatMap(({ imports }) => imports);
  madeOfImports(idsOf(files));
  return files;
}

/** Both sides are read in the order of the products' keys, so a look at the next ones finds the same product. */
function pricesInStep({ keys, amounts, quantities }: Trade): (key: number) => number | null {
  let next = 0;
  return (key) => {
    while ((keys[next] ?? Infinity) < key) next += 1;
    if (keys[next] !== key) return null;
    return priceOf({ amount: amounts[next] ?? 0, quantity: quantities[next] ?? 0 });
  };
}
