import type { Database } from '../../../config/database.ts';
import { currentYear } from '../../../utils/clock.ts';
import type { Results } from '../results.ts';
import {
  escaped,
  firstOf,
  invoiceKinds,
  plain,
  prefixCondition,
  report,
  slices,
  supplierNames,
} from './shared.ts';

/**
 * PLF-001 and PLF-002: what is bought from the threshold of the year up is a fixed asset (21), what costs
 * less an inventory item (303).
 */
export async function verifyPlafonObiectInventarMijlocFix(
  db: Database,
  importId: number,
  results: Results,
): Promise<void> {
  const threshold = await thresholdOf(db, importId);
  const purchases = await doubtfulPurchases(db, importId, threshold.amount, results);
  for (const { code, account, title, side, advice } of rules) {
    report(results, {
      code,
      category: 'Erori contabile',
      status: 'avertisment',
      law: threshold.law,
      findings: purchases
        .filter(({ account_id }) => account_id.startsWith(account))
        .map(({ invoice_no, invoice_date, description, unit_price, account_id }) => ({
          title: plain`${title}: ${description || invoice_no}`,
          details:
            escaped`Fact. ${invoice_no}/${invoice_date}: ${description}, preț ${unit_price} RON ` +
            escaped`pe cont ${account_id}. ${side} plafonul de ${threshold.text} RON => ${advice}`,
          expected: threshold.amount,
          found: unit_price,
        })),
    });
  }
}

const rules = [
  {
    code: 'PLF-001',
    account: '303',
    title: 'Obiect inventar peste plafonul MF',
    side: 'Peste',
    advice: 'ar trebui încadrat ca mijloc fix (cls 21)',
  },
  {
    code: 'PLF-002',
    account: '21',
    title: 'Mijloc fix sub plafonul OI',
    side: 'Sub',
    advice: 'ar trebui încadrat ca obiect de inventar (303)',
  },
];

/** The end of the period decides, not the day of the verification. */
async function thresholdOf(db: Database, importId: number) {
  const period = await db.get<{ period_end_year: number | null }>(
    'SELECT period_end_year FROM imports WHERE id = ?',
    [importId],
  );
  return (period?.period_end_year || currentYear()) >= 2026 ? from2026 : until2025;
}

const until2025 = {
  amount: 2500,
  text: '2.500',
  law: 'OMFP 1802/2014 - Definiție imobilizări corporale',
};
const from2026 = {
  amount: 5000,
  text: '5.000',
  law: 'OG 16/2022 art. I pct. 2 (modificare Legea 15/1994) — plafon 5.000 RON din 2026',
};

interface PurchasedItem {
  invoice_no: string;
  invoice_date: string | null;
  supplier: string | undefined;
  description: string | null;
  unit_price: number;
  account_id: string;
}

/** Inventory items from the threshold up and fixed assets below it; equal lines of a supplier count once. */
async function doubtfulPurchases(
  db: Database,
  importId: number,
  threshold: number,
  results: Results,
): Promise<PurchasedItem[]> {
  const names = await supplierNames(db, importId, results);
  const isNew = firstOf<PurchasedItem>([
    'invoice_no',
    'invoice_date',
    'supplier',
    'description',
    'unit_price',
    'account_id',
  ]);
  const items: PurchasedItem[] = [];
  for await (const lines of slices<PurchasedItem & { supplier_id: string }>(db, importId, {
    select: `invoice.invoice_no, invoice.invoice_date, invoice.supplier_id,
      line.description, line.unit_price, line.account_id`,
    from: invoiceKinds.purchase.lines,
    join: invoiceKinds.purchase.ofLine,
    where: `${prefixCondition('line.account_id', ['303'])} AND line.unit_price >= ?
      OR ${prefixCondition('line.account_id', ['21'])} AND line.unit_price > 0 AND line.unit_price < ?`,
    parameters: [threshold, threshold],
  })) {
    items.push(...lines.map((line) => ({ ...line, supplier: names.get(line.supplier_id) })).filter(isNew));
  }
  return items;
}
