import type {
  MarketplaceMonth,
  MarketplaceOrder,
  MarketplacePlatform,
} from '../../../contract/marketplace.ts';
import { round2, sumOf } from '../../../contract/money.ts';
import { acceptedJson, OutsideError } from '../../base/outside/httpClient.ts';
import { outsideService } from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { recordOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';

/** A seller's access to the marketplace's API, which answers only the servers that the seller has listed there. */
export interface MarketplaceAccess {
  user: string | null;
  pass: string | null;
  /** "ro" when it is none of the four. */
  platform?: string | null;
}

export interface MonthWanted extends MarketplaceAccess {
  year: unknown;
  month: unknown;
  /** Lists and adds up only the orders for which the marketplace holds the seller's invoice. */
  onlyWithInvoice?: boolean;
}

/** The address of each platform's API. */
export const BASE_URLS: Readonly<Record<MarketplacePlatform, string>> = {
  get ro() {
    return settings.outside.emagRo;
  },
  get bg() {
    return settings.outside.emagBg;
  },
  get hu() {
    return settings.outside.emagHu;
  },
  get pl() {
    return settings.outside.emagPl;
  },
};

/** The finalised orders that were made in a month, 20,000 at most, or a failure. */
export async function fetchFinalizedOrders(wanted: MonthWanted): Promise<MarketplaceMonth> {
  requireAccess(wanted);
  const [year, month] = [wanted.year, wanted.month].map(wholeNumber) as [number, number];
  if (!(year >= 0 && month >= 1 && month <= 12)) throw new Refusal(400, 'Perioadă invalidă.');
  const mm = String(month).padStart(2, '0');
  const yyyy = String(year).padStart(4, '0');
  const lastDay = new Date(Date.UTC(year, month, 0)).getUTCDate();
  const filter = {
    status: finalised,
    createdAfter: `${yyyy}-${mm}-01 00:00:00`,
    createdBefore: `${yyyy}-${mm}-${lastDay} 23:59:59`,
  };

  const all: MarketplaceOrder[] = [];
  let hasMore = true;
  for (let page = 1; hasMore && page <= mostPages; page += 1) {
    const orders = await readOrders(wanted, { ...filter, currentPage: page, itemsPerPage: pageLength });
    all.push(...orders.map(normalizeOrder));
    hasMore = orders.length >= pageLength;
  }

  const invoiced = all.filter(({ hasInvoice }) => hasInvoice);
  const orders = (wanted.onlyWithInvoice ?? true) ? invoiced : all;
  return {
    period: `${mm}/${yyyy}`,
    totalOrders: all.length,
    withInvoice: invoiced.length,
    withoutInvoice: all.length - invoiced.length,
    hasMore,
    orders: orders.toSorted(newestFirst),
    totals: { net: sumOf(orders, 'net'), vat: sumOf(orders, 'vat'), gross: sumOf(orders, 'gross') },
  };
}

/** Whether the marketplace lets the seller in; fails with its own words when not. */
export async function testConnection(access: MarketplaceAccess): Promise<true> {
  requireAccess(access);
  await readOrders(access, { status: finalised, currentPage: 1, itemsPerPage: 1 });
  return true;
}

/** An order as the marketplace sends it, in amounts that can be compared with the books. */
export function normalizeOrder(order: Record<string, unknown>): MarketplaceOrder {
  const customer = recordOf(order.customer);
  const lines = listOf(order.products).filter(({ status }) => Number(status ?? 1) !== cancelled);
  const amounts = lines.map(({ quantity, sale_price, vat }) => {
    const net = numberOf(quantity) * numberOf(sale_price);
    // Sent as 19 or as 0.19.
    const rate = numberOf(vat) > 1 ? numberOf(vat) / 100 : numberOf(vat);
    return { net, vat: net * rate };
  });
  // Discounts on the whole order; their amounts are negative.
  for (const { sale_price, vat_value } of listOf(order.vouchers)) {
    amounts.push({ net: numberOf(sale_price), vat: numberOf(vat_value) });
  }
  const [net, vat] = [sumOf(amounts, 'net'), sumOf(amounts, 'vat')];
  const shipping = round2(numberOf(order.shipping_tax));
  const invoice = listOf(order.attachments).find(({ type }) => Number(type) === invoiceAttachment);
  const mode = textFrom(order.payment_mode_id);
  return {
    id: valueOf(order.id),
    date: textFrom(order.date) || null,
    status: valueOf(order.status),
    customer: firstText(customer.name, customer.legal_entity_name, customer.billing_name),
    customerCif: firstText(customer.code, customer.legal_entity_code, customer.rc_code),
    paymentMode: firstText(order.payment_mode, order.detailed_payment_method, mode && `mod ${mode}`),
    net,
    vat,
    gross: round2(net + vat + shipping),
    shipping,
    nrProduse: lines.length,
    invoiceName: invoice ? textFrom(invoice.name) || 'Factură' : null,
    invoiceUrl: (invoice && textFrom(invoice.url)) || null,
    hasInvoice: invoice !== undefined,
  };
}

const finalised = 4;
const cancelled = 0;
const invoiceAttachment = 1;
const pageLength = 100;
const mostPages = 200;

const serviceAt = (platform: MarketplacePlatform) =>
  outsideService({
    name: 'Marketplace-ul eMAG',
    address: () => BASE_URLS[platform],
    timeout: 30_000,
  });
const services = { ro: serviceAt('ro'), bg: serviceAt('bg'), hu: serviceAt('hu'), pl: serviceAt('pl') };

async function readOrders(
  { user, pass, platform }: MarketplaceAccess,
  query: object,
): Promise<Record<string, unknown>[]> {
  const code = (platform ?? '').toLowerCase();
  const service = services[code in services ? (code as MarketplacePlatform) : 'ro'];
  const reply = await service.call('/order/read', {
    method: 'POST',
    headers: { Authorization: `Basic ${Buffer.from(`${user}:${pass}`).toString('base64')}` },
    body: query,
  });
  const { isError, messages, results } = recordOf(acceptedJson(reply, service.name));
  if (isError === true) {
    const told = Array.isArray(messages) ? messages.map(String).join('; ') : 'eroare eMAG';
    throw new OutsideError(`eMAG: ${told}`, { failure: 'unusable', status: reply.status });
  }
  if (isError === undefined && !Array.isArray(results)) {
    // Whatever else came must not read as a month without orders.
    throw new OutsideError(`${service.name} a trimis altceva decât datele cerute.`, { failure: 'unusable' });
  }
  return listOf(results);
}

function requireAccess({ user, pass }: MarketplaceAccess): void {
  if (user && pass) return;
  const told = 'Credențiale eMAG lipsă. Configurează-le mai întâi.';
  throw new Refusal(400, told, { code: 'NO_CREDS' });
}

function newestFirst(a: MarketplaceOrder, b: MarketplaceOrder): number {
  const [dateA, dateB] = [a.date ?? '', b.date ?? ''];
  return dateA < dateB ? 1 : dateA > dateB ? -1 : 0;
}

function wholeNumber(value: unknown): number {
  return /^\d{1,4}$/.test(textFrom(value).trim()) ? Number(value) : NaN;
}

function numberOf(value: unknown): number {
  return Number(value) || 0;
}

function listOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.map(recordOf) : [];
}

function firstText(...values: unknown[]): string {
  return values.map(textFrom).find((text) => text !== '') ?? '';
}

function textFrom(value: unknown): string {
  return String(valueOf(value) ?? '');
}

function valueOf(value: unknown): number | string | null {
  return typeof value === 'string' || typeof value === 'number' ? value : null;
}
