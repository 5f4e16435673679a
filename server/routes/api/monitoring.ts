/*
 * Lets a user watch partners: list, add, annotate, remove and check them again, and add more from
 * imported files by rules. The handlers are thin: they take the user from the session and never
 * from the body, clean the fields, and leave the work to the monitoring services. What a user may
 * touch is thus settled by the id that goes along with every call.
 */
import type { MonitoringRoutes } from '../../../contract/monitoring.ts';
import { signedInUser } from '../../middleware/auth.ts';
import {
  autoWatchSettings,
  addPartnersOfFiles,
  saveAutoWatchSettings,
  settingsFrom,
} from '../../services/monitoring/autoWatch.ts';
import { recheckPartners } from '../../services/monitoring/partnerWatch.ts';
import {
  listWatched,
  noteOnPartner,
  unwatchPartner,
  watchPartner,
} from '../../services/monitoring/watchlist.ts';
import { failingAs } from '../frame/failures.ts';
import { companyCodeOf, fieldsOf, idOf, writtenText } from '../frame/fields.ts';
import { largeReply } from '../frame/places.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** The partners whose standing at the tax authority a user watches. */
export const monitoringRoutes = routesOf<MonitoringRoutes>({
  'GET /monitorizare': failingAs('Monitorizare List Error', list),
  'POST /monitorizare': failingAs('Monitorizare Add Error', add),
  'POST /monitorizare/check': failingAs('Monitorizare Check Error', recheck),
  'GET /monitorizare/auto-settings': readSettings,
  'POST /monitorizare/auto-settings': saveSettings,
  'POST /monitorizare/auto-add': failingAs('AutoAdd Error', addFromFiles),
  'PUT /monitorizare/:id': failingAs('Monitorizare Update Error', changeNote),
  'DELETE /monitorizare/:id': failingAs('Monitorizare Delete Error', remove),
});

function list(request: RequestTo<'GET /monitorizare'>) {
  // Given as a function, so that the list is read only when largeReply calls for it.
  return largeReply(() => listWatched(signedInUser(request).id));
}

function add(request: RequestTo<'POST /monitorizare'>) {
  // Brings the code to one written form before it is stored or compared, so 'RO 123' and '123' are
  // the same partner.
  const cui = companyCodeOf(writtenText(fieldsOf(request).cui), 'CUI invalid (2-10 cifre).');
  return watchPartner(signedInUser(request).id, cui, noteIn(request));
}

function recheck(request: RequestTo<'POST /monitorizare/check'>) {
  return recheckPartners(signedInUser(request).id);
}

function readSettings(request: RequestTo<'GET /monitorizare/auto-settings'>) {
  return autoWatchSettings(signedInUser(request).id);
}

async function saveSettings(request: RequestTo<'POST /monitorizare/auto-settings'>) {
  // The fields pass through settingsFrom first, so what is stored is its result and not the raw
  // body.
  await saveAutoWatchSettings(signedInUser(request).id, settingsFrom(fieldsOf(request)));
  return done;
}

function addFromFiles(request: RequestTo<'POST /monitorizare/auto-add'>) {
  // Uses the rules sent with this request, not the stored ones, and does not save them here.
  return addPartnersOfFiles(signedInUser(request).id, settingsFrom(fieldsOf(request)));
}

function changeNote(request: RequestTo<'PUT /monitorizare/:id'>) {
  // Both the user and the partner are named, so another user's partner is answered as not found.
  return noteOnPartner(signedInUser(request).id, idOf(request.params.id), noteIn(request));
}

async function remove(request: RequestTo<'DELETE /monitorizare/:id'>) {
  await unwatchPartner(signedInUser(request).id, idOf(request.params.id));
  return done;
}

function noteIn(request: Parameters<typeof fieldsOf>[0]): string {
  // A longer note is cut without a word: of 600 letters the first 500 stay. Adding and changing
  // share this limit.
  return writtenText(fieldsOf(request).nota).slice(0, 500);
}
