/*
 * Defines the tables around user accounts and the steps that bring an older database up to them.
 * The table texts are in MySQL's wording and leave a table that exists as it is, so later columns
 * come as maps from column name to type, or from a step that adds them. Users has to be created
 * first, since most of the other tables refer to it and lose their rows with the account.
 * emailConfirmation and ticketsWithoutAccount look at the present state before they change rows,
 * so a second run does not repeat the change.
 */
import { settings } from '../config/settings.ts';
import type { Database } from '../config/database.ts';
import { sqliteCompat } from './sqliteCompat.ts';
import { hasColumn, index, onSqlite, safeAddColumn, type Step } from './steps.ts';

/**
 * A column added to this text reaches new databases only. On SQLite the unique key on email tells
 * upper from lower case, which is why oneAccountPerAddress adds an index of its own.
 */
export const users = `CREATE TABLE IF NOT EXISTS users (
  id INT AUTO_INCREMENT PRIMARY KEY,
  email VARCHAR(255) NOT NULL UNIQUE,
  password_hash VARCHAR(255) NOT NULL,
  name VARCHAR(255),
  company_name VARCHAR(255),
  cui VARCHAR(20),
  role VARCHAR(20) DEFAULT 'user',
  is_active TINYINT(1) DEFAULT 1,
  created_at DATETIME DEFAULT NOW(),
  updated_at DATETIME DEFAULT NOW() ON UPDATE NOW()
)`;

/** The accounts that existed before addresses were confirmed count as confirmed. */
export const emailConfirmation: Step = async (db) => {
  const add = (column: string, type: string) => safeAddColumn('users', column, type, db);
  await add('api_key', 'VARCHAR(64)');
  await add('email_notifications', 'TINYINT(1) DEFAULT 1');
  // Has to be asked before the column is added, or the answer would be the same for old and new
  // databases.
  const older = !(await hasColumn(db, 'users', 'email_verified'));
  await add('email_verified', 'TINYINT(1) DEFAULT 0');
  await add('verification_token', 'VARCHAR(128)');
  // On a later run the zeros belong to people who have yet to confirm, and the update below would
  // confirm them all.
  if (!older) return;
  try {
    await db.exec('UPDATE users SET email_verified = 1');
  } catch (error) {
    // Without the column the next start knows again that these accounts are older.
    await db.exec('ALTER TABLE users DROP COLUMN email_verified');
    // The failure still reaches the caller once the column is gone.
    throw error;
  }
};

/**
 * MySQL's own unique key ignores letter case already. Databases in which two accounts share an address are older than
 * this rule, and both people go on signing in.
 */
export const oneAccountPerAddress = onSqlite(async (db) => {
  // Reads one group at most, and of that the lowest and highest id: accounts 3, 8 and 12 with one
  // address are reported as 3 and 12. NOCASE folds only the letters A to Z.
  const shared = await db.get<{ first: number; last: number }>(
    'SELECT MIN(id) AS first, MAX(id) AS last FROM users GROUP BY email COLLATE NOCASE HAVING COUNT(*) > 1',
  );
  // The index cannot be built while duplicates exist, so such a database gets a warning instead.
  if (shared)
    console.warn(`[Migrate] Conturile ${shared.first} și ${shared.last} au aceeași adresă de e-mail.`);
  else await index('CREATE UNIQUE INDEX idx_users_email ON users(email COLLATE NOCASE)')(db);
});

/**
 * Defaults of text carry their own SQL quotes. A NOT NULL column needs a default, as ai_provider
 * has, because SQLite refuses to add one without it. The three secrets that encryptedSecrets names
 * are still VARCHAR(255) here, so that map has to be applied after this one.
 */
export const userPreferences = {
  totp_secret: 'VARCHAR(128)',
  totp_enabled: 'TINYINT(1) DEFAULT 0',
  remote_token: 'TEXT',
  twofa_prompt_dismissed: 'TINYINT(1) DEFAULT 0',
  twofa_remind_after: 'DATETIME',
  reset_token: 'VARCHAR(128)',
  reset_token_expires: 'DATETIME',
  onboarding_completed: 'TINYINT(1) DEFAULT 0',
  theme: "VARCHAR(10) DEFAULT 'light'",
  ai_api_key: 'VARCHAR(255)',
  openai_api_key: 'VARCHAR(255)',
  ai_provider: "VARCHAR(50) NOT NULL DEFAULT 'anthropic'",
  ai_model: 'VARCHAR(100)',
  ai_extra_keys: 'TEXT',
  emag_api_user: 'VARCHAR(150)',
  emag_api_pass: 'VARCHAR(255)',
  emag_platform: "VARCHAR(5) DEFAULT 'ro'",
  followup_day3_sent_at: 'DATETIME',
  followup_day10_sent_at: 'DATETIME',
  followup_day30_sent_at: 'DATETIME',
};

