import { rulesOf } from './rule.ts';

const analyticAccounts = 'OMFP 1802/2014 - Conturi sintetice și analitice';

/** Partners' balances against their accounts, and payments against the journal. */
export const partnerRules = rulesOf({
  'FRN-001': {
    category: 'Furnizori',
    status: 'avertisment',
    law: analyticAccounts,
    allClear: {
      title: 'Solduri analitice furnizori concordă cu soldurile sintetice',
      law: 'OMFP 1802/2014',
    },
  },
  'CLI-001': {
    category: 'Erori corelații',
    law: analyticAccounts,
    allClear: { title: 'Solduri analitice clienți concordă cu soldurile sintetice', law: 'OMFP 1802/2014' },
  },
  'CLI-002': { category: 'Erori corelații', law: analyticAccounts },
  'PAY-001': { category: 'Plăți', allClear: { title: 'Totaluri plăți', law: 'OMFP 2634/2015' } },
  'PAY-002': {
    category: 'Erori corelații',
    status: 'avertisment',
    law: 'D.406 ANAF - Secțiunea Payments vs GeneralLedgerEntries',
  },
});
