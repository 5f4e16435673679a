import type { OnProgress, StepNews } from '../../../../contract/uploads.ts';

/** The stages that the user sees, in the order in which they are told; `inFile`: the order of the schema. */
const stages = [
  {
    section: 'MasterFiles/GeneralLedgerAccounts',
    inFile: 0,
    step: 'import_accounts',
    message: 'Import plan de conturi...',
  },
  { section: 'MasterFiles/Suppliers', inFile: 2, step: 'import_suppliers', message: 'Import furnizori...' },
  { section: 'MasterFiles/Customers', inFile: 1, step: 'import_customers', message: 'Import clienți...' },
  { section: 'MasterFiles/TaxTable', inFile: 3, step: 'import_tax', message: 'Import tabel taxe...' },
  { section: 'GeneralLedgerEntries', inFile: 4, step: 'import_journal', message: 'Import note contabile...' },
  {
    section: 'SourceDocuments/PurchaseInvoices',
    inFile: 6,
    step: 'import_purchase',
    message: 'Import facturi cumpărare...',
  },
  {
    section: 'SourceDocuments/SalesInvoices',
    inFile: 5,
    step: 'import_sales',
    message: 'Import facturi vânzare...',
  },
  { section: 'SourceDocuments/Payments', inFile: 7, step: 'import_payments', message: 'Import plăți...' },
];

/**
 * Tells the stages in their fixed order while the sections come in the file's, which has customers
 * before suppliers and sales before purchases: what is read early is told when its turn has come.
 */
export function importSteps(onProgress: OnProgress) {
  /** The sections that have been read, with what is told of their contents. */
  const read = new Map<string, StepNews | null>();
  let told = 0;

  function tell(): void {
    const stage = stages[told];
    if (!stage) return;
    told += 1;
    onProgress(stage.step, stage.message);
    tellContents();
  }

  function tellContents(): void {
    const stage = stages[told - 1];
    const contents = stage && read.get(stage.section);
    if (contents) onProgress(stage.step, `${stage.message} ${wordsOf(contents)}`, contents);
  }

  return {
    entered(section: string): void {
      const position = stages.findIndex((stage) => stage.section === section);
      const inFile = stages[position]?.inFile ?? 0;
      while (told <= position) {
        const next = stages[told];
        tell();
        // The next stage is this section itself, or one that the file still has to bring.
        if (next && !read.has(next.section) && next.inFile >= inFile) break;
      }
    },
    left(section: string, contents: StepNews | null): void {
      read.set(section, contents);
      if (stages[told - 1]?.section !== section) return;
      tellContents();
      while (told < stages.length && read.has(stages[told]?.section ?? '')) tell();
    },
    finished(): void {
      while (told < stages.length) tell();
    },
  };
}

function wordsOf({ transactions, invoices, lines }: StepNews): string {
  return `${transactions === undefined ? `${invoices} facturi` : `${transactions} tranzacții`}, ${lines} linii`;
}
