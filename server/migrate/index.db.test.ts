/*
 * Runs the whole migration against the configured database, SQLite or MySQL, and compares what it
 * leaves behind. The first group starts from nothing and takes a snapshot of columns and indexes,
 * against which a second run and a run over early tables are measured. The second group fills
 * early tables with rows, migrates twice and checks what became of each. All tests share one
 * database and build on the state the earlier ones left, so their order matters and one alone may
 * not pass. The last ones provoke a full database and a repeated address, and check the
 * translation of SQL.
 */
import { beforeAll, describe, expect, it, vi } from 'vitest';
import { getDatabase, type Row } from '../config/database.ts';
import { decryptSecret, hashSecret } from '../base/secrets.ts';
import { supportTickets, ticketMessages, users } from './accounts.ts';
import * as auditFile from './auditFile.ts';
import { d394Imports, d394Verificari, declarationComparisons } from './declarations.ts';
import { efacturaConturi, efacturaFirms, efacturaInvoices, efacturaTokens } from './efactura.ts';
import { imports, verificari } from './imports.ts';
import { migrate, sqliteCompat } from './index.ts';
import { apiJobs, mcpCheiFirma, watchConfig } from './integrations.ts';

const db = getDatabase();
/**
 * Chooses the queries for each back end, and leaves out tests that make sense in SQLite only.
 */
const isMysql = db._type === 'mysql';

/** The first form of some tables, as a database of an early version holds them. */
const earlyTables = [
  users,
  imports,
  verificari,
  auditFile.conturi,
  auditFile.tranzactii,
  auditFile.transactionLines,
  auditFile.suppliers,
  auditFile.purchaseInvoices,
  auditFile.purchaseInvoiceLines,
  d394Imports,
  d394Verificari,
  declarationComparisons,
  efacturaTokens,
  efacturaConturi,
  efacturaFirms,
  efacturaInvoices,
  mcpCheiFirma,
  apiJobs,
  watchConfig,
  supportTickets,
  ticketMessages,
];

describe('an empty database', () => {
  let fresh: Row[];

  beforeAll(async () => {
    // The spy lets the output through. That the closing message is the last one logged shows that
    // the run came to its end.
    const log = vi.spyOn(console, 'log');
    await migrate();
    expect(log).toHaveBeenLastCalledWith('[Migrate] Migrarea s-a finalizat cu succes');
    // Taken before any test changes the database, as the reference for the two comparisons below.
    fresh = await schema();
  });

  it('gets every table, and the columns added later behind those of the first definition', async () => {
    // `schema` gives one row per column, hence the set of names. The number has to change with
    // every table added or removed.
    expect(new Set(fresh.map((column) => column.table_name)).size).toBe(71);
    const columns = fresh.filter(({ table_name }) => table_name === 'imports').map(({ name }) => name);
    // The first definition of `imports` has 22 columns, at positions 0 to 21, so the slice begins
    // with its last one and goes on with the first five added later.
    expect(columns.slice(21, 27)).toEqual([
      'ok_count',
      'file_path',
      'risk_score',
      'risk_level',
      'company_tax_type',
      'company_email',
    ]);
    // The backticks are needed because KEY is a reserved word in MySQL; SQLite accepts them too.
    expect(await db.all('SELECT `key`, value FROM setari ORDER BY `key`')).toEqual([
      { key: 'anaf_sync_enabled', value: '0' },
      { key: 'anaf_sync_end_hour', value: '6' },
      { key: 'anaf_sync_start_hour', value: '21' },
      { key: 'auto_verify', value: 'true' },
      { key: 'db_type', value: db._type },
      { key: 'toleranta_rotunjire', value: '0.01' },
    ]);
  });

  it('finds the rows of a parent by an index: without one, deleting many parents takes minutes', async () => {
    // MySQL makes such an index by itself.
    if (isMysql) return;
    // Lists the foreign key columns that are not the first column of any index. Position 0 is what
    // counts: an index on (a, b) does not help a search by b alone.
    const searched = await db.all(`SELECT t.name AS table_name, k."from" AS name
      FROM sqlite_master t, pragma_foreign_key_list(t.name) k
      WHERE t.type = 'table' AND NOT EXISTS (
        SELECT 1 FROM pragma_index_list(t.name) i, pragma_index_info(i.name) c
        WHERE c.seqno = 0 AND c.name = k."from")`);
    expect(searched).toEqual([]);
  });

  it('is left as it is by a second run, with the settings that somebody changed', async () => {
    const before = [fresh, await indexes()];
    // Changed before the second run, so that a migration writing its default of 0.01 over it would
    // be noticed.
    await db.run("UPDATE setari SET value = '0.05' WHERE `key` = 'toleranta_rotunjire'");
    await migrate();
    expect([await schema(), await indexes()]).toEqual(before);
    expect(await db.get("SELECT value FROM setari WHERE `key` = 'toleranta_rotunjire'")).toEqual({
      value: '0.05',
    });
  });

  it('ends in the same state as an old one', async () => {
    const before = [fresh, await indexes()];
    await dropAllTables();
    // The order of `earlyTables` counts here: MySQL creates a foreign key only when the table it
    // points to exists, so `users` and `imports` come before those that refer to them.
    for (const definition of earlyTables) {
      // On MySQL the columns start as the shorter TEXT, so the migration also has to widen them to
      // reach the same column types.
      await db.exec(sqliteCompat(isMysql ? definition.replaceAll('LONGTEXT', 'TEXT') : definition));
    }
    await migrate();
    // Column order is compared as well, so a column has to be added at the same place whether the
    // table is old or new.
    expect([await schema(), await indexes()]).toEqual(before);
  });
});

