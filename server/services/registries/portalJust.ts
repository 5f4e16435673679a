import { gunzipSync, gzipSync } from 'node:zlib';
import type { DosarRecord, DosarSearch } from '../../../contract/courts.ts';
import { parseLongXmlTree, type XmlElement } from '../../base/files/xmlTree.ts';
import { accepted, acceptedJson, OutsideError } from '../../base/outside/httpClient.ts';
import {
  noteFailure,
  outsidePause,
  outsideService,
  type OutsideService,
} from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { escHtml } from '../../utils/html.ts';
import { recordOf } from '../../utils/records.ts';
import { withoutPrefix } from './onrc/folding.ts';

/** The supreme court as its cases name it, with the cedillas of old: followed cases are stored with it. */
export const ICCJ_INSTITUTIE = 'Înalta Curte de Casa\u0163ie \u015fi Justi\u0163ie';

/** What remains of a case to compare it with later. */
export interface DosarSnapshot {
  stadiu: string;
  /** "date|solution|summary" of each hearing. */
  sedinte: string[];
  /** "type|party|date" of each appeal. */
  caiAtac: string[];
}

/** The courts' portal did not answer, however often it was asked. The message is for users. */
export class PortalUnavailable extends Error {
  readonly code = 'PORTAL_UNAVAILABLE';
}

const TIMEOUT_MS = 20_000;
const MAX_RETRIES = 2;
const RETRY_DELAY_MS = 1200;
const CACHE_TTL_MS = 6 * 60 * 60 * 1000;
const MAX_DOSARE = 80;
const mostCached = 500;

const portal = outsideService({
  name: 'Portalul instanțelor',
  address: () => settings.outside.just,
  timeout: TIMEOUT_MS,
});
const supremeCourt = outsideService({
  name: 'Înalta Curte',
  address: () => settings.outside.iccj,
  timeout: TIMEOUT_MS,
});

/** Packed: the cases of a common name are a megabyte, and their texts would keep the whole answer they are cut from. */
interface CachedSearch {
  ts: number;
  total: number;
  data: Buffer;
}

/** By the candidates that were asked for, oldest first. */
const cache = new Map<string, CachedSearch>();

/**
 * The cases of a firm or a person. The courts know parties by name only, so a case may be that of somebody
 * with a like name. With `raw` the name is searched as typed.
 */
export async function searchDosare(denumire: string, opts: { raw?: boolean } = {}): Promise<DosarSearch> {
  const typed = denumire.trim().slice(0, longestName);
  const plain = stripDiacritics(typed);
  const filterBase = opts.raw ? typed : buildQueryName(typed);
  const rawCandidates = plain.length >= shortestQuery ? [plain] : [];
  const candidates = opts.raw ? rawCandidates : buildQueryCandidates(typed);
  const query = filterBase || candidates[0] || '';
  const unasked = supremeCourt.configured ? [] : [`${supremeCourt.name} (serviciu neconfigurat)`];
  if (candidates.length === 0) return { query, total: 0, dosare: [], surse_fara_raspuns: [] };

  const key = candidates.join('|').toUpperCase();
  const cached = cache.get(key);
  if (cached && Date.now() - cached.ts < CACHE_TTL_MS) {
    return {
      query,
      total: cached.total,
      dosare: JSON.parse(gunzipSync(cached.data).toString()) as DosarRecord[],
      surse_fara_raspuns: unasked,
    };
  }

  const silent = new Set<string>();
  const atSupremeCourt = searchIccj(stripDiacritics(filterBase)).catch((error: unknown) => {
    noteFailure('[ICCJ]', error);
    silent.add(supremeCourt.name);
    return [];
  });

  const found = new Map<string, DosarRecord>();
  const add = (dosare: DosarRecord[]) => {
    for (const dosar of dosare) {
      const place = `${dosar.numar}|${dosar.institutie}`;
      if (dosar.numar && !found.has(place)) found.set(place, dosar);
    }
  };
  let failure: unknown = null;
  for (const candidate of candidates) {
    try {
      add(await parseDosare(await callCautareDosare(candidate)));
    } catch (error) {
      failure = error;
      silent.add(portal.name);
    }
  }
  add(await atSupremeCourt);
  const dosare = [...found.values()].filter(hasParty(filterBase)).sort(latestFirst);
  if (failure !== null && dosare.length === 0) throw failure;

  const total = dosare.length;
  const shown = dosare.slice(0, MAX_DOSARE);
  if (silent.size === 0) remember(key, { ts: Date.now(), total, data: gzipSync(JSON.stringify(shown)) });
  return { query, total, dosare: shown, surse_fara_raspuns: [...unasked, ...silent] };
}

