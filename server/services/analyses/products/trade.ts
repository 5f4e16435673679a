import { isTaxedHere, taxCodes } from '../../../data/taxCodes.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { placeAmong } from '../../../utils/lists.ts';
import { round2 } from '../../../utils/money.ts';
import { valueAt } from './columns.ts';
import {
  eachProductOf,
  nameAt,
  noFigures,
  readRow,
  SeveralLines,
  textOf,
  type RowFigures,
  type SideSums,
} from './sideSums.ts';

export interface Sum {
  amount: number;
  quantity: number;
}

export interface Partner {
  name: string;
  /** Among the partners of this side. */
  place: number;
  amount: number;
  /** Whether anything was traded with him in these months. */
  isActive: boolean;
}

/** What rows have in common. */
interface Kind {
  /** Its place among the months. */
  month: number;
  taxCode: string;
  /** The Romanian VAT that was charged, in percent; else 0. */
  rate: number;
}

/** What a product came to with a partner in a month of an import. */
export interface Row extends RowFigures {
  partner: Partner;
  kind: Kind;
  vat: number;
}

/** What a product comes to. */
export class Product implements RowFigures {
  key = 0;
  amount = 0;
  quantity = 0;
  lines = 0;
  returns = 0;
  lowest = Infinity;
  highest = 0;
  /** The latest rate of VAT that was charged, and whether there was another one. */
  rate = 0;
  hasRates = false;

  begin(): void {
    this.amount = 0;
    this.quantity = 0;
    this.lines = 0;
    this.returns = 0;
    this.lowest = Infinity;
    this.highest = 0;
    this.rate = 0;
    this.hasRates = false;
  }

  add({ amount, quantity, lines, returns, lowest, highest }: RowFigures): void {
    this.amount += amount;
    this.quantity += quantity;
    this.lines += lines;
    this.returns += returns;
    this.lowest = Math.min(this.lowest, lowest);
    this.highest = Math.max(this.highest, highest);
  }

  addRate(rate: number): void {
    if (this.rate > 0) this.hasRates = true;
    this.rate = rate;
  }
}

/** What it comes to with one partner. */
export interface Deal extends Sum {
  partner: Partner;
  /** The place of the latest month. */
  last: number;
  /** With one there was one month; with more there may have been several. */
  rows: number;
}

/** The sums of one or several imports, and who and what their numbers stand for here. */
interface Part {
  sums: SideSums;
  /** None for rows that do not count. */
  kinds: (Kind | null)[];
  partners: Partner[];
  /** By product, where its rows end. */
  rowEnds: () => Int32Array;
}

/**
 * One side of a firm's trade, its sales or its purchases: the sums of its imports side by side. A large firm has
 * millions of rows and hundreds of thousands of products, so they are read through and never become objects all at
 * once.
 */
export class Trade {
  /** Once they have been read: the products in the order of their keys, and what each came to. */
  readonly keys: number[] = [];
  readonly amounts: number[] = [];
  readonly quantities: number[] = [];
  total = 0;
  readonly months: string[];
  readonly partners: Partner[] = [];
  private readonly parts: Part[];
  /** By partner: his months, if somebody wants to know them. */
  private readonly followed: (Sum[] | null)[];

  /** Of these months, in their order, and of the accounts that begin so. */
  constructor(imports: SideSums[], months: string[], account: string) {
    this.months = months;
    const places = new Map(months.map((month, place) => [month, place]));
    const partners = new Map<string, Partner>();
    this.parts = imports.map((sums) => ({
      sums,
      kinds: sums.kinds.map((kind) => {
        const month = places.get(kind.month);
        return month !== undefined && kind.account.startsWith(account) ? kindOf(kind.taxCode, month) : null;
      }),
      partners: sums.partners.map(({ id, name }) => {
        let partner = partners.get(id);
        if (!partner) {
          partner = { name: id, place: partners.size, amount: 0, isActive: false };
          partners.set(id, partner);
          this.partners.push(partner);
        }
        // Months may spell it differently.
        if (name !== '' && (partner.name === id || name > partner.name)) partner.name = name;
        return partner;
      }),
      rowEnds: rowEndsOf(sums),
    }));
    this.followed = this.partners.map(() => null);
  }

