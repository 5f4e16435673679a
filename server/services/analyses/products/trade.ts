import { isTaxedHere, taxCodes } from '../../../data/taxCodes.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { round2 } from '../../../utils/money.ts';
import type { SideSums } from './importSums.ts';

export interface Partner {
  name: string;
  amount: number;
  months: Map<string, Sum>;
  /** What the product that is being read came to with him. */
  deal: Deal | null;
}

export interface Sum {
  amount: number;
  quantity: number;
}

export interface Deal extends Sum {
  partner: Partner;
  /** The latest month, "YYYY-MM". */
  last: string;
  /** With one there was one month; with more there may have been several. */
  rows: number;
}

/** What rows have in common. */
interface Kind {
  month: string;
  taxCode: string;
  /** The Romanian VAT that was charged, in percent; else 0. */
  rate: number;
}

export interface Row extends Sum {
  partner: Partner;
  kind: Kind;
}

interface Part {
  sums: SideSums;
  /** None for rows that do not count. */
  kinds: (Kind | null)[];
  partners: Partner[];
}

export class Product {
  amount = 0;
  quantity = 0;
  vat = 0;
  /** Unit prices; Infinity and 0 where no line has one. */
  lowest = Infinity;
  highest = 0;
  lines = 0;
  returns = 0;
  /** The first rate of VAT that was charged, and whether there was another one. */
  rate = 0;
  hasRates = false;
  /** The same for the same product on the other side. */
  readonly key: number;
  private readonly sums: SideSums;
  private readonly place: number;

  constructor(key: number, sums: SideSums, place: number) {
    this.key = key;
    this.sums = sums;
    this.place = place;
  }

  /** Read only where somebody sees it: a large firm has hundreds of thousands of products. */
  get name(): string {
    const { names, nameEnds } = this.sums;
    return Buffer.from(names.subarray(nameEnds[this.place - 1] ?? 0, nameEnds[this.place])).toString();
  }
}

/**
 * One side of a firm's trade, its sales or its purchases: the sums of many imports side by side. A large firm has
 * millions of rows, so they are read through and never become objects all at once.
 */
export class Trade {
  /** In the order of their keys, once they have been read. */
  readonly products: Product[] = [];
  /** What they came to. */
  total = 0;
  readonly partners: Partner[];
  private readonly parts: Part[];

  constructor(imports: SideSums[], isWanted: (kind: SideSums['kinds'][number]) => boolean) {
    const partners = new Map<string, Partner>();
    this.parts = imports.map((sums) => ({
      sums,
      kinds: sums.kinds.map((kind) => (isWanted(kind) ? kindOf(kind) : null)),
      partners: sums.partners.map(({ id, name }) => {
        const partner = partners.get(id) ?? { name: id, amount: 0, months: new Map(), deal: null };
        // Months may spell it differently.
        if (name !== '' && (partner.name === id || name > partner.name)) partner.name = name;
        partners.set(id, partner);
        return partner;
      }),
    }));
    this.partners = [...partners.values()];
  }

  /** What every partner came to, month by month. */
  async sumPartners(): Promise<void> {
    for (const { sums, kinds, partners } of this.parts) {
      const months = [...new Set(kinds.flatMap((kind) => kind?.month ?? []))];
      const monthOf = Int32Array.from(kinds, (kind) => (kind ? months.indexOf(kind.month) : -1));
      const amounts = new Float64Array(partners.length * months.length);
      const quantities = new Float64Array(amounts.length);
      for (let row = 0; row < sums.amount.length; row += 1) {
        const month = monthOf[sums.kind[row] ?? 0] ?? -1;
        if (month < 0) continue;
        const place = (sums.partner[row] ?? 0) * months.length + month;
        amounts[place] = (amounts[place] ?? 0) + (sums.amount[row] ?? 0);
        quantities[place] = (quantities[place] ?? 0) + (sums.quantity[row] ?? 0);
      }
      await turnOfEventLoop();
      for (const [index, partner] of partners.entries()) {
        for (const [place, month] of months.entries()) {
          const amount = amounts[index * months.length + place] ?? 0;
          const quantity = quantities[index * months.length + place] ?? 0;
          if (amount !== 0 || quantity !== 0) addTo(partner.months, month, { amount, quantity });
          partner.amount += amount;
        }
      }
    }
    for (const partner of this.partners) partner.amount = round2(partner.amount);
  }

