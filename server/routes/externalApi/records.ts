/*
 * Answers questions of an outside program about what its account has stored: imports,
 * declarations, firms, comparisons, partners and one monthly report. The route table joins each
 * address to a handler; routes under one import go through an ownership wrapper that hands over
 * the import's id, while the others filter by the signed-in user themselves. Handlers first refuse
 * what is missing or unfinished and only then build the reply. Lists that may be long are passed
 * on as sources to be read while replying, not as finished arrays.
 */
import { text as readWhole } from 'node:stream/consumers';
import type {
  ExternalRecordRoutes,
  ListedAccount,
  ListedDeclaration,
  ListedImport,
  ListedPartner,
} from '../../../contract/externalApi.ts';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { importUnderWay } from '../../../contract/imports.ts';
import { withWholeFile } from '../../base/documents/wholeFile.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { shareLink } from '../../services/accounts/activeAccounts.ts';
import { gasesteImportSaft, vineImportSaft } from '../../services/books/views/closingImport.ts';
import { trialBalance } from '../../services/books/views/ledgers.ts';
import { importRecord, isKept, wholeImport } from '../../services/books/record.ts';
import { requireVerified } from '../../services/declarations/uploaded/declarationsAtWork.ts';
import { findComparison, storedChecks } from '../../services/declarations/compared/storedComparisons.ts';
import { findDeclaration } from '../../services/declarations/uploaded/uploadedDeclarations.ts';
import { listFirms } from '../../services/firms/managedFirms.ts';
import { resultsOfDeclaration, resultsOfImport } from '../../services/intake/apiBatches/report.ts';
import { apiBase } from '../../services/intake/apiBatches/results.ts';
import { generateSaftPdf } from '../../services/statements/saftPdfGenerator.ts';
import { isoFromDatabase } from '../../utils/clock.ts';
import { Refusal } from '../../utils/refusal.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';
import { failingAs } from '../frame/failures.ts';
import { idOf, writtenText } from '../frame/fields.ts';
import { withLongLists } from '../frame/lists.ts';
import { ofAnyImport, ofImport } from '../frame/ownership.ts';
import { largeReply } from '../frame/places.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** What the account has stored. */
export const recordRoutes = routesOf<ExternalRecordRoutes>({
  'GET /imports': listImports,
  'GET /imports/:id': ofAnyImport((importId) => importRecord(importId)),
  'GET /imports/:id/verificari': ofImport(listResults),
  'GET /imports/:id/report-links': ofImport(linkReports),
  'GET /imports/:id/balanta': ofImport(showBalance, 'list of accounts'),
  'GET /d394': listDeclarations,
  'GET /d394/:id/verificari': showDeclarationResults,
  'GET /firme': listManagedFirms,
  'GET /raport-firma': failingAs('API raport-firma', sendReport),
  'GET /comparatii/:id': showComparison,
  'GET /monitorizare-parteneri': failingAs('API monitorizare-parteneri', listPartners),
});

async function listImports(request: RequestTo<'GET /imports'>) {
  // One condition serves both the rows and the count, so total speaks of the same set as the list.
  const own = `FROM imports WHERE user_id = ? AND ${isKept}`;
  const { rows, total } = await newest<ListedImport>(
    `SELECT id, cui, company_name, perioada, period_start, period_start_year, period_end, period_end_year,
       status, errors_count, warnings_count, ok_count, data_import
     ${own} ORDER BY data_import DESC, id DESC`,
    own,
    signedInUser(request).id,
  );
  return { total, imports: withShownTexts(rows, 'company_name') };
}

/** The first hundred of a list, and how many there are in all. */
async function newest<Row>(select: string, from: string, userId: number) {
  const db = getDatabase();
  // LIMIT is appended to the text, so select must end with its ORDER BY, and both texts may hold
  // just one placeholder, the user's id. With 250 imports the caller gets 100 rows and a total of
  // 250.
  const rows = await db.all<Row>(`${select} LIMIT 100`, [userId]);
  const all = await db.get<{ total: number }>(`SELECT COUNT(*) AS total ${from}`, [userId]);
  return { rows, total: Number(all?.total ?? 0) };
}

