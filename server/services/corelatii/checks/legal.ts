/*
 * Checks the header of an imported file, the sections it holds, its unreadable amounts, its
 * account codes and its purchase invoices, and reports each outcome under a rule of the table
 * below. The import row is read once and serves the header, contents and amounts checks; the chart
 * of accounts is loaded once for the two account checks. Findings that are false or null report
 * nothing wrong, and then the all-clear appears if there is one. Rows come out in the order of the
 * calls, not of the codes: LEG-007 to LEG-009 stand before LEG-004.
 */
import { foreignChart, holds, missingSections, sectionNames } from '../../../../contract/fileContents.ts';
import type { ImportRow, UnreadAmounts } from '../../../../contract/imports.ts';
import { monthsOf } from '../../books/index.ts';
import { counted, markup, report, rulesOf, text, type Account, type Run } from './shared.ts';

const fileFormat = 'Specificații tehnice D.406 ANAF';

/**
 * The fixed texts of the rules; the functions below add what depends on the file. LEG-007, LEG-008
 * and LEG-009 have no title here, so their findings must bring one. Rules without a status come
 * out as "eroare", and those without an all-clear leave no row when nothing is wrong.
 */
export const legalRules = rulesOf({
  'LEG-001': {
    finds: 'CUI al firmei lipsă sau invalid în antetul fișierului.',
    needs: 'header',
    category: 'Legislație',
    title: 'CUI invalid',
    law: 'OUG 44/2008; Legea 26/1990',
    allClear: { title: 'CUI cu format valid', law: 'OUG 44/2008' },
    tips: [
      'Corectați codul fiscal în <strong>datele firmei</strong> din programul de contabilitate și exportați din nou fișierul.',
    ],
  },
  'LEG-002': {
    finds: 'Denumirea firmei lipsește din antetul fișierului.',
    needs: 'header',
    category: 'Legislație',
    title: 'Lipsă denumire firmă',
    law: fileFormat,
    tips: [
      'Completați denumirea din certificatul de înregistrare în <strong>datele firmei</strong> din program și exportați din nou fișierul.',
    ],
  },
  'LEG-003': {
    finds: 'Perioada fiscală lipsește din antetul fișierului.',
    needs: 'header',
    category: 'Legislație',
    title: 'Perioadă fiscală nedefinită',
    law: fileFormat,
    allClear: { title: 'Perioadă fiscală definită corect', law: 'D.406 ANAF' },
    tips: ['Alegeți luna sau trimestrul la exportul declarației și generați din nou fișierul.'],
  },
  'LEG-004': {
    finds: 'Conturi al căror simbol nu respectă planul de conturi.',
    needs: 'balances',
    category: 'Legislație',
    title: 'Conturi cu codificare neconformă',
    status: 'avertisment',
    law: 'OMFP 1802/2014 - Plan de conturi general',
    allClear: { title: 'Conturile încep cu cifra unei clase', law: 'OMFP 1802/2014' },
  },
  'LEG-005': {
    finds: 'Contul 121 lipsește, deși există venituri sau cheltuieli.',
    needs: 'balances',
    category: 'Legislație',
    title: 'Lipsă cont 121 Profit/Pierdere cu cheltuieli/venituri active',
    status: 'avertisment',
    law: 'Legea 82/1991 art.19; OMFP 1802/2014',
  },
  'LEG-006': {
    finds: 'Facturi de achiziție cu câmpuri obligatorii lipsă.',
    needs: 'documents',
    category: 'Legislație',
    title: 'Facturi de achiziție cu câmpuri obligatorii lipsă',
    law: 'Cod Fiscal art.319 - Conținutul facturii',
    allClear: {
      title: 'Facturile de achiziție au număr și dată',
      law: 'Cod Fiscal art.319',
    },
    tips: [
      'Completați numărul și data de pe document la facturile care nu le au, apoi exportați din nou fișierul.',
    ],
  },
  'LEG-007': {
    finds: 'Fișierul nu are una dintre secțiunile pe care le cere tipul lui, sau o are fără facturile emise.',
    needs: 'header',
    category: 'Legislație',
    status: 'avertisment',
    law: fileFormat,
    tips: [
      'Exportați din nou fișierul și bifați <strong>toate secțiunile</strong>. O secțiune fără înregistrări se scrie goală, nu se lasă afară.',
      'Regulile care citesc secțiunea lipsă nu s-au aplicat: lipsa erorilor lor nu înseamnă că datele sunt corecte.',
    ],
  },
  'LEG-008': {
    finds: 'Firma ține alt plan de conturi decât cel general, care nu este suportat.',
    needs: 'header',
    category: 'Legislație',
    status: 'info',
  },
  'LEG-009': {
    finds: 'Sume scrise în fișier astfel încât nu pot fi citite.',
    needs: 'header',
    category: 'Legislație',
    inLei: false,
    law: fileFormat,
    tips: [
      'Începeți cu acest rezultat: o sumă necitită strică și totalurile, iar celelalte diferențe pot veni numai de aici.',
      'Căutați textul semnalat în fișierul XML, corectați suma în program și exportați din nou.',
      'Sumele se scriu numai cu cifre, cu <strong>punct</strong> înaintea zecimalelor și fără separator de mii.',
    ],
  },
});

