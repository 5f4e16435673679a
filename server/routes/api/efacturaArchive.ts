/*
 * Keeps the list of firms whose e-invoices are fetched, starts their synchronisation, and shows
 * the archived invoices. Each firm's row ties a CIF to one of the user's signatures, and
 * syncAndCheck works for the whole user or for one such row. An invoice is found by its row, its
 * XML is read from the archive, and from that come the raw file, the parsed detail or a PDF. Rows
 * are looked up together with the user's id, so one user's ids lead nowhere for another.
 */
import type { ArchivedInvoice, EfacturaArchiveRoutes, EfacturaRow } from '../../../contract/efactura.ts';
import type { Download } from '../../../contract/replies.ts';
import { firmCode } from '../../../contract/companyCodes.ts';
import { runInBackground } from '../../base/work/background.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { listInvoices } from '../../services/efactura/archive.ts';
import { loadDesktopEfacturaCredentials } from '../../services/efactura/desktopCredentials.ts';
import { readInvoiceXml } from '../../services/efactura/efacturaArchive.ts';
import { generateInvoicePdf, loadInvoiceDetail } from '../../services/efactura/invoicePdf.ts';
import { ownSignature } from '../../services/efactura/signatures.ts';
import { addFirm, ensureFirmsFromImports, startFresh } from '../../services/efactura/synchronisation.ts';
import { parseUblInvoiceFull } from '../../services/efactura/ublInvoice.ts';
import { syncAndCheck } from '../../services/intake/efacturaSync.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { download, setFileHeaders } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, idOf, writtenText } from '../frame/fields.ts';
import { routesOf, type ReplyWriter, type RequestTo } from '../frame/routes.ts';

/** The companies whose e-invoices are fetched, and the invoices themselves; behind the gate of `efactura.ts`. */
export const efacturaArchiveRoutes = routesOf<EfacturaArchiveRoutes>({
  'POST /efactura/firms': listFirm,
  'PUT /efactura/firms/:id': moveFirm,
  'DELETE /efactura/firms/:id': removeFirm,
  'POST /efactura/initial-sync': startFirstSync,
  'POST /efactura/sync': failingAs('eFactura Sync Error', synchronise),
  'GET /efactura/invoices': (request) => listInvoices(signedInUser(request).id, request.query),
  'GET /efactura/invoices/:id': showInvoice,
  'GET /efactura/invoices/:id/pdf': (request) =>
    invoicePdf(signedInUser(request).id, idOf(request.params.id)),
});

/**
 * The checks run from cheap to costly: the form of the CIF, whether it is listed already, then
 * which signature it goes on. Nothing is written until addFirm.
 */
async function listFirm(request: RequestTo<'POST /efactura/firms'>) {
  const userId = signedInUser(request).id;
  const fields = fieldsOf(request);
  const cif = firmCode(writtenText(fields.cif));
  if (!/^\d{2,10}$/.test(cif)) throw new Refusal(400, 'CIF invalid');
  const db = getDatabase();
  const firms = await db.all<{ cif: string }>(
    'SELECT cif FROM efactura_firms WHERE user_id = ? AND enabled = 1',
    [userId],
  );
  // Both sides go through firmCode, so two spellings of one CIF meet. Only enabled firms are
  // compared here; addFirm has the last word and its refusal gets the same answer.
  if (firms.some((firm) => firmCode(firm.cif) === cif)) throw new Refusal(409, listedAlready);

  const signatures = await db.all<{ id: number }>('SELECT id FROM efactura_conturi WHERE user_id = ?', [
    userId,
  ]);
  if (!signatures[0]) throw new Refusal(400, 'Conectează întâi o semnătură SPV.');
  const wanted = idOf(fields.cont_id);
  // With one signature cont_id may be left out. With two or more the user has to choose, as taking
  // the first would tie the firm to an arbitrary one.
  if (!wanted && signatures.length > 1) {
    throw new Refusal(400, 'Ai mai multe semnături — alege pe care se sincronizează firma (cont_id).');
  }
  // Without a wanted id the list holds exactly one signature here, since the cases of none and of
  // several have been refused above.
  const signature = wanted ? await ownSignature(userId, wanted) : signatures[0].id;
  if (!(await addFirm(userId, cif, writtenText(fields.denumire), signature))) {
    throw new Refusal(409, listedAlready);
  }
  return { ok: true } as const;
}

/**
 * Declared below its use, which works because listFirm reads it only when a request comes, long
 * after the module has loaded.
 */
const listedAlready = 'CIF-ul este deja în listă (pe una dintre semnături)';

async function moveFirm(request: RequestTo<'PUT /efactura/firms/:id'>) {
  const userId = signedInUser(request).id;
  const db = getDatabase();
  // Firm and signature are both checked against the user before the update, which is why that can
  // go by the firm's id alone.
  const firm = await db.get<{ id: number }>('SELECT id FROM efactura_firms WHERE id = ? AND user_id = ?', [
    idOf(request.params.id),
    userId,
  ]);
  if (!firm) throw new Refusal(404, 'Firma nu există');
  const signature = await ownSignature(userId, idOf(fieldsOf(request).cont_id));
  // The last error arose under the former signature, so it is cleared along with the move.
  await db.run('UPDATE efactura_firms SET cont_id = ?, last_sync_error = NULL WHERE id = ?', [
    signature,
    firm.id,
  ]);
  return { ok: true } as const;
}

