/*
 * Serves public searches in the trade register: by code, name, address, representative, county and
 * activity. Handlers turn loose query, path and body values into checked arguments, call the
 * register services and wrap the outcome in an object with ok set to true. Bad input and missing
 * records leave as a thrown Refusal, which failingAs receives around each handler. Many of the
 * searches also run inside inSearchPlace, while the work that adds to their results comes after
 * it. The small helpers at the end hold the input rules that several handlers share.
 */
import type { RequestHandler } from 'express';
import type { AskedAddress, PublicTradeRegisterRoutes } from '../../../contract/publicRegistries.ts';
import type { OnrcSearchType } from '../../../contract/tradeRegister.ts';
import { enrichWithAnaf, firmSheet } from '../../services/registries/firmSheets.ts';
import {
  getAdresaByCodInm,
  getAdresaOptiuni,
  getCaenNote,
  getCompanyConnections,
  getFirmaByCodInm,
  getFirmaByCui,
  getFirmePentruCaen,
  getFirmePentruReprezentant,
  getFirmeTopAdresa,
  getGeoFirme,
  getGeoJudet,
  getGeoJudete,
  getMeta,
  getPartnersSharingAdministrator,
  getTopAdrese,
  inSearchPlace,
  searchAsTyped,
  searchCaen,
  searchFirmeByAdresa,
  verifyCuiBatch,
} from '../../services/registries/onrcDb.ts';
import { atasCaenPrincipal, attachBilant } from '../../services/registries/situatii/ofFirms.ts';
import { recordWidgetEvent } from '../../services/support/widgetTracker.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, oneOf, wholeNumberOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';
import { onrcLimiter } from './limits.ts';

/**
 * Only the meta route goes without onrcLimiter. In the route with an id, onlyDigits stands before
 * the limiter, so an address that is not for this route does not count against the caller there.
 */
export const tradeRegisterRoutes = routesOf<PublicTradeRegisterRoutes>({
  'GET /onrc/meta': failingAs('ONRC meta', async () => ({ ok: true as const, meta: await getMeta() })),
  'POST /onrc/verify-cui-batch': [onrcLimiter, failingAs('ONRC verify-cui-batch', verifyList)],
  'POST /onrc/related-parties-admin': [onrcLimiter, failingAs('ONRC related-parties-admin', sharedPeople)],
  'GET /onrc/search': [onrcLimiter, failingAs('ONRC search', search)],
  'GET /onrc/firme-adresa': [onrcLimiter, failingAs('ONRC firme-adresa', atAddress)],
  'GET /onrc/top-adrese': [onrcLimiter, failingAs('ONRC top-adrese', topAddresses)],
  'GET /onrc/top-adrese/:id/firme': [
    onlyDigits,
    onrcLimiter,
    failingAs('ONRC top-adrese firme', atTopAddress),
  ],
  'GET /onrc/firma/cui/:cui': [onrcLimiter, failingAs('ONRC firma/cui', byCode)],
  'GET /onrc/firma/inm/:cod': [onrcLimiter, failingAs('ONRC firma/inm', byNumber)],
  'GET /onrc/firma/conexiuni/:ref': [onrcLimiter, failingAs('ONRC conexiuni', connections)],
  'GET /onrc/reprezentant': [onrcLimiter, failingAs('ONRC reprezentant', ofRepresentative)],
  'GET /onrc/geo/judete': [
    onrcLimiter,
    failingAs('ONRC geo judete', async () => ({ ok: true as const, judete: await getGeoJudete() })),
  ],
  'GET /onrc/geo/judet/:judet': [onrcLimiter, failingAs('ONRC geo judet', county)],
  'GET /onrc/geo/firme': [onrcLimiter, failingAs('ONRC geo firme', ofCounty)],
  'GET /onrc/geo/adresa-optiuni': [onrcLimiter, failingAs('ONRC geo adresa-optiuni', addressOptions)],
  'GET /onrc/caen': [onrcLimiter, failingAs('ONRC caen search', activities)],
  'GET /onrc/caen/:cod/firme': [onrcLimiter, failingAs('ONRC caen firme', ofActivity)],
  'GET /onrc/caen/:cod/note': [onrcLimiter, failingAs('ONRC caen note', activityNote)],
});

