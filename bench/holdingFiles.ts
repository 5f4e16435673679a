/*
 * Files that are made to hold the server up: small ones, each of which once had all accounts wait for seconds or minutes, or
 * ended the server. One stands for each cause.
 */

interface HoldingFile {
  what: string;
  xml: () => string;
  /** What is asked of the import afterwards. */
  page?: string;
}

/**
 * The text of a file is made only when xml is called, so these large strings need not be in memory
 * together.
 */
export const holdingFiles: HoldingFile[] = [
  {
    what: 'furnizori cu solduri greșite și nume din ghilimele',
    // Each name is 500 quotes, or 3,000 letters once escaped for HTML: 120 million for all
    // suppliers. Each supplier states a debit of 900, while the only entry moves 401 by 1 and
    // names none of them.
    xml: () =>
      auditFile({
        accounts: accounts(401, 421),
        suppliers: many(40_000, (id) =>
          xml({
            Supplier:
              xml({ CompanyStructure: xml({ Name: quotes }), SupplierID: id, AccountID: 401 }) +
              xml({ OpeningDebitBalance: 900, ClosingDebitBalance: 900 }),
          }),
        ),
        entries: entry(debit(401, 1) + credit(421, 1)),
      }),
  },
  {
    what: 'un cod de taxă cu mii de cote',
    // The 6,000 rates share one code and differ only in their description. Matching the ten sales
    // to them by code alone gives 60,000 pairs.
    xml: () => {
      const tax = xml({ TaxInformation: xml({ TaxCode: 310999, TaxAmount: xml({ Amount: 33 }) }) });
      const codes = many(6000, (i) =>
        xml({ TaxCodeDetails: xml({ TaxCode: 310999, Description: `d${i}`, TaxPercentage: 33 }) }),
      );
      return auditFile({
        customers: partner('Customer', 'P1', quotes),
        taxes: xml({ TaxTableEntry: xml({ TaxType: 300 }) + codes }),
        sales: many(10, (i) => sale(`F${i}`, 'P1', 100, tax)),
      });
    },
  },
  {
    what: 'chirii ale unei singure note',
    // The second entry holds 30,000 debits of 7 and as many credits of 8, so no debit there has a
    // credit of its own amount.
    xml: () =>
      auditFile({
        accounts: accounts(612, 641, 401, 421),
        entries:
          entry(debit(641, 20_000) + credit(421, 20_000)) +
          entry(many(30_000, () => debit(612, 7) + credit(401, 8))),
      }),
  },
  {
    what: 'dividende în fiecare zi timp de 80 de ani',
    // One entry a day from 1943-01-01 to 2025-02-18, all before the period that the header
    // selects.
    xml: () =>
      auditFile({
        accounts: accounts(463, 707),
        entries: many(30_000, (i) => entry(debit(463, 1) + credit(707, 2), dayAt(i))),
      }),
  },
  {
    what: 'o notă cu mii de sume în bancă',
    // The single credit equals the sum of all 60,000 debits, so the entry balances but no single
    // debit matches it.
    xml: () =>
      auditFile({
        accounts: accounts(5121, 607),
        entries: entry(credit(607, 60_000) + many(60_000, () => debit(5121, 1))),
      }),
  },
  {
    what: 'o notă în care fiecare linie are același client',
    // The empty string keeps an empty SalesInvoices element in the file; left undefined, the
    // element would be missing.
    xml: () =>
      auditFile({
        accounts: accounts(4111, 462),
        entries: entry(
          credit(462, 15_000) + many(15_000, () => debit(4111, 1, { CustomerID: '0041872376' })),
        ),
        sales: '',
      }),
  },
  {
    what: 'zeci de mii de jurnale',
    xml: () => {
      const journal = (id: string | number, entries = '') =>
        xml({ Journal: xml({ JournalID: id, Description: 'd', Type: 'x' }) + entries });
      const entries = many(5000, () => entry(debit(4111, 1) + credit(707, 1)));
      // 50,000 journals without entries come first, and the one that has 5,000 comes last.
      return auditFile({ journals: many(50_000, (i) => journal(i)) + journal('Z', entries) });
    },
    page: 'jurnal',
  },
  {
    what: 'TVA la încasare lângă mii de plăți',
    xml: () => {
      const supplier = { SupplierID: '0010002742' };
      const paid = many(25_000, () => debit(4426, 1) + debit(401, 6, supplier));
      // The entry balances: debits of 25,000 × (1 + 6) = 175,000 against credits of 25,000 +
      // 150,000.
      return auditFile({
        accounts: accounts(401, 4426, 4428, 5121),
        entries: entry(credit(4428, 25_000) + paid + credit(5121, 150_000)),
      });
    },
    page: 'd394/preview',
  },
  {
    what: 'solduri de 1e30 lei în bilanț',
    // The first balance reaches the file as 1.2676506002282294e+30, since JavaScript writes
    // numbers from 1e21 on with an exponent. The second is near 1.4e14 and still has a fraction.
    xml: () =>
      auditFile({
        accounts:
          account(211, { ClosingDebitBalance: 2 ** 100 }) +
          account(213, { ClosingDebitBalance: 2 ** 47 + 0.4 }),
      }),
    page: 'bilant',
  },
  {
    what: 'un antet din spații',
    // Written by hand because xml closes every element, and here none is closed.
    xml: () => `<AuditFile><Header><HeaderComment>${' '.repeat(8000)}`,
  },
];

