import { execFile } from 'node:child_process';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { cleanCui } from '../../../contract/companyCodes.ts';
import { OutsideError, type OutsideReply } from '../../base/outside/httpClient.ts';
import { noteFailure, outsideService, type ServiceRequest } from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { recordOf, textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';

/** An issue of Part IV of the Official Gazette. */
export interface MoIssue {
  nr: string;
  an: string;
}

/** Where an issue's document lies. */
export interface MoDocument {
  titlu: string;
  doc: string;
  /** 0 when the site does not tell. */
  numPages: number;
  subfolder: string;
  /** The issue's own page, from which the site wants to be asked. */
  pageUrl: string;
}

export interface MoAnnouncement {
  firma: string;
  forma: string;
  /** The company codes that it names, canonical. */
  cuis: string[];
  tipAct: string;
  nrHotarare: string | null;
  /** As written, "3.04.2025". */
  dataAct: string | null;
  ref: string | null;
  /** On which it begins, from 1. */
  page: number;
  excerpt: string;
}

const gazette = outsideService({
  name: 'Monitorul Oficial',
  address: () => settings.outside.mo,
  timeout: 10_000,
  sizeLimit: 200 * 1024 * 1024,
});

/** The issues of a day, "YYYY-MM-DD". */
export async function listPiv(date: string): Promise<MoIssue[]> {
  const day = await ask('/ramo_customs/emonitor/get_mo.php', { form: { today: date, rand: anyNumber() } });
  const issues = day.text.matchAll(/Monitorul-Oficial--PIV--(\d+)--(\d+)\.html/g);
  const named = new Map([...issues].map(([name, nr = '', an = '']) => [name, { nr, an }]));
  return [...named.values()];
}

/** Null when the site has no document for the issue yet. */
export async function resolveDoc(nr: string, an: string): Promise<MoDocument | null> {
  const path = `/Monitorul-Oficial--PIV--${nr}--${an}.html`;
  const pageUrl = gazette.address + path;
  const [, fid] = /\bfid\s*=\s*'([^']*)'/.exec((await ask(path)).text) ?? [];
  if (!fid) return null;
  const answer = await ask('/ramo_customs/emonitor/gidf.php', {
    form: { fid, rand: anyNumber() },
    pageUrl,
  });
  const { t, d, p, f } = recordOf(answer.json());
  const doc = written(d);
  if (doc === '') return null;
  return { titlu: written(t), doc, numPages: Number(p) || 0, subfolder: written(f), pageUrl };
}

/** The whole issue, or one page of it. */
export async function fetchPdf(
  doc: string,
  subfolder: string,
  { page, pageUrl }: { page?: number; pageUrl?: string } = {},
): Promise<Buffer> {
  return download(documentPath(doc, subfolder, 'pdf', page), '%PDF', pageUrl);
}

/** A page as a JPEG; 404 when there is none to be had. */
export async function fetchPageImage(
  doc: string,
  subfolder: string,
  page: number,
  { pageUrl }: { pageUrl?: string } = {},
): Promise<Buffer> {
  try {
    return await download(documentPath(doc, subfolder, 'jpg', page), '\xff\xd8', pageUrl);
  } catch (error) {
    if (!(error instanceof OutsideError)) throw error;
    noteFailure('[MO page-image]', error);
    throw new Refusal(404, 'Imagine indisponibilă.');
  }
}

/** Shown only to those who come from the gazette's own pages. */
export function pageImageUrl(doc: string, subfolder: string, page: number): string {
  return gazette.address + documentPath(doc, subfolder, 'jpg', page);
}

/** The text of each page; page n is element n - 1. */
export async function pdfToPages(pdf: Uint8Array): Promise<string[]> {
  const file = join(tmpdir(), `mo_${Date.now()}_${Math.random().toString(36).slice(2)}.pdf`);
  try {
    await writeFile(file, pdf, { flag: 'wx', mode: 0o600 });
    const parameters = ['-layout', '-enc', 'UTF-8', file, '-'];
    const { stdout } = await run('pdftotext', parameters, {
      maxBuffer: 64 * 1024 * 1024,
      timeout: 120_000,
      killSignal: 'SIGKILL',
    });
    return stdout.split('\f');
  } finally {
    await rm(file, { force: true }).catch(() => undefined);
  }
}

/** The announcements in a text begin with "Societatea NAME - S.R.L." and last until the next one does. */
export function parseAnnouncements(pages: string[]): MoAnnouncement[] {
  const text = pages.join('\f');
  let length = 0;
  const starts = pages.map((page) => (length += page.length + 1) - page.length - 1);
  const headings = [...text.matchAll(heading)];
  return headings.map(({ index, 1: firma = '', 2: forma = '' }, place) => {
    const block = text.slice(index, headings[place + 1]?.index);
    const plain = foldedBlock(block);
    return {
      firma: firma.trim(),
      forma,
      cuis: extractCuis(block),
      tipAct: acts.find(([words]) => words.test(plain))?.[1] ?? 'Anunț',
      nrHotarare: firstGroup(plain, [numberOfAct]),
      dataAct: firstGroup(block, datesOfAct),
      ref: firstGroup(block, [/\((\d+\/[\d.]+)\)/]),
      page: starts.findLastIndex((start) => start <= index) + 1,
      excerpt: block
        .replace(/[ \t]+/g, ' ')
        .replace(/\n{2,}/g, '\n')
        .trim()
        .slice(0, 1200),
    };
  });
}