/** An encrypted secret of 255 characters takes 380. */
export const encryptedSecrets = { ai_api_key: 'TEXT', openai_api_key: 'TEXT', emag_api_pass: 'TEXT' };

/**
 * Referrer and utm are as long as in site_visits, so a value that fits there fits here too.
 */
export const signUpAttribution = {
  signup_referrer: 'VARCHAR(500)',
  signup_landing: 'VARCHAR(500)',
  signup_utm: 'VARCHAR(255)',
};

/**
 * Existing accounts start with smtp_enabled at 0 and the host, user and password null.
 */
export const ownMailServer = {
  smtp_enabled: 'TINYINT(1) DEFAULT 0',
  smtp_host: 'VARCHAR(255)',
  smtp_port: 'INT',
  smtp_secure: 'TINYINT(1) DEFAULT 0',
  smtp_user: 'VARCHAR(255)',
  smtp_pass_enc: 'TEXT',
  smtp_from: 'VARCHAR(255)',
};

/**
 * Neither column has a default, so both are null until something is written, and readers must
 * expect that.
 */
export const signInState = {
  /** Sign-in tokens issued before this second count no more. */
  sessions_from: 'BIGINT',
  /** The half minute whose two-step code was used last. */
  totp_last_step: 'BIGINT',
};

/** Hashes of what must be known again until it runs out: used links, ended sign-ins, known addresses. */
export const usedLinks = `CREATE TABLE IF NOT EXISTS used_links (
  id VARCHAR(64) PRIMARY KEY,
  expires DATETIME NOT NULL
)`;

export const setari = `CREATE TABLE IF NOT EXISTS setari (
  \`key\` VARCHAR(100) PRIMARY KEY,
  value TEXT,
  description VARCHAR(255)
)`;

/** A setting that exists keeps its value. */
export async function defaultSettings(db: Database): Promise<void> {
  // Values are text, numbers and switches included. The start hour 21 is greater than the end hour
  // 6, so a reader must expect a range across midnight.
  const rows = [
    ['toleranta_rotunjire', '0.01', 'Toleranță diferențe de rotunjire (RON)'],
    ['db_type', settings.db.type, 'Tip bază de date'],
    ['auto_verify', 'true', 'Rulează verificări automat la import'],
    ['anaf_sync_enabled', '0', 'Sincronizare ANAF activă (oglindă fallback)'],
    ['anaf_sync_start_hour', '21', 'Oră început sincronizare ANAF (0-23)'],
    ['anaf_sync_end_hour', '6', 'Oră sfârșit sincronizare ANAF (0-23)'],
  ];
  for (const row of rows) {
    // The primary key on `key` is what makes IGNORE skip a row, so db_type keeps the type of the
    // first run. The backticks are needed because KEY is a reserved word in MySQL.
    await db.run(sqliteCompat('INSERT IGNORE INTO setari (`key`, value, description) VALUES (?, ?, ?)'), row);
  }
}

