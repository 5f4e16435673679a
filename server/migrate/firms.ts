/*
 * Holds the table definitions for a user's own firms, groups of firms, monitored partners and
 * followed files, the columns that join them later, and the repairs of rows stored before a rule
 * was enforced. The definitions are plain SQL texts in MySQL's dialect, and the later columns are
 * maps from name to type. The repairs take the open database and work on rows already there. Order
 * matters for one pair: repeated group members have to go before the unique index on them can be
 * created. Merging rows whose codes differ only in leading zeros is driven by one table of lists,
 * which names the owner and the columns worth keeping.
 */
import { firmCode } from '../../contract/companyCodes.ts';
import { firmFieldNames } from '../../contract/firms.ts';
import type { Database } from '../config/database.ts';

/**
 * The unique key compares codes as text, so '159' and '0159' of one user both fit;
 * `oneRowForEachFirm` brings such rows together.
 */
export const firme = `CREATE TABLE IF NOT EXISTS firme (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  cui VARCHAR(20) NOT NULL,
  denumire VARCHAR(255),
  is_default TINYINT(1) DEFAULT 0,
  created_at DATETIME DEFAULT NOW(),
  UNIQUE KEY idx_firma_user_cui (user_id, cui),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

/**
 * None has a default, so a firm stored before these columns holds NULL in them: not known, as
 * opposed to 0 for no.
 */
export const firmDetails = {
  adresa: 'VARCHAR(500)',
  oras: 'VARCHAR(100)',
  judet: 'VARCHAR(100)',
  cod_postal: 'VARCHAR(10)',
  cod_caen: 'VARCHAR(10)',
  forma_juridica: 'VARCHAR(50)',
  nr_reg_comert: 'VARCHAR(50)',
  telefon: 'VARCHAR(20)',
  email: 'VARCHAR(255)',
  reprezentant_legal: 'VARCHAR(255)',
  platitor_tva: 'TINYINT(1)',
  stare_inactiv: 'TINYINT(1)',
  anaf_updated_at: 'DATETIME',
};

/** In the tax authority's words, and whether they are those of an active firm. */
export const registrationState = { stare_inregistrare: 'VARCHAR(160)', stare_activa: 'TINYINT(1)' };

/** Two first firms that came at once could both be the default; the earlier one stays it. */
export async function keepOneDefault(db: Database): Promise<void> {
  // With defaults in rows 4 and 9 of one user, MIN(id) is 4 and row 9 is set to 0. The extra
  // SELECT around the subquery is needed because MySQL refuses to read the table it is updating in
  // a direct subquery.
  await db.exec(`UPDATE firme SET is_default = 0 WHERE is_default = 1 AND id NOT IN (SELECT id FROM (
    SELECT MIN(id) AS id FROM firme WHERE is_default = 1 GROUP BY user_id
  ) AS defaults)`);
}

export const grupuri = `CREATE TABLE IF NOT EXISTS grupuri (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  nume VARCHAR(255) NOT NULL,
  created_at VARCHAR(30)
)`;

export const grupFirme = `CREATE TABLE IF NOT EXISTS grup_firme (
  id INT AUTO_INCREMENT PRIMARY KEY,
  grup_id INT NOT NULL,
  cui VARCHAR(20) NOT NULL,
  denumire VARCHAR(255),
  is_mama TINYINT(1) DEFAULT 0
)`;

export const firmIndexes = [
  'CREATE INDEX idx_grupuri_user ON grupuri(user_id)',
  'CREATE INDEX idx_grup_firme_grup ON grup_firme(grup_id)',
];

/**
 * Creating it fails while a group still holds a code twice, so `removeRepeatedMembers` has to run
 * first.
 */
export const memberOnce = 'CREATE UNIQUE INDEX uq_grup_firme_cui ON grup_firme(grup_id, cui)';

/** Two clicks could add a firm to its group twice; the first stays. */
export async function removeRepeatedMembers(db: Database): Promise<void> {
  // A row goes when the same group has the same code under a lower id: of 3, 5 and 8 only 3 has no
  // earlier one and stays. The outer SELECT is again for MySQL, which cannot delete from a table
  // that it reads directly in a subquery.
  await db.exec(`DELETE FROM grup_firme WHERE id IN (SELECT id FROM (
    SELECT later.id FROM grup_firme later
    JOIN grup_firme earlier ON earlier.grup_id = later.grup_id AND earlier.cui = later.cui AND earlier.id < later.id
  ) AS repeated)`);
}

/**
 * A zero before a code once made another firm of it. Of such rows the one with the fewest zeros stays, with what its
 * user has entered in the others.
 */
export async function oneRowForEachFirm(db: Database): Promise<void> {
  // The owner is a group for `grup_firme`, so a firm in two groups keeps one row in each.
  for (const [table, { owner, columns }] of Object.entries(listsOfFirms)) {
    // Among codes that differ only in leading zeros the shortest has the fewest, so it comes first
    // and becomes the row that stays; the id decides between equal lengths.
    const rows = await db.all<{ id: number; owner: number; cui: string }>(
      `SELECT id, ${owner} AS owner, cui FROM ${table} ORDER BY LENGTH(cui), id`,
    );
    const shortest = new Map<string, number>();
    for (const { id, owner: of, cui } of rows) {
      // '159' and '0159' of user 1 both give "1 159". The space keeps owner 1 with code 23 apart
      // from owner 12 with code 3.
      const firm = `${of} ${firmCode(cui)}`;
      const kept = shortest.get(firm);
      if (kept === undefined) shortest.set(firm, id);
      else await join(db, table, columns, kept, id);
    }
  }
}

/**
 * Both rows are read afresh on each call, and the caller awaits one call before the next, so a
 * third row is joined to what the second has already added.
 */
async function join(
  db: Database,
  table: string,
  columns: readonly string[],
  kept: number,
  gone: number,
): Promise<void> {
  const rowOf = (id: number) => db.get(`SELECT * FROM ${table} WHERE id = ?`, [id]);
  const [before, more] = [await rowOf(kept), await rowOf(gone)];
  const values = columns.map((column) => {
    // Drops NULL, empty text and 0 alike, so a flag set in either row wins; the kept row's value
    // comes first.
    const entered = [before?.[column], more?.[column]].filter((value) => value);
    // Notes are put together and cut to the 500 characters of their column. Elsewhere the first
    // entered value wins, and where neither row has one, the kept row's own 0 or empty text
    // remains.
    return column === 'nota' ? entered.join('; ').slice(0, 500) : (entered[0] ?? before?.[column] ?? null);
  });
  const changes = columns.map((column) => `${column} = ?`).join(', ');
  // Both statements succeed or neither does. If the update stood without the delete, the next
  // start would add the same note a second time.
  await db.runTransaction(async (statements) => {
    await statements.run(`UPDATE ${table} SET ${changes} WHERE id = ?`, [...values, kept]);
    await statements.run(`DELETE FROM ${table} WHERE id = ?`, [gone]);
  });
}

/** Whose lists they are, and what a user enters there. */
const listsOfFirms: Record<string, { owner: string; columns: readonly string[] }> = {
  firme: { owner: 'user_id', columns: [...firmFieldNames, 'is_default'] },
  monitorizare_parteneri: { owner: 'user_id', columns: ['nota'] },
  grup_firme: { owner: 'grup_id', columns: ['denumire', 'is_mama'] },
};

/**
 * It has no unique key on user and code, and `oneRowForEachFirm` does not go through it.
 */
export const parteneriSoldZero = `CREATE TABLE IF NOT EXISTS parteneri_sold_zero (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  cui VARCHAR(50) NOT NULL,
  denumire VARCHAR(255),
  created_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

export const monitorizareParteneri = `CREATE TABLE IF NOT EXISTS monitorizare_parteneri (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  cui VARCHAR(20) NOT NULL,
  company_name VARCHAR(255),
  nota VARCHAR(500),
  last_check DATETIME,
  status_tva TINYINT(1),
  status_activ TINYINT(1),
  status_tva_incasare TINYINT(1),
  status_split_tva TINYINT(1),
  status_inactiv TINYINT(1),
  alerta TEXT,
  created_at DATETIME DEFAULT NOW(),
  UNIQUE KEY idx_user_cui (user_id, cui),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

export const tradeRegisterState = {
  onrc_stare_cod: 'INT',
  onrc_cod_inmatriculare: 'VARCHAR(40)',
  onrc_sediu: 'VARCHAR(500)',
  onrc_admini_hash: 'VARCHAR(64)',
  onrc_alerta: 'VARCHAR(200)',
  onrc_last_check: 'DATETIME',
};

/** 1 where the tax authority knows no company of the code. */
export const unknownCode = { cif_inexistent: 'TINYINT(1)' };

/** 1 for a company that is not active because it has suspended its activity. */
export const suspension = { activitate_suspendata: 'TINYINT(1)' };

/**
 * The user is the primary key, so there is at most one row each. Of the switches, `track_no_tva`
 * alone starts off.
 */
export const monitorizareAutoSettings = `CREATE TABLE IF NOT EXISTS monitorizare_auto_settings (
  user_id INT PRIMARY KEY,
  source_saft TINYINT(1) DEFAULT 1,
  source_d394 TINYINT(1) DEFAULT 1,
  threshold_amount DOUBLE DEFAULT 10000,
  track_inactive TINYINT(1) DEFAULT 1,
  track_no_tva TINYINT(1) DEFAULT 0,
  track_tva_incasare TINYINT(1) DEFAULT 1,
  track_high_risk TINYINT(1) DEFAULT 1,
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

/**
 * The default also fills rows that exist when the column is added, so they start as 'weekly' with
 * no digest sent yet.
 */
export const digest = { email_digest: "VARCHAR(20) DEFAULT 'weekly'", last_digest_sent: 'DATETIME' };

export const monitorizareHistory = `CREATE TABLE IF NOT EXISTS monitorizare_history (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  cui VARCHAR(20) NOT NULL,
  company_name VARCHAR(255),
  change_type VARCHAR(100) NOT NULL,
  old_value VARCHAR(255),
  new_value VARCHAR(255),
  created_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

/** The title under which a change waits for its mail, null once that is sent; and when a run took it to send it. */
export const newsToMail = { mail_title: 'VARCHAR(40)', mail_taken: 'DATETIME' };

/**
 * The same number at two institutions makes two rows, but `sursa` is not part of the key, so a
 * second source cannot add the same file again.
 */
export const dosareUrmarite = `CREATE TABLE IF NOT EXISTS dosare_urmarite (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  numar VARCHAR(100) NOT NULL,
  institutie VARCHAR(160) NOT NULL,
  sursa VARCHAR(20) NOT NULL DEFAULT 'portal',
  nume_cautat VARCHAR(255),
  snapshot TEXT,
  rezumat VARCHAR(600),
  last_check DATETIME,
  created_at DATETIME DEFAULT NOW(),
  UNIQUE KEY idx_user_dosar (user_id, numar, institutie),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;
