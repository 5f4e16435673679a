import type {
  PublicMapRoutes,
  PublicRecordRoutes,
  PublicTaxAuthorityRoutes,
  PublicTradeRegisterRoutes,
} from '../../../contract/publicRegistries.ts';
import { publicServiceBase } from './desktop.ts';
import { serverSilent } from './http.ts';
import { encoded } from './requests.ts';

/**
 * What anybody may ask. No token goes along: from the desktop build the trade register, the gazette and the
 * courts are asked at the public web service.
 */
export const publicRegistries = {
  lookupAnaf: (cui: string) =>
    ask<PublicTaxAuthorityRoutes['GET /anaf/lookup/:cui']>(`/api/public/anaf/lookup/${cui}`),
  getBilant: (cui: string) =>
    ask<PublicTaxAuthorityRoutes['GET /anaf/bilant/:cui']>(`/api/public/anaf/bilant/${cui}`),
  getReportPdf: async (cui: string) => (await reply(`/api/public/anaf/report/${cui}/pdf`)).blob(),
  reportPdfUrl: (cui: string) => `/api/public/anaf/report/${cui}/pdf`,

  getFirma: (cui: string) =>
    ask<PublicTradeRegisterRoutes['GET /onrc/firma/cui/:cui']>(atService(`/onrc/firma/cui/${encoded(cui)}`)),
  getFirmaByCodInm: (cod: string) =>
    ask<PublicTradeRegisterRoutes['GET /onrc/firma/inm/:cod']>(atService(`/onrc/firma/inm/${encoded(cod)}`)),
  getOnrcMeta: () => ask<PublicTradeRegisterRoutes['GET /onrc/meta']>(atService('/onrc/meta')),
  searchFirme: (query: Query) =>
    ask<PublicTradeRegisterRoutes['GET /onrc/search']>(atService('/onrc/search', query)),
  getFirmeAdresa: (query: Query) =>
    ask<PublicTradeRegisterRoutes['GET /onrc/firme-adresa']>(atService('/onrc/firme-adresa', query)),
  getFirmeReprezentant: (query: Query) =>
    ask<PublicTradeRegisterRoutes['GET /onrc/reprezentant']>(atService('/onrc/reprezentant', query)),
  searchCaen: (q: string) =>
    ask<PublicTradeRegisterRoutes['GET /onrc/caen']>(atService('/onrc/caen', { q, limit: 100 })),
  getFirmeCaen: (cod: string) =>
    ask<PublicTradeRegisterRoutes['GET /onrc/caen/:cod/firme']>(
      atService(`/onrc/caen/${encoded(cod)}/firme`, { limit: 100 }),
    ),
  getCaenNote: (cod: string) =>
    ask<PublicTradeRegisterRoutes['GET /onrc/caen/:cod/note']>(atService(`/onrc/caen/${encoded(cod)}/note`)),

  getMapServices: () => ask<PublicMapRoutes['GET /harta']>('/api/public/harta'),

  checkVies: (cod: string) => ask<PublicRecordRoutes['GET /vies']>(atService('/vies', { cod })),
  viesPdfUrl: (cod: string) => atService('/vies/pdf', { cod }),
  getEuCountries: () => ask<PublicRecordRoutes['GET /eu/countries']>(atService('/eu/countries')),
  searchEuRegistry: (country: string, q: string) =>
    ask<PublicRecordRoutes['GET /eu/registries']>(atService('/eu/registries', { country, q })),
  verifyCuiBatch: (cuis: string[]) =>
    ask<PublicTradeRegisterRoutes['POST /onrc/verify-cui-batch']>(atService('/onrc/verify-cui-batch'), {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ cuis }),
    }),
  getPublications: (cui: string) =>
    ask<PublicRecordRoutes['GET /mo/firma/:cui']>(atService(`/mo/firma/${encoded(cui)}`)),
  searchDosare: (nume: string) =>
    ask<PublicRecordRoutes['GET /just/dosare']>(atService('/just/dosare', { nume })),
  pageImageUrl: ({ doc, subfolder, page }: { doc: string; subfolder: string | null; page: number | null }) =>
    atService('/mo/page-image', { doc, subfolder, page: page ?? 1 }),
};

/** A refusal; the message is the server's own when it brought one, else empty. Silence has the status 0. */
export class RegistryRefusal extends Error {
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
    throw new Error((failure instanceof RegistryRefusal && failure.message) || otherwise, { cause: failure });
  }
}

type Query = Record<string, string | number | null | undefined>;

/** Only the parameters that say something go along. */
function atService(path: string, query: Query = {}): string {
  const told = Object.entries(query).flatMap(([name, value]) => (value ? [[name, String(value)]] : []));
  return `${publicServiceBase}/api/public${path}${told.length > 0 ? `?${new URLSearchParams(told)}` : ''}`;
}

async function ask<Reply>(address: string, request?: RequestInit): Promise<Reply> {
  return (await (await reply(address, request)).json()) as Reply;
}

async function reply(address: string, request?: RequestInit): Promise<Response> {
  const answer = await fetch(address, request).catch(() => {
    throw new RegistryRefusal(0, serverSilent);
  });
  if (answer.ok) return answer;
  const body = (await answer.json().catch(() => null)) as { error?: string } | null;
  throw new RegistryRefusal(answer.status, body?.error ?? '');
}
