import { currentYear } from '../../../utils/clock.ts';
import { invoiceRules } from '../rules/invoices.ts';
import { applyRules, type LineRule } from './lineRules.ts';
import { escaped, plain, prefixCondition, type Run } from './shared.ts';

/**
 * PLF-001 and PLF-002: what is bought from the threshold of the year up is a fixed asset (21), what costs
 * less an inventory item (303).
 */
export async function verifyPlafonObiectInventarMijlocFix(run: Run): Promise<void> {
  const threshold = await thresholdOf(run);
  const lineRules = rules.map(({ rule, account, price, title, side, advice }): LineRule => ({
    rule,
    purchases: {
      where: `${prefixCondition('line.account_id', [account])} AND ${price}`,
      parameters: [threshold.amount],
      // Equal lines of a supplier are one item.
      once: ['invoice_no', 'invoice_date', 'partner', 'description', 'unit_price', 'account_id'],
      finding: ({ invoice_no, invoice_date, description, unit_price, account_id }) => ({
        title: plain`${title}: ${description || invoice_no}`,
        details:
          escaped`Fact. ${invoice_no}/${invoice_date}: ${description}, preț ${unit_price} RON ` +
          escaped`pe cont ${account_id}. ${side} plafonul de ${threshold.text} RON => ${advice}`,
        expected: threshold.amount,
        found: unit_price,
        law: rule.laws?.[threshold.law],
      }),
    },
  }));
  await applyRules(run, lineRules);
}

const rules = [
  {
    rule: invoiceRules['PLF-001'],
    account: '303',
    price: 'line.unit_price >= ?',
    title: 'Obiect inventar peste plafonul MF',
    side: 'Peste',
    advice: 'ar trebui încadrat ca mijloc fix (cls 21)',
  },
  {
    rule: invoiceRules['PLF-002'],
    account: '21',
    price: 'line.unit_price > 0 AND line.unit_price < ?',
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
