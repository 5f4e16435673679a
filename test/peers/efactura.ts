import { buffer } from 'node:stream/consumers';
import { zipArchive } from '../../server/base/documents/zip.ts';
import { eInvoiceXml, type PlainInvoice } from '../fixtures/eInvoices/index.ts';
import { firms } from '../fixtures/firms.ts';
import { startPeer, type Answer, type Asked } from './peer.ts';

/** Somebody who can sign in, and the companies on which they have rights; null for all. */
export interface CertificateHolder {
  name: string;
  serial: string;
  rights: string[] | null;
}

export const holders: CertificateHolder[] = [
  { name: 'Crișan Daniela', serial: '5a0e11c38f6b2d47', rights: null },
  { name: 'Avram Sorin', serial: '2f77d09b41ce8a63', rights: [] },
];

/** A message as the tax authority keeps it for one company. */
export interface EfacturaMessage {
  id: string;
  /** The company in whose list it stands. */
  cif: string;
  tip: 'FACTURA PRIMITA' | 'FACTURA TRIMISA' | 'ERORI FACTURA' | 'MESAJ CUMPARATOR PRIMIT / TRANSMIS';
  created: Date;
  from: string;
  to: string;
  /** The invoice; whatever else a download should bring stands in `bytes`. */
  xml?: string;
  bytes?: Uint8Array;
}

/** An invoice of a company, in the list of the one that received it or of the one that sent it. */
export function invoiceMessage(
  message: Pick<EfacturaMessage, 'id' | 'cif' | 'created' | 'from' | 'to'> & Partial<EfacturaMessage>,
  invoice: Partial<PlainInvoice> = {},
): EfacturaMessage {
  const { id, from, to, created } = message;
  const party = (code: string) => ({ name: firms.find((firm) => firm.code === code)?.name ?? code, code });
  return {
    tip: message.cif === to ? 'FACTURA PRIMITA' : 'FACTURA TRIMISA',
    xml: eInvoiceXml({
      number: `FE ${id}`,
      date: romanianTime(created).slice(0, 10),
      supplier: party(from),
      customer: party(to),
      ...invoice,
    }),
    ...message,
  };
}

/** What a company sends and receives in 60 days, the same whenever one asks: some invoice every day, and an error. */
export function believableMessages(cif: string): EfacturaMessage[] {
  const today = Math.floor(Date.now() / day);
  const partners = firms.filter(({ code }) => code !== cif);
  return Array.from({ length: 60 }, (_, place) => today - place).flatMap((date) => {
    const partner = partners[date % partners.length]?.code ?? '';
    const created = new Date(date * day + 9 * 3_600_000);
    const message = (kind: number) => ({ id: `${date}${cif.padStart(10, '0')}${kind}`, cif, created });
    const lines = goods.slice(date % goods.length).map((name, i) => {
      return {
        name,
        quantity: 1 + ((date + i) % 12),
        amount: 40 + ((date * 37 + i * 91) % 2400) / 4,
        rate: 21,
      };
    });
    const isCreditNote = date % 15 === 0;
    const received = invoiceMessage({ ...message(1), from: partner, to: cif }, { lines });
    const sent = invoiceMessage({ ...message(2), from: cif, to: partner }, { lines, isCreditNote });
    if (date % 20 > 0) return [received, sent];
    return [received, sent, { ...sent, ...message(3), tip: 'ERORI FACTURA' as const }];
  });
}

/**
 * The tax authority's e-invoices: the sign-in with a certificate, its tokens, the lists and the archives. It keeps to
 * the rules that clients stumble over: 60 days, no time after its own clock, codes and renewals that work once.
 */
