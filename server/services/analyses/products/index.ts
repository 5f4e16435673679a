import type { AbcClass, ProductAnalysis, ProductQuery } from '../../../../contract/analyses/products.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { getDatabase } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { round2 } from '../../../utils/money.ts';
import { periodsOf } from '../../books/index.ts';
import { findingsAmong } from './findings.ts';
import { ensureImportSums, importSums, productKey, type ImportSums } from './importSums.ts';
import { byAmount, largestPartners, productEntry, soldProducts } from './lists.ts';
import { Trade, type Product } from './trade.ts';

/**
 * What a firm sells and buys, by product, from the invoice lines of all its periods. Each import is read once, when
 * somebody first asks; `prepareProducts` does that beforehand and tells which part of it is done.
 */
export async function computeProductAnalysis(
  userId: number,
  cui: string,
  query: ProductQuery = {},
): Promise<ProductAnalysis> {
  const files = await filesOf(userId, cui);
  const isWhole = Object.values(query).every((value) => !value);
  const kept = isWhole ? await keptAnalysis(files) : null;
  if (kept) return { ...kept, cui };
  await ensureImportSums(files);
  const analysis = await analyse(files, cui, query);
  if (isWhole) await keepAnalysis(files, analysis);
  return analysis;
}

async function analyse(
  files: ImportRow[],
  cui: string,
  { cont = '', from = '', to = '', q = '', limit = '' }: ProductQuery,
): Promise<ProductAnalysis> {
  const account = cont.replace(/[^A-Za-z0-9.]/g, '');
  const isInTime = (month: string) => (!isMonth(from) || month >= from) && (!isMonth(to) || month <= to);

  const isWanted = ({ month, account: own }: { month: string; account: string }) =>
    isInTime(month) && own.startsWith(account);
  const imports: ImportSums[] = [];
  for (const { id } of files) {
    const sums = await importSums(id);
    if (sums) imports.push(sums);
    await turnOfEventLoop();
  }
  const purchases = new Trade(
    imports.map(({ purchase }) => purchase),
    isWanted,
  );
  const sales = new Trade(
    imports.map((sums) => sums.sales),
    isWanted,
  );
  await purchases.sumPartners();
  await sales.sumPartners();
  const months = [
    ...new Set(
      imports.flatMap((sums) => [...sums.sales.kinds, ...sums.purchase.kinds].map(({ month }) => month)),
    ),
  ]
    .filter(isInTime)
    .sort();

  const [clients, suppliers] = [largestPartners(sales), largestPartners(purchases)];
  const findings = findingsAmong(sales, purchases, months);
  await purchases.eachProduct((product, deals) => {
    suppliers.look(product, deals);
    findings.bought(product, deals);
  });
  const sameAmongPurchases = inStep(purchases.products);
  await sales.eachProduct((product, deals) => {
    clients.look(product, deals);
    findings.sold(product, deals, sameAmongPurchases(product));
  });

  const sold = soldProducts(sales);
  const ofClass = (wanted: AbcClass) => sold.filter(({ abc }) => abc === wanted).length;
  const search = productKey(q);
  const isFound = (product: Product) => search === '' || productKey(product.name).includes(search);
  const most = Math.min(Number.parseInt(limit, 10) > 0 ? Number.parseInt(limit, 10) : 200, 500);
  await turnOfEventLoop();
  const topSales = sold
    .filter(({ product }) => isFound(product))
    .slice(0, most)
    .map(({ product, abc }) => ({ ...productEntry(sales, product), abc }));
  await turnOfEventLoop();
  const topPurchases = byAmount(purchases.products)
    .filter(isFound)
    .slice(0, most)
    .map((product) => productEntry(purchases, product));
  await turnOfEventLoop();
  return {
    cui,
    company_name: files.at(-1)?.company_name ?? '',
    imports: files.length,
    months,
    totals: { sales: sales.total, purchases: purchases.total },
    productCounts: { sales: sales.products.length, purchases: purchases.products.length },
    topSales,
    topPurchases,
    monthlyTotals: months.map((luna) => ({
      luna,
      sales: ofMonth(sales, luna),
      purchases: ofMonth(purchases, luna),
    })),
    abc: { a: ofClass('A'), b: ofClass('B'), c: ofClass('C'), total: sold.length },
    partners: { clients: clients.list(), suppliers: suppliers.list() },
    ...findings.list(),
  };
}

/** Reads what the analysis of a firm still lacks, until nobody wants it any more. */
export async function prepareProducts(
  userId: number,
  cui: string,
  tell: (part: number) => void,
  unwanted: AbortSignal,
): Promise<void> {
  await ensureImportSums(await filesOf(userId, cui), tell, unwanted);
}

/** Raised whenever an analysis comes to say something else. */
const currentAnalysis = 1;

/** Without filters a firm's analysis stays the same until it has other periods. */
async function keptAnalysis(files: ImportRow[]): Promise<ProductAnalysis | null> {
  const kept = await getDatabase().get<{ analiza: string }>(
    'SELECT analiza FROM analize_produse WHERE import_id = ? AND importuri = ?',
    [files.at(-1)?.id ?? 0, namesOf(files)],
  );
  return kept && JSON.parse(kept.analiza);
}

async function keepAnalysis(files: ImportRow[], analysis: ProductAnalysis): Promise<void> {
  const latest = files.at(-1)?.id ?? 0;
  await getDatabase().runTransaction(async (transaction) => {
    await transaction.run('DELETE FROM analize_produse WHERE import_id = ?', [latest]);
    // Nothing is kept with an import that has gone meanwhile.
    await transaction.run(
      'INSERT INTO analize_produse (import_id, importuri, analiza) SELECT id, ?, ? FROM imports WHERE id = ?',
      [namesOf(files), JSON.stringify(analysis), latest],
    );
  });
}

const namesOf = (files: ImportRow[]) => [currentAnalysis, ...files.map(({ id }) => id)].join(' ');

async function filesOf(userId: number, cui: string) {
  return (await periodsOf(userId, cui)).flatMap(({ imports }) => imports);
}

const isMonth = (text: string) => /^\d{4}-\d\d$/.test(text);

function ofMonth({ partners }: Trade, month: string): number {
  return round2(partners.reduce((sum, { months }) => sum + (months.get(month)?.amount ?? 0), 0));
}

/** Both sides are read in the order of the products' keys, so a look at the next ones finds the same product. */
function inStep(products: Product[]): (product: Product) => Product | null {
  let next = 0;
  return ({ key }) => {
    while ((products[next]?.key ?? Infinity) < key) next += 1;
    const found = products[next];
    return found?.key === key ? found : null;
  };
}
