import type { Results } from '../results.ts';
import { escaped, report, type Account, type Run } from './shared.ts';

const category = 'Legislație';

/** LEG-001 to LEG-006: the header names company and period, and the books keep to the law's forms. */
export async function verifyLegislative(run: Run): Promise<void> {
  const { db, importId, results, books } = run;
  const company = await db.get<Company>('SELECT cui, company_name, perioada FROM imports WHERE id = ?', [
    importId,
  ]);
  if (!company) throw new Error('Importul nu mai există');
  verifyHeader(company, results);

  const accounts = await books.chartOfAccounts();
  verifyAccountCodes(accounts, results);
  verifyResultAccount(accounts, results);
  await verifyPurchaseInvoices(run);
}

interface Company {
  cui: string | null;
  company_name: string | null;
  perioada: string | null;
}

function verifyHeader({ cui, company_name, perioada }: Company, results: Results): void {
  const isCode = /^\d{2,10}$/.test((cui ?? '').replace(/^RO/i, ''));
  if (cui) {
    report(results, {
      code: 'LEG-001',
      category,
      law: 'OUG 44/2008; Legea 26/1990',
      findings: !isCode && { title: 'CUI invalid', details: escaped`CUI: ${cui} - format nevalid` },
      allClear: { title: 'CUI valid', details: escaped`CUI: ${cui}`, law: 'OUG 44/2008' },
    });
  }
  const law = 'Specificații tehnice D.406 ANAF';
  report(results, {
    code: 'LEG-002',
    category,
    law,
    findings: !company_name && {
      title: 'Lipsă denumire firmă',
      details: 'Denumirea firmei lipsește din header',
    },
  });
  report(results, {
    code: 'LEG-003',
    category,
    law,
    // A header without a period leaves the separators of the text alone.
    findings: !/[1-9]/.test(perioada ?? '') && {
      title: 'Perioadă fiscală nedefinită',
      details: 'Perioada fiscală nu este specificată corect în header',
    },
    allClear: {
      title: 'Perioadă fiscală definită corect',
      details: escaped`Perioada: ${perioada}`,
      law: 'D.406 ANAF',
    },
  });
}

/** LEG-004: the classes of the chart of accounts are 1 to 9. */
function verifyAccountCodes(accounts: Account[], results: Results): void {
  const wrong = accounts.map(({ account_id }) => account_id).filter((account) => !/^[1-9]/.test(account));
  const first = wrong.slice(0, 5).join(', ');
  report(results, {
    code: 'LEG-004',
    category,
    status: 'avertisment',
    law: 'OMFP 1802/2014 - Plan de conturi general',
    findings: wrong.length > 0 && {
      title: 'Conturi cu codificare neconformă',
      details: escaped`${wrong.length} conturi nu respectă planul de conturi: ${first}`,
    },
    allClear: {
      title: 'Codificarea conturilor este conformă',
      details: 'Toate conturile respectă planul de conturi OMFP 1802/2014',
      law: 'OMFP 1802/2014',
    },
  });
}

/** LEG-005: expenses and revenues with a balance come with a result in account 121. */
function verifyResultAccount(accounts: Account[], results: Results): void {
  const closing = accounts.filter(({ sfd, sfc }) => sfd !== 0 || sfc !== 0);
  const isOpen = closing.some(({ account_id }) => /^[67]/.test(account_id));
  const hasResult = closing.some(({ account_id }) => account_id === '121');
  report(results, {
    code: 'LEG-005',
    category,
    status: 'avertisment',
    law: 'Legea 82/1991 art.19; OMFP 1802/2014',
    findings: isOpen &&
      !hasResult && {
        title: 'Lipsă cont 121 Profit/Pierdere cu cheltuieli/venituri active',
        details: 'Există conturi clasa 6/7 cu solduri dar contul 121 nu are sold',
      },
  });
}

/** LEG-006: a purchase invoice has a number and a date. */
async function verifyPurchaseInvoices({ db, importId, results }: Run): Promise<void> {
  const invoices = await db.get<{ total: number; complete: number }>(
    `SELECT COUNT(*) AS total, COUNT(CASE WHEN invoice_no <> '' AND invoice_date <> '' THEN 1 END) AS complete
     FROM purchase_invoices WHERE import_id = ?`,
    [importId],
  );
  const { total, complete } = invoices ?? { total: 0, complete: 0 };
  report(results, {
    code: 'LEG-006',
    category,
    law: 'Cod Fiscal art.319 - Conținutul facturii',
    findings: complete < total && {
      title: 'Facturi de achiziție cu câmpuri obligatorii lipsă',
      details: `${total - complete} facturi fără număr sau dată`,
    },
    allClear: total > 0 && {
      title: 'Facturile de achiziție au câmpurile obligatorii completate',
      details: `${total} facturi verificate`,
      law: 'Cod Fiscal art.319',
    },
  });
}