async function verifyList(request: RequestTo<'POST /onrc/verify-cui-batch'>) {
  const { cuis } = fieldsOf(request);
  // The array check comes first because the body is untyped input; length and map below rely on
  // it.
  if (!Array.isArray(cuis) || cuis.length === 0) throw new Refusal(400, 'Lista de CUI-uri este goală.');
  if (cuis.length > 500) throw new Refusal(400, 'Maxim 500 de CUI-uri per cerere.');
  // Codes may arrive as JSON numbers or as text, so each one goes through writtenCode before the
  // batch is verified.
  return listed(await verifyCuiBatch(cuis.map(writtenCode)));
}

async function sharedPeople(request: RequestTo<'POST /onrc/related-parties-admin'>) {
  const { selfCui, partnerCuis } = fieldsOf(request);
  const self = writtenCode(selfCui);
  // An empty partner list is accepted here, unlike the empty list in verifyList; only a missing
  // own code or a value that is not an array is refused.
  if (!self || !Array.isArray(partnerCuis)) {
    throw new Refusal(400, 'selfCui și partnerCuis (listă) sunt obligatorii.');
  }
  if (partnerCuis.length > 1000) throw new Refusal(400, 'Maxim 1000 de CUI-uri per cerere.');
  return listed(await getPartnersSharingAdministrator(self, partnerCuis.map(writtenCode)));
}

/**
 * The accepted values of the type parameter; anything else is refused by search.
 */
const searchTypes: OnrcSearchType[] = ['auto', 'cui', 'nume', 'reprezentant'];

async function search({ query }: RequestTo<'GET /onrc/search'>) {
  const q = termOf(query.q);
  // The default applies only when type is absent. An empty type in the query is still checked
  // against the list.
  const type = oneOf(query.type ?? 'auto', searchTypes);
  if (!type) throw new Refusal(400, 'Tip căutare invalid.');
  return listed(
    await searchAsTyped({ q, type, limit: wholeNumberOf(query.limit), judet: textOf(query.judet) }),
  );
}

/** At an address given part by part, or at that of a firm. */
async function atAddress({ query }: RequestTo<'GET /onrc/firme-adresa'>) {
  // Blank and absent parts both become null, which lets the ?? and truth tests below treat them
  // alike.
  const text = (name: string) => textOf(query[name]).trim() || null;
  const given: AskedAddress = {
    judet: text('judet'),
    localitate: text('localitate'),
    strada: text('strada'),
    nr: text('nr'),
    bloc: text('bloc'),
    scara: text('scara'),
    apartament: text('ap'),
  };
  // The firm is looked up only when county or locality is missing from the query. Its address then
  // replaces the given one as a whole: with judet and cui but no localitate, the judet from the
  // query is dropped.
  const ofFirm = given.judet && given.localitate ? null : await addressOfFirm(text('cod_inm'), text('cui'));
  const adresa = ofFirm?.adresa ?? given;
  // Catches both an incomplete address without a known firm and a firm whose own record lacks
  // county or locality.
  if (!adresa.judet || !adresa.localitate) {
    throw new Refusal(400, 'Lipsesc parametri: județ și localitate sunt obligatorii (sau cod_inm/cui).');
  }
  // The street number is taken out because the search expects it under another name, nr_strada.
  const { nr, ...parts } = adresa;
  // An address taken from a firm is searched with exact set and with that firm's number in
  // excludeCodInm; a typed address has neither.
  const results = await inSearchPlace(() =>
    searchFirmeByAdresa({
      ...parts,
      nr_strada: nr,
      excludeCodInm: ofFirm?.number,
      limit: wholeNumberOf(query.limit),
      exact: ofFirm !== null,
    }),
  );
  return { adresa, ...listed(results) };
}

/**
 * Finds the address on record for a firm, by registration number or else by fiscal code. Gives
 * null when neither leads to an address, and turns empty parts into null to match the address read
 * from the query.
 */