// The rows inserted at the start are each meant for one of the tests below, and several tests add
// more and migrate again.
describe('an old database', () => {
  beforeAll(async () => {
    await dropAllTables();
    for (const definition of earlyTables) await db.exec(sqliteCompat(definition));
    // Messages 5, 9 and 12 are the same one of user 1, while 10 belongs to user 2. User 1 has an
    // old connection but no signature, user 2 has both. The lines of invoices and transactions
    // stand in another order than their parents, so that matching by position would give wrong
    // ids.
    await db.exec(`
      ALTER TABLE users ADD COLUMN api_key VARCHAR(64);
      ALTER TABLE users ADD COLUMN totp_secret VARCHAR(128);
      ALTER TABLE users ADD COLUMN remote_token TEXT;
      INSERT INTO users (email, password_hash, api_key, totp_secret, remote_token)
        VALUES ('ana@exemplu.ro', 'x', 'cv_0123456789abcdef0123', 'JBSWY3DPEHPK3PXP', 'eyJ.eyJ.sig'),
          ('dan@exemplu.ro', 'x', NULL, NULL, NULL);
      INSERT INTO mcp_chei_firma (user_id, cui, api_key) VALUES (1, '123', 'cvc_0123456789abcdef0123');
      INSERT INTO efactura_invoices (id, user_id, cif, anaf_id)
        VALUES (5, 1, '123', 'm1'), (9, 1, '123', 'm1'), (10, 2, '123', 'm1'), (12, 1, '123', 'm1');
      INSERT INTO efactura_tokens (user_id, access_token_enc, connected_at)
        VALUES (1, 'encrypted', '2024-01-02T03:04:05.000Z'), (2, 'other', NULL);
      INSERT INTO efactura_conturi (id, user_id, label) VALUES (7, 2, 'A mea');
      INSERT INTO efactura_firms (user_id, cif) VALUES (1, '123'), (2, '456');
      INSERT INTO support_tickets (id, user_id, subject) VALUES (3, 1, 'Întrebare');
      INSERT INTO ticket_messages (ticket_id, user_id, message) VALUES (3, 1, 'Cum încep?');
      INSERT INTO imports (id, user_id, filename, data_import) VALUES (1, 1, 'd406.xml', '2024-02-03');
      INSERT INTO purchase_invoices (id, import_id, invoice_no) VALUES (31, 1, 'F1'), (32, 1, 'F2');
      INSERT INTO purchase_invoice_lines (import_id, invoice_no) VALUES (1, 'F2'), (1, 'F1'), (1, 'F2');
      INSERT INTO tranzactii (id, import_id, journal_id, transaction_id) VALUES (41, 1, 'A', 'T1'), (42, 1, 'A', 'T2');
      INSERT INTO transaction_lines (import_id, transaction_id, account_id) VALUES (1, 'T2', '401'), (1, 'T1', '401')`);
    await migrate();
    // What was moved or protected once must not be touched again.
    await migrate();
  });

  it('keeps its accounts confirmed; later ones start unconfirmed', async () => {
    // This account comes after the column was added, so the run that follows must leave it at the
    // default 0.
    await db.run("INSERT INTO users (email, password_hash) VALUES ('nou@exemplu.ro', 'x')");
    await migrate();
    expect(await db.all('SELECT email_verified FROM users ORDER BY id')).toEqual([
      { email_verified: 1 },
      { email_verified: 1 },
      { email_verified: 0 },
    ]);
  });

  it('confirms its accounts at the next start when this one could not', async () => {
    // Makes every update of `users` fail, in the dialect of each back end.
    const trigger = isMysql ? "FOR EACH ROW SIGNAL SQLSTATE '45000'" : "BEGIN SELECT RAISE(ABORT, ''); END";
    // Without the column the migration has to add it and confirm the accounts once more, and the
    // trigger stops it at the confirming.
    await db.exec(`UPDATE users SET email_verified = 0; ALTER TABLE users DROP COLUMN email_verified;
      CREATE TRIGGER refuse BEFORE UPDATE ON users ${trigger}`);
    await expect(migrate()).rejects.toThrow();
    await db.exec('DROP TRIGGER refuse');
    await migrate();
    // A minimum of 1 means that every account is confirmed, including the one that the test before
    // left at 0: it now counts as an older one.
    expect(await db.get('SELECT MIN(email_verified) AS least FROM users')).toEqual({ least: 1 });
  });

  it('no longer holds keys, two-step secrets and tokens in clear', async () => {
    const ana = await db.get<Record<string, string>>('SELECT * FROM users WHERE id = 1');
    // A key is stored twice over: `api_key` holds only its hash, `api_key_enc` the encrypted text
    // from which it can be read back. Since the migration has run twice by now, hashing or
    // encrypting again would show here.
    expect(ana?.api_key).toBe(hashSecret('cv_0123456789abcdef0123'));
    expect(decryptSecret(ana?.api_key_enc)).toBe('cv_0123456789abcdef0123');
    // The two-step secret and the token are encrypted in their own columns, without a hash beside
    // them.
    expect(decryptSecret(ana?.totp_secret)).toBe('JBSWY3DPEHPK3PXP');
    expect(decryptSecret(ana?.remote_token)).toBe('eyJ.eyJ.sig');
    const ofFirm = await db.get<Record<string, string>>('SELECT * FROM mcp_chei_firma');
    expect(ofFirm?.api_key).toBe(hashSecret('cvc_0123456789abcdef0123'));
    expect(decryptSecret(ofFirm?.api_key_enc)).toBe('cvc_0123456789abcdef0123');
  });

  it('keeps one row per e-invoice message and company of a user, and refuses a second', async () => {
    // Of 5, 9 and 12 the lowest id stays; 10 stays because it is another user's.
    expect(await db.all('SELECT id FROM efactura_invoices ORDER BY id')).toEqual([{ id: 5 }, { id: 10 }]);
    const add = (cif: string) =>
      db.run("INSERT INTO efactura_invoices (user_id, cif, anaf_id) VALUES (1, ?, 'm1')", [cif]);
    // Message 'm1' of user 1 is already there for company '123'. Under '9' it is accepted once,
    // because the unique index also covers the company, and refused the second time.
    await add('9');
    await expect(async () => add('9')).rejects.toThrow();
  });

  it('knows how many invoices its companies issued', async () => {
    // NULL marks an import as not yet counted, which is what makes the migration count it. The
    // number 'A1' stands there twice and still counts as two invoices: rows are counted, not
    // distinct numbers.
    await db.exec(`INSERT INTO sales_invoices (import_id, invoice_no) VALUES (1, 'A1'), (1, 'A1'), (1, 'A2');
      UPDATE imports SET total_sales_invoices = NULL`);
    await migrate();
    expect(await db.get('SELECT total_sales_invoices AS issued FROM imports')).toEqual({ issued: 3 });
  });

  it('turns old e-Factura connections into signatures', async () => {
    // User 2 keeps the signature that was already there: its label stays and the old token 'other'
    // is not copied into it. For user 1 a new one is made from the old connection.
    expect(
      await db.all(
        'SELECT user_id, label, access_token_enc, connected_at FROM efactura_conturi ORDER BY user_id',
      ),
    ).toEqual([
      {
        user_id: 1,
        label: 'Semnătura principală',
        access_token_enc: 'encrypted',
        connected_at: '2024-01-02T03:04:05.000Z',
      },
      { user_id: 2, label: 'A mea', access_token_enc: null, connected_at: null },
    ]);
    // The id of a new signature is not fixed, so the join compares the owner of each firm with the
    // owner of the signature it points to.
    const firms = await db.all<{ user_id: number; signature: number }>(
      `SELECT firm.user_id, signature.user_id AS signature FROM efactura_firms firm
       JOIN efactura_conturi signature ON signature.id = firm.cont_id ORDER BY firm.user_id`,
    );
    expect(firms).toEqual([
      { user_id: 1, signature: 1 },
      { user_id: 2, signature: 2 },
    ]);
    // The old rows are deleted once moved, so the next start finds nothing to move.
    expect(await db.get('SELECT * FROM efactura_tokens')).toBeNull();
  });

  it('ties the lines of its imports to their invoices and transactions', async () => {
    // The lines were inserted as F2, F1, F2, and F1 is invoice 31, F2 invoice 32.
    expect(await db.all('SELECT invoice_id FROM purchase_invoice_lines ORDER BY id')).toEqual([
      { invoice_id: 32 },
      { invoice_id: 31 },
      { invoice_id: 32 },
    ]);
    expect(await db.all('SELECT tranzactie_id FROM transaction_lines ORDER BY id')).toEqual([
      { tranzactie_id: 42 },
      { tranzactie_id: 41 },
    ]);
  });

  it('tells codes apart by letter case and accents, and takes long texts whole', async () => {
    await db.exec(`INSERT INTO conturi (import_id, account_id, account_type)
      VALUES (1, '401.a', 'Activ'), (1, '401.A', 'Activ'), (1, '401.ă', 'Activ')`);
    // A collation that ignores case or accents would find two or three rows here.
    expect(await db.get("SELECT COUNT(*) AS n FROM conturi WHERE account_id = '401.a'")).toEqual({ n: 1 });
    // The letter takes two bytes in UTF-8, so this is 200,000 bytes, more than the 65,535 that
    // TEXT holds in MySQL.
    const long = 'ș'.repeat(100_000);
    await db.run("INSERT INTO verificari (import_id, categorie, regula, detalii) VALUES (1, 'a', 'b', ?)", [
      long,
    ]);
    expect(await db.get('SELECT detalii FROM verificari')).toEqual({ detalii: long });
    // The insert is itself the check: in strict mode MySQL refuses a name longer than its column.
    // SQLite does not enforce such lengths.
    await db.run("INSERT INTO suppliers (import_id, supplier_id, name) VALUES (1, 'F', ?)", [
      'x'.repeat(300),
    ]);
  });

  it('counts the results that its imports hold, without those of a run that was cut off', async () => {
    // The test before has left a result in the table, so the range has to start behind the highest
    // id there.
    const last = await db.get<{ id: number }>('SELECT MAX(id) AS id FROM verificari');
    const results = [
      ['TVA', 'TVA-001', 'eroare'],
      ['TVA', 'TVA-001', 'eroare'],
      ['TVA', null, 'ok'],
      ['Jurnal', 'JRN-001', 'ok'],
    ];
    for (const result of results) {
      await db.run(
        "INSERT INTO verificari (import_id, categorie, cod_regula, status, regula) VALUES (1, ?, ?, ?, '')",
        result,
      );
    }
    // If the last id is 1, the new rows are 2 to 5 and the range is 2 to 4. The 'Jurnal' row at 5
    // and the older row at 1 lie outside and must not be counted.
    const [from, to] = [(last?.id ?? 0) + 1, (last?.id ?? 0) + 3];
    await db.run('UPDATE imports SET results_from = ?, results_to = ? WHERE id = 1', [from, to]);
    await migrate();
    // A second run must neither add the counts again nor gather the findings twice.
    await migrate();
    const counts = 'SELECT cod_regula, status, results FROM result_counts ORDER BY results';
    expect(await db.all(counts)).toEqual([
      { cod_regula: null, status: 'ok', results: 1 },
      { cod_regula: 'TVA-001', status: 'eroare', results: 2 },
    ]);
    // One time of storing, then the id of the type, 2 errors and 0 warnings. The 'ok' results add
    // nothing to the list, and the id is left open because the database assigns it.
    expect(await db.all('SELECT found FROM import_findings')).toEqual([
      { found: expect.stringMatching(/^\[\["[^"]+",\[\d+,2,0\]\]\]$/) as string },
    ]);
  });

  it('lists each firm once, whatever zeros stand before its code', async () => {
    // User 1 has one firm under two codes, and '0267' without a twin. User 2 has the first code as
    // well, which must stay a separate row.
    await db.exec(`INSERT INTO firme (user_id, cui, denumire, email, is_default) VALUES
        (1, '0159', 'Alfa', 'alfa@exemplu.ro', 1), (1, '159', 'Alfa SRL', '', 0), (1, '0267', 'Beta', NULL, 0),
        (2, '0159', 'Alfa', NULL, 1);
      INSERT INTO monitorizare_parteneri (user_id, cui, nota) VALUES
        (1, '00159', 'plătește târziu'), (1, '0159', ''), (1, '159', 'client vechi');
      INSERT INTO grup_firme (grup_id, cui, is_mama) VALUES (1, '159', 0), (1, '0159', 1), (2, '0159', 0)`);
    await migrate();
    await migrate();
    // Row '159' stays with its own name and takes over the address, since its own was empty, and
    // the default flag, since its own was 0. '0267' keeps its zero: codes are not rewritten, only
    // repeated rows are joined.
    expect(await db.all('SELECT user_id, cui, denumire, email, is_default FROM firme ORDER BY id')).toEqual([
      { user_id: 1, cui: '159', denumire: 'Alfa SRL', email: 'alfa@exemplu.ro', is_default: 1 },
      { user_id: 1, cui: '0267', denumire: 'Beta', email: null, is_default: 0 },
      { user_id: 2, cui: '0159', denumire: 'Alfa', email: null, is_default: 1 },
    ]);
    // Notes follow the length of the codes, '159' before '00159', and the empty note of '0159'
    // leaves no separator behind.
    expect(await db.all('SELECT cui, nota FROM monitorizare_parteneri')).toEqual([
      { cui: '159', nota: 'client vechi; plătește târziu' },
    ]);
    // The flag of the removed row '0159' passes to '159' in group 1; group 2 has a single row and
    // is untouched.
    expect(await db.all('SELECT grup_id, cui, is_mama FROM grup_firme ORDER BY id')).toEqual([
      { grup_id: 1, cui: '159', is_mama: 1 },
      { grup_id: 2, cui: '0159', is_mama: 0 },
    ]);
  });

  it('keeps its support tickets, and takes those of people without an account', async () => {
    // Names no user, which works only if the migration has made that column optional. Neither
    // ticket was given a source, so 'web' is the column's default.
    const { lastInsertRowid } = await db.run("INSERT INTO support_tickets (subject) VALUES ('Ajutor')");
    await db.run("INSERT INTO ticket_messages (ticket_id, message) VALUES (?, 'Nu pornește')", [
      lastInsertRowid,
    ]);
    expect(
      await db.all(`SELECT subject, source, message FROM support_tickets ticket
        JOIN ticket_messages ON ticket_id = ticket.id ORDER BY ticket.id`),
    ).toEqual([
      { subject: 'Întrebare', source: 'web', message: 'Cum încep?' },
      { subject: 'Ajutor', source: 'web', message: 'Nu pornește' },
    ]);
  });
});

it('ends with the reason when a change finds no room', async () => {
  // MySQL has no limit that a test could set.
  if (isMysql) return;
  // Dropping an index gives the next run something to write, and VACUUM removes the free pages it
  // could have used. SQLite does not lower the limit below the present size, so 1 means no growth
  // at all.
  await db.exec('DROP INDEX idx_imports_user; VACUUM; PRAGMA max_page_count = 1');
  await expect(migrate()).rejects.toThrow('database or disk is full');
  // Lifts the limit again, and the run after it restores the dropped index for the tests that
  // follow.
  await db.exec('PRAGMA max_page_count = 1073741823');
  await migrate();
});

it('keeps two accounts of one address, of a time that knew them', async () => {
  if (isMysql) return;
  // Silences the expected warning as well as recording it.
  const warning = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // The index has to go first, or it would refuse the second address. The two differ only in the
  // case of a letter.
  await db.exec(`DROP INDEX idx_users_email;
    INSERT INTO users (id, email, password_hash) VALUES (71, 'eva@exemplu.ro', 'x'), (72, 'Eva@exemplu.ro', 'x')`);
  // The run has to end normally although the two accounts are still there, and the warning names
  // both ids.
  await migrate();
  expect(warning).toHaveBeenCalledWith('[Migrate] Conturile 71 și 72 au aceeași adresă de e-mail.');
});

it('writes table definitions in the dialect of the open database', () => {
  const forms = [
    ['id int auto_increment  primary key', 'id INTEGER PRIMARY KEY AUTOINCREMENT'],
    ['at DATETIME DEFAULT NOW() ON UPDATE NOW(),', 'at DATETIME DEFAULT CURRENT_TIMESTAMP,'],
    ['UNIQUE KEY idx_user_cui (user_id, cui)', 'UNIQUE (user_id, cui)'],
    ['INSERT IGNORE INTO setari', 'INSERT OR IGNORE INTO setari'],
    ['a DECIMAL(10,2), b DECIMAL(10, 2)', 'a REAL, b DECIMAL(10, 2)'],
  ] as const;
  // On MySQL each text has to come back unchanged. On SQLite the match ignores case and extra
  // spaces, an index name inside UNIQUE KEY is dropped, and DECIMAL becomes REAL only when written
  // without a space after the comma.
  for (const [mysql, sqlite] of forms) expect(sqliteCompat(mysql)).toBe(isMysql ? mysql : sqlite);
});

/** Every column of every table, in order, with all that the back end enforces. */
async function schema(): Promise<Row[]> {
  // The alias on `table_name` looks idle, but MySQL 8 otherwise returns that name in capitals. In
  // SQLite the filter leaves out its internal tables, such as `sqlite_sequence`.
  return isMysql
    ? db.all(`SELECT table_name AS table_name, column_name AS name, column_type AS type, is_nullable AS nullable,
        column_default AS initial, collation_name AS collation, extra
        FROM information_schema.columns WHERE table_schema = DATABASE() ORDER BY table_name, ordinal_position`)
    : db.all(`SELECT t.name AS table_name, c.name, c.type, c."notnull", c.dflt_value, c.pk
        FROM sqlite_master t, pragma_table_info(t.name) c
        WHERE t.type = 'table' AND t.name NOT LIKE 'sqlite%' ORDER BY t.name, c.cid`);
}

async function indexes(): Promise<Row[]> {
  // MySQL has one row per indexed column, joined here in index order. In SQLite `sql` is NULL for
  // the indexes that it makes itself for unique and primary keys, so only their names are
  // compared.
  return isMysql
    ? db.all(`SELECT table_name AS table_name, index_name AS name, non_unique AS repeats,
        GROUP_CONCAT(column_name ORDER BY seq_in_index) AS columns
        FROM information_schema.statistics WHERE table_schema = DATABASE()
        GROUP BY table_name, index_name, non_unique ORDER BY table_name, index_name`)
    : db.all("SELECT name, sql FROM sqlite_master WHERE type = 'index' ORDER BY name");
}

async function dropAllTables(): Promise<void> {
  const tables = new Set((await schema()).map((column) => String(column.table_name)));
  const drops = [...tables].map((table) => `DROP TABLE ${table}`).join('; ');
  // With foreign keys off, the tables can be dropped in any order. The switch holds for one
  // connection, so everything goes in a single call that turns it back on at the end.
  await db.exec(
    isMysql
      ? `SET foreign_key_checks = 0; ${drops}; SET foreign_key_checks = 1`
      : `PRAGMA foreign_keys = OFF; ${drops}; PRAGMA foreign_keys = ON`,
  );
}
