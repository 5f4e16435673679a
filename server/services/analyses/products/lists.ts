import type {
  AbcClass,
  Monthly,
  PartnerEntry,
  ProductEntry,
} from '../../../../contract/analyses/products.ts';
import { round2 } from '../../../utils/money.ts';
import { productKey } from './importSums.ts';
import { Largest } from './largest.ts';
import { addTo, type Deal, type Partner, type Product, type Sum, type Trade } from './trade.ts';

/** Per piece, where there is a quantity to divide by. */
export function priceOf({ amount, quantity }: Sum): number | null {
  return quantity > 0 ? amount / quantity : null;
}

export function byAmount<T extends { amount: number }>(list: readonly T[]): T[] {
  return [...list].sort((a, b) => b.amount - a.amount);
}

/** The products that bring 80 % of the sales are "A", up to 95 % "B"; the largest is always "A". */
export function soldProducts({ products, total }: Trade): { product: Product; abc: AbcClass }[] {
  let sum = 0;
  return byAmount(products).map((product, index) => {
    sum += Math.max(0, product.amount);
    const share = total > 0 ? sum / total : 0;
    return { product, abc: index === 0 || share <= 0.8 ? 'A' : share <= 0.95 ? 'B' : 'C' };
  });
}

export function productEntry(trade: Trade, product: Product): ProductEntry {
  const [partners, months] = [new Map<Partner, Sum>(), new Map<string, Sum>()];
  const taxCodes = new Set<string>();
  for (const row of trade.rowsOf(product)) {
    addTo(partners, row.partner, row);
    addTo(months, row.kind.month, row);
    if (row.kind.taxCode !== '') taxCodes.add(row.kind.taxCode);
  }
  const { name, amount, quantity, vat, lines, returns, lowest, highest } = product;
  return {
    key: productKey(name),
    name,
    amount,
    qty: quantity,
    tax: round2(vat),
    lines,
    negLines: returns,
    avgPrice: priceOf(product),
    pmin: highest > 0 ? lowest : null,
    pmax: highest > 0 ? highest : null,
    taxCodes: [...taxCodes].sort(),
    partnersCount: partners.size,
    topPartners: byAmount(
      [...partners].map(([partner, sum]) => ({ name: partner.name, amount: round2(sum.amount) })),
    )
      .slice(0, 5)
      .map((partner) => ({ ...partner, share: partner.amount / (amount || 1) })),
    monthly: monthly(months),
  };
}

/** The hundred partners with whom most was traded; `look` wants to see every product. */
export function largestPartners(trade: Trade) {
  const partners = byAmount(trade.partners.filter(({ months }) => months.size > 0)).slice(0, 100);
  const bought = new Map(partners.map((partner) => [partner, { count: 0, top: largestDeals() }]));
  return {
    look(product: Product, deals: Deal[]): void {
      for (const { partner, amount, quantity } of deals) {
        const own = bought.get(partner);
        if (!own) continue;
        own.count += 1;
        own.top.add({ product, amount, quantity });
      }
    },
    list: (): PartnerEntry[] =>
      partners.map((partner) => {
        const { name, amount } = partner;
        const { count = 0, top = largestDeals() } = bought.get(partner) ?? {};
        const months = monthly(partner.months);
        return {
          name,
          amount,
          share: trade.total > 0 ? amount / trade.total : 0,
          productsCount: count,
          firstLuna: Object.keys(months)[0] ?? null,
          lastLuna: Object.keys(months).at(-1) ?? null,
          monthly: months,
          topProducts: top.list().map((deal) => ({
            name: deal.product.name,
            amount: deal.amount,
            qty: deal.quantity,
            avgPrice: priceOf(deal),
            share: amount > 0 ? deal.amount / amount : 0,
          })),
        };
      }),
  };
}

const largestDeals = () => new Largest<Sum & { product: Product }>(10, ({ amount }) => amount);

/** In order. */
function monthly(months: Map<string, Sum>): Monthly {
  return Object.fromEntries(
    [...months]
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([month, { amount, quantity }]) => [month, { amount: round2(amount), qty: quantity }]),
  );
}
