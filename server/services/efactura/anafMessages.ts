/*
 * Lists and downloads a company's e-invoice messages from ANAF, with an access token that the
 * caller supplies. Both requests go through one outside service and so share its limits. Replies
 * become either data or an error, and a refused token has its own class so that callers can tell
 * it from other failures.
 */
import type { Direction } from '../../../contract/efactura.ts';
import { OutsideError, type OutsideReply } from '../../base/outside/httpClient.ts';
import { outsideService } from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { asRecord, textOf } from '../../utils/records.ts';
import { plainAnswer } from './plainAnswer.ts';

/** A message as the tax authority lists it. */
export interface Message {
  id: string;
  id_solicitare: string;
  directie: Direction;
  /** YYYYMMDDhhmm, in Romanian time. */
  data_creare: string;
  detalii: string;
}

/** The tax authority has ended an access token, whatever its time. */
export class RefusedToken extends Error {}

/** Everything that a company has sent and received between two moments, in milliseconds. */
export async function listMessages(
  accessToken: string,
  cif: string,
  start: number,
  end: number,
): Promise<Message[]> {
  const messages: Message[] = [];
  for (let page = 1, pages = 1; page <= pages; page += 1) {
    const query = new URLSearchParams({
      startTime: String(Math.trunc(start)),
      endTime: String(Math.trunc(end)),
      cif,
      pagina: String(page),
    });
    const reply = await api.call(
      `${restPath()}/listaMesajePaginatieFactura?${query}`,
      authorised(accessToken),
    );
    // Comes before the answer is read, else an ended token would surface as an ordinary error.
    refuseToken(reply);
    const answer = plainAnswer(reply);
    if (typeof answer === 'string') throw unusable(reply.status, answer);
    const { eroare, error, message, mesaje, numar_total_pagini } = answer;
    if (eroare) {
      // The service reports a period without messages as an error. What earlier pages brought is
      // returned, which on the first page is an empty list.
      if (/nu exista mesaje/i.test(String(eroare))) return messages;
      throw new Error(String(eroare));
    }
    // A refusal in another shape must not count as a company without messages.
    if (!Array.isArray(mesaje)) {
      throw unusable(reply.status, textOf(message) || textOf(error) || 'răspuns fără lista mesajelor');
    }
    messages.push(...mesaje.map(messageFrom));
    // The first page is always asked for, and each reply sets the number anew: "3" leads on to
    // pages 2 and 3, while a missing or unreadable number counts as 1 and ends the loop.
    pages = Number(numar_total_pagini) || 1;
  }
  return messages;
}

/** The ZIP of a message, as it comes. */
export async function downloadMessage(accessToken: string, id: string): Promise<Buffer> {
  const reply = await api.call(
    `${restPath()}/descarcare?${new URLSearchParams({ id })}`,
    authorised(accessToken),
  );
  // Such a reply is thrown as a failure to reach the service, before its body is looked at.
  if (busy.includes(reply.status)) {
    const told = `Descărcare eșuată (HTTP ${reply.status})`;
    throw new OutsideError(told, { failure: 'unreachable', status: reply.status });
  }
  refuseToken(reply);
  // Refusals come as JSON, with any status.
  if (reply.bytes.length < 2048 && reply.bytes[0] === 0x7b) {
    // The byte 0x7b is an opening brace, whereas a ZIP begins with "PK". The limit on length keeps
    // large archives from being parsed as text.
    const answer = plainAnswer(reply);
    const refusal = typeof answer === 'string' ? '' : textOf(answer.eroare) || textOf(answer.error);
    if (refusal) throw new Error(refusal);
  }
  if (!reply.ok) throw new Error(`Descărcare eșuată (HTTP ${reply.status})`);
  return reply.bytes;
}

/** These say nothing about the message that was asked for. */
const busy = [429, 502, 503, 504];

const api = outsideService({
  name: 'e-Factura (ANAF)',
  address: () => settings.outside.efacturaApi,
  timeout: 60_000,
  sizeLimit: 100 * 1024 * 1024,
  pace: 100,
  atOnce: 4,
});

function restPath(): string {
  return `/${settings.efactura.environment}/FCTEL/rest`;
}

function authorised(accessToken: string) {
  return { headers: { Authorization: `Bearer ${accessToken}` } };
}

function refuseToken(reply: OutsideReply): void {
  if (reply.status !== 401) return;
  const answer = plainAnswer(reply);
  const told =
    typeof answer === 'string'
      ? answer
      : textOf(answer.eroare) || textOf(answer.message) || textOf(answer.error);
  // Only the wording is borrowed from the plain error, so that the class stays RefusedToken.
  throw new RefusedToken(unusable(reply.status, told).message);
}

function unusable(status: number, told: string): Error {
  // An answer may be plain text of any length, so only its first 300 characters are kept.
  return new Error(`ANAF e-Factura (${status}): ${told.slice(0, 300)}`);
}

function messageFrom(value: unknown): Message {
  const { id, id_solicitare, tip, data_creare, detalii } = asRecord(value) ?? {};
  // Ids and times may come as JSON numbers or as strings; both end up as strings.
  const written = (field: unknown) => (typeof field === 'number' ? String(field) : textOf(field));
  return {
    id: written(id),
    id_solicitare: written(id_solicitare),
    directie: directieFromTip(textOf(tip)),
    data_creare: written(data_creare),
    detalii: textOf(detalii),
  };
}

/**
 * Looks for a word anywhere in the type, in either case: "FACTURA PRIMITA" gives 'primita' and
 * "ERORI FACTURA" gives 'eroare'. Should several words occur, the first in the table wins; without
 * any of them it is a 'mesaj'.
 */
function directieFromTip(tip: string): Direction {
  const kinds = { PRIMITA: 'primita', TRIMISA: 'emisa', ERORI: 'eroare' } as const;
  const kind = Object.entries(kinds).find(([word]) => tip.toUpperCase().includes(word));
  return kind?.[1] ?? 'mesaj';
}
