/*
 * Turns the figures of one side of the trade into what is shown: ABC classes, places of the
 * largest products, the full entry of one product and the entries of the largest partners. The
 * ranking works on the amounts and total that a `Trade` holds once its products have been read.
 * The partner list needs `sumMonths` first, then `largestPartners`, then a pass over the products
 * that hands each to `look`, and `list` last. A product entry reads its own rows and needs no such
 * pass.
 */
import type {
  AbcClass,
  Monthly,
  PartnerEntry,
  ProductEntry,
} from '../../../../contract/analyses/products.ts';
import { round2 } from '../../../utils/money.ts';
import { productKey } from './importSums.ts';
import { Largest } from './largest.ts';
import { noFigures } from './sideSums.ts';
import type { Deal, Partner, Product, Sum, Trade } from './trade.ts';

/** Per piece, where there is a quantity to divide by. */
export function priceOf({ amount, quantity }: Sum): number | null {
  // 30 for 4 pieces gives 7.5; a quantity of 0, or below it where returns outweigh the rest, gives
  // null.
  return quantity > 0 ? amount / quantity : null;
}

function byAmount<T extends { amount: number }>(list: readonly T[]): T[] {
  // Sorts a copy, since callers' lists stay as they are; equal amounts keep their order.
  return [...list].sort((a, b) => b.amount - a.amount);
}

/** Which products of a side are the largest: of equals those that come first. */
export function rankingOf({ amounts, total }: Trade) {
  const ascending = Float64Array.from(amounts).sort();
  let [sum, a, b] = [0, 0, 0];
  for (const amount of ascending.toReversed()) {
    // Negative amounts add nothing, so the share never falls and no "A" can follow a "B". Amounts
    // of 70, 20, 6 and 4 give shares of 0.7, 0.9 and 0.96: one "A", one "B", and the other two are
    // "C".
    sum += Math.max(0, amount);
    const share = total > 0 ? sum / total : 0;
    if (share <= 0.8 || a === 0) a += 1;
    else if (share <= 0.95) b += 1;
    else break;
  }
  /** How many are larger. */
  const rankOf = (place: number) => {
    const amount = amounts[place] ?? 0;
    let [low, high] = [0, ascending.length];
    // Ends with `low` as the number of amounts up to and including this one, so what lies above it
    // is larger.
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((ascending[middle] ?? 0) <= amount) low = middle + 1;
      else high = middle;
    }
    const larger = ascending.length - low;
    // The amount itself stands at `low - 1`; only if its neighbour below is equal are the earlier
    // equals counted, which goes through the whole list. For 5, 9, 5 the last place has one larger
    // and one earlier equal: rank 2.
    if (ascending[low - 2] !== amount) return larger;
    return larger + amounts.slice(0, place).filter((other) => other === amount).length;
  };
  return {
    /** The products that bring 80 % of the sales are "A", up to 95 % "B"; the largest is always "A". */
    classes: { a, b, c: amounts.length - a - b, total: amounts.length },
    classOf: (place: number): AbcClass => {
      const rank = rankOf(place);
      return rank < a ? 'A' : rank < a + b ? 'B' : 'C';
    },
    /** The places of the largest that count. */
    largest(most: number, counts: (place: number) => boolean): number[] {
      const largest = new Largest<{ place: number; amount: number }>(most, ({ amount }) => amount);
      for (const [place, amount] of amounts.entries()) {
        // `counts` is asked only about amounts that could still be kept.
        if (largest.hasRoomFor(amount) && counts(place)) largest.add({ place, amount });
      }
      return largest.list().map(({ place }) => place);
    },
  };
}