/** LEG-001 to LEG-009: the header names company and period, and the books are whole and keep to the law's forms. */
export async function verifyLegislative(run: Run): Promise<void> {
  const { db, importId, books } = run;
  const file = await db.get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId]);
  // Without the import row there is nothing to judge, so the run stops before it reports anything.
  if (!file) throw new Error('Importul nu mai există');
  verifyHeader(run, file);
  // Awaited before the next check starts, which keeps the order of the rows fixed.
  await verifyContents(run, file);
  verifyAmounts(run, file);

  const accounts = await books.chartOfAccounts();
  verifyAccountCodes(run, accounts);
  verifyResultAccount(run, accounts);
  await verifyPurchaseInvoices(run);
}

function verifyHeader(run: Run, file: ImportRow): void {
  const { cui, company_name, perioada } = file;
  // Only the form is tested, after one leading RO in either case is cut off: "ro12345678" leaves 8
  // digits and passes, "RO 12345678" leaves a space in front and fails. A code of null is tested
  // as empty text.
  const isCode = /^\d{2,10}$/.test((cui ?? '').replace(/^RO/i, ''));
  // An empty code gives no row for LEG-001, neither a finding nor an all-clear.
  if (cui) {
    report(run, legalRules['LEG-001'], {
      findings: !isCode && { details: markup`CUI: ${cui} - format nevalid` },
      allClear: { details: markup`CUI: ${cui}` },
    });
  }
  report(run, legalRules['LEG-002'], {
    findings: !company_name && { details: 'Denumirea firmei lipsește din header' },
  });
  // The finding hangs on the months that the import yields, not on the text of the period. So
  // "9/2025 - 8/2025" is a finding although it is filled in, and it is quoted because it holds
  // digits other than 0; "0/0 - 0/0" is not quoted.
  report(run, legalRules['LEG-003'], {
    findings: monthsOf(file).length === 0 && {
      details:
        'Perioada fiscală nu este specificată corect în header' +
        // A header without a period leaves the separators of the text alone.
        (/[1-9]/.test(perioada ?? '') ? markup` (${perioada})` : ''),
    },
    allClear: { details: markup`Perioada: ${perioada}` },
  });
}

/** LEG-007 and LEG-008: what the file is silent about, and what is not read of it. */
async function verifyContents(run: Run, file: ImportRow): Promise<void> {
  const missing = missingSections(file);
  // The details give each section with its identifier and its readable name, while the title keeps
  // to the identifiers.
  const named = missing.map((section) => `${section} (${sectionNames[section]})`);
  // Romanian needs other words for one section than for several; this picks them in the title and
  // in the details alike.
  const isOne = missing.length === 1;
  report(run, legalRules['LEG-007'], {
    findings: missing.length > 0 && {
      title: `${isOne ? 'Lipsește secțiunea' : 'Lipsesc secțiunile'} ${together.format(missing)}`,
      details:
        `Fișierul nu are ${isOne ? 'secțiunea' : 'secțiunile'} ${together.format(named)}, deci verificările care au nevoie ` +
        `de ${isOne ? 'ea' : 'ele'} nu s-au aplicat. Exportați fișierul din nou, cu toate secțiunile.`,
    },
  });
  // What one segment lacks stands in another.
  const sale = holds(file, 'all sections') && ((await run.books.missingSales()) ?? false);
  // The second possible row of LEG-007. One entry serves as the example and as the subject of the
  // finding; an entry without a date shows "?". Where the file does not hold all sections, or no
  // such sale is found, `sale` is false and nothing is reported.
  report(run, legalRules['LEG-007'], {
    findings: sale && {
      title: 'Lipsesc facturile emise',
      details:
        markup`Jurnalul are vânzări către firme, de pildă în nota ${sale.transaction_id} din ${sale.transaction_date || '?'}, ` +
        'dar secțiunea SalesInvoices lipsește sau este goală. Verificările facturilor emise nu s-au aplicat, iar o D394 ' +
        'făcută din acest fișier nu are livrări. Exportați fișierul din nou, cu facturile emise.',
      subject: { kind: 'transaction', code: sale.transaction_id, id: sale.id },
    },
  });
  const chart = foreignChart(file);
  // A null chart means no finding, and as the rule has no all-clear, the run then leaves no trace
  // of LEG-008.
  report(run, legalRules['LEG-008'], {
    findings: chart !== null && {
      title: text`${chart} nu este suportat`,
      details:
        'Conturile se citesc numai după planul de conturi general (OMFP 1802/2014). Facturile, taxele și partenerii ' +
        'sunt verificați; situațiile financiare, analizele și verificările pe conturi nu se fac pentru acest fișier.',
    },
  });
}

/**
 * Joins names as a Romanian sentence does: two become "A și B", three "A, B și C". The functions
 * above may use it because they run only after the module has loaded.
 */