export async function startEfactura(messagesOf = believableMessages, port?: number) {
  const peer = await startPeer(
    {
      'GET /anaf-oauth2/v1/authorize': askForCertificate,
      'POST /anaf-oauth2/v1/token': giveTokens,
      'GET /:environment/FCTEL/rest/listaMesajePaginatieFactura': signedIn(list),
      'GET /:environment/FCTEL/rest/descarcare': signedIn(download),
    },
    port,
  );
  const codes = new Map<string, CertificateHolder>();
  const accessTokens = new Map<string, CertificateHolder>();
  const refreshTokens = new Map<string, CertificateHolder>();
  const handedOut = new Map<string, EfacturaMessage>();
  let issued = 0;
  const efactura = Object.assign(peer, {
    messagesOf,
    holders,
    perPage: 500,
    /** Of an access token, in seconds; none says nothing of it. */
    lifetime: (90 * 86_400) as number | undefined,
    /** Whose certificate the browser presents: the sign-in asks nothing. Without one, a page offers a choice. */
    presented: null as CertificateHolder | 'refused' | null,
    /** Renewals bring a new refresh token. */
    renewsBoth: true,
    /** Messages that are listed and not handed out. */
    withheld: new Set<string>(),
    /** Messages that are listed and refused with 401, whatever the token. */
    locked: new Set<string>(),
    /** How far its clock is behind, in milliseconds. */
    behind: 0,
    /** Ends all access that was given, whatever its time; with `renewals`, only certificates bring new ones. */
    endAccess: ({ renewals = false } = {}) => {
      accessTokens.clear();
      if (renewals) refreshTokens.clear();
    },
    /** A code as the sign-in page gives it, for tests without a browser. */
    codeFor: (holder: CertificateHolder) => {
      const code = `code-${(issued += 1)}`;
      codes.set(code, holder);
      return code;
    },
  });
  return efactura;

  function askForCertificate({ query }: Asked): Answer {
    const back = (answer: Record<string, string>) => {
      const address = new URL(query.get('redirect_uri') ?? '');
      for (const [name, value] of Object.entries({ ...answer, state: query.get('state') ?? '' })) {
        address.searchParams.set(name, value);
      }
      return address.href;
    };
    const { presented } = efactura;
    if (presented) {
      const outcome: Record<string, string> =
        presented === 'refused' ? { error: 'access_denied' } : { code: efactura.codeFor(presented) };
      return { status: 302, headers: { Location: back(outcome) } };
    }
    const link = (answer: Record<string, string>) => back(answer).replaceAll('&', '&amp;');
    const choices = efactura.holders.map(
      (holder) => `<li><a href="${link({ code: efactura.codeFor(holder) })}">${holder.name}</a></li>`,
    );
    return {
      text: `<!doctype html><html lang="ro"><title>Certificate</title><link rel="icon" href="data:,"><h1>Alegeți certificatul</h1>
        <ul>${choices.join('')}</ul><a href="${link({ error: 'access_denied' })}">Renunță</a></html>`,
    };
  }

  function giveTokens({ headers, body }: Asked): Answer {
    if (!headers.authorization?.startsWith('Basic '))
      return refusal(401, 'invalid_client', 'Client necunoscut');
    const form = new URLSearchParams(body);
    const isRenewal = form.get('grant_type') === 'refresh_token';
    const known = isRenewal ? refreshTokens : codes;
    const given = form.get(isRenewal ? 'refresh_token' : 'code') ?? '';
    const holder = known.get(given);
    if (!holder) return refusal(400, 'invalid_grant', 'Codul sau tokenul nu mai este valabil');
    if (!isRenewal || efactura.renewsBoth) known.delete(given);
    issued += 1;
    const claims = {
      sub: `user-${holder.serial}`,
      serial: holder.serial,
      issuer: 'certSIGN Qualified CA',
      n: issued,
    };
    const access_token = ['{"alg":"RS512"}', JSON.stringify(claims), 'signature']
      .map((part) => Buffer.from(part).toString('base64url'))
      .join('.');
    accessTokens.set(access_token, holder);
    const refresh_token = `refresh-${issued}`;
    if (!isRenewal || efactura.renewsBoth) refreshTokens.set(refresh_token, holder);
    const renewal = !isRenewal || efactura.renewsBoth ? { refresh_token } : {};
    return { json: { access_token, ...renewal, expires_in: efactura.lifetime, token_type: 'Bearer' } };
  }

  function signedIn(answer: (asked: Asked, holder: CertificateHolder) => Answer | Promise<Answer>) {
    return (asked: Asked) => {
      const holder = accessTokens.get(asked.headers.authorization?.replace('Bearer ', '') ?? '');
      return holder
        ? answer(asked, holder)
        : { status: 401, json: { status: 401, error: 'Unauthorized', message: 'Token invalid' } };
    };
  }

  function list({ query }: Asked, { rights }: CertificateHolder): Answer {
    const [start, end, page] = ['startTime', 'endTime', 'pagina'].map((name) => Number(query.get(name)));
    const cif = query.get('cif') ?? '';
    const now = Date.now() - efactura.behind;
    const refused = (eroare: string) => ({ json: { eroare, titlu: 'Lista Mesaje' } });
    if (rights && !rights.includes(cif)) return refused(`Nu aveti drept in SPV pentru CIF=${cif}`);
    if (!start || !end || !page || start > end) return refused('Parametrii nu sunt corecti');
    if (end > now) return refused(`endTime = ${end} nu poate fi in viitor`);
    if (start < now - 60 * day) return refused(`startTime = ${start} nu poate fi mai vechi de 60 de zile`);
    const found = efactura
      .messagesOf(cif)
      .filter(({ created }) => created.getTime() >= start && created.getTime() <= end);
    if (found.length === 0) return refused('Nu exista mesaje in intervalul selectat');
    for (const message of found) handedOut.set(message.id, message);
    const mesaje = found
      .slice((page - 1) * efactura.perPage, page * efactura.perPage)
      .map(({ id, tip, created, from, to }) => ({
        data_creare: romanianTime(created).replace(/\D/g, ''),
        cif,
        id_solicitare: `5${id}`,
        detalii: `Factura cu id_incarcare=5${id} emisa de cif_emitent=${from} pentru cif_beneficiar=${to}`,
        tip,
        id,
      }));
    const numar_total_pagini = Math.ceil(found.length / efactura.perPage);
    return {
      json: { mesaje, numar_total_pagini, index_pagina_curenta: page, cui: cif, titlu: 'Lista Mesaje' },
    };
  }

  async function download({ query }: Asked): Promise<Answer> {
    const id = query.get('id') ?? '';
    const message = handedOut.get(id);
    if (efactura.locked.has(id)) return refusal(401, 'Unauthorized', 'Acces interzis');
    if (!message || efactura.withheld.has(id)) {
      return {
        json: { eroare: `Pentru id=${id} nu exista inregistrata nici o factura`, titlu: 'Descarcare mesaj' },
      };
    }
    const entries = [
      { name: `semnatura_5${id}.xml`, content: '<Signature/>' },
      { name: `5${id}.xml`, content: message.xml ?? '<Message/>' },
    ];
    const headers = { 'Content-Type': 'application/zip' };
    return { headers, bytes: message.bytes ?? (await buffer(zipArchive(entries))) };
  }
}

const day = 86_400_000;
const goods = ['Hârtie A4, 500 coli', 'Toner', 'Bibliorafturi', 'Transport', 'Servicii de curățenie'];

function refusal(status: number, error: string, error_description: string): Answer {
  return { status, json: { error, error_description } };
}

/** "2026-03-09 14:05", wherever the stand-in runs. */
function romanianTime(moment: Date): string {
  return moment.toLocaleString('sv-SE', {
    timeZone: 'Europe/Bucharest',
    dateStyle: 'short',
    timeStyle: 'short',
  });
}