/** One case as it stands now, or null when the courts don't know it. */
export async function getDosarByNumar(
  numar: string,
  institutie: string | null,
  sursa: 'portal' | 'iccj',
): Promise<DosarRecord | null> {
  const wanted = numar.trim();
  if (wanted.length < shortestQuery) return null;
  if (sursa === 'iccj' || institutie === ICCJ_INSTITUTIE) {
    const dosare = await askIccj({ nr: wanted });
    return dosare.find((dosar) => dosar.numar === wanted) ?? null;
  }
  const dosare = await parseDosare(await askPortal('numarDosar', wanted));
  // The same number at another court is another stage of the case.
  return (
    dosare.find((dosar) => dosar.numar === wanted && (!institutie || dosar.institutie === institutie)) ?? null
  );
}

export function dosarSnapshot(dosar: DosarRecord): DosarSnapshot;
export function dosarSnapshot(dosar: DosarRecord | null | undefined): DosarSnapshot | null;
export function dosarSnapshot(dosar: DosarRecord | null | undefined): DosarSnapshot | null {
  if (!dosar) return null;
  return {
    stadiu: dosar.stadiu ?? '',
    sedinte: dosar.sedinte
      .map(({ data, dataPronuntare, solutie, solutieSumar }) =>
        [dataPronuntare ?? data, solutie, solutieSumar?.replace(/\s+/g, ' ').slice(0, 300)].join('|'),
      )
      .sort(),
    caiAtac: dosar.caiAtac.map(({ tip, parte, data }) => [tip, parte, data].join('|')).sort(),
  };
}

/** What is new, a line each. */
export function diffSnapshots(old: DosarSnapshot | null, now: DosarSnapshot | null): string[] {
  if (!old || !now) return [];
  const lines: string[] = [];
  if (old.stadiu !== now.stadiu) {
    lines.push(`Stadiu procesual: „${old.stadiu || '-'}" → „${now.stadiu || '-'}"`);
  }
  for (const sedinta of now.sedinte.filter((one) => !old.sedinte.includes(one))) {
    const [data = '', solutie] = sedinta.split('|');
    lines.push(`Termen/soluție: ${shownDate(data)}${solutie ? ` — ${solutie}` : ''}`);
  }
  for (const cale of now.caiAtac.filter((one) => !old.caiAtac.includes(one))) {
    const [tip = '', parte] = cale.split('|');
    lines.push(`Cale de atac nouă: ${tip}${parte ? ` (${parte})` : ''}`);
  }
  return lines;
}

/** The name by which courts know a firm: without its legal form, marks and initials. */
export function buildQueryName(denumire: string): string {
  return (
    withoutPrefix(stripDiacritics(denumire))
      .replace(soleTrader, ' ')
      // Written together, or "S. A." would pass for initials.
      .replace(legalForm, ' SRL')
      .replace(initials, ' ')
      .replace(/ SRL$/, '')
      .replace(/\s+/g, ' ')
      .trim()
  );
}

/**
 * What the portal is asked for, which finds whole phrases only: a sole trader registered with initials
 * between surname and given names is found by what follows the initials.
 */
export function buildQueryCandidates(denumire: string): string[] {
  const core = buildQueryName(denumire);
  const plain = stripDiacritics(denumire).trim();
  const candidates = [core];
  const [form] = plain.match(soleTrader) ?? [];
  if (form || plain.search(initials) !== -1) {
    const givenNames = core.split(' ').slice(1).join(' ');
    const written = form?.replace(/\s+/g, ' ') ?? 'persoana fizica autorizata';
    if (givenNames.length >= shortestQuery) candidates.push(`${givenNames} ${written.toUpperCase()}`);
  }
  return [...new Set(candidates)].filter((candidate) => candidate.length >= shortestQuery);
}

/** The host by which messages name the portal. */
export function portalHost(): string {
  return hostOf(portal);
}

const shortestQuery = 3;
const longestName = 255;

const soleTrader =
  /\b(?:persoana\s+fizica\s+autorizata|intreprindere\s+individuala|intreprindere\s+familiala|persoana\s+fizica\s+independenta)\b/gi;
const initials = /\b(?:[a-z]\.){1,3}(?=\s)/gi;
const legalForm = new RegExp(
  `[\\s,.-]+(?:${['SRL', 'SA', 'SCA', 'SNC', 'SCS', 'PFA', 'II', 'IF', 'SE']
    .map((form) => [...form].map((letter) => `${letter}\\.?`).join('\\s*'))
    .join('|')})\\s*$`,
  'i',
);

/** Takes both the comma and the cedilla from under a letter. */
function stripDiacritics(text: string): string {
  return text.normalize('NFD').replace(/[\u0300-\u036f]/g, '');
}

