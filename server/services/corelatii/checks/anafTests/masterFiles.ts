import type { Database } from '../../../../config/database.ts';
import { round2 } from '../../../../utils/money.ts';
import type { Results } from '../../results.ts';
import { fixedNumber, isOnBalance, shownInHtml, slices, type Account } from '../shared.ts';
import type { TaxEntry } from './taxTable.ts';
import { resultsOf, type Finding } from './test.ts';

/** ANAF-012: accounts have all their fields. */
export function completeAccounts(accounts: Account[]): Results {
  const test = {
    code: 'ANAF-012',
    number: 5,
    title: 'Câmpuri lipsă în planul de conturi',
    allClear: 'Toate conturile au Account ID, Description și Account Type completate',
  };
  const findings = accounts.flatMap(({ account_id, description, type }) => {
    const missing = emptyOf({
      'Account ID': account_id,
      'Account Description': description,
      'Account Type': type,
    });
    const account = shownInHtml(account_id) || '(gol)';
    return missing ? { details: `Cont ${account}: lipsesc câmpurile: ${missing}` } : [];
  });
  return resultsOf(test, findings);
}

/** ANAF-013 and ANAF-014: partners have all their fields, and one code. */
export async function completePartners(
  db: Database,
  importId: number,
  { table, idColumn, one, idField, ...test }: (typeof partnerTests)['customers'],
): Promise<Results> {
  const incomplete: Finding[] = [];
  const twoCodes: Finding[] = [];
  for await (const partners of slices<Partner>(db, importId, {
    select: `${idColumn} AS id, registration_number, name, address_city AS city, address_country AS country`,
    from: table,
  })) {
    for (const { id, registration_number, name, city, country } of partners) {
      const [code, shownName] = [shownInHtml(id) || '(gol)', shownInHtml(name) || '(fără nume)'];
      const missing = emptyOf({ [idField]: id, Name: name, City: city, Country: country });
      if (missing) incomplete.push({ details: `${one} ${code} – ${shownName}: lipsesc ${missing}` });
      if (!id || !registration_number || registration_number === id) continue;
      const registered = `RegistrationNumber=${shownInHtml(registration_number)}`;
      twoCodes.push({
        warning: `RegistrationNumber ≠ ${idField}`,
        details: `${one} ${shownName}: ${registered} ≠ ${idField}=${code}`,
      });
    }
  }
  return resultsOf(test, [...incomplete, ...twoCodes]);
}

export const partnerTests = {
  customers: {
    code: 'ANAF-013',
    number: 6,
    title: 'Câmpuri lipsă la clienți',
    allClearTitle: 'Completitudine și consistență clienți',
    allClear: 'Toți clienții au câmpurile obligatorii completate și RegistrationNumber = CustomerID',
    table: 'customers',
    idColumn: 'customer_id',
    idField: 'CustomerID',
    one: 'Client',
  },
  suppliers: {
    code: 'ANAF-014',
    number: 7,
    title: 'Câmpuri lipsă la furnizori',
    allClearTitle: 'Completitudine și consistență furnizori',
    allClear: 'Toți furnizorii au câmpurile obligatorii completate și RegistrationNumber = SupplierID',
    table: 'suppliers',
    idColumn: 'supplier_id',
    idField: 'SupplierID',
    one: 'Furnizor',
  },
};

interface Partner {
  id: string;
  registration_number: string | null;
  name: string | null;
  city: string | null;
  country: string | null;
}

/** ANAF-015: the tax table has all its fields; 0% is a percentage too. */
export function completeTaxTable(entries: TaxEntry[]): Results {
  const test = {
    code: 'ANAF-015',
    number: 8,
    title: 'Câmpuri lipsă în Tax Table',
    allClear: 'Toate intrările din Tax Table au câmpurile obligatorii completate',
  };
  const findings = entries.flatMap(({ tax_type, tax_code, tax_percentage, country }) => {
    const missing = emptyOf({
      TaxType: tax_type,
      TaxCode: tax_code,
      TaxPercentage: tax_percentage,
      Country: country,
    });
    const [type, code] = [shownInHtml(tax_type) || '(gol)', shownInHtml(tax_code) || '(gol)'];
    return missing ? { details: `TaxType=${type}, TaxCode=${code}: lipsesc ${missing}` } : [];
  });
  return resultsOf(test, findings);
}

/** The names of the fields without a value. */
function emptyOf(fields: Record<string, string | number | null>): string {
  return Object.keys(fields)
    .filter((name) => fields[name] === null || fields[name] === '')
    .join(', ');
}

/** ANAF-016 and ANAF-017: the debit balances of all accounts equal the credit balances. */
export function evenBalances(accounts: Account[], tolerance: number): Results {
  const sum = (balance: 'sid' | 'sic' | 'sfd' | 'sfc') =>
    accounts
      .filter(({ account_id }) => isOnBalance(account_id))
      .reduce((total, account) => total + account[balance], 0);
  return [
    { code: 'ANAF-016', number: 12, kind: 'inițiale', debit: sum('sid'), credit: sum('sic') },
    { code: 'ANAF-017', number: 13, kind: 'finale', debit: sum('sfd'), credit: sum('sfc') },
  ].flatMap(({ code, number, kind, debit, credit }) => {
    const difference = round2(Math.abs(debit - credit));
    const [debitText, creditText] = [fixedNumber(debit, 2), fixedNumber(credit, 2)];
    const test = {
      code,
      number,
      title: `Solduri ${kind} debitoare ≠ creditoare (excl cls 8,9)`,
      allClear: `Egalitate solduri ${kind}: debit=${debitText}, credit=${creditText}`,
    };
    const uneven = {
      details:
        `Total solduri ${kind} debitoare=${debitText}, creditoare=${creditText}, ` +
        `diferență=${fixedNumber(difference, 2)}`,
      expected: credit,
      found: debit,
    };
    return resultsOf(test, difference > tolerance ? [uneven] : []);
  });
}
