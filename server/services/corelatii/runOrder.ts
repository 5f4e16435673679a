/*
 * Lays down a verification run as plain data: steps to announce, families of checks to call, and
 * places where a family that started earlier is awaited. Whoever walks the list passes a Run to
 * each check, and the checks report through it instead of returning a value. The list opens with
 * four early families, which put questions to ANAF or VIES; each has its awaits entry further
 * down, directly after a step of its own. Entries are told apart by the key they carry: step,
 * check or awaits.
 */
import {
  verifyBalanceByAccountType,
  verifyTotalRulaje,
  verifySolduriNegative,
  verifyConturiNeInchise,
} from './checks/accounts.ts';
import { verifyAnomaliiAvansate } from './checks/anomalies/index.ts';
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
import { verifyAlerteContabile, verifyCorelatiiStocuri } from './checks/risk/accountingAlerts.ts';
import { verifyAlerteAntifrauda } from './checks/risk/antiFraud.ts';
import { verifyAnalizaSolduriCasaZilnice, verifyPlatiCashPesteLimit } from './checks/risk/cash.ts';
import { verifyCompletitudineContabilitate } from './checks/risk/completeness.ts';
import { verifyCheltuieliDeductibilitateLimitata } from './checks/risk/deductibility.ts';
import { verifyViesClientiScutiti } from './checks/risk/exemptSupplies.ts';
import { verifyConcentrareParteneri, verifyParteneriSolduriNegative } from './checks/risk/partners.ts';
import { verifyCheltuieliInteresPersonal } from './checks/risk/personalExpenses.ts';
import { verifySumeRotunde } from './checks/risk/roundAmounts.ts';
import { verifyTranzactiiWeekend } from './checks/risk/weekends.ts';
import { verifyParteneriSoldZero } from './checks/risk/zeroBalancePartners.ts';
import { verifyAnafSuppliers } from './checks/registry/anafSuppliers.ts';
import { verifyCompanyTaxType } from './checks/registry/companyTaxType.ts';
import { verifyOnrcPartners } from './checks/registry/onrcPartners.ts';
import { verifyRelatedPartiesByAdministrator } from './checks/registry/relatedParties.ts';
import { verifyViesSuppliers } from './checks/registry/viesSuppliers.ts';
import { verifyTVA, verifyTVANeplatit } from './checks/vat.ts';
import type { Isolated } from './isolatedChecks.ts';
import type { Run } from './run.ts';

/**
 * The check families in the order in which a run calls them. A step stands before the first family
 * of its group and is sent when the group begins. A family that mostly waits for others can start early:
 * `{ check: verifyAnafSuppliers, early: true }`, and further down `{ awaits: verifyAnafSuppliers }`.
 */
