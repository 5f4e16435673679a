import { round2 } from '../../../../utils/money.ts';
import { anafTestRules } from '../../rules/anafTests.ts';
import type { LineRule } from '../lineRules.ts';
import {
  escaped,
  exceeds,
  fixedNumber,
  totalBalances,
  type Account,
  type Notice,
  type Run,
} from '../shared.ts';
import type { TaxEntry } from './taxTable.ts';

/** ANAF-012: accounts have all their fields. */
export function completeAccounts(accounts: Account[]): LineRule {
  return {
    rule: anafTestRules['ANAF-012'],
    findings: accounts.flatMap(({ account_id, description, type }) => {
      const missing = emptyOf({
        'Account ID': account_id,
        'Account Description': description,
        'Account Type': type,
      });
      const details = escaped`Cont ${account_id || '(gol)'}: lipsesc câmpurile: ${missing}`;
      return missing ? { details, subject: { kind: 'account', code: account_id } } : [];
    }),
    allClear: { details: 'Toate conturile au Account ID, Description și Account Type completate' },
  };
}

/** ANAF-013 and ANAF-014: partners have all their fields, and one code. */
export async function completePartners(run: Run): Promise<LineRule[]> {
  return [
    {
      rule: anafTestRules['ANAF-013'],
      findings: await incompletePartners(run, 'customer', 'CustomerID', 'Client'),
      allClear: {
        details: 'Toți clienții au câmpurile obligatorii completate și RegistrationNumber = CustomerID',
      },
    },
    {
      rule: anafTestRules['ANAF-014'],
      findings: await incompletePartners(run, 'supplier', 'SupplierID', 'Furnizor'),
      allClear: {
        details: 'Toți furnizorii au câmpurile obligatorii completate și RegistrationNumber = SupplierID',
      },
    },
  ];
}

async function incompletePartners(
  { books }: Run,
  kind: 'supplier' | 'customer',
  field: string,
  partner: string,
): Promise<Notice[]> {
  const incomplete: Notice[] = [];
  const twoCodes: Notice[] = [];
  for await (const partners of books.slices<Partner>({
    select: `${kind}_id AS id, registration_number, name, address_city AS city, address_country AS country`,
    from: `${kind}s`,
  })) {
    for (const { id, registration_number, name, city, country } of partners) {
      const subject = { kind, code: id };
      const shownName = name || '(fără nume)';
      const missing = emptyOf({ [field]: id, Name: name, City: city, Country: country });
      if (missing) {
        const details = escaped`${partner} ${id || '(gol)'} – ${shownName}: lipsesc ${missing}`;
        incomplete.push({ details, subject });
      }
      if (id && registration_number && registration_number !== id) {
        twoCodes.push({
          title: `RegistrationNumber ≠ ${field}`,
          details: escaped`${partner} ${shownName}: RegistrationNumber=${registration_number} ≠ ${field}=${id}`,
          status: 'avertisment',
          subject,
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
export function completeTaxTable(entries: TaxEntry[]): LineRule {
  return {
    rule: anafTestRules['ANAF-015'],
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
export function evenBalances(accounts: Account[], tolerance: number): LineRule[] {
  const { sid, sic, sfd, sfc } = totalBalances(accounts);
  return [
    { rule: anafTestRules['ANAF-016'], kind: 'inițiale', debit: sid, credit: sic },
    { rule: anafTestRules['ANAF-017'], kind: 'finale', debit: sfd, credit: sfc },
  ].map(({ rule, kind, debit, credit }) => {
    const [debitText, creditText] = [fixedNumber(debit, 2), fixedNumber(credit, 2)];
    return {
      rule,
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
