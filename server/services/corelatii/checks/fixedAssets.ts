/*
 * Reports purchase lines whose unit price in lei lies on the wrong side of the legal threshold
 * between inventory items and fixed assets. The threshold in force at the period's end is looked
 * up once, and each entry of the `rules` table becomes a line rule that `applyRules` runs. The
 * price is worked out twice, in SQL to select lines and in TypeScript to word the finding, so the
 * two formulas must change together. For assets below the threshold a second query excuses lines
 * that accompany a dearer one.
 */
import { inForce, legalLimits, newerLaw } from '../../../data/legalLimits.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import { applyRules, type InvoiceLine, type LineRule } from './lineRules.ts';
import { periodOf } from './figures.ts';
import {
  dated,
  figure,
  markup,
  optional,
  placeholders,
  prefixCondition,
  rulesOf,
  text,
  type Run,
} from './shared.ts';

const { fixedAsset } = legalLimits;

export const assetRules = rulesOf({
  'PLF-001': {
    finds:
      'Bunuri înregistrate ca obiecte de inventar, deși valoarea lor trece de plafonul mijloacelor fixe.',
    category: 'Erori contabile',
    status: 'avertisment',
    law: fixedAsset.law,
  },
  'PLF-002': {
    finds: 'Bunuri înregistrate ca mijloace fixe, deși valoarea lor este sub plafon.',
    category: 'Erori contabile',
    status: 'avertisment',
    law: fixedAsset.law,
  },
});

/**
 * PLF-001 and PLF-002: what is bought from the threshold of the period's end up is a fixed asset (21), what costs
 * less an inventory item (303).
 */
export async function verifyPlafonObiectInventarMijlocFix(run: Run): Promise<void> {
  // One threshold serves the whole file: a period from December 2025 to January 2026 is judged by
  // January's law, even for December's invoices.
  const { end } = await periodOf(run);
  const threshold = inForce(fixedAsset, end) ?? 0;
  const law = newerLaw(fixedAsset, end);
  // `rules` stands further down the module; it is read here only when the check runs, after the
  // module has loaded. Each `isOff` holds exactly one `?`, which the single parameter fills.
  const lineRules = rules.map(({ rule, account, isOff, parts, title, side, advice }): LineRule => ({
    rule,
    purchases: {
      where: `${prefixCondition('line.account_id', [account])} AND ${isOff}`,
      parameters: [threshold],
      // Equal lines of a supplier are one item.
      once: ['invoice_no', 'invoice_date', 'partner', 'description', 'unit_price', 'account_id'],
      explained: parts ? (lines) => partsOfAssets(run, lines, threshold) : undefined,
      finding(line) {
        const { invoice_no, invoice_date, description, account_id } = line;
        // Rounding serves the message and the value found; the comparison was already made in SQL
        // on the unrounded price.
        const inLei = round2(priceOf(line));
        return {
          title: text`${title}: ${description || invoice_no}`,
          details:
            markup`Fact. ${dated(invoice_no, invoice_date)}: ${optional('', description, ', ')}preț ${inLei} RON ` +
            markup`pe cont ${account_id}. ${side} plafonul de ${figure(threshold)} RON => ${advice}`,
          expected: threshold,
          found: inLei,
          law: law && `${law} — plafon ${figure(threshold)} RON`,
        };
      },
    },
  }));
  await applyRules(run, lineRules);
}

/** A unit price is in the invoice's currency, an amount in lei. */
const price = `CASE WHEN UPPER(line.currency_code) IN ('', 'RON') OR line.quantity = 0 THEN line.unit_price
  ELSE line.amount / line.quantity END`;

/**
 * For 2 pieces at 600 EUR with an amount of 6000 lei this gives 3000. A quantity of 0 cannot
 * divide the amount, so the written price is taken as it is.
 */
function priceOf({ currency_code, quantity, unit_price, amount }: InvoiceLine): number {
  const isInLei = ['', 'RON'].includes(currency_code.toUpperCase());
  return isInLei || quantity === 0 ? unit_price : amount / quantity;
}

/** Transport and installation belong to the asset that stands on the same account of the invoice. */
async function partsOfAssets({ db }: Run, lines: InvoiceLine[], threshold: number) {
  // The account is compared whole, so an asset on 2131 does not excuse a cheap line on 214 of the
  // same invoice.
  const keyOf = ({ invoice_id, account_id }: Pick<InvoiceLine, 'invoice_id' | 'account_id'>) =>
    `${invoice_id} ${account_id}`;
  const withAsset = new Set<string>();
  for await (const ids of slicesInTurns(new Set(lines.map(({ invoice_id }) => invoice_id)))) {
    // The ids fill the list first and the threshold the last `?`; the parameters must keep that
    // order.
    const assets = await db.all<Pick<InvoiceLine, 'invoice_id' | 'account_id'>>(
      `SELECT DISTINCT invoice_id, account_id FROM purchase_invoice_lines AS line
       WHERE invoice_id IN (${placeholders(ids)}) AND ${price} >= ?`,
      [...ids, threshold],
    );
    for (const asset of assets) withAsset.add(keyOf(asset));
  }
  return (line: InvoiceLine) => withAsset.has(keyOf(line));
}

/**
 * A price equal to the threshold is wrong on 303 and right on 21, hence `>=` in one rule and `<`
 * in the other. Lines priced 0 or less are no asset below the threshold. The conditions are built
 * while the module loads, so `price` and `assetRules` have to be declared above.
 */
const rules = [
  {
    rule: assetRules['PLF-001'],
    account: '303',
    isOff: `${price} >= ?`,
    parts: false,
    title: 'Obiect inventar peste plafonul MF',
    side: 'Peste',
    advice: 'ar trebui încadrat ca mijloc fix (cls 21)',
  },
  {
    rule: assetRules['PLF-002'],
    account: '21',
    isOff: `${price} > 0 AND ${price} < ?`,
    parts: true,
    title: 'Mijloc fix sub plafonul OI',
    side: 'Sub',
    advice: 'ar trebui încadrat ca obiect de inventar (303)',
  },
];