const together = new Intl.ListFormat('ro');

/** LEG-009: what should be an amount is one. */
function verifyAmounts(run: Run, { unread_amounts }: ImportRow): void {
  // The column holds JSON text. Where it is null, the default stands for a count of 0 without
  // examples, which leads to no finding.
  const { count, examples } = JSON.parse(unread_amounts ?? '{"count":0,"examples":[]}') as UnreadAmounts;
  // The field `text` gets another name here so that it does not hide the imported `text`. Text and
  // place come from the file, so `markup` escapes them one by one; the joined result goes into the
  // details as it is.
  const texts = examples.map(({ place, text: written }) => markup`„${written}” (${place})`);
  // The count covers all unread amounts, while the examples may be fewer. With a count of 12 and 5
  // examples, the five are listed and " …" follows.
  report(run, legalRules['LEG-009'], {
    findings: count > 0 && {
      title: `${counted(count, 'sumă din fișier nu poate fi citită', 'sume din fișier nu pot fi citite')}`,
      details:
        `${texts.join(', ')}${count > examples.length ? ' …' : ''}. ` +
        'Fiecare contează ca 0 sau numai cât s-a putut citi din ea, așa că și alte verificări pot arăta diferențe care vin de aici.',
    },
  });
}

/** LEG-004: the classes of the chart of accounts are 1 to 9. */
function verifyAccountCodes(run: Run, accounts: Account[]): void {
  // Only the first character decides: "401" passes, while "0100", "B" and an empty code fail.
  const wrong = accounts.map(({ account_id }) => account_id).filter((account) => !/^[1-9]/.test(account));
  const first = wrong.slice(0, 5).join(', ');
  // The number is that of all wrong accounts, though at most five are named. The names are escaped
  // here, together, since `first` is still raw text from the file. The finding points to the first
  // wrong account.
  report(run, legalRules['LEG-004'], {
    findings: wrong.length > 0 && {
      details: markup`${counted(wrong.length, 'cont nu respectă', 'conturi nu respectă')} planul de conturi: ${first}`,
      subject: { kind: 'account', code: wrong[0] ?? '' },
    },
    allClear: { details: 'Toate conturile încep cu cifra unei clase din planul de conturi' },
  });
}

/** LEG-005: expenses and revenues with a balance come with a result in account 121. */
function verifyResultAccount(run: Run, accounts: Account[]): void {
  // An account counts as soon as either side is not 0. Accounts that close at 0 are dropped before
  // both questions below, so a 121 without a balance cannot pass for a result.
  const closing = accounts.filter(({ sfd, sfc }) => sfd !== 0 || sfc !== 0);
  const isOpen = closing.some(({ account_id }) => /^[67]/.test(account_id));
  // The code must end after 121 or go on with a dot: "121" and "121.01" match, "1211" does not.
  const hasResult = closing.some(({ account_id }) => /^121(\.|$)/.test(account_id));
  report(run, legalRules['LEG-005'], {
    findings: isOpen &&
      !hasResult && { details: 'Există conturi clasa 6/7 cu solduri dar contul 121 nu are sold' },
  });
}

/** LEG-006: a purchase invoice has a number and a date. */
async function verifyPurchaseInvoices(run: Run): Promise<void> {
  const { db, importId } = run;
  // Put into the query twice, so that the count and the search for the first gap agree. A null
  // number or date makes the condition null, and CASE then treats the invoice as incomplete, just
  // like an empty text.
  const isWhole = "invoice_no <> '' AND invoice_date <> ''";
  // One pass gives all three values. MIN skips nulls, so `first` is the lowest id among the
  // incomplete invoices, or null if there is none.
  const invoices = await db.get<{ total: number; complete: number; first: number | null }>(
    `SELECT COUNT(*) AS total, COUNT(CASE WHEN ${isWhole} THEN 1 END) AS complete,
       MIN(CASE WHEN ${isWhole} THEN NULL ELSE id END) AS first
     FROM purchase_invoices WHERE import_id = ?`,
    [importId],
  );
  const { total, complete, first } = invoices ?? { total: 0, complete: 0, first: null };
  // With `first` null the comparison matches no row, so `incomplete` stays undefined and the
  // finding would have no subject.
  const incomplete = await db.get<{ id: number; code: string | null }>(
    'SELECT id, invoice_no AS code FROM purchase_invoices WHERE id = ?',
    [first],
  );
  // Of 5 invoices with 3 complete, the finding speaks of 2 and points to the first of them. The
  // all-clear needs at least one invoice, so an import without purchases gives no row.
  report(run, legalRules['LEG-006'], {
    findings: complete < total && {
      details: `${counted(total - complete, 'factură', 'facturi')} fără număr sau dată`,
      subject: incomplete ? { kind: 'purchase', id: incomplete.id, code: incomplete.code ?? '' } : undefined,
    },
    allClear: total > 0 && { details: counted(total, 'factură verificată', 'facturi verificate') },
  });
}
