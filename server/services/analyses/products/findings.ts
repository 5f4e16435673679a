import type {
  Margin,
  ProductAlerts,
  ProductAnalysis,
  ProductOpportunities,
} from '../../../../contract/analyses/products.ts';
import { round2 } from '../../../utils/money.ts';
import { Largest } from './largest.ts';
import { priceOf } from './lists.ts';
import type { Deal, Partner, Product, Row, Trade } from './trade.ts';

/** The name of a product is looked up at last, for the few that are shown. */
type Found<T> = Omit<T, 'name'> & { key: number };
type Alert<Kind extends keyof ProductAlerts> = Found<ProductAlerts[Kind][number]>;
type Opportunity<Kind extends keyof Omit<ProductOpportunities, 'totalEconomii'>> = Found<
  ProductOpportunities[Kind][number]
>;

/** From here on a product is worth a word, and from there on its dependence on one partner. */
const significant = 500;
const large = 5000;

/**
 * What to look at: prices, returns and VAT that stand out, partners on whom much depends, money that could be saved.
 * Wants to see every product that was bought, then every one that was sold.
 */
export function findingsAmong(sales: Trade, purchases: Trade) {
  const subCost = new Largest<Alert<'subCost'>>(50, ({ diffPct }) => -diffPct);
  const tvaInconsistent = new Largest<Alert<'tvaInconsistent'>>(50, ({ amount }) => amount);
  const dispersie = new Largest<Alert<'dispersie'>>(50, ({ factor }) => factor);
  const concentrare = new Largest<Alert<'concentrare'>>(50, ({ amount }) => amount);
  const retururi = new Largest<Alert<'retururi'>>(50, ({ rate }) => rate);
  const preturiPreferentiale = new Largest<Alert<'preturiPreferentiale'>>(50, ({ devPct }) =>
    Math.abs(devPct),
  );
  const economii = new Largest<Opportunity<'economii'>>(50, ({ saving }) => saving);
  const singleSourcing = new Largest<Opportunity<'singleSourcing'>>(50, ({ amount }) => amount);
  const clientiPierduti = new Largest<Opportunity<'clientiPierduti'>>(50, ({ amount }) => amount);
  const marja = new Largest<Found<Margin>>(100, ({ salesAmount }) => salesAmount);
  let totalEconomii = 0;
  /** Who bought nothing after this month is lost; a short time does not tell. */
  const lastOfLost = sales.months.length >= 4 ? sales.months.length - 3 : -1;

  return {
    bought(product: Product, deals: Deal[]): void {
      const { key, amount } = product;
      const suppliers = deals.filter((deal) => deal.amount > 0);
      const [only] = suppliers;
      if (only && suppliers.length === 1 && amount >= large)
        singleSourcing.add({ key, supplier: only.partner.name, amount });
      const saving = savingOn(product, suppliers);
      if (saving) {
        economii.add(saving);
        totalEconomii += saving.saving;
      }
      lookAtRates(purchases, product, 'achiziții');
    },

    /** `avgBuy` is what the same product costs to buy. */
    sold(product: Product, deals: Deal[], avgBuy: number | null): void {
      const { key, amount, lowest: pmin, highest: pmax, lines, returns: negLines } = product;
      lookForLost(product, deals);
      if (amount < significant) return;
      const avgSell = priceOf(product);
      if (avgSell !== null && avgBuy !== null && avgBuy > 0) {
        const markupPct = (avgSell / avgBuy - 1) * 100;
        if (marja.hasRoomFor(amount)) marja.add({ key, avgBuy, avgSell, markupPct, salesAmount: amount });
        if (avgSell < avgBuy * 0.98)
          subCost.add({ key, avgSell, avgBuy, diffPct: markupPct, salesAmount: amount });
      }
      lookAtRates(sales, product, 'vânzări');
      if (pmax / pmin > 1.5 && lines >= 3) dispersie.add({ key, pmin, pmax, factor: pmax / pmin, amount });
      if (lines >= 5 && negLines / lines >= 0.15)
        retururi.add({ key, negLines, lines, rate: (negLines / lines) * 100, amount });
      const main = deals.reduce((one, other) => (other.amount > one.amount ? other : one));
      if (deals.length > 1 && amount >= large && main.amount / amount >= 0.7) {
        const share = (main.amount / amount) * 100;
        concentrare.add({ key, partner: main.partner.name, share, amount });
      }
      lookAtPrices(product, deals);
    },

    list: (): Pick<ProductAnalysis, 'alerts' | 'oportunitati' | 'marja'> => ({
      alerts: {
        subCost: named(subCost, sales),
        tvaInconsistent: tvaInconsistent.list().map(({ key, ...rest }) => ({
          name: (rest.side === 'vânzări' ? sales : purchases).nameOf(key),
          ...rest,
        })),
        dispersie: named(dispersie, sales),
        concentrare: named(concentrare, sales),
        retururi: named(retururi, sales),
        preturiPreferentiale: named(preturiPreferentiale, sales),
      },
      oportunitati: {
        economii: named(economii, purchases),
        totalEconomii: round2(totalEconomii),
        singleSourcing: named(singleSourcing, purchases),
        clientiPierduti: named(clientiPierduti, sales),
      },
      marja: named(marja, sales),
    }),
  };

  /**
   * One product taxed at different rates within a month. Rates change by law, and what goes abroad or is taxed by the
   * buyer has a code of its own: neither is a mistake.
   */
  function lookAtRates(trade: Trade, product: Product, side: 'vânzări' | 'achiziții'): void {
    const { key, amount, hasRates } = product;
    if (!hasRates || amount < significant) return;
    const kinds = [...new Set(trade.rowsOf(key).map(({ kind }) => kind))].filter(({ rate }) => rate > 0);
    const rates = new Map<number, Set<number>>();
    for (const { month, rate } of kinds) rates.set(month, (rates.get(month) ?? new Set()).add(rate));
    const differing = kinds.filter(({ month }) => Number(rates.get(month)?.size) > 1);
    const taxCodes = [...new Set(differing.map(({ taxCode }) => taxCode))].sort();
    if (taxCodes.length > 0) tvaInconsistent.add({ key, taxCodes, amount, side });
  }

  /** Clients who bought in several months and then no more. */
  function lookForLost({ key }: Product, deals: Deal[]): void {
    const lost = deals.filter(
      ({ amount, last, rows }) =>
        last <= lastOfLost && rows > 1 && amount >= 1000 && clientiPierduti.hasRoomFor(amount),
    );
    if (lost.length === 0) return;
    const active = monthsByPartner(sales.rowsOf(key));
    for (const { partner, amount, last } of lost) {
      const monthsActive = active.get(partner)?.size ?? 0;
      const lastLuna = sales.months[last] ?? '';
      if (monthsActive > 1)
        clientiPierduti.add({ key, partner: partner.name, lastLuna, monthsActive, amount });
    }
  }

  /** Clients whose price is a fifth off the average. */
  function lookAtPrices(product: Product, deals: Deal[]): void {
    const { key } = product;
    const avgPrice = priceOf(product);
    if (avgPrice === null || avgPrice <= 0) return;
    const clients = deals.filter(({ amount, quantity }) => quantity > 0 && amount >= significant);
    if (clients.length < 2) return;
    for (const { partner, amount, quantity } of clients) {
      const clientPrice = amount / quantity;
      // A price of 1,20 beside 1,00 is a fifth off, whatever the division leaves.
      const devPct = round2((clientPrice / avgPrice - 1) * 100);
      if (Math.abs(devPct) < 20 || !preturiPreferentiale.hasRoomFor(Math.abs(devPct))) continue;
      preturiPreferentiale.add({ key, partner: partner.name, clientPrice, avgPrice, devPct, amount });
    }
  }
}

