/*
 * Builds the rules for master data and balances, ANAF-012 to ANAF-017. Accounts and tax entries
 * arrive already read, while partners are read here from the database, so completePartners() has
 * to be awaited before its rules exist. Records with gaps are reported one by one through
 * generators, with emptyOf() deciding what counts as a gap; the balances give at most one finding
 * for each rule. Each rule also brings the text to show when nothing is wrong.
 */
import type { LineRule } from '../lineRules.ts';
import { exceeds, markup, rulesOf, totalBalances, type Account, type Notice, type Run } from '../shared.ts';
import { testNumber } from './naming.ts';
import type { TaxEntry } from './taxTable.ts';

/**
 * The title applies to findings and to the all-clear, unless the rule has an allClear title or a
 * notice brings its own. testNumber() takes the place in the authority's list, which is not the
 * number in the code: ANAF-017 is test 13 there.
 */
export const masterFileTestRules = rulesOf({
  'ANAF-012': {
    finds: 'Test de consistență ANAF: câmpuri lipsă în planul de conturi.',
    needs: 'balances',
    ...testNumber(5),
    title: 'Câmpuri lipsă în planul de conturi',
    tips: [
      'Completați în <strong>planul de conturi</strong> al programului simbolul, denumirea și tipul (Activ, Pasiv, Bifunctional) contului semnalat.',
      'Analiticele create din mers sunt cele la care lipsește de obicei denumirea sau tipul.',
    ],
  },
  'ANAF-013': {
    finds: 'Test de consistență ANAF: câmpuri lipsă sau nepotrivite la clienți.',
    needs: 'books',
    ...testNumber(6),
    title: 'Câmpuri lipsă la clienți',
    allClear: { title: 'Completitudine și consistență clienți' },
    tips: [
      'Completați în <strong>fișa clientului</strong> denumirea, localitatea și țara; le găsiți pe factură sau în datele ANAF.',
      '<code>RegistrationNumber</code> și <code>CustomerID</code> trebuie să fie același cod, cu același prefix (pentru firme românești, <code>00</code> și CUI).',
      'Dacă diferă la toți clienții, corectați modul în care programul exportă codul clientului, nu fiecare fișă.',
    ],
  },
  'ANAF-014': {
    finds: 'Test de consistență ANAF: câmpuri lipsă sau nepotrivite la furnizori.',
    needs: 'books',
    ...testNumber(7),
    title: 'Câmpuri lipsă la furnizori',
    allClear: { title: 'Completitudine și consistență furnizori' },
    tips: [
      'Completați în <strong>fișa furnizorului</strong> denumirea, localitatea și țara; le găsiți pe factură sau în datele ANAF.',
      '<code>RegistrationNumber</code> și <code>SupplierID</code> trebuie să fie același cod, cu același prefix (pentru firme românești, <code>00</code> și CUI).',
      'Dacă diferă la toți furnizorii, corectați modul în care programul exportă codul furnizorului, nu fiecare fișă.',
    ],
  },
  'ANAF-015': {
    finds: 'Test de consistență ANAF: câmpuri lipsă în tabela taxelor.',
    needs: 'books',
    ...testNumber(8),
    title: 'Câmpuri lipsă în Tax Table',
    tips: [
      'Completați în <strong>nomenclatorul de taxe</strong> tipul, codul, procentul și țara (RO) pentru rândul semnalat.',
      'Ștergeți din nomenclator rândurile goale sau nefolosite înainte de export.',
    ],
  },
  'ANAF-016': {
    finds: 'Test de consistență ANAF: soldurile inițiale debitoare nu sunt egale cu cele creditoare.',
    needs: 'balances',
    ...testNumber(12),
    title: 'Solduri inițiale debitoare ≠ creditoare (excl cls 8,9)',
    tips: [
      'Comparați soldurile inițiale din fișier cu <strong>balanța lunii precedente</strong>, cont cu cont: totalul debitor trebuie să fie egal cu cel creditor.',
      'Verificați că nu lipsesc conturi din secțiunea <code>GeneralLedgerAccounts</code>, mai ales cele cu sold și fără rulaj în lună.',
      'Vedeți și rezultatul BAL-003: este aceeași diferență, cu aceeași rezolvare.',
    ],
  },
  'ANAF-017': {
    finds: 'Test de consistență ANAF: soldurile finale debitoare nu sunt egale cu cele creditoare.',
    needs: 'balances',
    ...testNumber(13),
    title: 'Solduri finale debitoare ≠ creditoare (excl cls 8,9)',
    tips: [
      'Corectați întâi notele neechilibrate (JRN-001), apoi refaceți <strong>balanța lunii</strong> și exportați din nou fișierul.',
      'Dacă și soldurile inițiale diferă (ANAF-016) cu aceeași sumă, cauza este în balanța lunii precedente.',
    ],
  },
});

/** ANAF-012: accounts have all their fields. */
export function completeAccounts(accounts: Account[]): LineRule {
  return {
    rule: masterFileTestRules['ANAF-012'],
    // One notice for each account with a gap, naming all its empty fields together: account 461
    // without description and type gives "Account Description, Account Type".
    *summary() {
      for (const { account_id, description, type } of accounts) {
        const missing = emptyOf({
          'Account ID': account_id,
          'Account Description': description,
          'Account Type': type,
        });
        if (!missing) continue;
        yield {
          details: markup`Cont ${account_id || '(gol)'}: lipsesc câmpurile: ${missing}`,
          subject: { kind: 'account', code: account_id },
        };
      }
    },
    allClear: { details: 'Toate conturile au Account ID, Description și Account Type completate' },
  };
}

