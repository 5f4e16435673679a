import { round2 } from '../../../../utils/money.ts';
import {
  escaped,
  exceeds,
  fixedNumber,
  totalBalances,
  type Account,
  type Notice,
  type Rule,
  type Run,
} from '../shared.ts';
import type { TaxEntry } from './taxTable.ts';
import { anafTest } from './naming.ts';

/** ANAF-012: accounts have all their fields. */
export function completeAccounts(accounts: Account[]): Rule {
  return {
    ...anafTest('ANAF-012', 5, 'Câmpuri lipsă în planul de conturi'),
    findings: accounts.flatMap(({ account_id, description, type }) => {
      const missing = emptyOf({
        'Account ID': account_id,
        'Account Description': description,
        'Account Type': type,
      });
      const details = escaped`Cont ${account_id || '(gol)'}: lipsesc câmpurile: ${missing}`;
      return missing ? { details } : [];
    }),
    allClear: { details: 'Toate conturile au Account ID, Description și Account Type completate' },
  };
}

/** ANAF-013 and ANAF-014: partners have all their fields, and one code. */
export async function completePartners(run: Run): Promise<Rule[]> {
  return [
    {
      ...anafTest('ANAF-013', 6, 'Câmpuri lipsă la clienți'),
      findings: await incompletePartners(run, 'customers', 'customer_id', 'CustomerID', 'Client'),
      allClear: {
        title: 'Completitudine și consistență clienți',
        details: 'Toți clienții au câmpurile obligatorii completate și RegistrationNumber = CustomerID',
      },
    },
    {
      ...anafTest('ANAF-014', 7, 'Câmpuri lipsă la furnizori'),
      findings: await incompletePartners(run, 'suppliers', 'supplier_id', 'SupplierID', 'Furnizor'),
      allClear: {
        title: 'Completitudine și consistență furnizori',
        details: 'Toți furnizorii au câmpurile obligatorii completate și RegistrationNumber = SupplierID',
      },
    },
  ];
}

async function incompletePartners(
  { books }: Run,
  table: string,
  column: string,
  field: string,
  partner: string,
): Promise<Notice[]> {
  const incomplete: Notice[] = [];
  const twoCodes: Notice[] = [];
  for await (const partners of books.slices<Partner>({
    select: `${column} AS id, registration_number, name, address_city AS city, address_country AS country`,
    from: table,
  })) {
    for (const { id, registration_number, name, city, country } of partners) {
      const shownName = name || '(fără nume)';
      const missing = emptyOf({ [field]: id, Name: name, City: city, Country: country });
      if (missing) {
        incomplete.push({ details: escaped`${partner} ${id || '(gol)'} – ${shownName}: lipsesc ${missing}` });
      }
      if (id && registration_number && registration_number !== id) {
        twoCodes.push({
          title: `RegistrationNumber ≠ ${field}`,
          details: escaped`${partner} ${shownName}: RegistrationNumber=${registration_number} ≠ ${field}=${id}`,
          status: 'avertisment',
        });
      }
    }
  }
  return [...incomplete, ...twoCodes];
}

interface Partner {
  id: string;
  registration_number: string | null;
  name: string | null;
  city: string | null;
  country: string | null;
}

/** ANAF-015: the tax table has all its fields; 0% is a percentage too. */
export function completeTaxTable(entries: TaxEntry[]): Rule {
  return {
    ...anafTest('ANAF-015', 8, 'Câmpuri lipsă în Tax Table'),
    findings: entries.flatMap(({ tax_type, tax_code, tax_percentage, country }) => {
      const missing = emptyOf({
        TaxType: tax_type,
        TaxCode: tax_code,
        TaxPercentage: tax_percentage,
        Country: country,
      });
      const details = escaped`TaxType=${tax_type || '(gol)'}, TaxCode=${tax_code || '(gol)'}: lipsesc ${missing}`;
      return missing ? { details } : [];
    }),
    allClear: { details: 'Toate intrările din Tax Table au câmpurile obligatorii completate' },
  };
}

/** The names of the fields without a value. */
function emptyOf(fields: Record<string, string | number | null>): string {
  return Object.keys(fields)
    .filter((name) => fields[name] === null || fields[name] === '')
    .join(', ');
}

/** ANAF-016 and ANAF-017: the debit balances of all accounts equal the credit balances. */
export function evenBalances(accounts: Account[], tolerance: number): Rule[] {
  const { sid, sic, sfd, sfc } = totalBalances(accounts);
  return [
    { code: 'ANAF-016', number: 12, kind: 'inițiale', debit: sid, credit: sic },
    { code: 'ANAF-017', number: 13, kind: 'finale', debit: sfd, credit: sfc },
  ].map(({ code, number, kind, debit, credit }) => {
    const [debitText, creditText] = [fixedNumber(debit, 2), fixedNumber(credit, 2)];
    return {
      ...anafTest(code, number, `Solduri ${kind} debitoare ≠ creditoare (excl cls 8,9)`),
      findings: exceeds(debit - credit, tolerance) && {
        details:
          `Total solduri ${kind} debitoare=${debitText}, creditoare=${creditText}, ` +
          `diferență=${fixedNumber(round2(Math.abs(debit - credit)), 2)}`,
        expected: credit,
        found: debit,
      },
      allClear: { details: `Egalitate solduri ${kind}: debit=${debitText}, credit=${creditText}` },
    };
  });
}