function forMatching(text: string): string {
  return stripDiacritics(text.toLowerCase()).replace(/[^a-z0-9]/g, '');
}

/** Whether a party bears the name: as a whole, or all its words when it has several. */
function hasParty(name: string): (dosar: DosarRecord) => boolean {
  const whole = forMatching(name);
  const words = name
    .split(/\s+/)
    .map(forMatching)
    .filter((word) => word.length >= 3);
  if (whole.length < 3 || words.length === 0) return () => true;
  return ({ parti }) =>
    parti.some(({ nume }) => {
      const party = forMatching(nume);
      return party.includes(whole) || (words.length > 1 && words.every((word) => party.includes(word)));
    });
}

/** Those of the supreme court stand before all others. */
function latestFirst(a: DosarRecord, b: DosarRecord): number {
  const [supremeA, supremeB] = [a, b].map(({ institutie }) => institutie === ICCJ_INSTITUTIE);
  if (supremeA || supremeB) return Number(supremeB) - Number(supremeA);
  const [changedA, changedB] = [a, b].map(({ dataModificare, data }) => dataModificare ?? data ?? '') as [
    string,
    string,
  ];
  return changedA < changedB ? 1 : changedA > changedB ? -1 : 0;
}

function remember(key: string, search: CachedSearch): void {
  cache.delete(key);
  cache.set(key, search);
  const [oldest] = cache.keys();
  if (cache.size > mostCached && oldest !== undefined) cache.delete(oldest);
}

/** The portal often times out and answers a moment later. */
async function callCautareDosare(name: string): Promise<string> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await askPortal('numeParte', name);
    } catch (cause) {
      if (!(cause instanceof OutsideError)) throw cause;
      if (cause.failure === 'unset') throw new PortalUnavailable(cause.message, { cause });
      if (attempt > MAX_RETRIES || cause.failure === 'given up') {
        const host = portalHost();
        console.error(`[${host}] ${attempt} încercări eșuate:`, cause.message);
        const told = `Eroare ${host} — portalul instanțelor nu a putut fi interogat (timeout sau indisponibil). Încercați mai târziu.`;
        throw new PortalUnavailable(told, { cause });
      }
      await outsidePause(RETRY_DELAY_MS * attempt);
    }
  }
}

const namespace = 'portalquery.just.ro';

async function askPortal(by: 'numeParte' | 'numarDosar', value: string): Promise<string> {
  const reply = await portal.call('/query.asmx', {
    method: 'POST',
    headers: { 'Content-Type': 'text/xml; charset=utf-8', SOAPAction: `"${namespace}/CautareDosare"` },
    body: `<?xml version="1.0" encoding="utf-8"?>
<soap:Envelope xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance" xmlns:xsd="http://www.w3.org/2001/XMLSchema" xmlns:soap="http://schemas.xmlsoap.org/soap/envelope/">
  <soap:Body>
    <CautareDosare xmlns="${namespace}">
      <${by}>${escHtml(value)}</${by}>
      <institutie xsi:nil="true" />
      <dataStart xsi:nil="true" />
      <dataStop xsi:nil="true" />
    </CautareDosare>
  </soap:Body>
</soap:Envelope>`,
  });
  return accepted(reply, portalHost()).text;
}

/** The cases of an answer of the portal. A fault, or a page that is no answer at all, fails. */
export async function parseDosare(xml: string): Promise<DosarRecord[]> {
  const envelope = await parseLongXmlTree(xml).catch((cause: unknown) => {
    throw noAnswer(portal, cause);
  });
  const body = child(envelope, 'Body');
  const fault = child(body, 'Fault');
  if (fault) throw new Error(textIn(fault, 'faultstring') ?? `SOAP Fault de la ${portalHost()}`);
  const response = child(body, 'CautareDosareResponse');
  if (!response) throw noAnswer(portal);
  return children(child(response, 'CautareDosareResult'), 'Dosar').map((dosar) =>
    whole({
      numar: textIn(dosar, 'numar'),
      numarVechi: textIn(dosar, 'numarVechi'),
      data: textIn(dosar, 'data'),
      institutie: textIn(dosar, 'institutie'),
      departament: textIn(dosar, 'departament'),
      categorie: textIn(dosar, 'categorieCazNume'),
      stadiu: textIn(dosar, 'stadiuProcesualNume'),
      obiect: textIn(dosar, 'obiect'),
      dataModificare: textIn(dosar, 'dataModificare'),
      parti: children(child(dosar, 'parti'), 'DosarParte').map((parte) => ({
        nume: textIn(parte, 'nume') ?? '',
        calitate: textIn(parte, 'calitateParte'),
      })),
      sedinte: children(child(dosar, 'sedinte'), 'DosarSedinta').map((sedinta) => ({
        data: textIn(sedinta, 'data'),
        ora: textIn(sedinta, 'ora'),
        complet: textIn(sedinta, 'complet'),
        solutie: textIn(sedinta, 'solutie'),
        solutieSumar: textIn(sedinta, 'solutieSumar'),
        dataPronuntare: textIn(sedinta, 'dataPronuntare'),
      })),
      caiAtac: children(child(dosar, 'caiAtac'), 'DosarCaleAtac').map((cale) => ({
        tip: textIn(cale, 'tipCaleAtac'),
        parte: textIn(cale, 'parteDeclaratoare'),
        data: textIn(cale, 'dataDeclarare'),
      })),
    }),
  );
}