  /** What each month came to; and each partner, who keeps it. */
  async sumMonths(): Promise<number[]> {
    const months = new Float64Array(this.months.length);
    const amounts = new Float64Array(this.partners.length);
    const active = new Uint8Array(this.partners.length);
    for (const part of this.parts) {
      const { amount, quantity, partner, kind } = part.sums;
      const [monthOf, placeOf] = [monthsOfKinds(part), placesOfPartners(part)];
      for (let row = 0; row < amount.values.length; row += 1) {
        const month = monthOf[kind.values[row] ?? 0] ?? -1;
        if (month < 0) continue;
        const own = valueAt(amount, row);
        const place = placeOf[partner.values[row] ?? 0] ?? 0;
        if (own !== 0 || quantity.values[row] !== 0) active[place] = 1;
        amounts[place] = (amounts[place] ?? 0) + own;
        months[month] = (months[month] ?? 0) + own;
      }
      await turnOfEventLoop();
    }
    for (const partner of this.partners) {
      partner.amount = round2(amounts[partner.place] ?? 0);
      partner.isActive = active[partner.place] === 1;
    }
    return Array.from(months, round2);
  }

  /** These partners' months are added up while the products are read. */
  follow(partners: Partner[]): Sum[][] {
    const sums = partners.map(() => this.months.map((): Sum => ({ amount: 0, quantity: 0 })));
    for (const [index, { place }] of partners.entries()) this.followed[place] = sums[index] ?? null;
    return sums;
  }

  nameOf(key: number): string {
    for (const { sums } of this.parts) {
      const place = placeOf(sums.key.values, key);
      if (place !== null) return nameAt(sums, place);
    }
    return '';
  }

  /** The products whose names contain it, in whatever letters. */
  async productsCalled(text: string): Promise<Set<number>> {
    const found = new Set<number>();
    // Plain letters are the same byte in whatever encoding, and this one is read in no time.
    const encoding = /^[ -~]*$/.test(text) ? 'latin1' : 'utf8';
    for (const { sums } of this.parts) {
      const names = textOf(sums.names, encoding).toLowerCase();
      let [place, end] = [0, names.indexOf('\n')];
      for (let at = names.indexOf(text); at >= 0; at = names.indexOf(text, end)) {
        for (; end < at; place += 1) end = names.indexOf('\n', end + 1);
        found.add(valueAt(sums.key, place));
      }
      await turnOfEventLoop();
    }
    return found;
  }

  /** All that is known of a product. */
  rowsOf(key: number): Row[] {
    return this.parts.flatMap(({ sums, kinds, partners, rowEnds }) => {
      const place = placeOf(sums.key.values, key);
      const rows: Row[] = [];
      if (place === null) return rows;
      const end = rowEnds()[place] ?? 0;
      for (let row = rowEnds()[place - 1] ?? 0; row < end; row += 1) {
        const kind = kinds[sums.kind.values[row] ?? 0];
        const partner = partners[sums.partner.values[row] ?? 0];
        if (!kind || !partner) continue;
        const own = { kind, partner, vat: valueAt(sums.vat, row), ...noFigures() };
        readRow(sums, row, placeOf(sums.several.values, row) ?? -1, own);
        rows.push(own);
      }
      return rows;
    });
  }

  /** Reads what all products came to, and nothing else. */
  async sumProducts(): Promise<void> {
    const readers = this.parts.map((part) => new PartReader(part, this.followed));
    let sum: number | null = null;
    await eachProductOf(
      this.parts.map(({ sums }) => sums),
      (index, _place, start, end) => {
        const own = readers[index]?.amountOf(start, end) ?? null;
        if (own !== null) sum = (sum ?? 0) + own;
      },
      (key) => {
        if (sum !== null) {
          this.keys.push(key);
          this.amounts.push(round2(sum));
        }
        sum = null;
      },
    );
    this.total = round2(this.amounts.reduce((all, amount) => all + amount, 0));
  }

  /** Reads all products and shows each with its deals, one for each partner; both hold until the next product. */
  async eachProduct(look: (product: Product, deals: Deal[]) => void): Promise<void> {
    const [product, deals] = [new Product(), new Deals(this.partners)];
    const readers = this.parts.map((part) => new PartReader(part, this.followed));
    await eachProductOf(
      this.parts.map(({ sums }) => sums),
      (index, _place, start, end) => readers[index]?.read(start, end, product, deals),
      (key) => {
        if (product.lines === 0) return;
        product.key = key;
        product.amount = round2(product.amount);
        this.keys.push(key);
        this.amounts.push(product.amount);
        this.quantities.push(product.quantity);
        look(product, deals.ended());
        product.begin();
      },
    );
    this.total = round2(this.amounts.reduce((sum, amount) => sum + amount, 0));
  }
}

/** Reads the rows of one part in their order: millions, so it makes nothing of them on the way. */
class PartReader {
  private readonly sums: SideSums;
  private readonly several: SeveralLines;
  private readonly months: Int32Array;
  private readonly rates: Float64Array;
  private readonly places: Int32Array;
  private readonly followed: (Sum[] | null)[];

  constructor(part: Part, followed: (Sum[] | null)[]) {
    this.sums = part.sums;
    this.several = new SeveralLines(part.sums);
    this.months = monthsOfKinds(part);
    this.rates = Float64Array.from(part.kinds, (kind) => kind?.rate ?? 0);
    this.places = placesOfPartners(part);
    this.followed = followed;
  }

