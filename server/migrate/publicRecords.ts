/**
 * Defines the tables and indexes for published announcements and for the yearly figures of firms.
 * Announcements are kept twice in the same columns, once for each user and once for all, while
 * `mo_numere_procesate` holds one row for each pair of number and year.
 */
export const moNumereProcesate = `CREATE TABLE IF NOT EXISTS mo_numere_procesate (
  id INT AUTO_INCREMENT PRIMARY KEY,
  nr VARCHAR(20) NOT NULL,
  an VARCHAR(8) NOT NULL,
  data_mo DATE,
  anunturi INT DEFAULT 0,
  processed_at DATETIME DEFAULT NOW(),
  UNIQUE KEY idx_mo_nr (nr, an)
)`;

/**
 * Goes into two definitions right after a column, so it must end with a comma. `dedup_key` is
 * unique for each user in `mo_publicatii` but in the whole of `mo_anunturi`. A column added here
 * reaches new databases only; existing tables need a `columns` step for each of the two.
 */
const announcement = `
  cui VARCHAR(20) NOT NULL,
  company_name VARCHAR(255),
  nr_mo VARCHAR(20) NOT NULL,
  an VARCHAR(8) NOT NULL,
  data_mo DATE,
  doc VARCHAR(40),
  subfolder VARCHAR(40),
  page INT,
  tip_act VARCHAR(60),
  nr_hotarare VARCHAR(20),
  data_act VARCHAR(20),
  ref_publicare VARCHAR(40),
  excerpt TEXT,
  dedup_key VARCHAR(140) NOT NULL,`;

/** The announcements about firms that users watch. */
export const moPublicatii = `CREATE TABLE IF NOT EXISTS mo_publicatii (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,${announcement}
  seen TINYINT(1) DEFAULT 0,
  created_at DATETIME DEFAULT NOW(),
  UNIQUE KEY idx_mo_pub_uniq (user_id, dedup_key),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

/** The announcements about every firm. */
export const moAnunturi = `CREATE TABLE IF NOT EXISTS mo_anunturi (
  id INT AUTO_INCREMENT PRIMARY KEY,${announcement}
  created_at DATETIME DEFAULT NOW(),
  UNIQUE KEY idx_mo_an_uniq (dedup_key)
)`;

/**
 * The key leaves `tip` out: a firm has one row a year, whatever its type.
 */
export const sfSituatii = `CREATE TABLE IF NOT EXISTS sf_situatii (
  cui BIGINT NOT NULL,
  an SMALLINT NOT NULL,
  tip VARCHAR(16) NOT NULL,
  caen INT,
  denumire VARCHAR(255),
  judet VARCHAR(64),
  cifra_afaceri BIGINT,
  venituri_totale BIGINT,
  cheltuieli_totale BIGINT,
  profit_net BIGINT,
  active_total BIGINT,
  datorii BIGINT,
  capitaluri BIGINT,
  nr_salariati INT,
  raw TEXT,
  PRIMARY KEY (cui, an)
)`;

/**
 * Each begins with `an`, so a query that names no year gains little from them.
 */
export const publicRecordIndexes = [
  // With the profit it holds all that a company is compared by.
  'CREATE INDEX idx_sf_an_caen_ca_profit ON sf_situatii(an, caen, cifra_afaceri, profit_net)',
  'CREATE INDEX idx_sf_an_judet_ca ON sf_situatii(an, judet, cifra_afaceri)',
  'CREATE INDEX idx_sf_an_ca ON sf_situatii(an, cifra_afaceri)',
  'CREATE INDEX idx_sf_an_profit ON sf_situatii(an, profit_net)',
  'CREATE INDEX idx_sf_an_salariati ON sf_situatii(an, nr_salariati)',
  'CREATE INDEX idx_sf_an_tip ON sf_situatii(an, tip)',
  'CREATE INDEX idx_sf_an_tip_ca ON sf_situatii(an, tip, cifra_afaceri)',
  'CREATE INDEX idx_sf_an_venituri ON sf_situatii(an, venituri_totale)',
  'CREATE INDEX idx_sf_an_denumire ON sf_situatii(an, denumire)',
];

/** Whoever ranks a year by these would else have all of it sorted. */
export const rankingIndexes = [
  'CREATE INDEX idx_sf_an_datorii ON sf_situatii(an, datorii)',
  'CREATE INDEX idx_sf_an_capitaluri ON sf_situatii(an, capitaluri)',
  'CREATE INDEX idx_sf_an_active ON sf_situatii(an, active_total)',
];

/**
 * Kept out of the list above because SQLite has no FULLTEXT index; its step runs on MySQL only.
 */
export const searchedNames = 'CREATE FULLTEXT INDEX ft_sf_denumire ON sf_situatii(denumire)';
