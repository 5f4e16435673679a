/*
 * Asks the public routes with plain `fetch`, apart from the HTTP client and its interceptors, so a
 * 401 here never ends the sign-in. An operation passes its route to `ask`, which has
 * `publicAddress` build the address and `reply` fetch it, and then gives the parsed JSON itself,
 * not a response with `data`. Every failed answer becomes a `RegistryRefusal`, whose message may
 * be empty; `orTold` fills that gap with the caller's words.
 */
import type {
  PublicMapRoutes,
  PublicRecordRoutes,
  PublicTaxAuthorityRoutes,
  PublicTradeRegisterRoutes,
} from '../../../contract/publicRegistries.ts';
import type { PublicTicketRoutes } from '../../../contract/tickets.ts';
import { publicServiceBase } from './desktop.ts';
import { endpointOf, type DataRoute, type Query, type Sent } from './endpoints.ts';
import { serverSilent } from './http.ts';

/**
 * What anybody may ask. No token goes along: from the desktop build the trade register, the gazette and the
 * courts are asked at the public web service.
 */
export const publicRegistries = {
  lookupAnaf: (cui: string) => ask('GET /anaf/lookup/:cui', { cui }),
  getBilant: (cui: string) => ask('GET /anaf/bilant/:cui', { cui }),
  // Fetches the same address that `reportPdfUrl` gives to links, but through `reply`, so that a
  // refusal throws and is not taken for a PDF.
  getReportPdf: async (cui: string) => (await reply(publicRegistries.reportPdfUrl(cui))).blob(),
  reportPdfUrl: (cui: string) => addressOf('GET /anaf/report/:cui/pdf', { cui }),

  getFirma: (cui: string) => ask('GET /onrc/firma/cui/:cui', { cui }),
  getFirmaByCodInm: (cod: string) => ask('GET /onrc/firma/inm/:cod', { cod }),
  getOnrcMeta: () => ask('GET /onrc/meta'),
  searchFirme: (query: Query) => ask('GET /onrc/search', { query }),
  getFirmeAdresa: (query: Query) => ask('GET /onrc/firme-adresa', { query }),
  getFirmeReprezentant: (query: Query) => ask('GET /onrc/reprezentant', { query }),
  searchCaen: (q: string) => ask('GET /onrc/caen', { query: { q, limit: 100 } }),
  getFirmeCaen: (cod: string) => ask('GET /onrc/caen/:cod/firme', { cod, query: { limit: 100 } }),
  getCaenNote: (cod: string) => ask('GET /onrc/caen/:cod/note', { cod }),

  getMapServices: () => ask('GET /harta'),

  checkVies: (cod: string) => ask('GET /vies', { query: { cod } }),
  viesPdfUrl: (cod: string) => addressOf('GET /vies/pdf', { query: { cod } }),
  getEuCountries: () => ask('GET /eu/countries'),
  searchEuRegistry: (country: string, q: string) => ask('GET /eu/registries', { query: { country, q } }),
  verifyCuiBatch: (cuis: string[]) => ask('POST /onrc/verify-cui-batch', { body: { cuis } }),
  getPublications: (cui: string) => ask('GET /mo/firma/:cui', { cui }),
  searchDosare: (nume: string) => ask('GET /just/dosare', { query: { nume } }),
  sendSupportMessage: (message: { email: string; name: string; subject: string; message: string }) =>
    ask('POST /tickets', { body: message }),
  // Without a page the first is shown, and a null `subfolder` is left out of the address.
  pageImageUrl: ({ doc, subfolder, page }: { doc: string; subfolder: string | null; page: number | null }) =>
    addressOf('GET /mo/page-image', { query: { doc, subfolder, page: page ?? 1 } }),
};

type Routes = PublicTradeRegisterRoutes &
  PublicRecordRoutes &
  PublicTaxAuthorityRoutes &
  PublicMapRoutes &
  PublicTicketRoutes;

/** A refusal; the message is the server's own when it brought one, else empty. Silence has the status 0. */
export class RegistryRefusal extends Error {
  /**
   * The HTTP status of the answer, or 0 when none came.
   */
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

/** The server's own words for a failure, else those of the caller. */
export async function orTold<Reply>(request: Promise<Reply>, otherwise: string): Promise<Reply> {
  try {
    return await request;
  } catch (failure) {
    // `||` matters here, because a refusal without words has the message '' and must give way to
    // `otherwise`. Silence brings its own text and keeps it. The first failure stays reachable as
    // `cause`.
    throw new Error((failure instanceof RegistryRefusal && failure.message) || otherwise, { cause: failure });
  }
}

function addressOf<Route extends keyof Routes>(
  route: Route,
  ...sent: Sent<Route, { query?: Query }>
): string {
  return publicAddress(route, ...sent);
}

async function ask<Route extends DataRoute<Routes>>(
  route: Route,
  ...sent: Sent<Route, { query?: Query; body?: object }>
): Promise<Routes[Route]> {
  // Routes that need no values are called with nothing, hence the empty default.
  const [{ body } = {}] = sent;
  // The body alone decides the method: with one the request is a POST, without one `request` is
  // undefined and `fetch` sends a GET.
  const request = body && {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  };
  return (await (await reply(publicAddress(route, ...sent), request)).json()) as Routes[Route];
}

/** The page's own server knows the tax authority and the map. Only the parameters that say something go along. */
function publicAddress(route: string, { query = {}, ...values }: { query?: Query } = {}): string {
  const { path } = endpointOf(route, values);
  // `/anaf/lookup/1` stays with the page's own server, while `/vies` gets the public base in
  // front. `\b` keeps longer words that merely begin alike from matching.
  const base = /^\/(anaf|harta)\b/.test(path) ? '' : publicServiceBase;
  // Null, '', 0 and false are dropped: `{ doc: 'a', subfolder: null, page: 1 }` becomes
  // `doc=a&page=1`.
  const told = Object.entries(query).flatMap(([name, value]) => (value ? [[name, String(value)]] : []));
  return `${base}/api/public${path}${told.length > 0 ? `?${new URLSearchParams(told)}` : ''}`;
}

async function reply(address: string, request?: RequestInit): Promise<Response> {
  // `fetch` rejects only when no answer arrives; a 404 or 500 resolves and is dealt with below.
  const answer = await fetch(address, request).catch(() => {
    throw new RegistryRefusal(0, serverSilent);
  });
  if (answer.ok) return answer;
  // If the text breaks off while being read, the status is still reported, with an empty message.
  throw new RegistryRefusal(answer.status, refusalIn(answer.status, await answer.text().catch(() => '')));
}

/** The limit of all requests is told as plain text. */
function refusalIn(status: number, text: string): string {
  try {
    // The `?.` covers a body that is the JSON value null.
    return (JSON.parse(text) as { error?: string } | null)?.error ?? '';
  } catch {
    // Text that is not JSON counts only for 429; an HTML page sent with a 502 gives ''.
    return status === 429 ? text : '';
  }
}
