import type { Done, Download } from './replies.ts';

/** The company's report of an import, below /api; `lang` is "en" for English. */
export interface CompanyReportRoutes {
  'GET /imports/:id/raport/pdf': Download;
  /** To whom it would go. */
  'GET /imports/:id/raport/email': { to: string };
  'POST /imports/:id/raport/email': ReportSent;
}

export interface ReportSent extends Done {
  to: string;
  messageId: string;
  /** Whose mail server sent it: the user's, or the system's. */
  via: 'own' | 'default';
}
