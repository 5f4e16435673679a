/**
 * Defines the tables for imported declarations, for their comparison with an audit file and for
 * VIES answers. Two parents carry the rest: d394_imports has the operations, check results and
 * VIES history below it, and declaration_comparisons has the packed operations. Each parent must
 * be created before its children, and a deleted parent takes them along. Deleting a user therefore
 * empties both branches.
 */
export const d394Imports = `CREATE TABLE IF NOT EXISTS d394_imports (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  filename TEXT NOT NULL,
  cui VARCHAR(20),
  company_name VARCHAR(255),
  luna INT,
  an INT,
  tip_d394 VARCHAR(20),
  sistem_tva VARCHAR(20),
  total_plata_a DOUBLE DEFAULT 0,
  data_import VARCHAR(30) NOT NULL,
  status VARCHAR(20) DEFAULT 'processing',
  total_parteneri INT DEFAULT 0,
  errors_count INT DEFAULT 0,
  warnings_count INT DEFAULT 0,
  ok_count INT DEFAULT 0,
  info_count INT DEFAULT 0,
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

/**
 * import_id means a row of d394_imports here, not of the imports table that audit files use.
 */
export const d394Operatiuni = `CREATE TABLE IF NOT EXISTS d394_operatiuni (
  id INT AUTO_INCREMENT PRIMARY KEY,
  import_id INT NOT NULL,
  tip VARCHAR(20) NOT NULL,
  tip_partener VARCHAR(20),
  cota DOUBLE DEFAULT 0,
  cui_partener VARCHAR(50),
  den_partener VARCHAR(255),
  nr_fact INT DEFAULT 0,
  baza DOUBLE DEFAULT 0,
  tva DOUBLE DEFAULT 0,
  tip_document VARCHAR(50),
  FOREIGN KEY (import_id) REFERENCES d394_imports(id) ON DELETE CASCADE
)`;

/**
 * A result counts as 'ok' unless the writer says otherwise, while the category and rule must be
 * given.
 */
export const d394Verificari = `CREATE TABLE IF NOT EXISTS d394_verificari (
  id INT AUTO_INCREMENT PRIMARY KEY,
  import_id INT NOT NULL,
  categorie VARCHAR(100) NOT NULL,
  regula VARCHAR(500) NOT NULL,
  cod_regula VARCHAR(50),
  status VARCHAR(20) NOT NULL DEFAULT 'ok',
  detalii LONGTEXT,
  referinta_legala VARCHAR(255),
  created_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (import_id) REFERENCES d394_imports(id) ON DELETE CASCADE
)`;

/**
 * Without defaults, existing rows hold null in all of these. The two states begin with 100
 * characters and get 500 from partnerStates, which therefore has to come later.
 */
export const partnerOfResult = {
  cui_partener: 'VARCHAR(20)',
  den_partener: 'VARCHAR(255)',
  stare_declaratie: 'VARCHAR(100)',
  stare_anaf: 'VARCHAR(100)',
  tip_rol: 'VARCHAR(50)',
  total_baza: 'DOUBLE',
  total_tva: 'DOUBLE',
};

/** A partner's states are several dated ones joined together. */
export const partnerStates = { stare_declaratie: 'VARCHAR(500)', stare_anaf: 'VARCHAR(500)' };

/**
 * import_id may be null, and such a comparison goes only with its user; one that names an import
 * goes with that import too.
 */
export const declarationComparisons = `CREATE TABLE IF NOT EXISTS declaration_comparisons (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  import_id INT,
  declaration_type VARCHAR(10) NOT NULL,
  declaration_filename TEXT,
  declaration_data LONGTEXT,
  results LONGTEXT,
  total_checks INT DEFAULT 0,
  ok_count INT DEFAULT 0,
  warning_count INT DEFAULT 0,
  error_count INT DEFAULT 0,
  created_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE,
  FOREIGN KEY (import_id) REFERENCES imports(id) ON DELETE CASCADE
)`;

/** What the compared D394 or D390 declares, in packed parts: see `declarations/compared/declaredOperations`. */
export const comparedOperations = `CREATE TABLE IF NOT EXISTS compared_operations (
  comparison_id INT NOT NULL,
  place INT NOT NULL,
  operations MEDIUMBLOB NOT NULL,
  PRIMARY KEY (comparison_id, place),
  FOREIGN KEY (comparison_id) REFERENCES declaration_comparisons(id) ON DELETE CASCADE
)`;

/**
 * Despite its name the history hangs on d394_imports, so its import_id must come from there.
 * user_id is no foreign key and may be null.
 */
export const d390ViesIstoric = `CREATE TABLE IF NOT EXISTS d390_vies_istoric (
  id INT AUTO_INCREMENT PRIMARY KEY,
  import_id INT NOT NULL,
  user_id INT,
  cod_tara VARCHAR(5),
  cod_operator VARCHAR(50),
  vat_complet VARCHAR(60),
  den_partener VARCHAR(255),
  den_vies VARCHAR(255),
  valid TINYINT(1),
  status VARCHAR(20) NOT NULL DEFAULT 'valid',
  eroare VARCHAR(500),
  nr_operatiuni INT DEFAULT 0,
  baza_totala DOUBLE DEFAULT 0,
  data_verificare VARCHAR(40),
  created_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (import_id) REFERENCES d394_imports(id) ON DELETE CASCADE
)`;

/** While a check replaces what VIES has answered: the ids of the rows that count. */
export const countingHistory = { history_from: 'INT', history_to: 'INT' };

/**
 * SQLite makes no index for a foreign key, so without these a cascading delete would read the
 * whole child table for each parent. The statements have no IF NOT EXISTS, so a plain second run
 * of them would fail.
 */
export const declarationIndexes = [
  'CREATE INDEX idx_d394_imports_user ON d394_imports(user_id)',
  'CREATE INDEX idx_d394_ops_import ON d394_operatiuni(import_id)',
  'CREATE INDEX idx_d394_ver_import ON d394_verificari(import_id)',
];
