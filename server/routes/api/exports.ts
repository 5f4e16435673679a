/*
 * Turns one import into documents to take along: PDFs, workbooks, and a ZIP that combines
 * workbooks with the audit report. A request passes through ofImport, which hands the handler an
 * import number. The handler loads the import with wholeImport, derives a file name and, except
 * for the valuation, awaits placeOfDocument before it returns a download. PDFs are passed on as
 * functions still to be run, while a single workbook is already built by then. Audit entries hang
 * on the sent callback, so download and zipDownload decide when they are written.
 */
import type { Request } from 'express';
import { holds, type Need } from '../../../contract/fileContents.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import type { ExportRoutes } from '../../../contract/importViews.ts';
import { type Bundled, bundle } from '../../base/documents/bundle.ts';
import { buildFilename, formatPeriod, safeName } from '../../base/documents/fileNames.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import { wholeImport } from '../../services/books/record.ts';
import { generateAuditReportPdf } from '../../services/exports/auditReportPdf.ts';
import * as excel from '../../services/exports/excelExporter.ts';
import { generateSaftVerifyPdf } from '../../services/exports/saftVerifyPdfGenerator.ts';
import { generateEvaluarePdf } from '../../services/firms/evaluareCompanie/index.ts';
import { textOf } from '../../utils/records.ts';
import { download, zipDownload } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
import { type Listed, placeOfDocument } from '../frame/longDocuments.ts';
import { ofImport } from '../frame/ownership.ts';
import { routesOf } from '../frame/routes.ts';

/** What of an import can be taken along. */
export const exportsRoutes = routesOf<ExportRoutes>({
  'GET /imports/:id/verificari/pdf': failingAs('SAF-T Verify PDF', ofImport(sendCheckResults)),
  'GET /imports/:id/raport-audit/pdf': failingAs('Audit Report PDF', ofImport(sendAuditReport)),
  'GET /imports/:id/evaluare/pdf': failingAs('Evaluare PDF', ofImport(sendValuation)),
  'GET /imports/:id/export/balanta': workbook(
    'balanta',
    ['accounts'],
    excel.exportBalanta,
    'list of accounts',
  ),
  'GET /imports/:id/export/jurnal': workbook('jurnal', ['journal'], excel.exportJurnal, 'journal'),
  'GET /imports/:id/export/facturi': ofImport((importId, request) => {
    // A missing tip counts as 'purchase'. Of the values given, only 'sales' selects the sales
    // list.
    const tip = textOf(request.query.tip) || 'purchase';
    const kind = tip === 'sales' ? 'sales' : 'purchase';
    return sendWorkbook(importId, request, `facturi_${tip}`, [kind], (file) =>
      excel.exportFacturi(file, kind),
    );
  }, 'documents'),
  'GET /imports/:id/export/verificari': workbook('verificari', ['findings'], excel.exportVerificari),
  'GET /imports/:id/export/taxe': workbook('taxe', ['purchase', 'sales'], excel.exportTaxe, 'documents'),
  'GET /imports/:id/export/zip': failingAs('ZIP', ofImport(sendAll)),
});

async function sendCheckResults(importId: number) {
  // The import is loaded here for its file name. The generator gets just the number.
  const name = buildFilename('Verificari_SAF-T', await wholeImport(importId, { checked: true }), 'pdf');
  const first = await placeOfDocument(importId, 'findings');
  return download(name, () => generateSaftVerifyPdf(importId), { readsImport: true, first });
}

async function sendAuditReport(importId: number, request: Request) {
  const name = buildFilename(
    'RaportAudit',
    await wholeImport(importId, { checked: true, needs: 'books' }),
    'pdf',
  );
  // Wrapped in a function so that nothing is logged while the handler is still preparing the
  // answer.
  const sent = () => record(request, 'export_audit_pdf', importId);
  const first = await placeOfDocument(importId, 'findings');
  return download(name, () => generateAuditReportPdf(importId), { sent, readsImport: true, first });
}

async function sendValuation(importId: number) {
  const name = buildFilename(
    'Evaluare_Orientativa',
    await wholeImport(importId, { checked: true, needs: 'ledger' }),
    'pdf',
  );
  // No place among the long documents is asked for here, unlike for the other two PDFs.
  return download(name, () => generateEvaluarePdf(importId), { readsImport: true });
}

/**
 * Builds a route handler from a list name, the lists it covers and the function that makes the
 * workbook. The need goes to ofImport and may be left out, as the route for verificari does.
 */
function workbook(name: string, lists: Listed[], make: (file: ImportRow) => excel.ExcelExport, needs?: Need) {
  return ofImport(
    (importId, request: Request<{ id: string }>) => sendWorkbook(importId, request, name, lists, make),
    needs,
  );
}

async function sendWorkbook(
  importId: number,
  request: Request,
  name: string,
  lists: Listed[],
  make: (file: ImportRow) => excel.ExcelExport,
) {
  // The name is more than a label for the log: 'verificari' is the one value that asks for a
  // checked import, so renaming it in the route table would change what is loaded.
  const file = await wholeImport(importId, { checked: name === 'verificari' });
  const { wb, filename } = make(file);
  const sent = () => record(request, 'export_excel', importId, name);
  const first = await placeOfDocument(importId, ...lists);
  return download(filename, () => wb, { sent, readsImport: true, first });
}

async function sendAll(importId: number, request: Request) {
  const row = await wholeImport(importId, { checked: true });
  // Shared by the archive and the audit report inside it, so that both carry the same company and
  // period. An empty company name becomes 'export'.
  const prefix = `${safeName(row.company_name || 'export')}_${formatPeriod(row)}`;
  const first = await placeOfDocument(importId, 'accounts', 'journal', 'purchase', 'sales', 'findings');
  return zipDownload(
    `${prefix}_rapoarte.zip`,
    (gone) => bundle(allReports(row, `${prefix}_raport_audit.pdf`), { gone, readsImport: true, first }),
    { sent: () => record(request, 'export_zip', importId, 'Bulk export ZIP'), compressionLevel: 9 },
  );
}

/** All that the file holds something for. */
function* allReports(file: ImportRow, auditReport: string): Generator<Bundled> {
  // Pairs each workbook with what the file must hold for it. 'documents' stands twice, so a file
  // with documents yields both the invoices and the taxes. exportFacturi is called without a kind
  // here, unlike in its own route.
  const workbooks: [Need, (file: ImportRow) => excel.ExcelExport][] = [
    ['list of accounts', excel.exportBalanta],
    ['journal', excel.exportJurnal],
    ['documents', excel.exportFacturi],
    ['header', excel.exportVerificari],
    ['documents', excel.exportTaxe],
  ];
  for (const [need, make] of workbooks) {
    // A workbook the file has nothing for is left out, and the archive goes on with the next.
    if (!holds(file, need)) continue;
    // The body of a generator runs only as far as its reader asks, so a workbook is not built
    // before bundle has come back for it.
    const { wb, filename } = make(file);
    yield { name: filename, make: () => wb };
  }
  if (holds(file, 'books')) yield { name: auditReport, make: () => generateAuditReportPdf(file.id) };
}

/**
 * Not awaited, so the download does not wait for the log entry.
 */
function record(request: Request, action: string, importId: number, details?: string): void {
  void logAction(signedInUser(request).id, action, 'import', importId, details, request.ip);
}
