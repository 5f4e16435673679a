/*
 * Runs the D394 and D390 parsers against a migrated database and looks at what they return and at
 * the rows they leave: the head in d394_imports, the operations in d394_operatiuni and the company
 * in firme. Each test starts with a new user and an import row that has no head yet, which the
 * parser fills in. The later tests deal with failures, which must leave no operations behind, with
 * limits on the number of operations, and with several declarations parsed at once.
 */
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { beforeAll, beforeEach, expect, it } from 'vitest';
import { companyCode } from '../../../../test/fixtures/auditFile.ts';
import { d390, d394, pdfForm } from '../../../../test/fixtures/declarations.ts';
import { createUser } from '../../../../test/fixtures/importFixture.ts';
import { testFolder } from '../../../../test/setup/environment.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { parseD390 } from './d390Parser.ts';
import { d394 as form, parseD394 } from './d394Parser.ts';
import { readDeclaration } from './declarationParser.ts';

const db = getDatabase();
let userId: number;
let importId: number;

beforeAll(migrate);
// With an own user and import for each test, queries by user_id or import_id see no rows of other
// tests.
beforeEach(async () => {
  userId = await createUser(db);
  // The parentheses are needed: a statement that begins with a brace would be read as a block.
  ({ lastInsertRowid: importId } = await db.run(
    `INSERT INTO d394_imports (user_id, filename, data_import, tip_declaratie) VALUES (?, 'd.xml', '', 'D394')`,
    [userId],
  ));
});

it('stores a D394 with its operations', async () => {
  // The first operation is complete, the second has values that are not plain numbers, the third
  // has no partner. The first two have one code and the third has none, hence 1 partner for 3
  // operations.
  const operations = [
    {
      tip: 'A',
      cuiP: companyCode(55),
      denP: 'Unu & Doi SRL',
      nrFact: '3',
      baza: '1500.75',
      tva: '285.14',
      tip_document: '1',
    },
    { cuiP: companyCode(55), cota: '9', baza: '1500,75', tva: undefined, nrFact: 'x' },
    { cuiP: undefined, denP: undefined },
  ];
  const xml = d394({ root: { luna: '03' }, operations });
  // The month comes back as written, '03', while filed and the stored row hold the number 3.
  expect(await parseD394(saved(xml), importId)).toEqual({
    parteneri: 1,
    operatiuni: 3,
    luna: '03',
    an: '2025',
    filed: { cui: '12345674', luna: 3, an: 2025 },
  });
  expect(await db.get('SELECT * FROM d394_imports WHERE id = ?', [importId])).toMatchObject({
    cui: '12345674',
    company_name: 'Exemplu & Fiii SRL',
    luna: 3,
    an: 2025,
    tip_d394: 'L',
    sistem_tva: '0',
    total_plata_a: 7735,
    total_parteneri: 1,
    status: 'imported',
  });
  // What the fixture's operation gives when nothing is overridden; the rows below state only where
  // they differ.
  const usual = {
    import_id: importId,
    tip: 'L',
    tip_partener: '1',
    cota: 19,
    nr_fact: 2,
    baza: 3000,
    tva: 570,
    tip_document: '',
  };
  // Exactly three rows in the order of the file. Of '1500,75' only 1500 is kept, as the comma ends
  // the number; the invoice count 'x' and the absent VAT become 0.
  expect(await storedOperations()).toMatchObject([
    {
      ...usual,
      tip: 'A',
      cui_partener: companyCode(55),
      den_partener: 'Unu & Doi SRL',
      nr_fact: 3,
      baza: 1500.75,
      tva: 285.14,
      tip_document: '1',
    },
    { ...usual, cui_partener: companyCode(55), cota: 9, nr_fact: 0, baza: 1500, tva: 0 },
    { ...usual, cui_partener: '', den_partener: '' },
  ]);
});

it('stores a D390, also with the names of other forms in its header', async () => {
  // The code and the year are given only under their other names, cui_piF and an_r.
  const xml = d390({ root: { cui: undefined, cui_piF: 'RO77', an: undefined, an_r: 2024 } });
  expect(await parseD390(saved(xml), importId)).toMatchObject({ parteneri: 1, operatiuni: 1, an: '2024' });
  expect(await db.get('SELECT * FROM d394_imports WHERE id = ?', [importId])).toMatchObject({
    cui: 'RO77',
    an: 2024,
    tip_d394: 'D390',
    sistem_tva: null,
  });
  // Rate, invoice count and VAT are stored as 0, and the partner's country takes the place of the
  // partner type.
  expect(await storedOperations()).toMatchObject([
    {
      tip_partener: 'DE',
      cui_partener: '811569869',
      den_partener: 'Muster GmbH',
      cota: 0,
      nr_fact: 0,
      baza: 1000,
      tva: 0,
    },
  ]);
  // The import row keeps 'RO77' as filed, but the firm is stored as '77'. As the user's first firm
  // it becomes the default.
  expect(await db.all('SELECT cui, denumire, is_default FROM firme WHERE user_id = ?', [userId])).toEqual([
    { cui: '77', denumire: 'Exemplu & Fiii SRL', is_default: 1 },
  ]);
});

it('keeps no more of the texts of a head than a form has', async () => {
  // Each text has 300 characters; 20 remain of the code, 255 of the name and 20 of the type.
  const [cui, den, tip_D394] = ['1'.repeat(300), 'x'.repeat(300), 'L'.repeat(300)];
  await parseD394(saved(d394({ cui, den, root: { tip_D394 } })), importId);
  const row = await db.get('SELECT cui, company_name, tip_d394 FROM d394_imports WHERE id = ?', [importId]);
  expect(Object.values(row ?? {}).map((text) => String(text).length)).toEqual([20, 255, 20]);
});

