import { afterAll, beforeAll, beforeEach, expect, it, test } from 'vitest';
import { believableOrders, startEmag, type EmagOrder } from '../../../test/peers/emag.ts';
import type { PeerFault } from '../../../test/peers/peer.ts';
import { settings } from '../../config/settings.ts';
import { fetchFinalizedOrders, normalizeOrder, testConnection } from './emagApi.ts';

let emag: Awaited<ReturnType<typeof startEmag>>;
const access = { user: 'vanzator', pass: 'parola' };

beforeAll(async () => {
  emag = await startEmag();
  settings.outside.emagRo = emag.url;
});
beforeEach(() => {
  Object.assign(emag, { fault: null, nextFaults: [], asked: [], ordersOf: believableOrders });
  settings.outside.timeoutScale = 1;
});
afterAll(() => emag.close());

const ordersOn = (dates: string[], more: object = {}): EmagOrder[] =>
  dates.map((date, id) => ({
    id,
    date,
    status: 4,
    products: [{ quantity: 1, sale_price: 10, vat: 21 }],
    ...more,
  }));

it('reads a month to its end and lists the invoiced orders, newest first', async () => {
  const month = await fetchFinalizedOrders({ ...access, platform: 'de', year: '2025', month: 12 });
  expect(month).toMatchObject({ period: '12/2025', totalOrders: 93, withInvoice: 62, withoutInvoice: 31 });
  expect(month.orders).toHaveLength(62);
  expect([month.orders[0]?.date, month.orders.at(-1)?.date]).toEqual([
    '2025-12-31 13:15:00',
    '2025-12-01 09:15:00',
  ]);
  const whole = await fetchFinalizedOrders({ ...access, year: 2025, month: 12, onlyWithInvoice: false });
  expect(whole.orders).toHaveLength(93);
  expect(whole.totals.gross).toBeGreaterThan(month.totals.gross);

  emag.ordersOf = () => ordersOn(Array<string>(100).fill('2024-02-29 23:59:59'));
  emag.asked = [];
  const leapYear = await fetchFinalizedOrders({ ...access, year: 2024, month: 2, onlyWithInvoice: false });
  expect(leapYear.totals).toEqual({ net: 1000, vat: 210, gross: 1210 });
  expect(emag.asked.map(({ json }) => json)).toEqual(
    [1, 2].map((currentPage) => ({
      status: 4,
      createdAfter: '2024-02-01 00:00:00',
      createdBefore: '2024-02-29 23:59:59',
      currentPage,
      itemsPerPage: 100,
    })),
  );
});

it('tells of a month that has more orders than it reads', async () => {
  const orders = ordersOn(Array<string>(20_050).fill('2025-01-01 10:00:00'));
  emag.ordersOf = () => orders;
  expect(await fetchFinalizedOrders({ ...access, year: 2025, month: 1 })).toMatchObject({
    totalOrders: 20_000,
    hasMore: true,
  });
  emag.ordersOf = () => orders.slice(0, 150);
  expect(await fetchFinalizedOrders({ ...access, year: 2025, month: 1 })).toMatchObject({ hasMore: false });
});

test('the amounts of an order are those of what was sold, discounted and shipped', () => {
  const products = [
    { status: 1, quantity: '2', sale_price: '25', vat: 19 },
    { quantity: 1, sale_price: 50, vat: 0.19 },
    { status: 0, quantity: 9, sale_price: 99, vat: 19 },
  ];
  const order = normalizeOrder({
    id: 7,
    status: 4,
    products,
    vouchers: [{ sale_price: -10, vat_value: -1.9 }],
    shipping_tax: 15,
    payment_mode_id: 3,
    attachments: [{ type: 3 }, { type: '1', url: 'https://exemplu.ro/1.pdf' }, { type: 1, name: 'A doua' }],
  });
  expect(order).toEqual({
    id: 7,
    date: null,
    status: 4,
    customer: '',
    customerCif: '',
    paymentMode: 'mod 3',
    net: 90,
    vat: 17.1,
    gross: 122.1,
    shipping: 15,
    nrProduse: 2,
    invoiceName: 'Factură',
    invoiceUrl: 'https://exemplu.ro/1.pdf',
    hasInvoice: true,
  });
  expect(normalizeOrder({})).toMatchObject({ net: 0, gross: 0, hasInvoice: false, invoiceName: null });
});

it.each<[PeerFault, string]>([
  ['error page', 'Marketplace-ul eMAG nu răspunde (HTTP 500)'],
  ['too many', 'Marketplace-ul eMAG primește prea multe cereri (HTTP 429)'],
  ['silent', 'Marketplace-ul eMAG nu a răspuns în timp util.'],
  ['half', 'Marketplace-ul eMAG a întrerupt răspunsul.'],
  ['welcome page', 'Marketplace-ul eMAG a trimis altceva decât datele cerute.'],
  ['error object', 'Marketplace-ul eMAG a trimis altceva decât datele cerute.'],
])('brings no part of a month when a page comes as "%s"', async (fault, told) => {
  emag.ordersOf = () => ordersOn(Array<string>(150).fill('2025-01-01 10:00:00'));
  emag.nextFaults = [null, fault];
  if (fault === 'silent') settings.outside.timeoutScale = 0.02;
  await expect(fetchFinalizedOrders({ ...access, year: 2025, month: 1 })).rejects.toThrow(told);
});

it('asks nobody without access, or for no month', async () => {
  await expect(testConnection({ user: 'vanzator', pass: null })).rejects.toMatchObject({
    details: { code: 'NO_CREDS' },
  });
  for (const [year, month] of [
    [2025, 13],
    [2025, 0],
    [2025.5, 1],
    [undefined, 1],
    ['', 1],
  ]) {
    await expect(fetchFinalizedOrders({ ...access, year, month })).rejects.toThrow('Perioadă invalidă.');
  }
  expect(emag.asked).toEqual([]);
  expect(await testConnection(access)).toBe(true);
  await expect(testConnection({ ...access, pass: 'wrong' })).rejects.toThrow(
    'eMAG: You are not allowed to use this API; IP',
  );
});