export const runOrder: (Step | Family | Awaited)[] = [
  {
    check: verifyAnafSuppliers,
    isolated: { tag: '[ANAF Error]', about: 'starea furnizorilor la ANAF' },
    early: true,
  },
  { check: verifyCompanyTaxType, early: true },
  { check: verifyViesSuppliers, early: true },
  {
    check: verifyViesClientiScutiti,
    isolated: { tag: '[VIES clienti]', about: 'codurile de TVA ale clienților din UE' },
    early: true,
  },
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
  {
    check: verifyParteneriSoldZero,
    isolated: { tag: '[PSZ-001]', about: 'partenerii care trebuie să aibă sold zero' },
  },
  { step: 'verify_payments', message: 'Verificări plăți...' },
  { check: verifyPayments },
  { check: verifyPaymentsVsJournal },
  { step: 'verify_legal', message: 'Verificări legislative...' },
  { check: verifyLegislative },
  { step: 'verify_alerts', message: 'Alerte contabile și antifrauda...' },
  { check: verifyAlerteContabile },
  {
    check: verifyCompletitudineContabilitate,
    isolated: { tag: '[CAB]', about: 'completitudinea contabilității' },
  },
  { check: verifyAlerteAntifrauda },
  { step: 'verify_stocks', message: 'Corelații stocuri/cheltuieli...' },
  { check: verifyCorelatiiStocuri },
  { step: 'verify_cash', message: 'Analiză solduri casă zilnice...' },
  { check: verifyAnalizaSolduriCasaZilnice },
  { step: 'verify_vies', message: 'Interogare VIES furnizori UE...' },
  { awaits: verifyViesSuppliers },
  { step: 'verify_vies_clienti', message: 'Verificare VIES clienți (livrări scutite)...' },
  { awaits: verifyViesClientiScutiti },
  { step: 'verify_round', message: 'Analiză sume rotunde...' },
  { check: verifySumeRotunde },
  { step: 'verify_concentration', message: 'Analiză concentrare parteneri...' },
  { check: verifyConcentrareParteneri },
  { step: 'verify_partner_balances', message: 'Verificare solduri parteneri...' },
  { check: verifyParteneriSolduriNegative },
  { step: 'verify_cash_limit', message: 'Verificare plăți cash peste limită...' },
  { check: verifyPlatiCashPesteLimit },
  { step: 'verify_deductibility', message: 'Analiză cheltuieli deductibilitate limitată...' },
  { check: verifyCheltuieliDeductibilitateLimitata },
  { step: 'verify_personal', message: 'Detecție cheltuieli interes personal...' },
  { check: verifyCheltuieliInteresPersonal },
  { step: 'verify_continuity', message: 'Verificare continuitate solduri între luni...' },
  { check: verifyContinuitateSolduri },
  { step: 'verify_anaf_tests', message: 'Teste de consistență ANAF...' },
  { check: verifyTesteANAF },
  { step: 'verify_weekend', message: 'Detecție tranzacții weekend...' },
  { check: verifyTranzactiiWeekend },
  { step: 'verify_anomalii', message: 'Detecție anomalii avansate...' },
  { check: verifyAnomaliiAvansate, isolated: { tag: '[Anomalii avansate]', about: 'anomaliile avansate' } },
  { step: 'verify_anaf', message: 'Interogare ANAF furnizori...' },
  { awaits: verifyAnafSuppliers },
  { step: 'verify_onrc', message: 'Verificare stare ONRC parteneri...' },
  {
    check: verifyOnrcPartners,
    isolated: { tag: '[ONRC partners]', about: 'starea partenerilor la registrul comerțului' },
  },
  { step: 'verify_related_admin', message: 'Verificare părți afiliate (administrator comun)...' },
  {
    check: verifyRelatedPartiesByAdministrator,
    isolated: { tag: '[Related admin]', about: 'părțile afiliate prin administrator comun' },
  },
  { step: 'verify_taxtype', message: 'Verificare TaxType vs stare ANAF...' },
  { awaits: verifyCompanyTaxType },
];

/**
 * Calls nothing by itself; it covers the entries after it up to the next step. After
 * verify_balance, for example, come seven families that share its message. A family moved across a
 * step is therefore announced under another group.
 */
export interface Step {
  /**
   * Each value occurs once in the list, which the type does not enforce. A family that tells how
   * far it is does so under the step before it, so renaming a step here means looking at its
   * families as well.
   */
  step: string;
  /**
   * Romanian wording for the person who waits. No other entry of the list refers to it, so it can
   * be reworded without touching the step.
   */
  message: string;
}

/**
 * The two options are independent: verifyCompanyTaxType is early but not isolated,
 * verifyParteneriSoldZero is isolated but not early, and verifyAnafSuppliers is both. An early
 * family needs an awaits entry with the same function further down, since that is where its
 * results come in. The types do not tie the two together, so whoever marks a family early adds
 * both.
 */
export interface Family {
  /**
   * The function itself, not a wrapper around it. The awaits entries name the same function, and
   * the test of this order starts from check.name, so an inline arrow function would appear there
   * under another name.
   */
  check: Check;
  /** For one whose failure does not end the run, unless the database has failed. */
  isolated?: Isolated;
  /** It goes on beside those that follow, until the run awaits it. */
  early?: true;
}

/** Where the run waits for an early family; its results come here, whenever it ended. */
export interface Awaited {
  /**
   * Must be the check of an early entry further up. The type accepts any check, so the pairing and
   * the order rest on the list: verifyViesSuppliers, for example, starts third and is awaited
   * under verify_vies, after the cash analysis.
   */
  awaits: Check;
}

/**
 * The promise carries no findings: they go into the results of the run, which all families share.
 * A family that reads what another leaves on the run, such as the set of confirmed VAT payers,
 * depends on its place in the list. A rejection ends the run unless the entry is isolated.
 */
export type Check = (run: Run) => Promise<void>;
