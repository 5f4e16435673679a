import type { Done } from './replies.ts';

/** The countries in which the marketplace sells. */
export type MarketplacePlatform = 'ro' | 'bg' | 'hu' | 'pl';

/** A finalised order; `gross` holds the shipping too. */
export interface MarketplaceOrder {
  id: number | string | null;
  date: string | null;
  status: number | string | null;
  customer: string;
  customerCif: string;
  paymentMode: string;
  net: number;
  vat: number;
  gross: number;
  shipping: number;
  /** Lines that were not cancelled. */
  nrProduse: number;
  invoiceName: string | null;
  invoiceUrl: string | null;
  hasInvoice: boolean;
}

/** The orders of one month, newest first. The counts are of all of them, also of those not listed. */
export interface MarketplaceMonth {
  /** "MM/YYYY" */
  period: string;
  totalOrders: number;
  withInvoice: number;
  withoutInvoice: number;
  /** The month has more orders than were read: neither counts nor sums are those of the whole month. */
  hasMore: boolean;
  orders: MarketplaceOrder[];
  totals: { net: number; vat: number; gross: number };
}

/** Below /api. */
export interface MarketplaceRoutes {
  'GET /emag/settings': { hasCreds: boolean; user: string; platform: string };
  'PUT /emag/settings': Done;
  'POST /emag/test': Done;
  'POST /emag/orders': { ok: true } & MarketplaceMonth;
}
