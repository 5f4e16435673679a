/*
 * Declares the rules that compare partner balances with the ledger accounts and payments with the
 * journal. The comparisons need all sections of the file, since each sets one section against
 * another. The tips for suppliers and customers come from one template, filled in when the table
 * is built.
 */
import { rulesOf } from './rule.ts';

const analyticAccounts = 'OMFP 1802/2014 - Conturi sintetice și analitice';

/** Partners' balances against their accounts, and payments against the journal. */
export const partnerRules = rulesOf({
  'FRN-001': {
    needs: 'all sections',
    category: 'Furnizori',
    status: 'avertisment',
    law: analyticAccounts,
    allClear: {
      title: 'Solduri analitice furnizori concordă cu soldurile sintetice',
      law: 'OMFP 1802/2014',
    },
    tips: tipsOn('furnizorilor', 'furnizor', 'Suppliers'),
  },
  'CLI-001': {
    needs: 'all sections',
    category: 'Erori corelații',
    law: analyticAccounts,
    allClear: { title: 'Solduri analitice clienți concordă cu soldurile sintetice', law: 'OMFP 1802/2014' },
    tips: tipsOn('clienților', 'client', 'Customers'),
  },
  'CLI-002': {
    needs: 'all sections',
    category: 'Erori corelații',
    law: analyticAccounts,
    tips: tipsOn('clienților', 'client', 'Customers'),
  },
  'PAY-001': { category: 'Plăți', allClear: { title: 'Totaluri plăți', law: 'OMFP 2634/2015' } },
  'PAY-002': {
    needs: 'all sections',
    category: 'Erori corelații',
    status: 'avertisment',
    law: 'D.406 ANAF - Secțiunea Payments vs GeneralLedgerEntries',
  },
});

/**
 * Takes the genitive plural ("furnizorilor"), the bare singular that follows "fără" ("furnizor")
 * and the name of the file section, in that order. CLI-001 and CLI-002 pass the same words and so
 * show the same tips; a change here reaches them and FRN-001 together.
 */
function tipsOn(all: string, one: string, section: string): string[] {
  return [
    `Comparați <strong>balanța analitică</strong> a ${all} din programul de contabilitate cu soldurile din fișier: un partener lipsește sau are alt sold.`,
    `Căutați în fișa contului note fără ${one}: intră în soldul contului, dar în al niciunui partener.`,
    `Verificați în secțiunea <code>${section}</code> dacă lipsesc parteneri cu sold și fără mișcări în această lună.`,
  ];
}
