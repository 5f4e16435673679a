import type {
  PublicRecordRoutes,
  PublicTaxAuthorityRoutes,
  PublicTradeRegisterRoutes,
} from '../../../contract/publicRegistries.ts';
import { publicServiceBase } from './desktop.ts';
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
  getFirma: (cui: string) =>
    ask<PublicTradeRegisterRoutes['GET /onrc/firma/cui/:cui']>(atService(`/onrc/firma/cui/${encoded(cui)}`)),
  getPublications: (cui: string) =>
    ask<PublicRecordRoutes['GET /mo/firma/:cui']>(atService(`/mo/firma/${encoded(cui)}`)),
  searchDosare: (nume: string) =>
    ask<PublicRecordRoutes['GET /just/dosare']>(atService(`/just/dosare?nume=${encoded(nume)}`)),
  pageImageUrl: (place: { doc: string; subfolder: string | null; page: number | null }) =>
    atService(
      `/mo/page-image?doc=${encoded(place.doc)}&subfolder=${encoded(place.subfolder ?? '')}&page=${place.page ?? 1}`,
    ),
};

/** A refusal; the message is the server's own when it brought one, else empty. */
export class RegistryRefusal extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

function atService(path: string): string {
  return `${publicServiceBase}/api/public${path}`;
}

async function ask<Reply>(address: string): Promise<Reply> {
  return (await (await reply(address)).json()) as Reply;
}

async function reply(address: string): Promise<Response> {
  const answer = await fetch(address);
  if (answer.ok) return answer;
  const body = (await answer.json().catch(() => null)) as { error?: string } | null;
  throw new RegistryRefusal(answer.status, body?.error ?? '');
}
