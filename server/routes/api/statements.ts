/*
 * Connects the balance sheet and cash flow routes to the code that computes them. Whatever belongs
 * to an import goes through the ownership wrapper, which hands the import's id to the handler. The
 * JSON statements are then computed through `analysis`, while the three downloads first load the
 * import's record to name the file and pass on a function that makes the content. The blank form
 * belongs to no import and is simply read from disk.
 */
import { readFile } from 'node:fs/promises';
import compression from 'compression';
import type { StatementRoutes } from '../../../contract/statements.ts';
import { zipArchive } from '../../base/documents/zip.ts';
import { wholeImport } from '../../services/books/record.ts';
import {
  bilantFilename,
  bilantPdfCompletat,
  bilantXdp,
  bilantZip,
} from '../../services/statements/bilantForm.ts';
import { generateBilant } from '../../services/statements/bilantGenerator.ts';
import { TEMPLATE_FILENAME, TEMPLATE_PATH } from '../../services/statements/bilantXfaFiller.ts';
import { generateCashFlow } from '../../services/statements/cashFlowGenerator.ts';
import { download } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
import { ofImport } from '../frame/ownership.ts';
import { analysis } from '../frame/places.ts';
import { routesOf } from '../frame/routes.ts';

/** The financial statements of an import. */
export const statementsRoutes = routesOf<StatementRoutes>({
  'GET /imports/:id/bilant': [
    compression({ level: 1 }),
    failingAs(
      'Bilant Error',
      ofImport((importId) => analysis(() => generateBilant(importId)), 'ledger'),
    ),
  ],
  'GET /imports/:id/cash-flow': failingAs(
    'CashFlow Error',
    ofImport((importId) => analysis(() => generateCashFlow(importId)), 'ledger'),
  ),
  'GET /bilant/template': () => download(TEMPLATE_FILENAME, () => readFile(TEMPLATE_PATH)),
  'GET /imports/:id/bilant/xdp': failingAs('Bilant XDP error', ofImport(sendXdp)),
  'GET /imports/:id/bilant/zip': failingAs('Bilant ZIP error', ofImport(sendZip)),
  'GET /imports/:id/bilant/pdf-completat': failingAs('Bilant PDF completat error', ofImport(sendPdf)),
});

async function sendXdp(importId: number) {
  // The record is awaited before the download is set up, so an import that fails the 'ledger'
  // demand is turned down before there is a document to send.
  const name = bilantFilename(await wholeImport(importId, { needs: 'ledger' }), 'xdp');
  return download(name, () => bilantXdp(importId), { readsImport: true });
}

async function sendZip(importId: number) {
  const record = await wholeImport(importId, { needs: 'ledger' });
  // The record loaded for the filename is used again for the archive; the other two makers get the
  // id alone. Nothing is packed until `make` is called.
  const make = () => zipArchive(bilantZip(importId, record), 9);
  return download(bilantFilename(record, 'zip'), make, { readsImport: true });
}

async function sendPdf(importId: number) {
  const name = bilantFilename(await wholeImport(importId, { needs: 'ledger' }), 'pdf');
  // The record serves the name only, and the maker starts again from the id.
  return download(name, () => bilantPdfCompletat(importId), { readsImport: true });
}
