import compression from 'compression';
import { Router, type Request, type RequestHandler, type Response } from 'express';
import { getDatabase, type Database } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import { verifyAgain } from '../../services/corelatii/index.ts';
import { deleteImport } from '../../services/intake/importDeletion.ts';
import { dayDetails } from '../../services/books/views/day.ts';
import * as documents from '../../services/books/views/documents.ts';
import { resultFragment } from '../../services/corelatii/resultFragment.ts';
import * as ledgers from '../../services/books/views/ledgers.ts';
import { pageWanted } from '../../services/books/views/paging.ts';
import * as partners from '../../services/books/views/partners.ts';
import { companiesOf, importRecord, importSummary } from '../../services/books/views/record.ts';
import { compact, resultCounts, resultRows } from '../../services/corelatii/resultViews.ts';
import { taxBreakdown } from '../../services/books/views/taxes.ts';
import type { InvoiceKind } from '../../services/books/invoiceTables.ts';
import { countResults } from '../../services/intake/uploadPipeline.ts';
import { leadingWholeNumber } from '../../utils/numbers.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { sendList, sendWithList } from '../frame/replyList.ts';
import { verifyImportOwnership } from '../frame/imports.ts';

/** What a signed-in user reads of a stored import, and its deletion and re-verification. */
export const importsRoutes = Router();
// Before the import ids: it is no id.
importsRoutes.get('/imports/firme-switcher', listCompanies);
importsRoutes.get('/imports/:id', view(importRecord));
importsRoutes.delete('/imports/:id', removeImport);
// Thousands of results repeat the same advice: a thirtieth of the length remains.
importsRoutes.get('/imports/:id/verificari', compression({ level: 1 }), listResults);
importsRoutes.get('/imports/:id/tax-breakdown', view(taxBreakdown));
importsRoutes.get('/verificari/:verificareId/xml-snippet', showFragment);
importsRoutes.post('/imports/:id/reverify', view(reverify));
importsRoutes.get('/imports/:id/payment-details/:supplierId', view(paymentDetails));
importsRoutes.get('/imports/:id/transactions-by-date/:date', view(day));
importsRoutes.get('/imports/:id/conturi', compression({ level: 1 }), view(trialBalance));
importsRoutes.get('/imports/:id/jurnal', listTransactions);
importsRoutes.get('/imports/:id/jurnal/:txnId/lines', compression({ level: 1 }), listTransactionLines);
importsRoutes.get('/imports/:id/jurnal-lines', view(journalPage));
importsRoutes.get('/imports/:id/facturi', view(invoicesPage));
importsRoutes.get('/imports/:id/facturi/:invoiceNo/lines', view(invoiceLines));
importsRoutes.get('/imports/:id/plati', listPayments);
importsRoutes.get('/imports/:id/furnizori', view(partners.suppliers));
importsRoutes.get('/imports/:id/clienti', view(partners.customers));
importsRoutes.get('/imports/:id/fisa-cont/:accountId', compression({ level: 1 }), showLedger);
importsRoutes.get('/imports/:id/summary', view(importSummary));

type View = (db: Database, importId: number, request: Request) => Promise<unknown>;

/** Answers with what is read from the import, which must be the user's own. */
function view(read: View): RequestHandler {
  return async (request, response) => {
    const importId = await ownImport(request);
    response.json(await read(getDatabase(), importId, request));
  };
}

async function ownImport(request: Request): Promise<number> {
  const importId = leadingWholeNumber(textOf(request.params.id));
  if (
    importId === null ||
    !(await verifyImportOwnership(getDatabase(), importId, signedInUser(request).id))
  ) {
    throw new Refusal(404, 'Import negăsit');
  }
  return importId;
}

async function listCompanies(request: Request, response: Response): Promise<void> {
  response.json(await companiesOf(getDatabase(), signedInUser(request).id));
}

async function removeImport(request: Request, response: Response): Promise<void> {
  const importId = await ownImport(request);
  const { company_name, filename, cui } = await importRecord(getDatabase(), importId);
  await deleteImport(getDatabase(), importId);
  const details = `${company_name || filename || 'Import'}${cui ? ` (CUI: ${cui})` : ''}`;
  void logAction(signedInUser(request).id, 'delete_import', 'import', importId, details, request.ip);
  response.json({ success: true });
}