it('adds a firm once, whatever form its code has', async () => {
  // The first three are one company in three spellings, the empty code adds no firm, and '99'
  // comes second, so it is not the default.
  for (const cui of ['RO12345674', '12345674', '0012345674', '', '99']) {
    await parseD394(saved(d394({ cui, operations: [] })), importId);
  }
  expect(await db.all('SELECT cui, is_default FROM firme WHERE user_id = ? ORDER BY id', [userId])).toEqual([
    { cui: '12345674', is_default: 1 },
    { cui: '99', is_default: 0 },
  ]);
});

it('stores nothing of a declaration that fails on its way', async () => {
  // The refused operation comes last, behind 250 good ones that must not remain either.
  const many = Array.from({ length: 250 }, () => ({}));
  const operation = 'd394_operatiuni';
  // Makes the database itself fail in the middle of storing, in the syntax of either database. It
  // refuses only tip 'X', so other operations pass.
  await db.exec(
    db._type === 'mysql'
      ? `CREATE TRIGGER refuse BEFORE INSERT ON ${operation} FOR EACH ROW
           IF NEW.tip = 'X' THEN SIGNAL SQLSTATE '45000' SET MESSAGE_TEXT = 'refused'; END IF`
      : `CREATE TRIGGER refuse BEFORE INSERT ON ${operation} WHEN NEW.tip = 'X'
           BEGIN SELECT RAISE(ABORT, 'refused'); END`,
  );
  await expect(parseD394(saved(d394({ operations: [...many, { tip: 'X' }] })), importId)).rejects.toThrow(
    'refused',
  );
  // The head is undone together with the operations: the row is as it was before parsing.
  expect(await db.get('SELECT status, cui FROM d394_imports WHERE id = ?', [importId])).toEqual({
    status: 'processing',
    cui: null,
  });
  expect(await storedOperations()).toEqual([]);
});

// Cutting 30 characters takes away the end of the root element, so the file counts as incomplete.
// The 11,000 empty operations in a PDF are too many, although 20,000 filled ones in an XML file
// are stored further down: the limit is not one fixed number.
it.each([
  ['another declaration', d390(), 'Fișierul nu conține un element declaratie394 valid'],
  [
    'a root with a prefix',
    '<a:declaratie394 cui="1"/>',
    'Fișierul nu conține un element declaratie394 valid',
  ],
  ['an empty root', '<declaratie394/>', 'Fișierul nu conține un element declaratie394 valid'],
  ['an empty file', '', 'Fișierul nu conține date XML'],
  ['a cut-off file', d394().slice(0, -30), 'Fișierul XML este incomplet'],
  // By then most of it has been stored.
  [
    'a cut-off file of many operations',
    d394({ operations: Array.from({ length: 12_000 }, () => ({})) }).slice(0, -30),
    'Fișierul XML este incomplet',
  ],
  [
    'an endless comment',
    `<declaratie394 cui="1"><!--${'- '.repeat(2_000_000)}--></declaratie394>`,
    'Fișierul nu conține un element declaratie394 valid',
  ],
  [
    'a small form of many empty operations',
    pdfForm(`<declaratie394 cui="1">${'<op1/>'.repeat(11_000)}</declaratie394>`),
    'Declarația are prea multe operațiuni',
  ],
])('refuses %s', async (_case, xml, message) => {
  await expect(parseD394(saved(xml), importId)).rejects.toThrow(message);
  expect(await storedOperations()).toEqual([]);
});

it('refuses a million empty operations', async () => {
  // 1001 pieces of 1000 operations make 1,001,000, just over a million. All pieces are the same
  // string, so the test itself needs little memory.
  const operations = Array<string>(1001).fill('<op1/>'.repeat(1000));
  // The root is never closed, so the refusal has to come before the end of the text is reached.
  const pieces = Readable.from(['<declaratie394 cui="1">', ...operations]);
  await expect(readDeclaration(pieces, form, () => {})).rejects.toThrow(
    'Declarația are prea multe operațiuni',
  );
});

it('reads large ones one after the other, or they would fill the memory, and no small one waits for them', async () => {
  const ended: string[] = [];
  // Creates an import row of its own for each declaration, since three are parsed at the same
  // time.
  const store = async (name: string, count: number) => {
    const { lastInsertRowid: id } = await db.run(
      "INSERT INTO d394_imports (user_id, filename, data_import) VALUES (?, 'd.xml', '')",
      [userId],
    );
    await parseD394(saved(d394({ operations: Array.from({ length: count }, () => ({})) })), id);
    ended.push(name);
  };
  await Promise.all([store('larger', 20_000), store('large', 10_000), store('small', 1)]);
  // The small one, started last, ends first. The larger ends before the large although it has
  // twice the operations, because it was started earlier and the other waits for it.
  expect(ended).toEqual(['small', 'larger', 'large']);
});

/**
 * Sorted by id, which gives the order in which the operations were stored.
 */
function storedOperations() {
  return db.all('SELECT * FROM d394_operatiuni WHERE import_id = ? ORDER BY id', [importId]);
}

function saved(content: string | Uint8Array): string {
  const path = join(testFolder, `${randomUUID()}.xml`);
  writeFileSync(path, content);
  return path;
}
