import { applyRules } from '../lineRules.ts';
import type { Run } from '../shared.ts';
import { accountInChart, accountNotPartners, noRevenueDebited, revenueOrExpense } from './accounts.ts';
import { debitRate, lineValue, noRateForLei, purchaseRate } from './amounts.ts';
import { partnerIsAnother, partnerNamed, supplierPrefix } from './partnerCodes.ts';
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
  const { db, importId } = run;
  const company = await db.get<Company>('SELECT cui, company_tax_type FROM imports WHERE id = ?', [importId]);
  const isExempt = company?.company_tax_type?.trim() === '100020';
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
    debitRate(),
    debtWithoutTax(run),
    postedWithTax(run, isExempt),
    invoicedWithTax(isExempt),
    revenueOrExpense,
    codeFitsType,
    typeFitsAccount,
  ]);
}

interface Company {
  cui: string | null;
  company_tax_type: string | null;
}