/** Runs every check again; the reply comes with the last of them. */
async function reverify(db: Database, importId: number) {
  const isWhole = () => refuseUnfinished(db, importId);
  await isWhole();
  return countResults(await verifyAgain(importId, isWhole));
}

async function refuseUnfinished(db: Database, importId: number): Promise<void> {
  const { status, total_accounts } = await importRecord(db, importId);
  if (status === 'processing') {
    throw new Refusal(409, 'Importul este încă în lucru. Încercați din nou după ce se încheie.');
  }
  // Counted when the last row is stored: without it the checks would judge half a file.
  if (status === 'error' && total_accounts === 0) {
    throw new Refusal(409, 'Fișierul nu a fost importat până la capăt. Încărcați-l din nou.');
  }
}

async function showFragment(request: Request, response: Response): Promise<void> {
  const snippet = await resultFragment(
    getDatabase(),
    leadingWholeNumber(textOf(request.params.verificareId)),
    signedInUser(request).id,
  );
  response.json({ snippet });
}

async function listResults(request: Request, response: Response): Promise<void> {
  const importId = await ownImport(request);
  const db = getDatabase();
  const { categorie, status, page, limit } = request.query;
  const filters = {
    categorie: textOf(categorie),
    status: textOf(status),
    ...pageWanted(page, limit, { usual: 100, least: 1, most: 20_000 }),
  };
  const counts = await resultCounts(db, importId, filters);
  const rows = resultRows(db, importId, filters);
  await sendWithList(response, counts, 'data', request.query.compact === 'true' ? compact(rows) : rows);
}

function trialBalance(db: Database, importId: number, { query }: Request) {
  return ledgers.trialBalance(db, importId, query.withBalance === 'true');
}

async function showLedger(request: Request, response: Response): Promise<void> {
  const importId = await ownImport(request);
  const db = getDatabase();
  const accountId = textOf(request.params.accountId);
  const all = 1_000_000_000;
  const wanted = pageWanted(1, request.query.limit, { usual: all, least: 1, most: all });
  const account = await ledgers.ledgerAccount(db, importId, accountId);
  await sendWithList(response, { account }, 'lines', ledgers.ledgerLines(db, importId, accountId, wanted));
}

async function listTransactions(request: Request, response: Response): Promise<void> {
  const importId = await ownImport(request);
  await sendList(response, ledgers.journalTransactions(getDatabase(), importId));
}

async function listTransactionLines(request: Request, response: Response): Promise<void> {
  const importId = await ownImport(request);
  const transactionId = textOf(request.params.txnId);
  await sendList(response, ledgers.transactionLines(getDatabase(), importId, transactionId));
}

function journalPage(db: Database, importId: number, { query }: Request) {
  const wanted = pageWanted(query.page, query.limit, { usual: 100, least: 50, most: 500 });
  return ledgers.journalPage(db, importId, wanted, textOf(query.search));
}

async function listPayments(request: Request, response: Response): Promise<void> {
  const importId = await ownImport(request);
  await sendList(response, documents.payments(getDatabase(), importId));
}

function invoicesPage(db: Database, importId: number, { query }: Request) {
  const wanted = pageWanted(query.page, query.limit, { usual: 50, least: 1, most: 200 });
  return documents.invoicesPage(db, importId, kindOf(query.tip), wanted, {
    search: textOf(query.search).trim(),
    invoiceNo: textOf(query.invoice_no),
  });
}

function invoiceLines(db: Database, importId: number, { params, query }: Request) {
  return documents.invoiceLines(
    db,
    importId,
    kindOf(query.tip),
    textOf(params.invoiceNo),
    leadingWholeNumber(textOf(query.id)),
  );
}

function paymentDetails(db: Database, importId: number, { params }: Request) {
  return documents.paymentDetails(db, importId, textOf(params.supplierId));
}

function day(db: Database, importId: number, { params }: Request) {
  return dayDetails(db, importId, textOf(params.date));
}

function kindOf(tip: unknown): InvoiceKind {
  return tip === 'sales' ? 'sales' : 'purchase';
}