/** What it would have cost less, had all of it come from the cheapest supplier. */
function savingOn({ key, amount }: Product, suppliers: Deal[]): Opportunity<'economii'> | null {
  const measured = suppliers.filter(({ quantity }) => quantity > 0);
  if (measured.length < 2) return null;
  const price = ({ amount, quantity }: Deal) => amount / quantity;
  const cheapest = measured.reduce((one, other) => (price(other) < price(one) ? other : one));
  const paid = measured.reduce((sum, { amount }) => sum + amount, 0);
  const quantity = measured.reduce((sum, deal) => sum + deal.quantity, 0);
  const saving = round2(paid - quantity * price(cheapest));
  if (saving < 100) return null;
  return {
    key,
    saving,
    minSupplier: cheapest.partner.name,
    minPrice: price(cheapest),
    avgPaid: paid / quantity,
    amount,
  };
}

function monthsByPartner(rows: Row[]): Map<Partner, Set<number>> {
  const months = new Map<Partner, Set<number>>();
  for (const { partner, kind } of rows) {
    months.set(partner, (months.get(partner) ?? new Set()).add(kind.month));
  }
  return months;
}

function named<T extends { key: number }>(
  found: Largest<T>,
  trade: Trade,
): (Omit<T, 'key'> & { name: string })[] {
  return found.list().map(({ key, ...rest }) => ({ name: trade.nameOf(key), ...rest }));
}
