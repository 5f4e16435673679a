/*
 * Builds the database schema by running one ordered list of steps over the open database. The
 * neighbouring modules supply statements and column definitions as plain data, helpers such as
 * `tables`, `columns` and `index` turn them into functions that take a database, and steps that
 * rework stored rows stand between them. Steps hand nothing to each other: what a later one needs,
 * it finds in the database as the earlier ones left it. Importing the module runs no step, so a
 * program that uses it awaits `migrate` before it touches the tables; run directly, it migrates,
 * closes the database and ends.
 */
import { closeDatabase, getDatabase } from '../config/database.ts';
import { isMainProgram } from '../utils/mainProgram.ts';
import * as accounts from './accounts.ts';
import * as file from './auditFile.ts';
import * as declarations from './declarations.ts';
import * as efactura from './efactura.ts';
import * as firms from './firms.ts';
import * as imports from './imports.ts';
import * as integrations from './integrations.ts';
import { jobRuns } from './jobs.ts';
import * as publicRecords from './publicRecords.ts';
import { protectStoredSecrets } from './secrets.ts';
import {
  allLetters,
  columns,
  index,
  onMysql,
  tables,
  tellingWaits,
  widened,
  withoutIndexes,
  type Step,
} from './steps.ts';

export { sqliteCompat } from './sqliteCompat.ts';
export { safeAddColumn, safeModify } from './steps.ts';

/**
 * These are created right after the first groups of tables, so an entry may only name a table and
 * columns that exist by then. An index on a later table gets its own step behind that table, as
 * `idx_result_counts_import` does behind `result_counts`; listed here, it would come before its
 * table on an empty database. The same goes for a column that a later `columns` step adds. An
 * index that a further step drops by name has no place here either: each start would build it and
 * drop it again, which takes long on a large table.
 */
export const indexes = [
  ...imports.importIndexes,
  ...file.auditFileIndexes,
  ...declarations.declarationIndexes,
  ...firms.firmIndexes,
  ...publicRecords.publicRecordIndexes,
  ...efactura.efacturaIndexes,
  ...integrations.integrationIndexes,
];

/**
 * The schema is what these steps leave behind, on an empty database and on an old one alike. All run
 * at every start and change nothing where their effect is there already. A change of the schema is a
 * further step at the end, never an edit of an earlier one.
 */
