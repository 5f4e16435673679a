import { companyCode } from '../test/fixtures/auditFile.ts';

/**
 * The books of a wholesale company that never existed. Any document can be worked out from its number
 * alone, so a file of any size is written without holding it. Amounts are whole bani.
 */

export const ownCode = companyCode(3141592);
export const months = ['2025-01', '2025-02', '2025-03'];
export const supplierCount = 900;
export const customerCount = 3000;

export type DocumentKind = 'sale' | 'purchase' | 'delivery' | 'payment' | 'receipt' | 'stock';

/** Twenty documents that belong together: what is paid was invoiced in the same block. */
const block: DocumentKind[] = [
  ...Array<DocumentKind>(9).fill('sale'),
  ...Array<DocumentKind>(4).fill('purchase'),
  'delivery',
  ...Array<DocumentKind>(2).fill('payment'),
  ...Array<DocumentKind>(3).fill('receipt'),
  'stock',
];
/** From a payment back to the purchase that it pays, from a receipt to the sale. */
const stepsBack = { payment: 5, receipt: 16 };

export interface Document {
  kind: DocumentKind;
  number: number;
  date: string;
  partner: Partner;
  items: Item[];
  entry: EntryLine[];
}

/** A line of an invoice. */
export interface Item {
  account: string;
  description: string;
  quantity: number;
  price: number;
  net: number;
  tax: Tax;
  vat: number;
  /** In the invoice's currency; the price is too. */
  currencyNet: number;
}

/** A line of the journal: debits above zero, credits below. */
export interface EntryLine {
  account: string;
  amount: number;
  /** In euro, for what is owed or paid in euro. */
  currencyAmount?: number;
  tax?: Tax;
  vat?: number;
}

export interface Tax {
  code: string;
  percentage: number;
  description: string;
}

export const taxes = {
  purchase: { code: '301104', percentage: 19, description: 'Achiziții taxabile cu cota 19%' },
  reducedPurchase: { code: '301105', percentage: 9, description: 'Achiziții taxabile cu cota 9%' },
  unionPurchase: { code: '300801', percentage: 19, description: 'Achiziții intracomunitare 19%' },
  sale: { code: '310309', percentage: 19, description: 'Livrări taxabile cu cota 19%' },
  reducedSale: { code: '310310', percentage: 9, description: 'Livrări taxabile cu cota 9%' },
};

export interface Partner {
  /** 1 to the number of suppliers or customers. */
  number: number;
  id: string;
  name: string;
  city: string;
  country: string;
}

export function kindOf(number: number): DocumentKind {
  return block[number % block.length] ?? 'stock';
}

/** `count`: how many documents the file has; they are spread evenly over its days. */
export function documentOf(number: number, count: number): Document {
  const kind = kindOf(number);
  const date = days[Math.floor((number / count) * days.length)] ?? '';
  if (kind === 'payment' || kind === 'receipt') {
    const { partner, entry } = documentOf(number - stepsBack[kind], count);
    return { kind, number, date, partner, items: [], entry: settlement(entry) };
  }
  const random = randomOf(number);
  const partner =
    kind === 'sale' ? customer(pick(random, customerCount)) : supplier(pick(random, supplierCount));
  const rate = partner.country === 'RO' ? 1 : euroRate(date);
  const items = Array.from({ length: kind === 'stock' ? 1 : 1 + Math.floor(random() ** 2 * 7) }, () =>
    itemOf(kind, rate, random),
  );
  return { kind, number, date, partner, items, entry: entryOf(kind, items, rate) };
}

/** The National Bank's euro, more or less; one rate a month. */
export function euroRate(date: string): number {
  return { '01': 4.9751, '02': 4.9769, '03': 4.9773 }[date.slice(5, 7)] ?? 4.97;
}

function itemOf(kind: DocumentKind, rate: number, random: () => number): Item {
  const sold = kind === 'sale';
  const goods = sold || kind === 'stock' || random() < 0.7;
  const [name = '', reduced = false] = goods ? choose(random, products) : choose(random, services);
  const quantity = goods ? 1 + pick(random, 40) : 1;
  const price = goods ? 250 + pick(random, 9000) : 9000 + pick(random, 200_000);
  const currencyNet = quantity * price;
  const net = Math.round(currencyNet * rate);
  const domestic = sold ? [taxes.sale, taxes.reducedSale] : [taxes.purchase, taxes.reducedPurchase];
  const tax = rate === 1 ? (domestic[reduced ? 1 : 0] ?? taxes.sale) : taxes.unionPurchase;
  return {
    account: sold ? '707' : goods ? '371' : '628',
    description: `${name}, cod ${1000 + pick(random, 9000)}`,
    quantity,
    price,
    net,
    tax,
    vat: Math.round((net * tax.percentage) / 100),
    currencyNet,
  };
}

