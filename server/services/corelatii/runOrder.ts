import {
  verifyBalanceByAccountType,
  verifyTotalRulaje,
  verifySolduriNegative,
  verifyConturiNeInchise,
} from './checks/accounts.ts';
import { verifyTesteANAF } from './checks/anafTests/index.ts';
import { verifyBalanceEquation, verifyAccountNature, verifyOpeningClosingBalance } from './checks/balance.ts';
import { verifyContinuitateSolduri } from './checks/continuity.ts';
import { verifyBalanceJournalCorrelation } from './checks/correlation.ts';
import { verifyFacturiDublate } from './checks/duplicateInvoices.ts';
import { verifyPlafonObiectInventarMijlocFix } from './checks/fixedAssets.ts';
import { verifyConturiEronateInFacturi } from './checks/invoiceAccounts/index.ts';
import {
  verifyJournalDebitCredit,
  verifyJournalTotals,
  verifyCheltuieliVenituriCorespondenta,
} from './checks/journal.ts';
import { verifyLegislative } from './checks/legal.ts';
import { verifySupplierBalances, verifyCustomerBalances } from './checks/partnerBalances.ts';
import { verifyPayments, verifyPaymentsVsJournal } from './checks/payments.ts';
import { verifyTVA, verifyTVANeplatit } from './checks/vat.ts';
import type { Run } from './run.ts';

/**
 * The check families in the order in which a run calls them. A step stands before the first family
 * of its group and is sent when the group begins. A family that mostly waits for others can start early:
 * `{ check: verifyAnafSuppliers, early: true }`, and further down `{ awaits: verifyAnafSuppliers }`.
 */
export const runOrder: (Step | Family | Awaited)[] = [
  { step: 'verify_balance', message: 'Verificări balanță...' },
  { check: verifyBalanceEquation },
  { check: verifyAccountNature },
  { check: verifyOpeningClosingBalance },
  { check: verifyBalanceByAccountType },
  { check: verifyTotalRulaje },
  { check: verifySolduriNegative },
  { check: verifyConturiNeInchise },
  { step: 'verify_journal', message: 'Verificări jurnal...' },
  { check: verifyJournalDebitCredit },
  { check: verifyJournalTotals },
  { check: verifyCheltuieliVenituriCorespondenta },
  { step: 'verify_correlation', message: 'Corelații balanță ↔ jurnal...' },
  { check: verifyBalanceJournalCorrelation },
  { step: 'verify_tva', message: 'Verificări TVA...' },
  { check: verifyTVA },
  { check: verifyTVANeplatit },
  { step: 'verify_invoices', message: 'Verificări facturi ↔ jurnal...' },
  { check: verifyConturiEronateInFacturi },
  { check: verifyFacturiDublate },
  { check: verifyPlafonObiectInventarMijlocFix },
  { step: 'verify_partners', message: 'Verificări furnizori / clienți...' },
  { check: verifySupplierBalances },
  { check: verifyCustomerBalances },
  { step: 'verify_payments', message: 'Verificări plăți...' },
  { check: verifyPayments },
  { check: verifyPaymentsVsJournal },
  { step: 'verify_legal', message: 'Verificări legislative...' },
  { check: verifyLegislative },
  { step: 'verify_continuity', message: 'Verificare continuitate solduri între luni...' },
  { check: verifyContinuitateSolduri },
  { step: 'verify_anaf_tests', message: 'Teste de consistență ANAF...' },
  { check: verifyTesteANAF },
];

export interface Step {
  step: string;
  message: string;
}

export interface Family {
  check: Check;
  /** The log tag of a family whose failure does not end the run. */
  isolated?: string;
  /** It goes on beside those that follow, until the run awaits it. */
  early?: true;
}

/** Where the run waits for an early family; its results come here, whenever it ended. */
export interface Awaited {
  awaits: Check;
}

export type Check = (run: Run) => Promise<void>;