type Elements = Record<string, string | number | undefined>;

/** Elements by name; what one holds may be elements, too. */
function xml(elements: Elements): string {
  // An undefined value drops the element, an empty string keeps it empty. Content goes in
  // unescaped so that elements can nest; text with < or & would break the file. An object cannot
  // repeat a name, so siblings of one name are joined as strings.
  return Object.entries(elements)
    .map(([name, content]) => (content === undefined ? '' : `<${name}>${content}</${name}>`))
    .join('');
}

function many(count: number, make: (i: number) => string): string {
  return Array.from({ length: count }, (_, i) => make(i)).join('');
}

/** March 2025 of a small company, as far as it is not told. */
function auditFile({
  accounts: chart = accounts(4111, 707),
  entries = entry(debit(4111, 1) + credit(707, 1)),
  journals = xml({ Journal: xml({ JournalID: 'J' }) + entries }),
  customers,
  suppliers,
  taxes,
  sales,
}: Partial<
  Record<'accounts' | 'entries' | 'journals' | 'customers' | 'suppliers' | 'taxes' | 'sales', string>
>): string {
  const company = {
    RegistrationNumber: 41872368,
    Name: 'Proba SRL',
    TaxRegistration: xml({ TaxRegistrationNumber: 41872368 }),
  };
  // When journals is given, entries is not used, since it only feeds the default of journals.
  return xml({
    AuditFile: xml({
      Header: xml({
        Company: xml(company),
        SelectionCriteria: xml({ SelectionStartDate: '2025-03-01', SelectionEndDate: '2025-03-31' }),
        HeaderComment: 'L',
        TaxAccountingBasis: 'A',
      }),
      MasterFiles: xml({
        GeneralLedgerAccounts: chart,
        Customers: customers,
        Suppliers: suppliers,
        TaxTable: taxes,
      }),
      GeneralLedgerEntries: journals,
      SourceDocuments: xml({ SalesInvoices: sales }),
    }),
  });
}

function account(AccountID: number, balances: Elements = {}): string {
  return xml({ Account: xml({ AccountID, AccountDescription: 'x', AccountType: 'Activ', ...balances }) });
}
const accounts = (...ids: number[]) => ids.map((id) => account(id)).join('');

const partner = (kind: 'Customer' | 'Supplier', id: string, Name: string) =>
  xml({ [kind]: xml({ CompanyStructure: xml({ Name }), [`${kind}ID`]: id }) });

let entryCount = 0;
function entry(lines: string, TransactionDate = '2025-03-03'): string {
  // The count runs on through all files, so no two entries share a TransactionID.
  entryCount += 1;
  return xml({ Transaction: xml({ TransactionID: entryCount, TransactionDate, Description: 'n' }) + lines });
}

/**
 * Takes the side first, which gives debit and credit below. The elements of who, such as a
 * CustomerID, stand between the account and the amount.
 */
const line =
  (side: 'Debit' | 'Credit') =>
  (AccountID: number, Amount: number, who: Elements = {}) =>
    xml({ TransactionLine: xml({ AccountID, ...who, [`${side}Amount`]: xml({ Amount }) }) });
const debit = line('Debit');
const credit = line('Credit');

function sale(InvoiceNo: string, CustomerID: string, Amount: number, tax: string): string {
  const head = { InvoiceNo, CustomerInfo: xml({ CustomerID }), InvoiceDate: '2025-03-03' };
  const amount = { AccountID: 707, InvoiceLineAmount: xml({ Amount }), DebitCreditIndicator: 'C' };
  // The tax has to be inside the InvoiceLine, after the amount it belongs to.
  return xml({ Invoice: xml(head) + xml({ InvoiceLine: xml(amount) + tax }) });
}

/** Each sign takes six letters in HTML. */
const quotes = '"'.repeat(500);

/**
 * Date.UTC carries surplus days over into later months and years: day 31 gives 1943-02-01.
 */
const dayAt = (day: number) => new Date(Date.UTC(1943, 0, 1 + day)).toISOString().slice(0, 10);