function entryOf(kind: DocumentKind, items: Item[], rate: number): EntryLine[] {
  const net = sum(items.map((item) => item.net));
  const vat = sum(items.map((item) => item.vat));
  const side = kind === 'sale' ? -1 : 1;
  const details = items.map((item) => ({
    account: item.account,
    amount: side * item.net,
    ...(rate === 1 ? {} : { currencyAmount: side * item.currencyNet }),
    tax: item.tax,
    vat: item.vat,
  }));
  switch (kind) {
    case 'sale':
      return [{ account: '4111', amount: net + vat }, ...details, { account: '4427', amount: -vat }];
    case 'delivery':
      // The goods have come, their invoice has not.
      return [...details, { account: '4428', amount: vat }, { account: '408', amount: -net - vat }];
    case 'stock':
      return [
        { account: '607', amount: net },
        { account: '371', amount: -net },
      ];
    default:
      if (rate === 1)
        return [...details, { account: '4426', amount: vat }, { account: '401', amount: -net - vat }];
      return [
        ...details,
        { account: '401', amount: -net, currencyAmount: -sum(items.map((item) => item.currencyNet)) },
        { account: '4426', amount: vat },
        { account: '4427', amount: -vat },
      ];
  }
}

/** Settles what an invoice's entry leaves owed. */
function settlement(invoice: EntryLine[]): EntryLine[] {
  const owed = invoice.find(({ account }) => account === '401' || account === '4111');
  if (!owed) return [];
  const inEuro = owed.currencyAmount === undefined ? {} : { currencyAmount: -owed.currencyAmount };
  const bank = owed.currencyAmount === undefined ? '5121' : '5124';
  return [
    { account: owed.account, amount: -owed.amount, ...inEuro },
    { ...owed, account: bank },
  ];
}

/** The first suppliers sell from the Union, in euro. */
export function supplier(index: number): Partner {
  const partner = romanianPartner(index, 2_000_000);
  if (index >= supplierCount / 20) return partner;
  const country = ['DE', 'HU', 'IT', 'AT'][index % 4] ?? 'DE';
  return { ...partner, id: `${country}${300_000_000 + index * 7919}`, country, city: 'Wien' };
}

export function customer(index: number): Partner {
  return romanianPartner(index, 4_000_000);
}

function romanianPartner(index: number, from: number): Partner {
  const [first = '', second = ''] = [
    firstNames[index % firstNames.length],
    lastNames[index % lastNames.length],
  ];
  return {
    number: index + 1,
    id: `00${companyCode(from + index * 131)}`,
    name: `${first} ${second} ${index % 3 === 0 ? '& Fiii ' : ''}${index % 17 === 0 ? 'SA' : 'SRL'}`,
    city: cities[index % cities.length] ?? '',
    country: 'RO',
  };
}

export const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);

/** A sequence of numbers from 0 to 1 that depends on the document's number alone. */
function randomOf(seed: number): () => number {
  let state = Math.imul(seed + 1, 0x9e3779b1) >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

const pick = (random: () => number, count: number) => Math.floor(random() * count);

function choose<T>(random: () => number, list: T[]): T | [] {
  return list[pick(random, list.length)] ?? [];
}

const days = months.flatMap((month) =>
  Array.from({ length: 28 }, (_, i) => `${month}-${String(i + 1).padStart(2, '0')}`),
);

const products: [name: string, reduced?: boolean][] = [
  ['Șurub cu cap hexagonal M8x40 zincat'],
  ['Vopsea lavabilă interior 15 l'],
  ['Cablu electric CYY-F 3x2,5 mm²'],
  ['Apă minerală plată 0,5 l', true],
  ['Adeziv pentru gresie și faianță 25 kg'],
  ['Făină albă tip 650, sac 25 kg', true],
  ['Țeavă PPR Ø 20 mm'],
  ['Mănuși de protecție mărimea 10'],
];
const services: [name: string, reduced?: boolean][] = [
  ['Servicii de transport intern'],
  ['Mentenanță sistem informatic'],
  ['Chirie spațiu depozitare'],
  ['Servicii de consultanță'],
];
const firstNames = [
  'Metal',
  'Nord',
  'Alfa',
  'Construct',
  'Agro',
  'Euro',
  'Carpați',
  'Dunărea',
  'Pro',
  'Total',
  'Mobila',
];
const lastNames = [
  'Trans',
  'Invest',
  'Distribuție',
  'Impex',
  'Comerț',
  'Instal',
  'Group',
  'Logistic',
  'Prod',
  'Serv',
];
const cities = [
  'București',
  'Cluj-Napoca',
  'Iași',
  'Timișoara',
  'Constanța',
  'Brașov',
  'Galați',
  'Târgu Mureș',
];