/**
 * Deleting a firm that is already gone, or is another user's, changes nothing and still answers
 * ok. The statement touches the list only, not the invoices.
 */
async function removeFirm(request: RequestTo<'DELETE /efactura/firms/:id'>) {
  await getDatabase().run('DELETE FROM efactura_firms WHERE id = ? AND user_id = ?', [
    idOf(request.params.id),
    signedInUser(request).id,
  ]);
  return { ok: true } as const;
}

async function startFirstSync(request: RequestTo<'POST /efactura/initial-sync'>) {
  const userId = signedInUser(request).id;
  await loadDesktopEfacturaCredentials(userId);
  // Anything other than "fresh" means "full", a missing mode included.
  const mode = fieldsOf(request).mode === 'fresh' ? 'fresh' : 'full';
  const firms_added = await ensureFirmsFromImports(userId);
  // Counted after the firms from imports were added, so the total takes in those that are enabled.
  const counted = await getDatabase().get<{ total: number }>(
    'SELECT COUNT(*) AS total FROM efactura_firms WHERE user_id = ? AND enabled = 1',
    [userId],
  );
  if (mode === 'fresh') await startFresh(userId);
  else {
    // The reply does not wait for this work: started says only that it was set going. Results
    // reach the log, not the caller.
    runInBackground('eFactura initial-sync', async () => {
      const results = await syncAndCheck(userId, { byHand: true });
      // A result without "new" adds nothing: 3, one without it, and 2 make 5.
      const fetched = results.reduce((sum, result) => sum + ('new' in result ? result.new : 0), 0);
      console.log(`[eFactura initial-sync] user ${userId}: ${fetched} facturi preluate`);
    });
  }
  return { mode, firms: Number(counted?.total ?? 0), firms_added, started: mode === 'full' } as const;
}

/**
 * Without a cif all is synchronised in one call, with one only that firm. In contrast to the first
 * synchronisation, the caller waits for the results.
 */
async function synchronise(request: RequestTo<'POST /efactura/sync'>) {
  const userId = signedInUser(request).id;
  await loadDesktopEfacturaCredentials(userId);
  const { cif } = fieldsOf(request);
  if (!cif) return { results: await syncAndCheck(userId, { byHand: true }) };
  const firms = await getDatabase().all<{ id: number; cif: string }>(
    'SELECT id, cif FROM efactura_firms WHERE user_id = ?',
    [userId],
  );
  // Compared here and not in SQL, because the stored and the sent CIF may be spelt differently and
  // agree only after firmCode.
  const firm = firms.find((one) => firmCode(one.cif) === firmCode(writtenText(cif)));
  if (!firm) throw new Refusal(404, 'Firma nu e în lista de sincronizare');
  return { results: await syncAndCheck(userId, { byHand: true, firmId: firm.id }) };
}

async function showInvoice(
  request: RequestTo<'GET /efactura/invoices/:id'>,
): Promise<ArchivedInvoice | ReplyWriter<ArchivedInvoice>> {
  const row = await getDatabase().get<EfacturaRow & { id_solicitare: string; file_path: string | null }>(
    'SELECT * FROM efactura_invoices WHERE id = ? AND user_id = ?',
    [idOf(request.params.id), signedInUser(request).id],
  );
  if (!row) throw new Refusal(404, 'Factura nu există');
  const xml = await readInvoiceXml(
    row.file_path,
    'Fișierul arhivat nu mai există pe disc (mesaj fără conținut sau arhivă mutată).',
  );
  // Comes before the parsing, so a file that cannot be read as an invoice can still be downloaded
  // as it is.
  if (textOf(request.query.format) === 'xml') {
    const name = `efactura-${fileNameOf(row)}.xml`;
    return (response) => {
      setFileHeaders(response, name);
      response.type('application/xml; charset=utf-8').end(xml);
    };
  }
  // A parsing error becomes null and then 422: the file was found, but its content is no UBL
  // invoice.
  const detaliu = await parseUblInvoiceFull(xml).catch(() => null);
  if (!detaliu) throw new Refusal(422, 'XML-ul nu a putut fi interpretat ca factură UBL.');
  // The fields are picked by name because the row was read with *, and file_path must not leave
  // the server.
  const { id, cif, directie, anaf_id, id_solicitare, data_mesaj } = row;
  return { meta: { id, cif, directie, anaf_id, id_solicitare, data_mesaj }, detaliu };
}

/** Also for whoever holds a signed link. */
export async function invoicePdf(userId: number, id: number | null): Promise<ReplyWriter<Download>> {
  // Looked up before the writer is made, so a failure here comes before any download begins. A
  // missing id is passed as 0.
  const { row, detaliu } = await loadInvoiceDetail(userId, { id: id ?? 0 });
  const name = `Factura-${fileNameOf(row)}.pdf`;
  return download(name, () => generateInvoicePdf(detaliu, row), { inline: true, owner: userId });
}

/** For the names of downloads: the invoice's number, or the message's id. */
function fileNameOf({ invoice_number, anaf_id }: Pick<EfacturaRow, 'invoice_number' | 'anaf_id'>): string {
  // Each run of other characters becomes one underscore: "FCT 12/2025" gives "FCT_12_2025".
  // Letters with diacritics are replaced too, and an empty number falls back to the message's id.
  return (invoice_number || anaf_id).replace(/[^\w.-]+/g, '_');
}