async function listResults(importId: number) {
  // Must be awaited before the list is begun: it refuses an import that is still being read or
  // checked, where the caller would otherwise take a partial list for the full result.
  await wholeImport(importId, { checked: true });
  return withLongLists({}, { verificari: resultsOfImport(importId) });
}

async function linkReports(importId: number, request: RequestTo<'GET /imports/:id/report-links'>) {
  await wholeImport(importId, { checked: true });
  const days = 7;
  const link = async (kind: ReportKind) => {
    // The lifetime is given in seconds: 7 days make 604 800. expires_in_days in the reply uses the
    // same constant, so the two cannot drift apart.
    const token = await shareLink(signedInUser(request).id, 'report', { importId, kind }, days * 86_400);
    // Only a v1 at the very end is replaced, so a base ending in /api/v1 gives
    // /api/public/vreport/ followed by the token.
    return `${apiBase().replace(/v1$/, 'public/vreport')}/${token}`;
  };
  return {
    import_id: importId,
    expires_in_days: days,
    raport_saft_pdf: await link('raport'),
    verificari_pdf: await link('verificari'),
    raport_audit_pdf: await link('audit'),
  };
}

/**
 * Which of the three documents a shared link opens. The word is stored with the link's data, so
 * links already handed out still carry the old one after a renaming.
 */
export type ReportKind = 'raport' | 'verificari' | 'audit';

function showBalance(importId: number) {
  // The generator is handed over unread; its first slice is fetched only when the reply asks for
  // it.
  return withLongLists({}, { conturi: listedAccounts(importId) });
}

/** In slices: a file may have hundreds of thousands. */
async function* listedAccounts(importId: number): AsyncGenerator<ListedAccount[]> {
  for await (const accounts of trialBalance(importId, false)) {
    // Fields are named one by one, so a new column in the trial balance does not reach outside
    // callers by itself.
    yield accounts.map((account) => ({
      account_id: account.account_id,
      description: account.account_description,
      opening_debit_balance: account.opening_debit_balance,
      opening_credit_balance: account.opening_credit_balance,
      closing_debit_balance: account.closing_debit_balance,
      closing_credit_balance: account.closing_credit_balance,
    }));
  }
}

async function listDeclarations(request: RequestTo<'GET /d394'>) {
  // Declarations in state 'deletion' are missing from the list and from the count alike.
  const own = "FROM d394_imports WHERE user_id = ? AND status <> 'deletion'";
  // Ordered by the period declared, not by the time of upload: a January file sent today stands
  // below an older March one of the same year. The id decides within a month.
  const { rows, total } = await newest<ListedDeclaration>(
    `SELECT id, cui, company_name, luna, an, tip_declaratie, status, data_import ${own}
     ORDER BY an DESC, luna DESC, id DESC`,
    own,
    signedInUser(request).id,
  );
  return { total, imports: rows };
}

async function showDeclarationResults(request: RequestTo<'GET /d394/:id/verificari'>) {
  // An unreadable id is looked up as 0, so it takes the same path as an unknown one. Passing the
  // user's id makes another account's declaration count as not found.
  const row = await findDeclaration(idOf(request.params.id) ?? 0, signedInUser(request).id);
  if (!row) throw new Refusal(404, 'Import negăsit');
  // Throws unless the results are complete, with advice that depends on the state of the row.
  requireVerified(row);
  return withLongLists(
    { tip_declaratie: row.tip_declaratie ?? 'D394' },
    { verificari: resultsOfDeclaration(row.id) },
  );
}

