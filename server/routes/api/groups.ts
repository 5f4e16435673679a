/*
 * Lets a signed-in user keep groups of firms and draw a joint report from them, as data or as a
 * PDF. Whatever names a group goes through groupOf first, so its owner is settled before anything
 * is changed or worked out. The report runs as an analysis and sends its long list in parts, while
 * the PDF hands its making over to download.
 */
import type { GroupReport, GroupRoutes } from '../../../contract/groups.ts';
import { againIfReplaced } from '../../base/documents/source.ts';
import { signedInUser } from '../../middleware/auth.ts';
import {
  addGroup,
  addMember,
  buildGroupReport,
  getOwnedGroup,
  listGroups,
  removeGroup,
  removeMember,
  suggestMembers,
} from '../../services/firms/grupHolding/index.ts';
import { generateGroupPdf } from '../../services/firms/grupHolding/pdf.ts';
import { givingWay } from '../../utils/eventLoop.ts';
import { Refusal } from '../../utils/refusal.ts';
import { download } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, idOf, wholeNumberOf, writtenText } from '../frame/fields.ts';
import { inParts, withLongLists } from '../frame/lists.ts';
import { analysis } from '../frame/places.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** Groups of firms, and what their books say together. */
export const groupsRoutes = routesOf<GroupRoutes>({
  'GET /grupuri': (request) => listGroups(signedInUser(request).id),
  'POST /grupuri': (request) => addGroup(signedInUser(request).id, writtenText(fieldsOf(request).nume)),
  'DELETE /grupuri/:id': async (request) => {
    await removeGroup(await groupOf(request));
    return { ok: true };
  },
  'POST /grupuri/:id/firme': async (request) => {
    // Resolved ahead of the fields, so a stranger learns nothing from how the body is judged.
    const group = await groupOf(request);
    const { cui, denumire, is_mama } = fieldsOf(request);
    const isMother = Boolean(is_mama);
    await addMember(group, { cui: writtenText(cui), denumire: writtenText(denumire), isMother });
    return { ok: true };
  },
  'DELETE /grupuri/:id/firme/:fid': async (request) => {
    await removeMember(await groupOf(request), idOf(request.params.fid));
    return { ok: true };
  },
  'GET /grupuri/:id/sugestii': async (request) =>
    suggestMembers(signedInUser(request).id, await groupOf(request)),
  'GET /grupuri/:id/raport': failingAs('Grup Raport Error', report),
  'GET /grupuri/:id/raport/pdf': failingAs('Grup PDF Error', reportPdf),
});

/**
 * Asks just for the id parameter and what signedInUser needs, so requests with further parameters,
 * such as fid, fit too.
 */
type OfGroup = Pick<RequestTo<'GET /grupuri/:id/raport'>, 'params'> & Parameters<typeof signedInUser>[0];

function groupOf(request: OfGroup) {
  return getOwnedGroup(idOf(request.params.id), signedInUser(request).id);
}

async function report(request: RequestTo<'GET /grupuri/:id/raport'>) {
  const group = await groupOf(request);
  if (group.firme.length < 2) throw new Refusal(400, 'Adaugă cel puțin 2 firme în grup.');
  const userId = signedInUser(request).id;
  // Kept as a function because againIfReplaced may have to run it anew. The month may be null
  // here, unlike in the PDF.
  const build = () => buildGroupReport(userId, group, monthAsked(request));
  return analysis<GroupReport>(async () => {
    // oglinda is taken out of the rest so that it can travel in parts beside it.
    const { oglinda, ...rest } = await givingWay(() => againIfReplaced(build));
    return withLongLists(rest, { oglinda: inParts(oglinda) });
  });
}

async function reportPdf(request: RequestTo<'GET /grupuri/:id/raport/pdf'>) {
  const group = await groupOf(request);
  const month = monthAsked(request);
  // The month is part of the file name, so it is required before the download is set up. No least
  // number of firms is asked for here.
  if (!month) throw new Refusal(400, 'Parametrii an și luna sunt obligatorii');
  const userId = signedInUser(request).id;
  const make = async () => generateGroupPdf(await buildGroupReport(userId, group, month));
  return download(`Situatii-Consolidate-${month.luna}-${month.an}.pdf`, make, {
    inline: true,
    readsImport: true,
  });
}

/** Null unless both are named. */
function monthAsked({ query }: Pick<RequestTo<'GET /grupuri/:id/raport'>, 'query'>) {
  // A 0 is as good as absent, since the test below goes by truth: an=2025 with luna=0 gives null.
  const [an, luna] = [wholeNumberOf(query.an), wholeNumberOf(query.luna)];
  return an && luna ? { an, luna } : null;
}
