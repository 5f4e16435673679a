/*
 * Answers lookups in the official gazette, the courts' portal, VIES and foreign company registers.
 * Handlers check the query first and refuse with 400 before a service is asked. Calls to the
 * courts, VIES and the foreign registers then run inside orAway, which turns their failures into a
 * 502 with a text for the visitor; the gazette routes are wrapped in failingAs instead. Binary
 * answers are returned as functions that write to the response.
 */
import type { PublicRecordRoutes } from '../../../contract/publicRegistries.ts';
import type { Download } from '../../../contract/replies.ts';
import { isUnset } from '../../base/outside/httpClient.ts';
import { noteFailure } from '../../base/outside/outsideService.ts';
import { COUNTRIES, searchCompanies } from '../../services/registries/euRegistries.ts';
import { publicationsOf } from '../../services/registries/moIndex.ts';
import { fetchPageImage } from '../../services/registries/moPiv.ts';
import { PortalUnavailable, portalHost, searchDosare } from '../../services/registries/portalJust.ts';
import { checkVatSingle } from '../../services/registries/viesApi.ts';
import { generateViesPdf } from '../../services/registries/viesPdf.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { download } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
import { wholeNumberOf } from '../frame/fields.ts';
import { routesOf, type ReplyWriter, type RequestTo } from '../frame/routes.ts';
import { onrcLimiter } from './limits.ts';

/**
 * The limiter stands first in its lists, so a caller over the limit never reaches a service
 * outside. The list of countries is a constant and needs none.
 */
export const recordRoutes = routesOf<PublicRecordRoutes>({
  'GET /mo/firma/:cui': [onrcLimiter, failingAs('MO firma', announcements)],
  'GET /mo/page-image': [onrcLimiter, failingAs('MO page-image', pageImage)],
  'GET /just/dosare': [onrcLimiter, courtCases],
  'GET /vies': [onrcLimiter, vatCheck],
  'GET /vies/pdf': [onrcLimiter, vatCheckPdf],
  'GET /eu/countries': () => ({ ok: true, countries: COUNTRIES }),
  'GET /eu/registries': [onrcLimiter, foreignCompanies],
});

async function announcements({ params }: RequestTo<'GET /mo/firma/:cui'>) {
  return { ok: true as const, items: await publicationsOf(params.cui) };
}

/** The gazette shows its pages only to its own site, so a browser cannot ask it. */
async function pageImage({ query }: RequestTo<'GET /mo/page-image'>): Promise<ReplyWriter<Download>> {
  const [doc, subfolder, page] = [textOf(query.doc), textOf(query.subfolder), textOf(query.page)];
  if (!doc || !subfolder || !page) throw new Refusal(400, 'Parametri lipsă.');
  // Where the page gives no number, or 0, the first page is fetched. The image is complete before
  // a reply is begun, so a failure can still set its own status.
  const image = await fetchPageImage(doc, subfolder, wholeNumberOf(page) || 1);
  return (response) => response.type('jpeg').set('Cache-Control', 'public, max-age=86400').end(image);
}

async function courtCases({ query }: RequestTo<'GET /just/dosare'>) {
  // Trimmed before it is measured: " ab " counts as two characters and is refused.
  const nume = textOf(query.nume).trim();
  if (nume.length < 3) throw new Refusal(400, 'Numele firmei trebuie să aibă minim 3 caractere.');
  const found = await orAway('just dosare', courtsAway, () => searchDosare(nume, { raw: query.raw === '1' }));
  // The cases go out under the name results, with their number as count; the other fields found,
  // such as the total, pass unchanged.
  const { dosare, ...told } = found;
  return { ok: true as const, ...told, count: dosare.length, results: dosare };
}

/** With the cedillas of the courts' own site. */
function courtsAway(error: unknown): string {
  // This error brings a text fit for the visitor; other failures get the general sentence.
  if (error instanceof PortalUnavailable) return error.message;
  return `Eroare ${portalHost()} — portalul instan\u0163elor nu a putut fi interogat momentan. Încerca\u0163i mai târziu.`;
}

async function vatCheck({ query }: RequestTo<'GET /vies'>) {
  const code = vatCodeOf(query, 'Introduceți un cod TVA cu prefixul țării UE (ex: DE123456789).');
  const away = 'Serviciul VIES nu a putut fi interogat momentan. Încercați mai târziu.';
  return {
    ok: true as const,
    ...(await orAway(
      'VIES',
      () => away,
      () => checkVatSingle(code),
    )),
  };
}

/**
 * A missing code is refused here, before there is a writer. The file name keeps only letters and
 * digits: "de 123-456" becomes VIES_DE123456.pdf.
 */
function vatCheckPdf({ query }: RequestTo<'GET /vies/pdf'>): ReplyWriter<Download> {
  const code = vatCodeOf(query, 'Cod TVA lipsă.');
  const send = download(`VIES_${code.toUpperCase().replace(/[^A-Z\d]/g, '')}.pdf`, () =>
    generateViesPdf(code),
  );
  // The PDF is made while it is being sent, so orAway has to enclose the sending and not just the
  // preparation.
  return (response) =>
    orAway(
      'VIES pdf',
      () => 'Nu am putut genera PDF-ul VIES.',
      () => send(response),
    );
}

/**
 * A full code in cod wins over country and vat, which are joined: DE and 123456789 give
 * DE123456789. DE with an empty vat leaves two characters and is refused.
 */
function vatCodeOf(query: RequestTo<'GET /vies'>['query'], refusal: string): string {
  const code = (textOf(query.cod) || textOf(query.country) + textOf(query.vat)).trim();
  if (code.length < 3) throw new Refusal(400, refusal);
  return code;
}

async function foreignCompanies({ query }: RequestTo<'GET /eu/registries'>) {
  const away = 'Registrul selectat nu a putut fi interogat momentan. Încercați mai târziu.';
  const search = { country: textOf(query.country), q: textOf(query.q) };
  return {
    ok: true as const,
    ...(await orAway(
      'EU registries',
      () => away,
      () => searchCompanies(search),
    )),
  };
}

/** Answers 502 for a service outside that could not be asked; what it refuses by itself passes. */
async function orAway<Result>(
  tag: string,
  told: (error: unknown) => string,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  try {
    // The await brings rejected promises into the catch below, along with errors thrown at once.
    return await work();
  } catch (error) {
    // Has to come first, or a 400 raised inside the work would turn into a 502.
    if (error instanceof Refusal) throw error;
    // The log has told already why the courts' portal did not answer.
    if (!(error instanceof PortalUnavailable)) noteFailure(`[${tag}]`, error);
    // A service without an address is reported in the error's own words, since trying again later
    // would not help.
    throw new Refusal(502, isUnset(error) ? error.message : told(error));
  }
}
