import type { Database } from '../../../config/database.ts';
import { addResult, type Results } from '../results.ts';
import { chartOfAccounts, shownInHtml, type Account } from './shared.ts';

const category = 'Legislație';

/** LEG-001 to LEG-006: the header names company and period, and the books keep to the law's forms. */
export async function verifyLegislative(db: Database, importId: number, results: Results): Promise<void> {
  const company = await db.get<Company>('SELECT cui, company_name, perioada FROM imports WHERE id = ?', [
    importId,
  ]);
  if (!company) throw new Error(`Importul ${importId} nu mai există`);
  verifyHeader(company, results);

  const accounts = await chartOfAccounts(db, importId, results);
  verifyAccountCodes(accounts, results);
  verifyResultAccount(accounts, results);
  await verifyPurchaseInvoices(db, importId, results);
}

interface Company {
  cui: string | null;
  company_name: string | null;
  perioada: string | null;
}

function verifyHeader({ cui, company_name, perioada }: Company, results: Results): void {
  if (cui) {
    const code = `CUI: ${shownInHtml(cui)}`;
    if (/^\d{2,10}$/.test(cui.replace(/^RO/i, ''))) {
      addResult(results, category, 'CUI valid', 'LEG-001', 'ok', code, null, null, 'OUG 44/2008');
    } else {
      const details = `${code} - format nevalid`;
      const law = 'OUG 44/2008; Legea 26/1990';
      addResult(results, category, 'CUI invalid', 'LEG-001', 'eroare', details, null, null, law);
    }
  }

  const law = 'Specificații tehnice D.406 ANAF';
  if (!company_name) {
    const details = 'Denumirea firmei lipsește din header';
    addResult(results, category, 'Lipsă denumire firmă', 'LEG-002', 'eroare', details, null, null, law);
  }

  // A header without a period leaves the separators of the text alone.
  if (perioada && /[1-9]/.test(perioada)) {
    const details = `Perioada: ${shownInHtml(perioada)}`;
    const title = 'Perioadă fiscală definită corect';
    addResult(results, category, title, 'LEG-003', 'ok', details, null, null, 'D.406 ANAF');
  } else {
    const details = 'Perioada fiscală nu este specificată corect în header';
    addResult(
      results,
      category,
      'Perioadă fiscală nedefinită',
      'LEG-003',
      'eroare',
      details,
      null,
      null,
      law,
    );
  }
}

/** LEG-004: the classes of the chart of accounts are 1 to 9. */
function verifyAccountCodes(accounts: Account[], results: Results): void {
  const wrong = accounts.filter(({ account_id }) => !/^[1-9]/.test(account_id));
  if (wrong.length > 0) {
    const first = wrong.slice(0, 5).map(({ account_id }) => shownInHtml(account_id));
    const details = `${wrong.length} conturi nu respectă planul de conturi: ${first.join(', ')}`;
    const title = 'Conturi cu codificare neconformă';
    const law = 'OMFP 1802/2014 - Plan de conturi general';
    addResult(results, category, title, 'LEG-004', 'avertisment', details, null, null, law);
  } else {
    const title = 'Codificarea conturilor este conformă';
    const details = 'Toate conturile respectă planul de conturi OMFP 1802/2014';
    addResult(results, category, title, 'LEG-004', 'ok', details, null, null, 'OMFP 1802/2014');
  }
}

/** LEG-005: expenses and revenues with a balance come with a result in account 121. */
function verifyResultAccount(accounts: Account[], results: Results): void {
  const closing = accounts.filter(({ sfd, sfc }) => sfd !== 0 || sfc !== 0);
  if (!closing.some(({ account_id }) => /^[67]/.test(account_id))) return;
  if (closing.some(({ account_id }) => account_id === '121')) return;
  const title = 'Lipsă cont 121 Profit/Pierdere cu cheltuieli/venituri active';
  const details = 'Există conturi clasa 6/7 cu solduri dar contul 121 nu are sold';
  const law = 'Legea 82/1991 art.19; OMFP 1802/2014';
  addResult(results, category, title, 'LEG-005', 'avertisment', details, null, null, law);
}

/** LEG-006: a purchase invoice has a number and a date. */
async function verifyPurchaseInvoices(db: Database, importId: number, results: Results): Promise<void> {
  const invoices = await db.get<{ total: number; complete: number }>(
    `SELECT COUNT(*) AS total, COUNT(CASE WHEN invoice_no <> '' AND invoice_date <> '' THEN 1 END) AS complete
     FROM purchase_invoices WHERE import_id = ?`,
    [importId],
  );
  const { total, complete } = invoices ?? { total: 0, complete: 0 };
  if (complete < total) {
    const title = 'Facturi de achiziție cu câmpuri obligatorii lipsă';
    const details = `${total - complete} facturi fără număr sau dată`;
    const law = 'Cod Fiscal art.319 - Conținutul facturii';
    addResult(results, category, title, 'LEG-006', 'eroare', details, null, null, law);
  } else if (total > 0) {
    const title = 'Facturile de achiziție au câmpurile obligatorii completate';
    const details = `${total} facturi verificate`;
    addResult(results, category, title, 'LEG-006', 'ok', details, null, null, 'Cod Fiscal art.319');
  }
}
