import type { Database } from '../config/database.ts';
import { isDuplicateKey, messageOf } from '../utils/errors.ts';
import { index, withoutIndexes } from './steps.ts';

const connection = `
  access_token_enc TEXT,
  refresh_token_enc TEXT,
  access_expires_at VARCHAR(30),
  refresh_expires_at VARCHAR(30),
  connected_at VARCHAR(30),
  updated_at VARCHAR(30)`;

/** The single connection per user of older versions; emptied by `moveOldConnections`. */
export const efacturaTokens = `CREATE TABLE IF NOT EXISTS efactura_tokens (
  user_id INT NOT NULL PRIMARY KEY,${connection}
)`;

export const efacturaConturi = `CREATE TABLE IF NOT EXISTS efactura_conturi (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  label VARCHAR(100),${connection}
)`;

export const certificate = {
  cert_info: 'TEXT',
  cert_subject: 'VARCHAR(255)',
  cert_serial: 'VARCHAR(150)',
  cert_issuer: 'VARCHAR(255)',
  token_claims: 'TEXT',
};

export const efacturaFirms = `CREATE TABLE IF NOT EXISTS efactura_firms (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  cif VARCHAR(20) NOT NULL,
  denumire VARCHAR(255),
  enabled TINYINT(1) DEFAULT 1,
  last_sync_ms BIGINT DEFAULT 0,
  last_sync_at VARCHAR(30),
  last_sync_error TEXT
)`;

export const efacturaInvoices = `CREATE TABLE IF NOT EXISTS efactura_invoices (
  id INT AUTO_INCREMENT PRIMARY KEY,
  user_id INT NOT NULL,
  cif VARCHAR(20) NOT NULL,
  anaf_id VARCHAR(40) NOT NULL,
  id_solicitare VARCHAR(40),
  directie VARCHAR(10),
  data_mesaj VARCHAR(30),
  invoice_number VARCHAR(100),
  issue_date VARCHAR(30),
  partner_cif VARCHAR(20),
  partner_name VARCHAR(255),
  currency VARCHAR(10),
  total_fara_tva DOUBLE DEFAULT 0,
  total_tva DOUBLE DEFAULT 0,
  total DOUBLE DEFAULT 0,
  detalii TEXT,
  file_path TEXT,
  created_at VARCHAR(30)
)`;

export const efacturaIndexes = [
  'CREATE INDEX idx_efactura_firms_user ON efactura_firms(user_id)',
  'CREATE INDEX idx_efactura_inv_user_anaf ON efactura_invoices(user_id, anaf_id)',
  'CREATE INDEX idx_efactura_inv_user_cif ON efactura_invoices(user_id, cif)',
];

const uniqueMessage = index(
  'CREATE UNIQUE INDEX uq_efactura_inv_user_anaf ON efactura_invoices(user_id, anaf_id)',
);

/** One row per user and message: two synchronisations at once cannot archive a message twice. */
export async function uniqueMessages(db: Database): Promise<void> {
  try {
    await uniqueMessage(db);
  } catch (error) {
    if (!isDuplicateKey(error)) throw error;
    await removeRepeatedMessages(db);
    await uniqueMessage(db);
  }
}

/**
 * One message can belong to seller and buyer: where an accountant keeps the books of both, each has a row. The index
 * keeps its name, by which older versions find it.
 */
export async function messagesOfEachFirm(db: Database): Promise<void> {
  if ((await columnsOfUniqueMessage(db)) === 3) return;
  await withoutIndexes('efactura_invoices', 'uq_efactura_inv_user_anaf')(db);
  await db.exec('CREATE UNIQUE INDEX uq_efactura_inv_user_anaf ON efactura_invoices(user_id, cif, anaf_id)');
}

async function columnsOfUniqueMessage(db: Database): Promise<number> {
  const counted = await db.get<{ total: number }>(
    db._type === 'mysql'
      ? `SELECT COUNT(*) AS total FROM information_schema.statistics
         WHERE table_schema = DATABASE() AND index_name = 'uq_efactura_inv_user_anaf'`
      : "SELECT COUNT(*) AS total FROM pragma_index_info('uq_efactura_inv_user_anaf')",
  );
  return Number(counted?.total ?? 0);
}