async function addressOfFirm(codInm: string | null, cui: string | null) {
  // A registration number wins over a code, and the code is then not looked up at all.
  const number = codInm ?? (cui && (await getFirmaByCui(cui))?.current.cod_inmatriculare);
  const found = number ? await getAdresaByCodInm(number) : null;
  if (!number || !found) return null;
  const adresa: AskedAddress = {
    judet: found.adr_judet || null,
    localitate: found.adr_localitate || null,
    strada: found.adr_den_strada || null,
    nr: found.adr_nr_strada || null,
    bloc: found.adr_bloc || null,
    scara: found.adr_scara || null,
    apartament: found.adr_apartament || null,
  };
  return { number, adresa };
}

async function topAddresses({ query }: RequestTo<'GET /onrc/top-adrese'>) {
  const found = await getTopAdrese(wholeNumberOf(query.limit));
  // An empty list is truthy and is answered with count 0. Only a missing result leads to the
  // notice below, which is still an ok answer, with no count.
  if (found) return listed(found);
  const indisponibil = 'Agregatul nu a fost încă construit — revino după următorul import ONRC.';
  return { ok: true as const, results: [] as [], indisponibil };
}

async function atTopAddress({ params, query }: RequestTo<'GET /onrc/top-adrese/:id/firme'>) {
  // Number is sure to get digits only, since onlyDigits has already passed the id.
  const found = await inSearchPlace(() => getFirmeTopAdresa(Number(params.id), wholeNumberOf(query.limit)));
  if (!found) throw new Refusal(404, 'Adresa nu există în top.');
  // Balance data is attached after the search place has been left, and only to the rows that were
  // found.
  return { adresa: found.adresa, ...listed(await attachBilant(found.results)) };
}

async function byCode(request: RequestTo<'GET /onrc/firma/cui/:cui'>) {
  const sheet = await firmSheet(request.params.cui);
  // Recorded only once the sheet has arrived, so a lookup that throws is not noted as a search.
  recordWidgetEvent(request, 'search');
  return { ok: true as const, ...sheet };
}

async function byNumber({ params }: RequestTo<'GET /onrc/firma/inm/:cod'>) {
  const firm = await getFirmaByCodInm(params.cod);
  if (!firm) throw new Refusal(404, 'Firmă negăsită pentru acest cod ONRC.');
  return { ok: true as const, ...(await enrichWithAnaf(firm)) };
}

async function connections({ params }: RequestTo<'GET /onrc/firma/conexiuni/:ref'>) {
  // A reference made only of digits is taken as a fiscal code and translated to a registration
  // number. One with any other character is used as the registration number as it stands.
  const isCode = /^\d+$/.test(params.ref);
  const number = isCode ? (await getFirmaByCui(params.ref))?.current.cod_inmatriculare : params.ref;
  if (!number) throw new Refusal(404, 'Firmă negăsită.');
  return { ok: true as const, ...(await getCompanyConnections(number, { limitPerPerson: 60 })) };
}

async function ofRepresentative({ query }: RequestTo<'GET /onrc/reprezentant'>) {
  const nume = textOf(query.nume).trim();
  // The length counts after trimming, so two letters with spaces around them are refused.
  if (nume.length < 3) throw new Refusal(400, 'Numele reprezentantului trebuie să aibă minim 3 caractere.');
  return listed(
    await inSearchPlace(() =>
      getFirmePentruReprezentant(nume, wholeNumberOf(query.limit), {
        exact: query.exact === '1' || query.exact === 'true',
        data_nastere: textOf(query.data_nastere),
        localitate_nastere: textOf(query.localitate_nastere),
        judet: textOf(query.judet),
      }),
    ),
  );
}

async function county({ params }: RequestTo<'GET /onrc/geo/judet/:judet'>) {
  const found = await getGeoJudet(params.judet);
  if (!found) throw new Refusal(400, 'Județ lipsă.');
  return { ok: true as const, ...found };
}