/** ANAF-013 and ANAF-014: partners have all their fields, and one code. */
export async function completePartners(run: Run): Promise<LineRule[]> {
  // Both reads are complete when this returns, customers first and then suppliers; the generators
  // that it hands over no longer touch the database.
  return [
    {
      rule: masterFileTestRules['ANAF-013'],
      summary: await incompletePartners(run, 'customer', 'CustomerID', 'Client'),
      allClear: {
        details:
          'Toți clienții au cod, nume, localitate și țară, iar RegistrationNumber, unde este completat, este egal cu ' +
          'CustomerID',
      },
    },
    {
      rule: masterFileTestRules['ANAF-014'],
      summary: await incompletePartners(run, 'supplier', 'SupplierID', 'Furnizor'),
      allClear: {
        details:
          'Toți furnizorii au cod, nume, localitate și țară, iar RegistrationNumber, unde este completat, este egal cu ' +
          'SupplierID',
      },
    },
  ];
}

/** They are written one after the other: a file may have hundreds of thousands. */
async function incompletePartners(
  { books }: Run,
  kind: 'supplier' | 'customer',
  field: string,
  partner: string,
): Promise<() => Iterable<Notice>> {
  // Only partners with a fault are kept, not the slices they came in. One partner can stand in
  // both lists.
  const incomplete: (Partner & { missing: string })[] = [];
  const twoCodes: Partner[] = [];
  // The columns get the same names for both kinds, so one loop serves both tables. Table and
  // column names are formed from `kind`, which is why its type allows just these two words.
  for await (const partners of books.slices<Partner>({
    select: `${kind}_id AS id, registration_number, name, address_city AS city, address_country AS country`,
    from: `${kind}s`,
  })) {
    for (const one of partners) {
      const { id, registration_number, name, city, country } = one;
      // The registration number is left out of the required fields: a partner without one is
      // complete.
      const missing = emptyOf({ [field]: id, Name: name, City: city, Country: country });
      if (missing) incomplete.push({ ...one, missing });
      // Compared as text, character by character, so the same digits with and without a prefix of
      // 00 count as two codes. A partner without an id is already in the other list.
      if (id && registration_number && registration_number !== id) twoCodes.push(one);
    }
  }
  // Yields all gaps before the first mismatch, whatever the order of the partners in the file.
  return function* () {
    for (const { id, name, missing } of incomplete) {
      yield {
        details: markup`${partner} ${id || '(gol)'} – ${name || '(fără nume)'}: lipsesc ${missing}`,
        subject: { kind, code: id },
      };
    }
    for (const { id, name, registration_number } of twoCodes) {
      // This notice replaces the rule's title, which speaks of missing fields, and its status,
      // since differing codes are only a warning.
      yield {
        title: `RegistrationNumber ≠ ${field}`,
        details: markup`${partner} ${name || '(fără nume)'}: RegistrationNumber=${registration_number} ≠ ${field}=${id}`,
        status: 'avertisment',
        subject: { kind, code: id },
      };
    }
  };
}

/**
 * A row as selected above, under the common column names. An id can still be empty, which the
 * checks and texts here allow for.
 */
interface Partner {
  id: string;
  registration_number: string | null;
  name: string | null;
  city: string | null;
  country: string | null;
}

/** ANAF-015: the tax table has all its fields; 0% is a percentage too. */
export function completeTaxTable(entries: TaxEntry[]): LineRule {
  return {
    rule: masterFileTestRules['ANAF-015'],
    // The entry is named by type and code, and either may be the very field that is missing;
    // "(gol)" then stands in its place.
    *summary() {
      for (const { tax_type, tax_code, tax_percentage, country } of entries) {
        const missing = emptyOf({
          TaxType: tax_type,
          TaxCode: tax_code,
          TaxPercentage: tax_percentage,
          Country: country,
        });
        if (!missing) continue;
        const details = markup`TaxType=${tax_type || '(gol)'}, TaxCode=${tax_code || '(gol)'}: lipsesc ${missing}`;
        yield { details };
      }
    },
    allClear: { details: 'Toate intrările din Tax Table au tip, cod, procent și țară' },
  };
}

/** The names of the fields without a value. */
function emptyOf(fields: Record<string, string | number | null>): string {
  // Just null and the empty string count as missing. A percentage of 0 passes, where a test for
  // falsy values would report it, and so does a text of spaces. The result is empty when nothing
  // is missing, and callers rely on that to skip the record.
  return Object.keys(fields)
    .filter((name) => fields[name] === null || fields[name] === '')
    .join(', ');
}

/** ANAF-016 and ANAF-017: the debit balances of all accounts equal the credit balances. */
export function evenBalances(accounts: Account[], tolerance: number): LineRule[] {
  // Opening and closing totals, each as debit and credit. Accounts of classes 8 and 9 are not part
  // of them, as the titles of the two rules say.
  const { sid, sic, sfd, sfc } = totalBalances(accounts);
  return [
    { rule: masterFileTestRules['ANAF-016'], kind: 'inițiale', debit: sid, credit: sic },
    { rule: masterFileTestRules['ANAF-017'], kind: 'finale', debit: sfd, credit: sfc },
  ].map(({ rule, kind, debit, credit }) => {
    // Within the tolerance `findings` is false and the all-clear applies: 100.01 against 100.00
    // still counts as equal. Beyond it, credit is given as the expected amount and debit as the
    // found one, and the difference is shown without its sign, so 1234.50 against 100 reads
    // 1.134,50.
    return {
      rule,
      findings: exceeds(debit - credit, tolerance) && {
        details:
          markup`Total solduri ${kind} debitoare=${debit}, creditoare=${credit}, ` +
          markup`diferență=${Math.abs(debit - credit)}`,
        expected: credit,
        found: debit,
      },
      allClear: { details: markup`Egalitate solduri ${kind}: debit=${debit}, credit=${credit}` },
    };
  });
}