/** The row with the lowest id stays. */
async function removeRepeatedMessages(db: Database): Promise<void> {
  if (db._type === 'sqlite') {
    await db.exec(`DELETE FROM efactura_invoices
      WHERE id NOT IN (SELECT MIN(id) FROM efactura_invoices GROUP BY user_id, anaf_id)`);
    return;
  }
  // On hundreds of thousands of rows a subquery would hold the start for minutes.
  await index('CREATE INDEX idx_ef_dedup_tmp ON efactura_invoices(user_id, anaf_id)')(db);
  await db.exec(`DELETE later FROM efactura_invoices later
    JOIN efactura_invoices earlier ON earlier.user_id = later.user_id
      AND earlier.anaf_id = later.anaf_id AND earlier.id < later.id`);
  await withoutIndexes('efactura_invoices', 'idx_ef_dedup_tmp')(db);
}

/** When the tax authority last refused to renew the signature; NULL as long as it does. */
export const refusal = { refused_at: 'VARCHAR(30)' };

/** How far a company's archive is whole (`services/efactura/coverage.ts`). */
export const coverage = {
  covered: 'TEXT',
  failed_downloads: 'MEDIUMTEXT',
};

/**
 * The latest archived e-invoice with which an import was compared; NULL while its comparison is due, whatever stops
 * the server. 0 also stands for imports from before this column.
 */
export const comparedTo = { compared_to: 'INT DEFAULT 0' };

/** Lists by date, the invoices of a month, and the counts of each kind: all over tens of thousands of messages. */
export const archiveIndexes = [
  'CREATE INDEX idx_efactura_inv_date ON efactura_invoices(user_id, data_mesaj)',
  'CREATE INDEX idx_efactura_inv_firm_date ON efactura_invoices(user_id, cif, data_mesaj)',
  'CREATE INDEX idx_efactura_inv_firm_issue ON efactura_invoices(user_id, cif, issue_date)',
  'CREATE INDEX idx_efactura_inv_kind ON efactura_invoices(user_id, directie, invoice_number)',
];

/** Each old connection becomes the user's first signature; what fails waits for the next start. */
export async function moveOldConnections(db: Database): Promise<void> {
  try {
    const connections = await db.all<OldConnection>('SELECT * FROM efactura_tokens');
    for (const connection of connections) await moveConnection(db, connection);
  } catch (error) {
    console.warn('[Migrate] efactura multi-semnături:', messageOf(error));
  }
}

interface OldConnection {
  user_id: number;
  access_token_enc: string | null;
  refresh_token_enc: string | null;
  access_expires_at: string | null;
  refresh_expires_at: string | null;
  connected_at: string | null;
  updated_at: string | null;
}

async function moveConnection(db: Database, old: OldConnection): Promise<void> {
  const signature = await db.get<{ id: number }>('SELECT id FROM efactura_conturi WHERE user_id = ?', [
    old.user_id,
  ]);
  const signatureId = signature?.id ?? (await addSignature(db, old));
  await db.run('UPDATE efactura_firms SET cont_id = ? WHERE user_id = ? AND cont_id IS NULL', [
    signatureId,
    old.user_id,
  ]);
  await db.run('DELETE FROM efactura_tokens WHERE user_id = ?', [old.user_id]);
}

async function addSignature(db: Database, old: OldConnection): Promise<number> {
  const added = await db.run(
    `INSERT INTO efactura_conturi (user_id, label, access_token_enc, refresh_token_enc,
      access_expires_at, refresh_expires_at, connected_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      old.user_id,
      'Semnătura principală',
      old.access_token_enc,
      old.refresh_token_enc,
      old.access_expires_at,
      old.refresh_expires_at,
      old.connected_at,
      old.updated_at,
    ],
  );
  return added.lastInsertRowid;
}