async function listManagedFirms(request: RequestTo<'GET /firme'>) {
  const firms = await listFirms(signedInUser(request).id);
  // map makes a new array, so sorting leaves the one from listFirms as it was. Names follow
  // Romanian alphabetical order, and firms without a name come first.
  const firme = firms
    .map(({ id, cui, denumire, is_default }) => ({ id, cui, denumire, is_default }))
    .sort((a, b) => (a.denumire ?? '').localeCompare(b.denumire ?? '', 'ro'));
  return { firme };
}

/** The report of one company and month for its management, inside the reply. */
async function sendReport(request: RequestTo<'GET /raport-firma'>) {
  const { query } = request;
  // Parameters are checked in the order cui, an, luna, and the first that fails decides the
  // message.
  const cui = cuiCanonic(writtenText(query.cui));
  if (!cui) throw new Refusal(400, 'Parametrul cui este obligatoriu.');
  const an = within(query.an, 2000, 2100);
  if (an === null) throw new Refusal(400, 'Parametrul an este obligatoriu (ex. 2026).');
  const luna = within(query.luna, 1, 12);
  if (luna === null) throw new Refusal(400, 'Parametrul luna este obligatoriu (1-12).');
  const { id: userId } = signedInUser(request);
  const file = await gasesteImportSaft(userId, cui, luna, an);
  // Two reasons for finding nothing: a file for that month is still under way, which is worth
  // waiting for (409), or there is none (404).
  if (!file) {
    if (await vineImportSaft(userId, cui, luna, an)) throw new Refusal(409, importUnderWay);
    throw new Refusal(
      404,
      `Nu există un SAF-T încărcat pentru CUI ${cui}, perioada ${luna}/${an}. Încărcați declarația (upload/saft sau upload/declaratii) și reîncercați.`,
    );
  }
  // The PDF is read back as a stream with base64 set on the stream itself. Its decoder carries
  // leftover bytes into the next chunk, so the joined text is one valid base64 value; encoding
  // chunk by chunk could put padding in the middle.
  return largeReply(async (gone) => ({
    cui,
    denumire: file.company_name,
    perioada: file.perioada || `${luna}/${an}`,
    import_id: file.id,
    fisier: `Raport_SAF-T_${cui}_${luna}_${an}.pdf`,
    pdf_base64: await withWholeFile(
      () => generateSaftPdf(file.id),
      ({ read }) => readWhole(read().setEncoding('base64')),
      { gone, readsImport: true },
    ),
  }));
}

/** A whole number between two others, or null. */
export function within(value: unknown, least: number, most: number): number | null {
  const text = writtenText(value).trim();
  // Digits only, so '03' gives 3, while '3.5', '-1' and empty text become NaN. Comparisons with
  // NaN are false, so those end as null, just like 13 for a month.
  const number = /^\d+$/.test(text) ? Number(text) : Number.NaN;
  return number >= least && number <= most ? number : null;
}

async function showComparison(request: RequestTo<'GET /comparatii/:id'>) {
  const row = await findComparison(idOf(request.params.id) ?? 0, signedInUser(request).id);
  if (!row) throw new Refusal(404, 'Corelare negăsită.');
  // The counts in sumar are those stored with the comparison; they are not counted again from the
  // list of checks.
  return {
    comparison_id: row.id,
    tip_declaratie: row.declaration_type,
    fisier: row.declaration_filename,
    saft_import_id: row.import_id,
    creat_la: isoFromDatabase(row.created_at),
    sumar: {
      total: row.total_checks,
      ok: row.ok_count,
      avertismente: row.warning_count,
      erori: row.error_count,
    },
    verificari: storedChecks(row),
  };
}

async function listPartners(request: RequestTo<'GET /monitorizare-parteneri'>) {
  // The whole list is returned without a limit, and the id keeps the order stable among equal
  // names.
  const parteneri = await getDatabase().all<ListedPartner>(
    `SELECT cui, company_name, nota, last_check, status_activ, status_tva, status_tva_incasare, status_split_tva,
       status_inactiv, alerta, created_at
     FROM monitorizare_parteneri WHERE user_id = ? ORDER BY company_name, id`,
    [signedInUser(request).id],
  );
  return { parteneri };
}
