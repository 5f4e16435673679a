/*
 * Answers a marketplace's order requests for tests: one POST route checks the login, has a month
 * of orders computed and returns the page asked for. The orders follow from the month and the
 * fixtures alone, so the same request gets the same answer. Their source hangs on the returned
 * peer and is looked up at each request, so a test can replace it while the server runs.
 */
import { firms, people } from '../fixtures/firms.ts';
import { startPeer, type Answer, type Asked } from './peer.ts';

/** An order as the marketplace sends it; `date` is "YYYY-MM-DD HH:MM:SS". */
export interface EmagOrder extends Record<string, unknown> {
  id: number;
  date: string;
  status: number;
}

/** Three orders a day, some by firms; the last one of a day has no invoice yet. */
export function believableOrders(month: string): EmagOrder[] {
  const names = Object.keys(people);
  const [year, ofYear] = month.split('-').map(Number) as [number, number];
  // `ofYear` counts from 1 and Date.UTC from 0, so day 0 here is the last day of the month itself:
  // "2026-02" gives 28.
  const days = new Date(Date.UTC(year, ofYear, 0)).getUTCDate();
  return Array.from({ length: days * 3 }, (_, place) => {
    const day = `${month}-${String(Math.floor(place / 3) + 1).padStart(2, '0')}`;
    const firm = place % 5 === 0 ? firms[place % firms.length] : undefined;
    // Place 4 of "2026-02" becomes 2026020004, dated 2026-02-02 13:15:00.
    const id = year * 1_000_000 + ofYear * 10_000 + place;
    return {
      id,
      date: `${day} ${String(9 + (place % 3) * 4).padStart(2, '0')}:15:00`,
      status: 4,
      customer: firm ? { name: firm.name, code: firm.code } : { name: names[place % names.length] },
      payment_mode: ['Ramburs', 'Card online'][place % 2],
      products: [
        { status: 1, quantity: 1 + (place % 3), sale_price: 45 + (place % 7) * 12.5, vat: 0.21 },
        { status: place % 11 === 0 ? 0 : 1, quantity: 1, sale_price: 19.9, vat: 0.21 },
      ],
      shipping_tax: place % 4 === 0 ? 0 : 17.99,
      vouchers: place % 9 === 0 ? [{ sale_price: -10, vat_value: -2.1 }] : [],
      attachments:
        place % 3 === 2 ? [] : [{ type: 1, name: `Factura ${id}`, url: `https://exemplu.ro/${id}.pdf` }],
    };
  });
}

/** The marketplace's orders, on every platform the same. Whoever has a user name and a password may read them. */
export async function startEmag(ordersOf = believableOrders, port?: number) {
  const peer = await startPeer({ 'POST /order/read': read }, port);
  const emag = Object.assign(peer, { ordersOf });
  return emag;

  function read({ json, headers }: Asked): Answer {
    const [user, pass] = Buffer.from(headers.authorization?.slice(6) ?? '', 'base64')
      .toString()
      .split(':');
    if (!user || !pass) return { status: 401, text: 'Unauthorized' };
    // This refusal goes out with status 200, so a client can tell it only by `isError`.
    if (pass === 'wrong') {
      return {
        json: { isError: true, messages: ['You are not allowed to use this API', 'IP'], results: [] },
      };
    }
    const { createdAfter = '2026-01', createdBefore = '9999', status, currentPage, itemsPerPage } = json;
    // Only the month of `createdAfter` reaches `ordersOf`. Dates compare as strings, which works
    // because their format sorts by time.
    const found = emag
      .ordersOf(String(createdAfter).slice(0, 7))
      .filter((one) => one.status === status && one.date >= String(createdAfter))
      .filter(({ date }) => date <= String(createdBefore));
    // Pages count from 1: page 2 of 50 starts at 50.
    const start = (Number(currentPage) - 1) * Number(itemsPerPage);
    return {
      json: { isError: false, messages: [], results: found.slice(start, start + Number(itemsPerPage)) },
    };
  }
}
