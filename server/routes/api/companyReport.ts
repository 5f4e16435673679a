/*
 * Serves a company's SAF-T report for one import as a PDF download or an e-mail, and tells
 * beforehand which address the e-mail would go to. Each handler gets the import id from the
 * wrapper and awaits wholeImport for the ledger before its own work, so an import refused there
 * yields neither file, address nor mail.
 */
import type { CompanyReportRoutes } from '../../../contract/companyReport.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import { wholeImport } from '../../services/books/record.ts';
import { emailSaftReport, reportAddress } from '../../services/firms/reportMail.ts';
import {
  generateSaftPdf,
  reportFilename,
  reportLanguage,
} from '../../services/statements/saftPdfGenerator.ts';
import { download } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf } from '../frame/fields.ts';
import { ofImport } from '../frame/ownership.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** The company's report: to take along, or sent to the company. */
export const companyReportRoutes = routesOf<CompanyReportRoutes>({
  'GET /imports/:id/raport/pdf': failingAs('PDF generation error', ofImport(downloadReport)),
  'GET /imports/:id/raport/email': ofImport(addressOfReport),
  'POST /imports/:id/raport/email': failingAs('Email raport PDF error', ofImport(mailReport)),
});

async function downloadReport(importId: number, { query }: RequestTo<'GET /imports/:id/raport/pdf'>) {
  const lang = reportLanguage(query.lang);
  // The name needs the import's record, so the import is checked here before download gets the
  // callback that makes the PDF.
  const name = reportFilename(await wholeImport(importId, { needs: 'ledger' }), lang);
  return download(name, () => generateSaftPdf(importId, lang), { readsImport: true });
}

async function addressOfReport(importId: number, request: RequestTo<'GET /imports/:id/raport/email'>) {
  const record = await wholeImport(importId, { needs: 'ledger' });
  return { to: await reportAddress(record, signedInUser(request).id) };
}

async function mailReport(importId: number, request: RequestTo<'POST /imports/:id/raport/email'>) {
  // Called only for its refusal; the record itself is not used.
  await wholeImport(importId, { needs: 'ledger' });
  const userId = signedInUser(request).id;
  const sent = await emailSaftReport(importId, userId, reportLanguage(fieldsOf(request).lang));
  // Logged after the mail is out, with the address really used: a failed sending leaves no entry.
  // The reply does not wait for the log.
  void logAction(userId, 'email_report', 'import', importId, sent.to, request.ip);
  return sent;
}