/** It searches each word by itself, so a hyphenated name must become two. */
async function searchIccj(name: string): Promise<DosarRecord[]> {
  const words = name.replace(/[^a-z0-9]+/gi, ' ').trim();
  return words.length < shortestQuery || !supremeCourt.configured ? [] : askIccj({ parte: words });
}

async function askIccj(query: Record<string, string>): Promise<DosarRecord[]> {
  const asked = Object.entries(query).map(([name, value]) => `${name}=${encodeURIComponent(value)}`);
  const reply = await supremeCourt.call(`/api/api/CautareDosare?${asked.join('&')}`, {
    // Without a browser's name it refuses.
    headers: { 'User-Agent': 'Mozilla/5.0 (Corvanta)', Accept: 'application/json' },
  });
  const dosare = acceptedJson(reply, hostOf(supremeCourt));
  if (!Array.isArray(dosare)) throw noAnswer(supremeCourt);
  return dosare.map(recordOf).map((dosar) =>
    whole({
      numar: sent(dosar.numar),
      numarVechi: sent(dosar.numarVechi),
      data: sent(dosar.data),
      institutie: ICCJ_INSTITUTIE,
      departament: sent(dosar.departament),
      categorie: sent(dosar.categorieCaz),
      stadiu: sent(dosar.stadiuProcesual),
      obiect: sent(dosar.obiect),
      dataModificare: sent(dosar.data),
      parti: listOf(dosar.parti).map((parte) => ({
        nume: sent(parte.nume) ?? '',
        calitate: sent(parte.calitateaProcesualaCurenta) ?? sent(parte.calitateaProcesualaAnterioara),
      })),
      sedinte: listOf(dosar.termene).map((termen) => ({
        data: sent(termen.data),
        ora: sent(termen.ora),
        complet: sent(termen.complet),
        solutie: sent(termen.solutie),
        solutieSumar: sent(termen.detaliiSolutie),
        dataPronuntare: sent(termen.dataDocument),
      })),
      caiAtac: listOf(dosar.caiAtac).map((cale) => ({
        tip: sent(cale.tip),
        parte: sent(cale.numeParteDeclaranta),
        data: sent(cale.data),
      })),
    }),
  );
}

/** Without the entries that say nothing; the latest hearing first. */
function whole(dosar: DosarRecord): DosarRecord {
  return {
    ...dosar,
    parti: dosar.parti.filter(({ nume }) => nume !== ''),
    sedinte: dosar.sedinte
      .filter(({ data, solutie }) => data !== null || solutie !== null)
      .sort((a, b) => (b.data ?? '').localeCompare(a.data ?? '')),
    caiAtac: dosar.caiAtac.filter(({ tip, parte }) => tip !== null || parte !== null),
  };
}

/** Whatever else came must not read as "no cases". */
function noAnswer(service: OutsideService, cause?: unknown): OutsideError {
  return new OutsideError(`${service.name} a trimis altceva decât datele cerute.`, {
    failure: 'unusable',
    cause,
  });
}

function hostOf({ address, name }: OutsideService): string {
  return address ? new URL(address).host : name;
}

function children(parent: XmlElement | undefined, name: string): XmlElement[] {
  return parent?.children.filter((one) => one.name === name || one.name.endsWith(`:${name}`)) ?? [];
}

function child(parent: XmlElement | undefined, name: string): XmlElement | undefined {
  return children(parent, name)[0];
}

function textIn(parent: XmlElement, name: string): string | null {
  const element = child(parent, name);
  const nil = element?.attributes['xsi:nil'] ?? element?.attributes.nil;
  return nil === 'true' ? null : element?.text || null;
}

function sent(value: unknown): string | null {
  return typeof value === 'string' || typeof value === 'number' ? String(value) || null : null;
}

function listOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.map(recordOf) : [];
}

function shownDate(text: string): string {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)/.exec(text) ?? [];
  return year ? `${day}.${month}.${year}` : text;
}