/** What concerns the firms, by their codes alone: names are too much alike. */
export function matchFirms<Firm extends { cui: string; company_name: string | null }>(
  announcements: MoAnnouncement[],
  firms: Firm[],
): (MoAnnouncement & Pick<Firm, 'cui' | 'company_name'>)[] {
  return firms.flatMap(({ cui, company_name }) => {
    const code = cleanCui(cui);
    return announcements
      .filter(({ cuis }) => code !== '' && cuis.includes(code))
      .map((announcement) => ({ ...announcement, cui, company_name }));
  });
}

/** The company codes that a text names as such. */
export function extractCuis(text: string): string[] {
  const codes = text.replace(/\s+/g, ' ').matchAll(namedCode);
  return [...new Set([...codes].map(([, code = '']) => code))];
}

const run = promisify(execFile);

// In this order: a short form is also the beginning of a longer one.
const forms = ['S.R.L.', 'S.A.', 'S.N.C.', 'S.C.S.', 'S.C.A.', 'P.F.A.', 'Î.I.', 'Î.F.', 'S.R.L', 'S.A'].map(
  (form) => form.replaceAll('.', '\\.'),
);
const heading = new RegExp(`Societatea\\s+(.+?)\\s+[-–]\\s+(${forms.join('|')})`, 'g');

const acts: [RegExp, string][] = [
  [/\bNOTIFICARE\b/, 'Notificare ORC'],
  [/\bHOTARAREA\b/, 'Hotărâre'],
  [/\bDECIZIA\b/, 'Decizie'],
  [/ACT(?:UL)? ADITIONAL/, 'Act adițional'],
];
const numberOfAct = /\b(?:HOTARAREA|DECIZIA|ACTUL ADITIONAL|ACT ADITIONAL)\D{0,12}(\d+)/;
const datesOfAct = [
  /\bdin\s+(\d{1,2}\.\d{1,2}\.\d{4})/i,
  /NR\.?\s*\d+\s*\/\s*(\d{1,2}\.\d{1,2}\.\d{4})/i,
  /(\d{1,2}\.\d{1,2}\.\d{4})/,
];

const namedCode =
  /(?:C\.?U\.?I\.?|C\.?I\.?F\.?|cod unic de [iî]nregistrare|cod de identificare fiscal[aă]|cod fiscal) ?[:.-]? ?(?:RO ?)?0*([1-9]\d{1,9})\b/gi;

/** Capitals without marks, words one blank apart. */
function foldedBlock(block: string): string {
  return block
    .normalize('NFD')
    .replace(/[\u0300-\u036f]/g, '')
    .toUpperCase()
    .replace(/[^A-Z0-9]+/g, ' ')
    .trim();
}

function firstGroup(text: string, patterns: RegExp[]): string | null {
  for (const pattern of patterns) {
    const [, found] = pattern.exec(text) ?? [];
    if (found !== undefined) return found;
  }
  return null;
}

function documentPath(doc: string, subfolder: string, format: 'pdf' | 'jpg', page?: number): string {
  const asked = [`doc=${encodeURIComponent(doc)}`, `format=${format}`];
  asked.push(`subfolder=${encodeURIComponent(subfolder)}`);
  if (page !== undefined) asked.push(`page=${page}`);
  return `/ramo_customs/emonitor/showmo/services/view.php?${asked.join('&')}`;
}

/** Any status but 2xx is a failure. */
async function ask(
  path: string,
  { form, pageUrl }: { form?: Record<string, string>; pageUrl?: string } = {},
): Promise<OutsideReply> {
  const reply = await gazette.call(path, {
    ...asBrowser(pageUrl),
    ...(form ? { method: 'POST', body: new URLSearchParams(form) } : {}),
  });
  if (!reply.ok) throw unusable(`a răspuns cu HTTP ${reply.status}.`, reply.status);
  return reply;
}

/** A document that begins as its kind does; the site sends its errors as pages. */
async function download(path: string, beginning: string, pageUrl?: string): Promise<Buffer> {
  const { body } = await gazette.download(path, asBrowser(pageUrl));
  const bytes = await buffer(body);
  if (bytes.subarray(0, beginning.length).toString('latin1') === beginning) return bytes;
  throw unusable('a trimis altceva decât documentul cerut.');
}

/** The site answers only those who come from its own pages. */
function asBrowser(pageUrl = `${gazette.address}/e-monitor/`): ServiceRequest {
  return { headers: { 'User-Agent': 'Mozilla/5.0 (Windows NT 10.0; Win64; x64)', Referer: pageUrl } };
}

function unusable(told: string, status?: number): OutsideError {
  return new OutsideError(`${gazette.name} ${told}`, { failure: 'unusable', status });
}

/** So that no cache between here and the site answers. */
function anyNumber(): string {
  return String(Math.random());
}

function written(value: unknown): string {
  return typeof value === 'number' ? String(value) : textOf(value);
}
