import type { Database, Statements } from '../config/database.ts';

export const imports = `CREATE TABLE IF NOT EXISTS imports (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  filename TEXT NOT NULL,
  cui VARCHAR(20),
  company_name VARCHAR(255),
  perioada VARCHAR(100),
  period_start INT,
  period_start_year INT,
  period_end INT,
  period_end_year INT,
  currency VARCHAR(10) DEFAULT 'RON',
  tax_accounting_basis VARCHAR(50),
  software VARCHAR(255),
  data_import VARCHAR(30) NOT NULL,
  status VARCHAR(20) DEFAULT 'processing',
  total_accounts INT DEFAULT 0,
  total_journal_entries INT DEFAULT 0,
  total_invoices INT DEFAULT 0,
  total_payments INT DEFAULT 0,
  errors_count INT DEFAULT 0,
  warnings_count INT DEFAULT 0,
  ok_count INT DEFAULT 0,
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

export const riskAndTaxType = {
  risk_score: 'INT',
  risk_level: 'VARCHAR(20)',
  company_tax_type: 'VARCHAR(20)',
  company_email: 'VARCHAR(255)',
};

/**
 * Which file of its period an audit file is: monthly books (L), assets (A), stocks (C), and which part of a
 * file that was cut up. Null in imports stored before these columns.
 */
export const partOfPeriod = {
  header_comment: 'VARCHAR(255)',
  segment_index: 'INT',
  total_segments: 'INT',
};

/** The sections whose element the file lacks: see `contract/fileContents.ts`. */
export const missingSections = { missing_sections: 'VARCHAR(100)' };

/** Texts that should be amounts, as JSON. */
export const unreadAmounts = { unread_amounts: 'TEXT' };

/** Older imports did not note them: a journal is missing where accounts have moved without any entry. */
export async function noteOlderSections(db: Database): Promise<void> {
  const net = (kind: string) => `${kind}_debit_balance - ${kind}_credit_balance`;
  await db.exec(`UPDATE imports SET missing_sections = CASE WHEN total_journal_entries = 0 AND EXISTS (
      SELECT 1 FROM conturi WHERE import_id = imports.id AND ABS((${net('closing')}) - (${net('opening')})) > 1
    ) THEN 'GeneralLedgerEntries' ELSE '' END
    WHERE missing_sections IS NULL AND status IN ('imported', 'verified')`);
}

/** While a run replaces results: the ids of those that count. The others are on their way in or out. */
export const countingResults = { results_from: 'INT', results_to: 'INT' };

/** The same for one category alone: its results up to this id are on their way out. */
export const replacedCategory = { replaced_category: 'VARCHAR(100)', replaced_to: 'INT' };

/**
 * `unfinished` is what a stop of the server would cut off: "run" until the upload has come to its end,
 * "deletion" from the moment the import is to go. `unread_declarations` names those that came along and were
 * not read (yet).
 */
export const unfinishedWork = { unfinished: 'VARCHAR(20)', unread_declarations: 'TEXT' };

/** How many invoices the company issued: an import has hundreds of thousands, too many to count at every view. */
export const issuedInvoices = { total_sales_invoices: 'INT' };

export async function countOlderInvoices(db: Database): Promise<void> {
  await db.exec(`UPDATE imports SET total_sales_invoices =
      (SELECT COUNT(*) FROM sales_invoices WHERE import_id = imports.id)
    WHERE total_sales_invoices IS NULL`);
}

/** What the comparisons with declarations have found. */
export const comparisonErrors = { comparison_errors: 'INT' };

/** Of each type the latest: nobody knows any more which of the older ones it has replaced. Failures have no checks. */
export async function countOlderComparisons(db: Database): Promise<void> {
  await db.exec(`UPDATE imports SET comparison_errors =
      (SELECT SUM(error_count) FROM declaration_comparisons
       WHERE import_id = imports.id
         AND id IN (SELECT MAX(id) FROM declaration_comparisons GROUP BY import_id, declaration_type))
    WHERE comparison_errors IS NULL
      AND id IN (SELECT import_id FROM declaration_comparisons WHERE total_checks > 0)`);
}

/** Which totals of its journal are stored: see `storeJournalTotals`. */
export const storedTotals = { journal_totals: 'INT' };

/** Which reading of its documents is stored: see `documentSums`. */
export const readDocuments = { document_sums: 'INT' };

export const verificari = `CREATE TABLE IF NOT EXISTS verificari (
  id INT AUTO_INCREMENT PRIMARY KEY,
  import_id INT NOT NULL,
  categorie VARCHAR(100) NOT NULL,
  regula VARCHAR(500) NOT NULL,
  cod_regula VARCHAR(50),
  status VARCHAR(20) NOT NULL DEFAULT 'ok',
  detalii LONGTEXT,
  valoare_asteptata DOUBLE,
  valoare_gasita DOUBLE,
  diferenta DOUBLE,
  referinta_legala VARCHAR(255),
  created_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/**
 * How many results an import has of each kind. Those of a file full of errors are too many to count whenever
 * somebody looks; every run stores these with them.
 */
export const resultCounts = `CREATE TABLE IF NOT EXISTS result_counts (
  id INT AUTO_INCREMENT PRIMARY KEY,
  import_id INT NOT NULL,
  categorie VARCHAR(100) NOT NULL,
  cod_regula VARCHAR(50),
  status VARCHAR(20) NOT NULL,
  results INT NOT NULL,
  created_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/** Whether a check result counts: not those that a run is writing or has replaced. */
export const isCurrent = (result: string) =>
  `${result}.id >= COALESCE(owner.results_from, 0) AND ${result}.id <= COALESCE(owner.results_to, ${2 ** 31 - 1})
    AND NOT (${result}.id <= COALESCE(owner.replaced_to, 0) AND ${result}.categorie = owner.replaced_category)`;

/** Stands for the table of check results, with those alone that count. */
export const currentResults = `(SELECT result.* FROM imports owner JOIN verificari result
    ON result.import_id = owner.id AND ${isCurrent('result')}) verificari`;

/** Counts the results of one import that count. */
export const storeCounts = `INSERT INTO result_counts (import_id, categorie, cod_regula, status, results, created_at)
  SELECT import_id, categorie, cod_regula, status, COUNT(*), MAX(created_at) FROM ${currentResults}
  WHERE import_id = ? GROUP BY import_id, categorie, cod_regula, status`;

export async function countOlderResults(db: Database): Promise<void> {
  const uncounted = await db.all<{ id: number }>(
    `SELECT id FROM imports WHERE NOT EXISTS (SELECT 1 FROM result_counts WHERE import_id = imports.id)
       AND EXISTS (SELECT 1 FROM verificari WHERE import_id = imports.id)`,
  );
  for (const { id } of uncounted) await db.run(storeCounts, [id]);
}

/**
 * The findings among these counts, those of an import in one row, since statistics over all imports cannot read
 * millions of counts. `latest` is the time of the newest.
 */
export const importFindings = `CREATE TABLE IF NOT EXISTS import_findings (
  id INT AUTO_INCREMENT PRIMARY KEY,
  import_id INT NOT NULL,
  latest DATETIME NOT NULL,
  found MEDIUMTEXT NOT NULL,
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/** For each time at which results were stored: type, errors and warnings, type, errors and warnings, and so on. */
export type StoredFindings = [time: string, counts: number[]][];

/** Category and code of the types in there. One may stand here twice, when two imports met it first. */
export const findingTypes = `CREATE TABLE IF NOT EXISTS finding_types (
  id INT AUTO_INCREMENT PRIMARY KEY,
  categorie VARCHAR(100) NOT NULL,
  cod_regula VARCHAR(50)
)`;

/** Gathers the counts of one import anew. */
export async function storeFindings(db: Statements, importId: number): Promise<void> {
  const counts = await db.all<Count>(
    `SELECT categorie, cod_regula, created_at, SUM(CASE WHEN status = 'eroare' THEN results ELSE 0 END) AS errors,
       SUM(CASE WHEN status = 'avertisment' THEN results ELSE 0 END) AS warnings
     FROM result_counts WHERE import_id = ? GROUP BY created_at, categorie, cod_regula ORDER BY created_at`,
    [importId],
  );
  const known = await db.all<Type & { id: number }>('SELECT id, categorie, cod_regula FROM finding_types');
  const types = new Map(known.map((type) => [keyOf(type), type.id]));
  const times = new Map<string, number[]>();
  for (const { created_at, errors, warnings, ...type } of counts) {
    const found = times.get(created_at) ?? [];
    times.set(created_at, found);
    if (errors + warnings > 0) found.push(types.get(keyOf(type)) ?? (await addType(type)), errors, warnings);
  }
  const values = [
    counts.at(-1)?.created_at ?? '1970-01-01 00:00:00',
    JSON.stringify([...times] satisfies StoredFindings),
    importId,
  ];
  const { changes } = await db.run(
    'UPDATE import_findings SET latest = ?, found = ? WHERE import_id = ?',
    values,
  );
  if (changes > 0) return;
  await db.run('INSERT INTO import_findings (latest, found, import_id) VALUES (?, ?, ?)', values);

  async function addType({ categorie, cod_regula }: Type): Promise<number> {
    const insert = 'INSERT INTO finding_types (categorie, cod_regula) VALUES (?, ?)';
    return (await db.run(insert, [categorie, cod_regula])).lastInsertRowid;
  }
}

const keyOf = ({ categorie, cod_regula }: Type) => `${cod_regula ?? ''} ${categorie}`;

interface Type {
  categorie: string;
  cod_regula: string | null;
}

interface Count extends Type {
  created_at: string;
  errors: number;
  warnings: number;
}

export async function gatherOlderFindings(db: Database): Promise<void> {
  const scattered = await db.all<{ id: number }>(
    `SELECT id FROM imports WHERE NOT EXISTS (SELECT 1 FROM import_findings WHERE import_id = imports.id)
       AND EXISTS (SELECT 1 FROM result_counts WHERE import_id = imports.id)`,
  );
  for (const { id } of scattered) await storeFindings(db, id);
}

/** What a result finds fault with. */
export const subjectOfResult = {
  subject_kind: 'VARCHAR(20)',
  subject_code: 'VARCHAR(100)',
  subject_id: 'INT',
  subject_line: 'INT',
};

/** What others take from a result, as JSON; none in results from before this column, whose sentences tell it. */
export const factsOfResult = { facts: 'TEXT' };

export const importIndexes = [
  'CREATE INDEX idx_imports_user ON imports(user_id)',
  'CREATE INDEX idx_verificari_import ON verificari(import_id)',
  // The findings of one rule, import by import.
  'CREATE INDEX idx_verificari_cod_import ON verificari(cod_regula, import_id)',
];

/** The pages of a long list of results come in the order of this one. */
export const resultOrder = 'CREATE INDEX idx_verificari_order ON verificari(import_id, status, categorie)';