const steps: Step[] = [
  allLetters,
  tables(
    accounts.users,
    imports.imports,
    file.conturi,
    file.journals,
    file.tranzactii,
    file.transactionLines,
    file.suppliers,
    file.customers,
    file.purchaseInvoices,
    file.purchaseInvoiceLines,
    file.salesInvoices,
    file.salesInvoiceLines,
    file.payments,
    file.paymentLines,
    file.taxTable,
    imports.verificari,
    accounts.setari,
    declarations.d394Imports,
    declarations.d394Operatiuni,
    declarations.d394Verificari,
  ),
  tables(
    efactura.efacturaTokens,
    efactura.efacturaConturi,
    integrations.mcpCheiFirma,
    efactura.efacturaFirms,
    efactura.efacturaInvoices,
  ),
  efactura.uniqueMessages,
  tables(firms.grupuri, firms.grupFirme),
  tables(integrations.watchConfig, integrations.watchFiles),
  tables(publicRecords.sfSituatii),
  ...indexes.map(index),
  onMysql(index(publicRecords.searchedNames)),
  withoutIndexes('sf_situatii', 'idx_sf_an_caen_ca'),

  // Real files hold descriptions and names longer than 255 characters.
  widened('conturi', { account_description: 'TEXT' }),
  widened('journals', { description: 'TEXT' }),
  widened('tax_table', { description: 'TEXT', tax_code_description: 'TEXT' }),
  widened('suppliers', { name: 'TEXT' }),
  widened('customers', { name: 'TEXT' }),
  columns('imports', { file_path: 'TEXT' }),
  columns('verificari', { xml_snippet: 'TEXT' }),
  columns('transaction_lines', { journal_id: 'VARCHAR(50)' }),

  accounts.emailConfirmation,
  columns('d394_imports', { tip_declaratie: "VARCHAR(10) DEFAULT 'D394'" }),
  columns('d394_verificari', declarations.partnerOfResult),
  widened('d394_verificari', declarations.partnerStates),
  columns('d394_imports', { verified_at: 'VARCHAR(30)' }),
  columns('users', { efactura_verify_enabled: 'TINYINT(1) DEFAULT 0' }),
  columns('efactura_firms', { cont_id: 'INT' }),
  columns('efactura_conturi', efactura.certificate),
  columns('efactura_conturi', efactura.refusal),
  efactura.moveOldConnections,
  columns('efactura_firms', { first_sync_ms: 'BIGINT DEFAULT 0' }),
  columns('users', accounts.userPreferences),
  widened('users', accounts.encryptedSecrets),

  tables(accounts.notifications),
  index('CREATE INDEX idx_notifications_user ON notifications(user_id, is_read)'),
  tables(accounts.savedReports),
  index('CREATE INDEX idx_saved_reports_user ON saved_reports(user_id)'),
  tables(accounts.supportTickets),
  index('CREATE INDEX idx_tickets_user ON support_tickets(user_id)'),
  tables(accounts.ticketMessages),
  index('CREATE INDEX idx_ticket_msgs ON ticket_messages(ticket_id)'),
  columns('users', accounts.signUpAttribution),
  tables(accounts.siteVisits),
  index('CREATE INDEX idx_visits_ts ON site_visits(ts)'),
  tables(firms.parteneriSoldZero),
  index('CREATE INDEX idx_psz_user ON parteneri_sold_zero(user_id)'),
  widened('support_tickets', { user_id: 'INT NULL' }),
  widened('ticket_messages', { user_id: 'INT NULL' }),
  columns('support_tickets', accounts.ticketSender),
  tables(firms.monitorizareParteneri),
  index('CREATE INDEX idx_monitorizare_user ON monitorizare_parteneri(user_id)'),
  tables(firms.dosareUrmarite),
  index('CREATE INDEX idx_dosare_urmarite_user ON dosare_urmarite(user_id)'),
  // An insolvency has hundreds of hearings.
  widened('dosare_urmarite', { snapshot: 'MEDIUMTEXT' }),
  tables(accounts.auditLog),
  tables(firms.firme),
  tables(accounts.cifHistory),
  index('CREATE INDEX idx_cif_history_user ON cif_history(user_id)'),
  index('CREATE INDEX idx_cif_history_date ON cif_history(user_id, searched_at)'),
  tables(publicRecords.moNumereProcesate),
  tables(publicRecords.moPublicatii),
  index('CREATE INDEX idx_mo_pub_user ON mo_publicatii(user_id, created_at)'),
  index('CREATE INDEX idx_mo_pub_cui ON mo_publicatii(user_id, cui)'),
  tables(publicRecords.moAnunturi),
  index('CREATE INDEX idx_mo_an_cui ON mo_anunturi(cui, data_mo)'),
  accounts.defaultSettings,
  tables(firms.monitorizareAutoSettings),
  columns('monitorizare_auto_settings', firms.digest),
  columns('monitorizare_parteneri', firms.tradeRegisterState),
  tables(firms.monitorizareHistory),
  index('CREATE INDEX idx_monit_hist_user ON monitorizare_history(user_id, created_at)'),
  columns('monitorizare_history', firms.newsToMail),
  columns('imports', imports.riskAndTaxType),
  columns('payment_lines', { tax_base: 'DOUBLE' }),
  columns('users', accounts.ownMailServer),
  columns('firme', firms.firmDetails),
  tables(declarations.declarationComparisons),
  index('CREATE INDEX idx_decl_comp_user ON declaration_comparisons(user_id)'),
  index('CREATE INDEX idx_decl_comp_import ON declaration_comparisons(import_id)'),
  tables(declarations.d390ViesIstoric),
  index('CREATE INDEX idx_vies_istoric_import ON d390_vies_istoric(import_id)'),
  tables(integrations.apiJobs),
  index('CREATE INDEX idx_api_jobs_user ON api_jobs(user_id)'),
  tables(accounts.widgetInstalls),
  columns('widget_installs', { searches: 'INT DEFAULT 0' }),

  columns('users', { api_key_enc: 'TEXT' }),
  columns('mcp_chei_firma', { api_key_enc: 'TEXT' }),
  protectStoredSecrets,

  // A table of 250 rows overflows the 64 KB of a TEXT.
  widened('verificari', { detalii: 'LONGTEXT' }),
  widened('d394_verificari', { detalii: 'LONGTEXT' }),
  widened('declaration_comparisons', { declaration_data: 'LONGTEXT', results: 'LONGTEXT' }),
  widened('api_jobs', { fisiere: 'LONGTEXT', rezultat: 'LONGTEXT' }),
  widened('watch_config', { last_summary: 'LONGTEXT' }),

  tables(file.rulaje, file.rulajeFaraInchidere, file.journalOrder),
  file.compareCodesExactly,
  columns('purchase_invoice_lines', { invoice_id: 'INT' }),
  columns('sales_invoice_lines', { invoice_id: 'INT' }),
  columns('transaction_lines', { tranzactie_id: 'INT' }),
  ...file.joinIndexes.map(index),
  file.linkOlderLines,

  index('CREATE INDEX idx_ticket_msgs_user ON ticket_messages(user_id)'),

  accounts.oneAccountPerAddress,

  tables(jobRuns),

  columns('imports', imports.partOfPeriod),
  columns('imports', imports.countingResults),
  columns('d394_imports', { ...imports.countingResults, ...declarations.countingHistory }),
  columns('imports', imports.unfinishedWork),
  columns('verificari', imports.subjectOfResult),
  columns('verificari', imports.factsOfResult),

  columns('users', accounts.signInState),
  tables(accounts.usedLinks),

  tables(file.fluxuriTrezorerie),
  withoutIndexes('transaction_lines', 'idx_tl_journal_txn'),
  withoutIndexes('sales_invoices', 'idx_sales_invoices_customer'),

  columns('imports', imports.replacedCategory),
  columns('imports', imports.storedTotals),

  tables(imports.resultCounts),
  index('CREATE INDEX idx_result_counts_import ON result_counts(import_id)'),
  imports.countOlderResults,
  index(imports.resultOrder),
  withoutIndexes('verificari', 'idx_verificari_status_created'),

  efactura.messagesOfEachFirm,
  columns('efactura_firms', efactura.coverage),
  ...efactura.archiveIndexes.map(index),

  tables(file.zileJurnal),
  tables(file.produseFacturate, file.produseFirma, file.analizeProduse),
  columns('produse_firma', { importuri: 'TEXT' }),

  firms.removeRepeatedMembers,
  index(firms.memberOnce),
  // A group's report reads the few invoices between its firms.
  index('CREATE INDEX idx_sales_invoices_buyer ON sales_invoices(import_id, customer_id)'),

  columns('imports', imports.issuedInvoices),
  imports.countOlderInvoices,

  accounts.ticketsWithoutAccount,
  columns('users', { last_login: 'DATETIME' }),
  // Administrators see when each account did something last.
  index('CREATE INDEX idx_audit_user_date ON audit_log(user_id, created_at)'),

  tables(imports.findingTypes, imports.importFindings),
  index('CREATE INDEX idx_import_findings ON import_findings(import_id)'),
  imports.gatherOlderFindings,
  // Statistics over all firms read those of one rule, import by import.
  index('CREATE INDEX idx_result_counts_code_import ON result_counts(cod_regula, import_id)'),
  withoutIndexes('result_counts', 'idx_result_counts_date', 'idx_result_counts_code'),
  withoutIndexes('verificari', 'idx_verificari_cod_created'),
  // Who did the most in a period is read from this one alone.
  index('CREATE INDEX idx_audit_date_user ON audit_log(created_at, user_id, action)'),
  withoutIndexes('audit_log', 'idx_audit_date', 'idx_audit_user'),

  // Lines belong to the row ids of their invoices and payments; numbers repeat.
  withoutIndexes('purchase_invoice_lines', 'idx_purchase_invoice_lines_inv'),
  withoutIndexes('sales_invoice_lines', 'idx_sales_invoice_lines_inv'),
  withoutIndexes('payment_lines', 'idx_payment_lines_ref'),
  // Partners are looked for among the lines of entries.
  withoutIndexes('tranzactii', 'idx_tranzactii_supplier', 'idx_tranzactii_customer'),

  columns('imports', imports.missingSections),
  imports.noteOlderSections,
  columns('imports', imports.unreadAmounts),

  columns('firme', firms.registrationState),
  firms.keepOneDefault,
  columns('monitorizare_parteneri', firms.unknownCode),
  columns('monitorizare_parteneri', firms.suspension),
  columns('imports', efactura.comparedTo),

  tables(
    file.purchaseInvoiceSums,
    file.salesInvoiceSums,
    file.paymentSums,
    file.purchaseInvoiceEntries,
    file.salesInvoiceEntries,
    file.entryGroups,
  ),
  file.compareCodesExactly,
  columns('imports', imports.readDocuments),

  columns('declaration_comparisons', {
    of_earlier_file: 'TINYINT(1) NOT NULL DEFAULT 0',
    compared_by: 'INT NOT NULL DEFAULT 0',
  }),
  columns('imports', imports.comparisonErrors),
  imports.countOlderComparisons,

  // What has run out goes with every sign-in, beside others.
  index('CREATE INDEX idx_used_links_expires ON used_links(expires)'),

  firms.oneRowForEachFirm,

  columns('rulaje', file.vatOfGoods),
  tables(file.billingCountries),

  tables(declarations.comparedOperations),

  ...publicRecords.rankingIndexes.map(index),
];