  /** All that is known of a product. */
  rowsOf({ key }: Product): Row[] {
    return this.parts.flatMap(({ sums, kinds, partners }) => {
      const place = placeOf(sums.keys, key);
      const rows: Row[] = [];
      if (place === null) return rows;
      const end = sums.rowEnds[place] ?? 0;
      for (let row = sums.rowEnds[place - 1] ?? 0; row < end; row += 1) {
        const kind = kinds[sums.kind[row] ?? 0];
        const partner = partners[sums.partner[row] ?? 0];
        const [amount = 0, quantity = 0] = [sums.amount[row], sums.quantity[row]];
        if (kind && partner) rows.push({ kind, partner, amount, quantity });
      }
      return rows;
    });
  }

  /** Reads all products and shows each with its deals, one for each partner, which hold until the next product. */
  async eachProduct(look: (product: Product, deals: Deal[]) => void): Promise<void> {
    const next = new Uint32Array(this.parts.length);
    const keys = Float64Array.from(this.parts, ({ sums }) => sums.keys[0] ?? Infinity);
    for (let count = 1; ; count += 1) {
      let key = Infinity;
      for (let index = 0; index < keys.length; index += 1) key = Math.min(key, keys[index] ?? key);
      if (key === Infinity) break;
      this.readProduct(key, keys, next, look);
      if (count % 1000 === 0) await turnOfEventLoop();
    }
    this.total = round2(this.products.reduce((sum, { amount }) => sum + amount, 0));
  }

  private readProduct(
    key: number,
    keys: Float64Array,
    next: Uint32Array,
    look: (product: Product, deals: Deal[]) => void,
  ): void {
    let product: Product | null = null;
    const deals: Deal[] = [];
    for (let index = 0; index < keys.length; index += 1) {
      const part = this.parts[index];
      if (keys[index] !== key || !part) continue;
      const place = next[index] ?? 0;
      next[index] = place + 1;
      const { sums, kinds, partners } = part;
      keys[index] = sums.keys[place + 1] ?? Infinity;
      const end = sums.rowEnds[place] ?? 0;
      for (let row = sums.rowEnds[place - 1] ?? 0; row < end; row += 1) {
        const kind = kinds[sums.kind[row] ?? 0];
        const partner = partners[sums.partner[row] ?? 0];
        if (!kind || !partner) continue;
        const amount = sums.amount[row] ?? 0;
        const quantity = sums.quantity[row] ?? 0;
        product ??= new Product(key, sums, place);
        addRow(product, sums, row, kind.rate);
        product.amount += amount;
        product.quantity += quantity;
        let { deal } = partner;
        if (!deal) deals.push((deal = partner.deal = { partner, amount: 0, quantity: 0, last: '', rows: 0 }));
        deal.amount += amount;
        deal.quantity += quantity;
        deal.rows += 1;
        if (kind.month > deal.last) deal.last = kind.month;
      }
    }
    if (!product) return;
    product.amount = round2(product.amount);
    for (const deal of deals) {
      deal.amount = round2(deal.amount);
      deal.partner.deal = null;
    }
    this.products.push(product);
    look(product, deals);
  }
}

/** Adds up what stands under the same name. */
export function addTo<Key>(sums: Map<Key, Sum>, key: Key, { amount, quantity }: Sum): void {
  const sum = sums.get(key);
  if (!sum) {
    sums.set(key, { amount, quantity });
    return;
  }
  sum.amount += amount;
  sum.quantity += quantity;
}

/** In a list in order. */
function placeOf(keys: Float64Array, key: number): number | null {
  let [low, high] = [0, keys.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((keys[middle] ?? 0) < key) low = middle + 1;
    else high = middle;
  }
  return keys[low] === key ? low : null;
}

function addRow(product: Product, sums: SideSums, row: number, rate: number): void {
  const lowest = sums.lowest[row] ?? 0;
  const highest = sums.highest[row] ?? 0;
  product.vat += sums.vat[row] ?? 0;
  product.lines += sums.lines[row] ?? 0;
  product.returns += sums.returns[row] ?? 0;
  if (lowest < product.lowest) product.lowest = lowest;
  if (highest > product.highest) product.highest = highest;
  if (rate > 0 && product.rate === 0) product.rate = rate;
  else if (rate > 0 && rate !== product.rate) product.hasRates = true;
}

function kindOf({ month, taxCode }: SideSums['kinds'][number]): Kind {
  const rate = isTaxedHere(taxCode) ? (taxCodes.get(taxCode)?.rate ?? 0) : 0;
  return { month, taxCode, rate };
}