  /** Null where no row counts. */
  amountOf(start: number, end: number): number | null {
    const { kind, amount } = this.sums;
    let sum: number | null = null;
    for (let row = start; row < end; row += 1) {
      if ((this.months[kind.values[row] ?? 0] ?? -1) >= 0) sum = (sum ?? 0) + valueAt(amount, row);
    }
    return sum;
  }

  read(start: number, end: number, product: Product, deals: Deals): void {
    const { sums, months, rates, places, followed } = this;
    const [kinds, partners] = [sums.kind.values, sums.partner.values];
    let [amount, quantity, lines, returns, lowest, highest] = [0, 0, 0, 0, Infinity, 0];
    for (let row = start; row < end; row += 1) {
      const several = this.several.placeOf(row);
      const kind = kinds[row] ?? 0;
      const month = months[kind] ?? -1;
      if (month < 0) continue;
      const ownAmount = valueAt(sums.amount, row);
      const ownQuantity = valueAt(sums.quantity, row);
      amount += ownAmount;
      quantity += ownQuantity;
      if (several >= 0) {
        lines += valueAt(sums.lines, several);
        returns += valueAt(sums.returns, several);
        lowest = Math.min(lowest, valueAt(sums.lowest, several));
        highest = Math.max(highest, valueAt(sums.highest, several));
      } else {
        lines += 1;
        if (ownAmount < 0 || ownQuantity < 0) returns += 1;
        else if (ownAmount > 0 && ownQuantity > 0) {
          const price = ownAmount / ownQuantity;
          if (price < lowest) lowest = price;
          if (price > highest) highest = price;
        }
      }
      const rate = rates[kind] ?? 0;
      if (rate > 0 && rate !== product.rate) product.addRate(rate);
      const partner = places[partners[row] ?? 0] ?? 0;
      deals.add(partner, month, ownAmount, ownQuantity);
      const ofMonth = followed[partner]?.[month];
      if (!ofMonth) continue;
      ofMonth.amount += ownAmount;
      ofMonth.quantity += ownQuantity;
    }
    product.add({ amount, quantity, lines, returns, lowest, highest });
  }
}

/** The deals of one product after the other, in the same few objects. */
class Deals {
  private readonly partners: Partner[];
  private readonly all: Deal[] = [];
  private count = 0;
  /** How many there were of the products before. */
  private before = 0;
  /** By partner: how many deals there were before his latest one. */
  private readonly latest: Int32Array;

  constructor(partners: Partner[]) {
    this.partners = partners;
    this.latest = new Int32Array(partners.length).fill(-1);
  }

  add(partner: number, month: number, amount: number, quantity: number): void {
    const place = (this.latest[partner] ?? -1) - this.before;
    const deal = (place >= 0 ? this.all[place] : undefined) ?? this.begin(partner);
    deal.amount += amount;
    deal.quantity += quantity;
    deal.rows += 1;
    if (month > deal.last) deal.last = month;
  }

  /** Those of the product that has been read; the next one begins. */
  ended(): Deal[] {
    const list = this.all.slice(0, this.count);
    for (const deal of list) deal.amount = round2(deal.amount);
    this.before += this.count;
    this.count = 0;
    return list;
  }

  private begin(place: number): Deal {
    const partner = this.partners[place] as Partner;
    this.latest[place] = this.before + this.count;
    let deal = this.all[this.count];
    if (!deal) this.all.push((deal = { partner, amount: 0, quantity: 0, last: 0, rows: 0 }));
    this.count += 1;
    deal.partner = partner;
    deal.amount = 0;
    deal.quantity = 0;
    deal.last = 0;
    deal.rows = 0;
    return deal;
  }
}

const monthsOfKinds = ({ kinds }: Part) => Int32Array.from(kinds, (kind) => kind?.month ?? -1);
const placesOfPartners = ({ partners }: Part) => Int32Array.from(partners, ({ place }) => place);

/** Added up when somebody looks for single products. */
function rowEndsOf({ rows: { values } }: SideSums): () => Int32Array {
  let ends: Int32Array | undefined;
  return () => {
    if (!ends) {
      let end = 0;
      ends = new Int32Array(values.length);
      for (let place = 0; place < ends.length; place += 1) ends[place] = end += values[place] ?? 0;
    }
    return ends;
  };
}

/** In a list in order. */
export function placeOf(list: ArrayLike<number>, value: number): number | null {
  const place = placeAmong(list, value);
  return list[place] === value ? place : null;
}

function kindOf(taxCode: string, month: number): Kind {
  const rate = isTaxedHere(taxCode) ? (taxCodes.get(taxCode)?.rate ?? 0) : 0;
  return { month, taxCode, rate };
}