async function ofCounty({ query }: RequestTo<'GET /onrc/geo/firme'>) {
  const judet = textOf(query.judet).trim();
  if (!judet) throw new Refusal(400, 'Parametrul judet este obligatoriu.');
  // The trimmed county is the one checked above. The address parts other than locality travel as
  // lists, because each may have several spellings.
  const page = await inSearchPlace(() =>
    getGeoFirme({
      ...addressFilter(query),
      judet,
      ap: formsOf(query.ap),
      q: textOf(query.q),
      page: wholeNumberOf(query.page),
      limit: wholeNumberOf(query.limit),
    }),
  );
  // The firms with their main activity must come after the spread of page, or the plain list in
  // page would overwrite them.
  return { ok: true as const, ...page, firme: await atasCaenPrincipal(page.firme) };
}

async function addressOptions({ query }: RequestTo<'GET /onrc/geo/adresa-optiuni'>) {
  const options = await inSearchPlace(() =>
    getAdresaOptiuni({ ...addressFilter(query), judet: textOf(query.judet) }),
  );
  // The service is asked first, and its empty answer is what leads to this refusal.
  if (!options) throw new Refusal(400, 'Parametrii judet și localitate sunt obligatorii.');
  return { ok: true as const, ...options };
}

async function activities({ query }: RequestTo<'GET /onrc/caen'>) {
  return listed(await searchCaen({ q: termOf(query.q), limit: wholeNumberOf(query.limit) }));
}

async function ofActivity({ params, query }: RequestTo<'GET /onrc/caen/:cod/firme'>) {
  const activity = activityOf(params.cod);
  return listed(await inSearchPlace(() => getFirmePentruCaen(activity, wholeNumberOf(query.limit))));
}

async function activityNote({ params }: RequestTo<'GET /onrc/caen/:cod/note'>) {
  const note = await getCaenNote(activityOf(params.cod));
  if (!note) throw new Refusal(404, 'Nu am găsit nota explicativă pentru acest cod.');
  return { ok: true as const, note };
}

/**
 * The common shape of list answers. count is the number of rows sent, so under a limit it can be
 * lower than the number of matches.
 */
function listed<Row>(results: Row[]) {
  return { ok: true as const, count: results.length, results };
}

/**
 * Trims a search term and refuses one shorter than 2 characters, so callers can pass the result
 * straight to a search.
 */
function termOf(value: unknown): string {
  const term = textOf(value).trim();
  if (term.length < 2) throw new Refusal(400, 'Termenul de căutare trebuie să aibă minim 2 caractere.');
  return term;
}

/**
 * Lets through 2 to 5 digits, such as 62 or 6201, and refuses 6 or 620101. The code stays text, so
 * the leading zero of 0111 is kept.
 */
function activityOf(code: string): string {
  if (!/^\d{2,5}$/.test(code)) throw new Refusal(400, 'Cod CAEN invalid.');
  return code;
}

/**
 * A JSON number such as 123 becomes the text "123"; other values are left to textOf.
 */
function writtenCode(value: unknown): string {
  return typeof value === 'number' ? String(value) : textOf(value);
}

type Query = RequestTo<'GET /onrc/geo/firme'>['query'];

/**
 * The address parts shared by the firm list and its filter options. County is left out, since one
 * caller trims and requires it while the other passes it on unchecked.
 */
function addressFilter(query: Query) {
  return {
    localitate: textOf(query.localitate),
    strada: formsOf(query.strada),
    nr: formsOf(query.nr),
    bloc: formsOf(query.bloc),
    scara: formsOf(query.scara),
  };
}

/** A part of an address can be repeated, once for each way in which the register writes it. */
function formsOf(value: Query[string]): string[] {
  // A single value is wrapped so that both forms take the same path: strada=A gives one entry,
  // strada=A&strada=B gives two. Empty texts are dropped, so a blank part adds no filter value.
  return (Array.isArray(value) ? value : [value]).map(textOf).filter(Boolean);
}

/** Any other address is none of this route. */
function onlyDigits(...[request, _response, next]: Parameters<RequestHandler>): void {
  // For 12a the rest of this route's handlers, limiter included, are skipped and Express goes on
  // to look for another matching route.
  if (/^\d+$/.test(String(request.params.id))) next();
  else next('route');
}
