/*
 * Checks which requests take a limited place for large work, by spying on the `use` of the shared
 * places while a real test server answers. The setup builds two imports of one user from the same
 * file, then swells the second with counters and filler rows; the tests ask the same routes of
 * both and compare the calls counted. Further tests cover how a long reply is written and how an
 * uploaded declaration is compared. The spies see the server's calls because it runs in the same
 * process.
 */
import { beforeAll, expect, it, vi } from 'vitest';
import type { ComparisonPartners } from '../../../contract/comparisons.ts';
import type { UploadedDeclaration } from '../../../contract/declarations.ts';
import { d394, pdfForm } from '../../../test/fixtures/declarations.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { uploadsTo } from '../../../test/setup/uploads.ts';
import { analysisPlaces, placesOfLarge } from '../../base/work/places.ts';
import { generateToken, signLink, signPdfToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';

const db = getDatabase();
let base: string;
let token: string;
const declarant = { caen: '4711', adresa: 'Str. Lungă 1, Cluj', telefon: '0264123456', denR: 'Ana Pop' };

/** What stands in the addresses below. */
interface Names {
  /**
   * Each key is also a placeholder in the routes below, so ':import' there is filled from this
   * field.
   */
  import: number;
  declaration: number;
  comparison: number;
  findings: string;
  auditReport: string;
  verified: string;
}
/**
 * Both belong to the same user, so one token opens either.
 */
let small: Names;
let large: Names;

beforeAll(async () => {
  ({ base } = await startTestServer());
  const file = soundFile('trading', '2025-08');
  const { importId, userId } = await importFixture(db, file);
  const { importId: largeId } = await importFixture(db, file, { userId });
  token = generateToken({ id: userId, email: 'ana@exemplu.ro', role: 'user' });
  const { send } = uploadsTo(base, token);
  // Uploads a declaration and a comparison for the import, then signs its links. The month differs
  // between the two imports, while the compared declaration is the same.
  const namesOf = async (importId: number, luna: number): Promise<Names> => {
    const content = d394({ luna, operations: [{ cuiP: '18189442', denP: 'Beta', baza: 100, tva: 19 }] });
    const { body } = await send('/api/d394/upload', 'saftFile', { name: 'd.xml', content });
    const link = (kind: string) => signLink('report', { importId, uid: userId, kind }, 600);
    return {
      import: importId,
      declaration: (body as UploadedDeclaration).import.id,
      comparison: await compare(importId, d394({ luna: 8 })),
      findings: link('verificari'),
      auditReport: link('audit'),
      verified: `${importId}/pdf?token=${encodeURIComponent(signPdfToken(importId))}`,
    };
  };
  // One after the other, since `compare` takes the newest id in the table and two at once could
  // pick up each other's.
  [small, large] = [await namesOf(importId, 1), await namesOf(largeId, 2)];

  // Only the stored totals are raised; no invoices or partners are added to match them.
  await db.run('UPDATE imports SET total_invoices = 60000 WHERE id = ?', [largeId]);
  await db.run('UPDATE d394_imports SET total_parteneri = 30000 WHERE id = ?', [large.declaration]);
  // Findings that a run is still writing: they are drawn nowhere.
  await db.run('UPDATE imports SET results_to = 0');
  // The two imports end one row apart: 20,000 must still take no place, while the other gets
  // 20,001.
  await fill('verificari', ['categorie', 'regula'], importId, 20_000);
  await fill('verificari', ['categorie', 'regula'], largeId, 20_001);
  await fill('transaction_lines', ['transaction_id', 'account_id'], largeId, 20_001);
  await fill('d394_operatiuni', ['tip'], large.declaration, 20_001);
  // Its operations stand in parts of 2000.
  await db.run(
    `INSERT INTO compared_operations (comparison_id, place, operations)
     SELECT comparison_id, 10, operations FROM compared_operations WHERE comparison_id = ?`,
    [large.comparison],
  );
});

/** Answers the comparison's id. */
async function compare(importId: number, declaration: string): Promise<number> {
  expect((await sendToCompare(importId, 'd394.xml', declaration)).status).toBe(200);
  // The id is read from the table and not from the reply, so nothing else may store a comparison
  // in between.
  const newest = 'SELECT MAX(id) AS id FROM declaration_comparisons';
  return (await db.get<{ id: number }>(newest))?.id ?? 0;
}

/**
 * Sets no content type, because fetch must write it itself with the boundary of the form's parts.
 */
function sendToCompare(importId: number, name: string, content: string | Uint8Array<ArrayBuffer>) {
  const body = new FormData();
  body.set('importId', String(importId));
  body.set('declarationFile', new Blob([content]), name);
  const headers = { Authorization: `Bearer ${token}` };
  return fetch(`${base}/api/declaratii/compare`, { method: 'POST', headers, body });
}

/**
 * Inserts the same row `count` times, with the id in import_id and 'L' in every other column. For
 * the declaration tables the id is that of the declaration.
 */
async function fill(table: string, columns: string[], id: number, count: number): Promise<void> {
  const row = [id, ...columns.map(() => 'L')];
  await db.bulkInsert(table, ['import_id', ...columns], Array<typeof row>(count).fill(row));
}

it.each([
  ['exports', 'GET imports/:import/export/jurnal'],
  ['exports', 'GET imports/:import/export/zip'],
  ['exports', 'GET imports/:import/verificari/pdf'],
  ['exports', 'GET imports/:import/raport-audit/pdf'],
  ['exports', 'GET public/vreport/:findings'],
  ['exports', 'GET public/vreport/:auditReport'],
  ['exports', 'GET public/verify-saft/:verified'],
  ['exports', 'GET d394/imports/:declaration/export'],
  ['declarations', 'GET imports/:import/d394/preview'],
  ['declarations', 'POST imports/:import/d394gen/xml'],
  ['declarations', 'POST imports/:import/d394gen/pdf'],
  ['declarations', 'GET d394/imports/:declaration/rapoarte'],
  ['declarations', 'GET d394/imports/:declaration/rapoarte/pdf'],
  ['declarations', 'GET d394/imports/:declaration/verificari/pdf'],
  ['comparisons', 'GET correlatie/:declaration/:import'],
  ['comparisons', 'GET declaratii/comparison/:comparison/partners?rowIndex=0'],
  ['comparisons', 'GET declaratii/comparison/:comparison/ai-mismatch'],
] as const)('large %s take a place of their own first, and small ones take none: %s', async (kind, route) => {
  expect(await placesTaken(kind, route, small)).toBe(0);
  // Of an archive each document takes one.
  expect(await placesTaken(kind, route, large)).toBe(route.endsWith('zip') ? 6 : 1);
});

it('the partners behind a difference are written some thousand at a time', async () => {
  const operations = Array.from({ length: 5000 }, (_, i) => ({ denP: `Client ${i}`, cota: 21 }));
  const comparison = await compare(small.import, d394({ luna: 8, operations }));
  // The spy still calls the real function and keeps each string it returned, so the longest single
  // piece can be measured.
  const written = vi.spyOn(JSON, 'stringify');
  const reply = await fetch(`${base}/api/declaratii/comparison/${comparison}/partners?rowIndex=0`, {
    headers: { Authorization: `Bearer ${token}` },
  });
  const text = await reply.text();
  const longest = Math.max(...written.mock.results.map(({ value }) => String(value).length));
  written.mockRestore();
  const { partners, totals, row } = JSON.parse(text) as ComparisonPartners;
  expect(partners.length).toBeGreaterThanOrEqual(5000);
  expect([totals?.nr, row.verificare]).toEqual([partners.length, expect.stringMatching(/^Livrări/)]);
  // A reply written in one call would give a piece about as long as the whole text; under half
  // shows that it was split.
  expect(longest).toBeLessThan(text.length / 2);
});

it('the paper of few partners with many faults takes a place of long documents', async () => {
  const { declaration } = large;
  // Lowers the 30,000 partners of the setup to 2, so that their number cannot be what asks for the
  // place. The change stays for the tests after this one, which use only the small import.
  await db.run('UPDATE d394_imports SET total_parteneri = 2, results_to = 0 WHERE id = ?', [declaration]);
  await fill('d394_verificari', ['categorie', 'regula', 'status'], declaration, 20_001);
  expect(await placesTaken('exports', 'GET d394/imports/:declaration/verificari/pdf', large)).toBe(1);
});

/** How many places of that kind the reply to a question takes. */
async function placesTaken(kind: keyof typeof placesOfLarge, route: string, names: Names): Promise<number> {
  const [method, path = ''] = route.split(' ');
  // The spy is not restored, and spying again gives back the same one, so earlier calls are
  // cleared before counting.
  const taken = vi.spyOn(placesOfLarge[kind], 'use').mockClear();
  // With import 7, 'imports/:import/export/zip' becomes 'imports/7/export/zip'. Values go in
  // unescaped, since `verified` brings its own path and query.
  const address = path.replace(/:(\w+)/g, (_, name: keyof Names) => String(names[name]));
  const reply = await fetch(`${base}/api/${address}`, {
    method,
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    ...(method === 'POST' && { body: JSON.stringify(declarant) }),
  });
  // Reads the body to its end, so that work done while the reply is being sent is counted too.
  await reply.arrayBuffer();
  expect(reply.status).toBe(200);
  return taken.mock.calls.length;
}

it.each([
  { name: 'd394.xml', length: 20_000_000, taken: 1 },
  { name: 'd394.xml', length: 19_000_000, taken: 0 },
  { name: 'd394.pdf', length: 2_000_000, taken: 1 },
  { name: 'd394.pdf', length: 1_900_000, taken: 0 },
])(
  '$name of $length bytes is compared in $taken places for the largest, and stored before it leaves',
  async ({ name, length, taken }) => {
    const stored = async () => (await db.all('SELECT id FROM declaration_comparisons')).length;
    const before = await stored();
    const largest = vi.spyOn(placesOfLarge.comparisons, 'use').mockClear();
    // Taken before the spy replaces it; calling `analysisPlaces.use` inside the replacement would
    // call itself without end.
    const { use } = analysisPlaces;
    let atItsEnd = 0;
    const place = vi.spyOn(analysisPlaces, 'use').mockImplementation(async (work, turn) => {
      const result = await use(work, turn);
      // Counted once the work in the place has ended but before its caller gets the result, so a
      // comparison stored only afterwards would be missed and fail the test.
      atItsEnd = await stored();
      return result;
    });
    const xml = d394({ luna: 8 });
    // Both kinds are padded without changing the declaration: the PDF carries `length` extra zero
    // bytes, unpacked so that they keep their size, and the XML gets trailing spaces. The file is
    // therefore slightly longer than `length`, and the cases keep well apart from each other.
    const content = name.endsWith('pdf')
      ? pdfForm(xml, { content: new Uint8Array(length), packed: 'stored' })
      : xml + ' '.repeat(length);
    const reply = await sendToCompare(small.import, name, content);
    place.mockRestore();
    expect([reply.status, largest.mock.calls.length, atItsEnd]).toEqual([200, taken, before + 1]);
  },
);