/** Brings the schema up to date; safe to run at every start. */
export async function migrate(): Promise<void> {
  // The wrapper makes a change that is held up by another user of the table say so in the log,
  // with the statement that waits; otherwise a start beside a long back-up would look as if it
  // hung. All steps get this same wrapped database, so a step that called `getDatabase` for itself
  // would wait in silence. The database is fetched when `migrate` is called, not when the module
  // is loaded.
  const db = tellingWaits(getDatabase());
  // One at a time and in the order of the list, because steps build on each other:
  // `protectStoredSecrets` selects rows by `api_key_enc IS NULL`, so the two `columns` steps that
  // add `api_key_enc` to `users` and `mcp_chei_firma` must have ended first. Started together,
  // they would race. No transaction spans the loop: if the tenth step throws, the nine before it
  // keep their effect, the rest do not run, and the error goes to the caller. The next start
  // begins again with the first step, which is why each must bear being repeated, also after it
  // stopped halfway.
  for (const step of steps) await step(db);
  // Reached only when no step threw. It says that the whole list was gone through, not that
  // something changed: a start that found everything in place prints it too.
  console.log('[Migrate] Migrarea s-a finalizat cu succes');
}

// Only a direct run migrates by itself. A module that imports this one, as the test does, calls
// `migrate` when it is ready and keeps its connection afterwards. Without the condition the import
// alone would start a second run beside the caller's own, and then close the database that the
// caller still uses.
if (isMainProgram(import.meta.filename)) {
  // Closing comes after the last step, since the steps share the connection, and it lets the
  // process end by itself, which an open connection can prevent. The `catch` stands behind the
  // `then`, so it receives a failure of the closing as well as one of a step. When a step fails,
  // `closeDatabase` is skipped.
  migrate()
    .then(closeDatabase)
    .catch((error: unknown) => {
      // The error is passed as an object, not as its message alone, so the log keeps the stack
      // that leads to the step that failed.
      console.error('[Migrate Error]', error);
      // The rejection counts as handled here, so without this the process could end with code 0
      // and a script that migrates before it starts the server would go on with half a schema. It
      // also ends the process while the database is still open, as it is after a failed step.
      process.exit(1);
    });
}
