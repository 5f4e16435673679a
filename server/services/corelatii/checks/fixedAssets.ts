import { currentYear } from '../../../utils/clock.ts';
import { round2 } from '../../../utils/money.ts';
import { invoiceRules } from '../rules/invoices.ts';
import { applyRules, type InvoiceLine, type LineRule } from './lineRules.ts';
import { escaped, placeholders, plain, prefixCondition, slicesOf, type Run } from './shared.ts';

/**
 * PLF-001 and PLF-002: what is bought from the threshold of the year up is a fixed asset (21), what costs
 * less an inventory item (303).
 */
export async function verifyPlafonObiectInventarMijlocFix(run: Run): Promise<void> {
  const threshold = await thresholdOf(run);
  const lineRules = rules.map(({ rule, account, isOff, parts, title, side, advice }): LineRule => ({
    rule,
    purchases: {
      where: `${prefixCondition('line.account_id', [account])} AND ${isOff}`,
      parameters: [threshold.amount],
      // Equal lines of a supplier are one item.
      once: ['invoice_no', 'invoice_date', 'partner', 'description', 'unit_price', 'account_id'],
      explained: parts ? (lines) => partsOfAssets(run, lines, threshold.amount) : undefined,
      finding(line) {
        const { invoice_no, invoice_date, description, account_id } = line;
        const inLei = round2(priceOf(line));
        return {
          title: plain`${title}: ${description || invoice_no}`,
          details:
            escaped`Fact. ${invoice_no}/${invoice_date}: ${description}, preț ${inLei} RON ` +
            escaped`pe cont ${account_id}. ${side} plafonul de ${threshold.text} RON => ${advice}`,
          expected: threshold.amount,
          found: inLei,
          law: rule.laws?.[threshold.law],
        };
      },
    },
  }));
  await applyRules(run, lineRules);
}

/** A unit price is in the invoice's currency, an amount in lei. */
const price = `CASE WHEN UPPER(line.currency_code) IN ('', 'RON') OR line.quantity = 0 THEN line.unit_price
  ELSE line.amount / line.quantity END`;

function priceOf({ currency_code, quantity, unit_price, amount }: InvoiceLine): number {
  const isInLei = ['', 'RON'].includes(currency_code.toUpperCase());
  return isInLei || quantity === 0 ? unit_price : amount / quantity;
}

/** Transport and installation belong to the asset that stands on the same account of the invoice. */
async function partsOfAssets({ db }: Run, lines: InvoiceLine[], threshold: number) {
  const keyOf = ({ invoice_id, account_id }: Pick<InvoiceLine, 'invoice_id' | 'account_id'>) =>
    `${invoice_id} ${account_id}`;
  const withAsset = new Set<string>();
  for (const ids of slicesOf([...new Set(lines.map(({ invoice_id }) => invoice_id))], 500)) {
    const assets = await db.all<Pick<InvoiceLine, 'invoice_id' | 'account_id'>>(
      `SELECT DISTINCT invoice_id, account_id FROM purchase_invoice_lines AS line
       WHERE invoice_id IN (${placeholders(ids)}) AND ${price} >= ?`,
      [...ids, threshold],
    );
    for (const asset of assets) withAsset.add(keyOf(asset));
  }
  return (line: InvoiceLine) => withAsset.has(keyOf(line));
}

const rules = [
  {
    rule: invoiceRules['PLF-001'],
    account: '303',
    isOff: `${price} >= ?`,
    parts: false,
    title: 'Obiect inventar peste plafonul MF',
    side: 'Peste',
    advice: 'ar trebui încadrat ca mijloc fix (cls 21)',
  },
  {
    rule: invoiceRules['PLF-002'],
    account: '21',
    isOff: `${price} > 0 AND ${price} < ?`,
    parts: true,
    title: 'Mijloc fix sub plafonul OI',
    side: 'Sub',
    advice: 'ar trebui încadrat ca obiect de inventar (303)',
  },
];

/** The end of the period decides, not the day of the verification. */
async function thresholdOf({ db, importId }: Run) {
  const period = await db.get<{ period_end_year: number | null }>(
    'SELECT period_end_year FROM imports WHERE id = ?',
    [importId],
  );
  return (period?.period_end_year || currentYear()) >= 2026 ? from2026 : until2025;
}

const until2025 = { amount: 2500, text: '2.500', law: 'until2025' };
const from2026 = { amount: 5000, text: '5.000', law: 'from2026' };
