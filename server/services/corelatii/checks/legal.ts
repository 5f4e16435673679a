import { ledgerRules } from '../rules/ledger.ts';
import { escaped, report, type Account, type Run } from './shared.ts';

/** LEG-001 to LEG-006: the header names company and period, and the books keep to the law's forms. */
export async function verifyLegislative(run: Run): Promise<void> {
  const { db, importId, books } = run;
  const company = await db.get<Company>('SELECT cui, company_name, perioada FROM imports WHERE id = ?', [
    importId,
  ]);
  if (!company) throw new Error('Importul nu mai există');
  verifyHeader(run, company);

  const accounts = await books.chartOfAccounts();
  verifyAccountCodes(run, accounts);
  verifyResultAccount(run, accounts);
  await verifyPurchaseInvoices(run);
}

interface Company {
  cui: string | null;
  company_name: string | null;
  perioada: string | null;
}

function verifyHeader(run: Run, { cui, company_name, perioada }: Company): void {
  const isCode = /^\d{2,10}$/.test((cui ?? '').replace(/^RO/i, ''));
  if (cui) {
    report(run, ledgerRules['LEG-001'], {
      findings: !isCode && { details: escaped`CUI: ${cui} - format nevalid` },
      allClear: { details: escaped`CUI: ${cui}` },
    });
  }
  report(run, ledgerRules['LEG-002'], {
    findings: !company_name && { details: 'Denumirea firmei lipsește din header' },
  });
  report(run, ledgerRules['LEG-003'], {
    // A header without a period leaves the separators of the text alone.
    findings: !/[1-9]/.test(perioada ?? '') && {
      details: 'Perioada fiscală nu este specificată corect în header',
    },
    allClear: { details: escaped`Perioada: ${perioada}` },
  });
}

/** LEG-004: the classes of the chart of accounts are 1 to 9. */
function verifyAccountCodes(run: Run, accounts: Account[]): void {
  const wrong = accounts.map(({ account_id }) => account_id).filter((account) => !/^[1-9]/.test(account));
  const first = wrong.slice(0, 5).join(', ');
  report(run, ledgerRules['LEG-004'], {
    findings: wrong.length > 0 && {
      details: escaped`${wrong.length} conturi nu respectă planul de conturi: ${first}`,
    },
    allClear: { details: 'Toate conturile respectă planul de conturi OMFP 1802/2014' },
  });
}

/** LEG-005: expenses and revenues with a balance come with a result in account 121. */
function verifyResultAccount(run: Run, accounts: Account[]): void {
  const closing = accounts.filter(({ sfd, sfc }) => sfd !== 0 || sfc !== 0);
  const isOpen = closing.some(({ account_id }) => /^[67]/.test(account_id));
  const hasResult = closing.some(({ account_id }) => account_id === '121');
  report(run, ledgerRules['LEG-005'], {
    findings: isOpen &&
      !hasResult && { details: 'Există conturi clasa 6/7 cu solduri dar contul 121 nu are sold' },
  });
}

/** LEG-006: a purchase invoice has a number and a date. */
async function verifyPurchaseInvoices(run: Run): Promise<void> {
  const { db, importId } = run;
  const invoices = await db.get<{ total: number; complete: number }>(
    `SELECT COUNT(*) AS total, COUNT(CASE WHEN invoice_no <> '' AND invoice_date <> '' THEN 1 END) AS complete
     FROM purchase_invoices WHERE import_id = ?`,
    [importId],
  );
  const { total, complete } = invoices ?? { total: 0, complete: 0 };
  report(run, ledgerRules['LEG-006'], {
    findings: complete < total && { details: `${total - complete} facturi fără număr sau dată` },
    allClear: total > 0 && { details: `${total} facturi verificate` },
  });
}