export const notifications = `CREATE TABLE IF NOT EXISTS notifications (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  type VARCHAR(50) NOT NULL,
  title VARCHAR(255) NOT NULL,
  message TEXT,
  link VARCHAR(255),
  is_read TINYINT(1) DEFAULT 0,
  created_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

/**
 * Only user_id is a foreign key; both import ids may be null, and the database does not check
 * them.
 */
export const savedReports = `CREATE TABLE IF NOT EXISTS saved_reports (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  import_id INT,
  d394_import_id INT,
  type VARCHAR(50) NOT NULL,
  name VARCHAR(255) NOT NULL,
  description TEXT,
  route VARCHAR(255) NOT NULL,
  created_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

/**
 * Unlike in users, nothing here renews updated_at, so whoever changes a ticket has to set it.
 */
export const supportTickets = `CREATE TABLE IF NOT EXISTS support_tickets (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  subject VARCHAR(255) NOT NULL,
  status VARCHAR(20) DEFAULT 'open',
  priority VARCHAR(20) DEFAULT 'normal',
  created_at DATETIME DEFAULT NOW(),
  updated_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

/**
 * ticketsWithoutAccount searches for the exact text of the user_id column, here and in
 * support_tickets, so its spelling matters.
 */
export const ticketMessages = `CREATE TABLE IF NOT EXISTS ticket_messages (
  id INT AUTO_INCREMENT PRIMARY KEY,
  ticket_id INT NOT NULL,
  user_id INT NOT NULL,
  message TEXT NOT NULL,
  is_admin TINYINT(1) DEFAULT 0,
  created_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (ticket_id) REFERENCES support_tickets(id) ON DELETE CASCADE,
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

/** Tickets from the desktop build may come from people without an account. */
export const ticketSender = {
  source: "VARCHAR(20) DEFAULT 'web'",
  contact_name: 'VARCHAR(255)',
  contact_email: 'VARCHAR(255)',
};

/**
 * On SQLite, which cannot change a column, both tables are made anew once, so that somebody without an account can
 * ask too.
 */
export const ticketsWithoutAccount: Step = async ({ _db: connection }) => {
  if (!connection) return;
  for (const table of ['support_tickets', 'ticket_messages']) {
    // The comparison gives 0 for the table and 1 for an index, which puts the table's definition
    // first. Indexes that SQLite makes for keys have no sql and come back with the table.
    const parts = connection
      .prepare(
        "SELECT type, sql FROM sqlite_master WHERE tbl_name = ? AND sql IS NOT NULL ORDER BY type = 'index'",
      )
      .all(table) as { type: string; sql: string }[];
    const [definition = '', ...indexes] = parts.map(({ sql }) => sql);
    const open = definition.replace('user_id INT NOT NULL', 'user_id INT');
    // A definition that an earlier run has opened no longer holds the text, and the table is left
    // alone.
    if (open === definition) continue;
    // Else the messages would go with the table that is dropped.
    connection.pragma('foreign_keys = OFF');
    try {
      connection.transaction(() => {
        // Only the first mention of the table is renamed, the one after CREATE TABLE. SELECT *
        // copies by position, which works because the new table has the same columns in the same
        // order. The indexes go with the old table and are made again last.
        connection.exec(`${open.replace(table, `${table}_new`)};
          INSERT INTO ${table}_new SELECT * FROM ${table};
          DROP TABLE ${table};
          ALTER TABLE ${table}_new RENAME TO ${table};
          ${indexes.join(';')}`);
      })();
    } finally {
      connection.pragma('foreign_keys = ON');
    }
  }
};

/**
 * 45 characters hold the longest written form of an IPv6 address. MySQL enforces these lengths,
 * SQLite does not.
 */
export const siteVisits = `CREATE TABLE IF NOT EXISTS site_visits (
  id INT AUTO_INCREMENT PRIMARY KEY,
  ts DATETIME DEFAULT NOW(),
  path VARCHAR(255),
  referrer VARCHAR(500),
  utm VARCHAR(255),
  ua VARCHAR(180),
  ip VARCHAR(45)
)`;

/**
 * entity_id has no foreign key, since entity_type can name different kinds of things.
 */
export const auditLog = `CREATE TABLE IF NOT EXISTS audit_log (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  action VARCHAR(50) NOT NULL,
  entity_type VARCHAR(50),
  entity_id INT,
  details TEXT,
  ip_address VARCHAR(45),
  created_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

export const cifHistory = `CREATE TABLE IF NOT EXISTS cif_history (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  cui VARCHAR(20) NOT NULL,
  denumire VARCHAR(255),
  searched_at DATETIME DEFAULT NOW(),
  FOREIGN KEY (user_id) REFERENCES users(id) ON DELETE CASCADE
)`;

/**
 * One row per domain: hits starts at 1, so the insert itself counts as the first.
 */
export const widgetInstalls = `CREATE TABLE IF NOT EXISTS widget_installs (
  id INT AUTO_INCREMENT PRIMARY KEY,
  domain VARCHAR(255) NOT NULL UNIQUE,
  first_seen DATETIME DEFAULT NOW(),
  last_seen DATETIME DEFAULT NOW(),
  hits INT DEFAULT 1,
  searches INT DEFAULT 0,
  last_url VARCHAR(500)
)`;
