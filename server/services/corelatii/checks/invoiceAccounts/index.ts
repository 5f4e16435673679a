/*
 * Reads the company's own code and tax type, then hands one list of rules to `applyRules`. Some
 * rules are constants; others are built per run, as they need the import, the company's code or
 * its VAT standing. `postedWithTax` and `invoicedWithTax` share one registration, so the first day
 * with VAT is worked out at most once.
 */
import { applyRules } from '../lineRules.ts';
import type { Run } from '../shared.ts';
import { accountInChart, accountNotPartners, noRevenueDebited, revenueOrExpense } from './accounts.ts';
import { debitRate, lineValue, noRateForLei, purchaseRate } from './amounts.ts';
import { partnerIsAnother, partnerNamed, supplierPrefix } from './partnerCodes.ts';
import { registrationOf } from './registration.ts';
import {
  codeFitsType,
  debtWithoutTax,
  invoicedWithTax,
  postedWithTax,
  revenueTaxStated,
  typeFitsAccount,
} from './taxes.ts';

/** CNT-001 to CNT-019: the accounts, partner codes, tax fields and amounts of invoice and journal lines. */
export async function verifyConturiEronateInFacturi(run: Run): Promise<void> {
  // A missing row or tax type becomes '', which matches no exemption, so the VAT rules stay in
  // force. Trimming lets a padded "100020" still match.
  const { db, importId } = run;
  const company = await db.get<Company>('SELECT cui, company_tax_type FROM imports WHERE id = ?', [importId]);
  const registration = registrationOf(run, company?.company_tax_type?.trim() ?? '');
  await applyRules(run, [
    accountInChart(importId),
    accountNotPartners,
    noRevenueDebited,
    purchaseRate,
    noRateForLei,
    lineValue,
    supplierPrefix,
    partnerNamed,
    ...partnerIsAnother(company?.cui ?? ''),
    ...revenueTaxStated,
    debitRate(run),
    debtWithoutTax(run),
    postedWithTax(run, registration),
    invoicedWithTax(registration),
    revenueOrExpense,
    codeFitsType,
    typeFitsAccount,
  ]);
}

interface Company {
  cui: string | null;
  company_tax_type: string | null;
}