export function productEntry(trade: Trade, key: number): ProductEntry {
  const name = trade.nameOf(key);
  const [partners, months] = [new Map<Partner, Sum>(), trade.months.map(nothing)];
  const codes = new Set<string>();
  const all = { ...noFigures(), vat: 0 };
  for (const row of trade.rowsOf(key)) {
    add(all, row);
    all.vat += row.vat;
    all.lines += row.lines;
    all.returns += row.returns;
    // Infinity and 0 remain if no row has a price; `highest` then tells that both limits are to be
    // null.
    all.lowest = Math.min(all.lowest, row.lowest);
    all.highest = Math.max(all.highest, row.highest);
    // A `Trade` has one object for each partner id across its imports, so the object itself can be
    // the key.
    const partner = partners.get(row.partner) ?? nothing();
    partners.set(row.partner, partner);
    add(partner, row);
    const month = months[row.kind.month];
    if (month) add(month, row);
    if (row.kind.taxCode !== '') codes.add(row.kind.taxCode);
  }
  // Rounded only after adding up; the average price and the partners' shares are taken from this
  // rounded amount.
  const amount = round2(all.amount);
  return {
    key: productKey(name),
    name,
    amount,
    qty: all.quantity,
    tax: round2(all.vat),
    lines: all.lines,
    negLines: all.returns,
    avgPrice: priceOf({ amount, quantity: all.quantity }),
    pmin: all.highest > 0 ? all.lowest : null,
    pmax: all.highest > 0 ? all.highest : null,
    taxCodes: [...codes].sort(),
    partnersCount: partners.size,
    topPartners: byAmount(
      [...partners].map(([partner, sum]) => ({ name: partner.name, amount: round2(sum.amount) })),
    )
      .slice(0, 5)
      .map((partner) => ({ ...partner, share: partner.amount / (amount || 1) })),
    monthly: monthly(trade.months, months),
  };
}

/** The hundred partners with whom most was traded; `look` wants to see every product. */
export function largestPartners(trade: Trade) {
  const partners = byAmount(trade.partners.filter(({ isActive }) => isActive)).slice(0, 100);
  const bought = partners.map(() => ({
    count: 0,
    top: new Largest<Sum & { key: number }>(10, ({ amount }) => amount),
  }));
  /** By place of the partner: his own among the largest. */
  const places = new Int32Array(trade.partners.length).fill(-1);
  // Must come before the products are read, as that pass fills these sums. They stand in the order
  // of `partners`.
  const months = trade.follow(partners);
  for (const [place, partner] of partners.entries()) places[partner.place] = place;
  return {
    look({ key }: Product, deals: Deal[]): void {
      for (const { partner, amount, quantity } of deals) {
        const place = places[partner.place] ?? -1;
        const own = place < 0 ? undefined : bought[place];
        if (!own) continue;
        // A product has one deal for each partner, so this counts products.
        own.count += 1;
        // Copies the figures: the deal objects are used again for the next product.
        if (own.top.hasRoomFor(amount)) own.top.add({ key, amount, quantity });
      }
    },
    list: (): PartnerEntry[] =>
      partners.map(({ name, amount }, place) => {
        const { count = 0, top } = bought[place] ?? {};
        const ofMonths = monthly(trade.months, months[place] ?? []);
        return {
          name,
          amount,
          share: trade.total > 0 ? amount / trade.total : 0,
          productsCount: count,
          firstLuna: Object.keys(ofMonths)[0] ?? null,
          lastLuna: Object.keys(ofMonths).at(-1) ?? null,
          monthly: ofMonths,
          topProducts: (top?.list() ?? []).map((deal) => ({
            name: trade.nameOf(deal.key),
            amount: deal.amount,
            qty: deal.quantity,
            avgPrice: priceOf(deal),
            share: amount > 0 ? deal.amount / amount : 0,
          })),
        };
      }),
  };
}

/**
 * A new object each time, because `add` changes it in place.
 */
const nothing = (): Sum => ({ amount: 0, quantity: 0 });

function add(sum: Sum, { amount, quantity }: Sum): void {
  sum.amount += amount;
  sum.quantity += quantity;
}

/** Those in which something was traded. */
function monthly(months: string[], sums: Sum[]): Monthly {
  return Object.fromEntries(
    months.flatMap((month, place) => {
      const { amount = 0, quantity = 0 } = sums[place] ?? {};
      // A month whose amounts cancel out still stays if a quantity is left.
      return amount === 0 && quantity === 0 ? [] : [[month, { amount: round2(amount), qty: quantity }]];
    }),
  );
}
