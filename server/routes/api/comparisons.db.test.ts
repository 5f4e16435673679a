/*
 * Runs the comparison and correlation routes over HTTP against a test server and checks the
 * replies, with the database used directly to set up states that uploads alone would not give. One
 * imported file and its owner serve most of the tests, so rows that one test leaves behind are
 * there for the next. Tests read the newest comparison as the first of the list, and those that
 * change shared rows in a way that would disturb others set them again at the end. The order of
 * the tests therefore matters.
 */
import { beforeAll, describe, expect, it } from 'vitest';
import type {
  AiMismatchResult,
  ComparisonCheck,
  ComparisonDetail,
  ComparisonPartners,
  ComparisonSummary,
  D394CorrelationResult,
  MatchingImports,
} from '../../../contract/comparisons.ts';
import { auditFile } from '../../../test/fixtures/auditFile.ts';
import { d300, d390, d394, pdfForm } from '../../../test/fixtures/declarations.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { openBooks } from '../../services/books/index.ts';
import { partnersOf } from '../../services/declarations/booked/bookedPartners.ts';

const db = getDatabase();
let server: Awaited<ReturnType<typeof startTestServer>>;
/**
 * Zero until beforeAll has run; nothing may read these while the tests are still being collected.
 */
let [userId, importId] = [0, 0];

const tokenOf = (id: number) => generateToken({ id, email: '', role: 'user' });
/**
 * The default user is read at each call, so it is the one that beforeAll has set by then.
 */
const ask = (method: 'GET' | 'POST' | 'DELETE', path: string, user = userId) =>
  server.ask(method, `/api/declaratii${path}`, { token: tokenOf(user) });

/**
 * Sends the upload as a real multipart form. Without a name no file part is added at all, which is
 * how the missing file is tested.
 */
async function compare(
  fields: Record<string, string>,
  name?: string,
  content: string | Buffer<ArrayBuffer> = '',
) {
  const form = new FormData();
  for (const [field, value] of Object.entries(fields)) form.append(field, value);
  if (name) form.append('declarationFile', new Blob([content]), name);
  // No content type is set here: fetch writes it itself, with the boundary of the form.
  const headers = { Authorization: `Bearer ${tokenOf(userId)}` };
  const reply = await fetch(`${server.base}/api/declaratii/compare`, { method: 'POST', headers, body: form });
  return { status: reply.status, body: (await reply.json()) as Record<string, unknown> };
}

beforeAll(async () => {
  server = await startTestServer();
  // The parentheses make this an assignment to the outer variables; without them the brace would
  // open a block.
  ({ importId, userId } = await importFixture(db, soundFile('services', '2025-08')));
});

describe('a declaration compared with an import', () => {
  it('is kept, listed, shown and deleted, for its owner alone', async () => {
    // This fixture carries another company's code, as a later test shows, and is compared all the
    // same: a foreign declaration gets a remark, not a refusal. The saft_cui in the reply is that
    // of the import.
    const reply = await compare({ importId: String(importId) }, 'decont.pdf', pdfForm(d300({ luna: 8 })));
    expect(reply).toMatchObject({ status: 200, body: { tip: 'D300', saft_cui: '57618731' } });
    const { body } = await ask('GET', `/comparisons/${importId}`);
    const [listed] = body as ComparisonSummary[];
    expect(listed).toMatchObject({ declaration_type: 'D300', declaration_filename: 'decont.pdf' });
    const path = `/comparison/${listed?.id}`;
    expect((await ask('GET', path)).body).toMatchObject({ declaration_data: { luna: 8 }, total_checks: 13 });

    const stranger = await createUser(db);
    const missing = { status: 404, body: { error: 'Comparație negăsită' } };
    // A stranger gets the very reply that a deleted comparison gives, so the reply does not tell
    // whether the id exists.
    for (const one of [path, `${path}/partners`, `${path}/ai-mismatch`]) {
      expect(await ask('GET', one, stranger)).toEqual(missing);
    }
    // The stranger tries first; the owner's deletion after it succeeds only if the row is still
    // there.
    expect(await ask('DELETE', path, stranger)).toEqual(missing);
    expect((await ask('GET', `/comparisons/${importId}`, stranger)).status).toBe(404);
    expect(await ask('DELETE', path)).toEqual({ status: 200, body: { success: true } });
    expect(await ask('GET', path)).toEqual(missing);
  });

  // The cases follow the order of the checks: the import id, its owner, the file, then the type.
  // "own" stands for the shared import, whose id is not known yet when this table is built. The
  // CSV passes the check of extensions and fails only when its type is looked for; the TXT is
  // refused for its extension.
  it.each([
    [{}, 'a.xml', 400, 'importId este obligatoriu'],
    [{ importId: '987654' }, 'a.xml', 404, 'Import SAF-T negăsit'],
    [{ importId: 'own' }, undefined, 400, 'Fișierul declarației este obligatoriu'],
    [
      { importId: 'own' },
      'a.csv',
      400,
      'Nu s-a putut detecta tipul declarației. Tipuri suportate: D300, D390, D394.',
    ],
    [{ importId: 'own' }, 'a.txt', 400, 'Fișier neacceptat. Formate permise: XML, PDF, XLSX, XLS, CSV.'],
  ] as const)('is refused: %j %s', async (fields, name, status, error) => {
    // Puts the real id in the place of "own". The "in" test is needed because the first case has
    // no importId field.
    const own = 'importId' in fields && fields.importId === 'own' ? { importId: String(importId) } : fields;
    expect(await compare(own, name, 'cod;suma')).toEqual({ status, body: { error } });
  });

  it('is not set beside a file without invoices', async () => {
    // An import of stocks alone has nothing to set against a D394. It is refused with 409 when
    // compared, and the list of matching imports must not offer it either.
    const { importId: stocks } = await importFixture(db, auditFile({ header_comment: 'C' }), { userId });
    expect(await compare({ importId: String(stocks) }, 'd394.xml', d394())).toEqual({
      status: 409,
      body: { error: expect.stringContaining('Fișierul cuprinde numai stocurile') },
    });
    const { saftImports } = (await server.ask('GET', '/api/correlatie/matching', { token: tokenOf(userId) }))
      .body as MatchingImports;
    expect(saftImports.map(({ id }) => id)).not.toContain(stocks);
  });

  it('is told to be of another type, company or period', async () => {
    // The type asked for contradicts the one found in the file. The refusal comes before anything
    // is stored, so no comparison has to be deleted here.
    expect(
      await compare({ importId: String(importId), declarationType: 'D300' }, 'd394.xml', d394()),
    ).toEqual({
      status: 400,
      body: {
        error:
          'Fișierul este o declarație D394, nu o declarație D300. Alegeți tipul potrivit sau „Auto-detect”.',
      },
    });
    // All four declarations are compared and stored; only the remark in "foreign" differs. The
    // first agrees in company and month and has none. The quarterly one covers July to September:
    // August lies within it, yet its sums are those of three months, so it is remarked on too.
    const own = { cui: '57618731', luna: 8 };
    const quarter = { ...own, luna: 9, root: { tip_D394: 'T' } };
    for (const [declaration, reason] of [
      [d394(own), null],
      [d390({ ...own, luna: 9 }), 'Declarația acoperă 9/2025, iar importul 8/2025, deci sumele'],
      [d394(quarter), 'Declarația acoperă 7/2025 – 9/2025, iar importul 8/2025'],
      [d300({ luna: 8 }), 'Declarația este a altei companii (CUI 12345674) decât importul (CUI 57618731)'],
    ] as const) {
      await compare({ importId: String(importId) }, 'declaratie.xml', declaration);
      const [newest] = (await ask('GET', `/comparisons/${importId}`)).body as ComparisonSummary[];
      // A null reason stays null, so the first case demands that there be no remark.
      expect(newest?.foreign).toEqual(reason && expect.stringContaining(reason));
      // Each comparison is removed again, so that the shared import keeps none of them for later
      // tests.
      await ask('DELETE', `/comparison/${newest?.id}`);
    }
  });

  it('waits for the import: beside half of it every declaration would be wrong', async () => {
    const { importId: half } = await importFixture(db, soundFile('trading', '2025-08'), { userId });
    // Only the status is changed, so the 409 must come from the import being unfinished and not
    // from its contents.
    await db.run("UPDATE imports SET status = 'processing' WHERE id = ?", [half]);
    expect((await compare({ importId: String(half) }, 'd394.xml', d394())).status).toBe(409);
    await db.run('DELETE FROM imports WHERE id = ?', [half]);
  });
});

describe('older comparisons', () => {
  // Builds a check in the stored form, with the difference as declared less booked. The status is
  // given by hand and need not fit the numbers.
  const row = (verificare: string, declared: number, saft: number, status = 'avertisment') => ({
    verificare,
    valoare_declaratie: declared,
    valoare_saft: saft,
    diferenta: declared - saft,
    status,
  });
  // Writes the comparison straight into the table, past the compare route, so that results of an
  // older form can be kept under the shared import.
  const stored = async (type: string, results: object[], header = {}) => {
    const { lastInsertRowid } = await db.run(
      `INSERT INTO declaration_comparisons (user_id, import_id, declaration_type, declaration_data, results)
       VALUES (?, ?, ?, ?, ?)`,
      [userId, importId, type, JSON.stringify(header), JSON.stringify(results)],
    );
    return lastInsertRowid;
  };

  // Three stored checks come out as two. The first differs by 10.6 - 10 = 0.6 and turns from
  // "avertisment" to "ok". The A and AI purchases of a company on cash VAT become one sum: (100 +
  // 50) - (80 + 65) = 5, still a warning.
  it('show as the rules of today have them', async () => {
    // With this tax type the company counts as being on cash VAT, which is what joins the A and AI
    // rows.
    await db.run("UPDATE imports SET company_tax_type = '100040' WHERE id = ?", [importId]);
    const id = await stored('D394', [
      row('Livrări (L) cota 21% — Bază', 10.6, 10),
      row('Achiziții (A, fără TVA la încasare) cota 21% — Bază', 100, 80),
      row('Achiziții (AI, cu TVA la încasare) cota 21% — Bază', 50, 65),
    ]);
    const { results, company_on_cash_vat } = (await ask('GET', `/comparison/${id}`)).body as ComparisonDetail;
    expect(company_on_cash_vat).toBe(true);
    // The differences are compared approximately, since 10.6 - 10 is not exactly 0.6 in floating
    // point.
    expect(
      results.map(({ verificare, diferenta, status, rowIndex }) => [verificare, diferenta, status, rowIndex]),
    ).toEqual(
      [
        ['Livrări (L) cota 21% — Bază', 0.6, 'ok', 0],
        ['Achiziții total (A + AI) cota 21% — Bază', 5, 'avertisment', 1],
      ].map((one) => [one[0], expect.closeTo(Number(one[1])), one[2], one[3]]),
    );
    // The index counts the checks as shown, not as stored: place 1 held the A row alone in the
    // table, and here it is the joined total.
    const { body } = await ask('GET', `/comparison/${id}/partners?rowIndex=1`);
    expect((body as ComparisonPartners).kind).toBe('d394_purchase_total');
    // Gives the shared import an ordinary tax type again, because later tests need the A and AI
    // rows apart.
    await db.run("UPDATE imports SET company_tax_type = '100010' WHERE id = ?", [importId]);
  });

  it('say why they failed', async () => {
    // A comparison that failed is kept as a single informative row. It counts as no check, hence
    // total_checks 0, and its details become the error of the summary.
    const failed = { verificare: 'Eroare internă', status: 'info', diferenta: null, detalii: 'Eroare: x' };
    const id = await stored('D390', [failed]);
    const [newest] = (await ask('GET', `/comparisons/${importId}`)).body as ComparisonSummary[];
    expect(newest).toMatchObject({ id, total_checks: 0, _error: 'Eroare: x' });
  });
});

describe('the partners behind a difference', () => {
  // The one purchase among the operations. Tests recognise it by identity and turn its type from
  // AI to A, so it has to stay this same object in the list below.
  const landlord = {
    tip: 'AI',
    cota: 21,
    cuiP: '57133450',
    denP: 'SPATII BIROURI AVRAM',
    baza: 3500,
    tva: 735,
  };
  // Three sales chosen for three outcomes: a large difference under a code written with RO, one
  // small enough to be ignored, and a customer that the import does not have.
  const operations = [
    {
      tip: 'L',
      cota: 21,
      cuiP: 'RO57349285',
      denP: 'Dezvoltări Urbane Nord SRL',
      baza: 38_000,
      tva: 7980,
      nrFact: 1,
    },
    { tip: 'L', cota: 21, cuiP: '57277138', denP: 'Clinica Aurora SRL', baza: -652, tva: -137, nrFact: 1 },
    { tip: 'L', cota: 21, cuiP: '57999999', denP: 'Altcineva SRL', baza: 10, tva: 2, nrFact: 1 },
    landlord,
  ];

  /** As it comes with an audit file: stored by itself, and compared. */
  async function comparedD394(tip: 'A' | 'AI') {
    const cui = '57618731';
    const { lastInsertRowid } = await db.run(
      `INSERT INTO d394_imports (filename, data_import, status, user_id, tip_declaratie, cui, luna, an)
       VALUES ('d394.xml', '2025-09-20', 'imported', ?, 'D394', ?, 8, 2025)`,
      [userId, cui],
    );
    // Only the landlord's type changes; the sales are the same in every declaration made here.
    const all = operations.map((one) => (one === landlord ? { ...one, tip } : one));
    // The number of invoices is written as 1 for all, since the landlord has none of its own.
    await db.bulkInsert(
      'd394_operatiuni',
      ['import_id', 'tip', 'cota', 'cui_partener', 'den_partener', 'nr_fact', 'baza', 'tva'],
      all.map((one) => [lastInsertRowid, one.tip, one.cota, one.cuiP, one.denP, 1, one.baza, one.tva]),
    );
    // The same operations are now sent as a file too, so the stored upload and the compared
    // declaration agree until a test changes one of them.
    await compare({ importId: String(importId) }, 'd394.xml', d394({ cui, luna: 8, operations: all }));
    const [newest] = (await ask('GET', `/comparisons/${importId}`)).body as ComparisonSummary[];
    return newest?.id;
  }

  it('stand beside each other by their codes, the largest difference first', async () => {
    const path = `/comparison/${await comparedD394('AI')}/partners`;
    const { partners, totals, row } = (await ask('GET', `${path}?rowIndex=0`)).body as ComparisonPartners;
    // Sorted by the size of the difference, whatever its sign: 484, 12, 0. The unknown customer
    // differs by all that was declared, 10 + 2 = 12. The clinic's -3 is ignored: it shows as 0 and
    // stays visible in diff_raw.
    expect(partners.map((one) => [one.cif, one.partener, one.diff_total, one.diff_raw, one.ignored])).toEqual(
      [
        ['RO57349285', 'Dezvoltări Urbane Nord SRL', -484, -484, false],
        ['57999999', 'Altcineva SRL', 12, 12, false],
        ['57277138', 'Clinica Aurora SRL', 0, -3, true],
      ],
    );
    // The total without ignored differences is -484 + 12 + 0 = -472, the raw one -484 + 12 - 3 =
    // -475. Only two of the three partners are in the import.
    expect(totals).toMatchObject({
      nr: 3,
      nr_ignored: 1,
      nr_saft: 2,
      diff_total: -472,
      diff_total_raw: -475,
    });
    expect((row as ComparisonCheck).verificare).toBe('Livrări (L) cota 21% — Bază');

    // A missing index is a bad request, while -1 and 99 are readable numbers that no row has.
    expect(await ask('GET', path)).toEqual({ status: 400, body: { error: 'rowIndex lipsă' } });
    for (const place of [-1, 99]) {
      expect(await ask('GET', `${path}?rowIndex=${place}`)).toEqual({
        status: 404,
        body: { error: 'Rând inexistent' },
      });
    }
  });

  it('are those of the declaration that has replaced the compared one, which can be compared again', async () => {
    const old = await comparedD394('AI');
    // Finds a comparison in the list by its id; undefined means that it is gone, which is checked
    // further down.
    const summaryOf = async (id?: number) =>
      ((await ask('GET', `/comparisons/${importId}`)).body as ComparisonSummary[]).find(
        (one) => one.id === id,
      );
    expect(await summaryOf(old)).toMatchObject({ is_replaced: false });
    // The upload stored with this comparison says the same as the compared file, so there is
    // nothing to compare again.
    const nothingNew = await ask('POST', `/comparison/${old}/again`);
    expect(nothingNew.status).toBe(409);

    // The same again says nothing new; the corrected one does.
    const uploadWith = async (baza: number) => {
      await comparedD394('AI');
      const [{ id } = { id: 0 }] = await db.all<{ id: number }>('SELECT MAX(id) AS id FROM d394_imports');
      await db.run("UPDATE d394_imports SET data_import = '2199-01-01T00:00:00.000Z' WHERE id = ?", [id]);
      await db.run("UPDATE d394_operatiuni SET baza = ? WHERE import_id = ? AND tip = 'AI'", [baza, id]);
    };
    // Later, but with the same 3500: a new date alone does not replace a declaration. With 8500 it
    // does.
    await uploadWith(landlord.baza);
    expect(await summaryOf(old)).toMatchObject({ is_replaced: false });
    await uploadWith(8500);
    expect(await summaryOf(old)).toMatchObject({ is_replaced: true });
    const { note } = (await ask('GET', `/comparison/${old}/partners?rowIndex=0`)).body as ComparisonPartners;
    expect(note).toContain('a fost înlocuită');

    // Both requests are under way before either is awaited, as with a double click. A reply
    // without an id adds nothing to the list, and whatever ids come back must be one and the same.
    const twice = [1, 2].map(() => ask('POST', `/comparison/${old}/again`));
    // The second gets the same one, or comes when the old one is gone already.
    const made = (await Promise.all(twice)).flatMap(({ body }) => (body as { id?: number }).id ?? []);
    const [id] = made;
    expect(new Set(made).size).toBe(1);
    // The new comparison takes the place of the old one instead of standing beside it.
    expect(await summaryOf(old)).toBeUndefined();
    expect(await summaryOf(id)).toMatchObject({
      is_replaced: false,
      foreign: null,
      declaration_type: 'D394',
    });
    const { results } = (await ask('GET', `/comparison/${id}`)).body as ComparisonDetail;
    const [row] = results.filter(({ verificare }) => /AI, cu TVA.*Bază/.test(verificare));
    // Declared 8500 less 3500 in the books gives 5000. The 8500 exists only in the changed upload,
    // so the repeated comparison must have read its operations from there.
    expect(row).toMatchObject({ valoare_declaratie: 8500, diferenta: 5000 });
    // Takes the uploads back from the far future, where they would count as later than the
    // comparisons of the tests that follow.
    await db.run("UPDATE d394_imports SET data_import = '2025-09-20' WHERE user_id = ?", [userId]);
  });

  it('are those of the compared file; where none are kept, of an upload with its sums alone', async () => {
    const cui = '57618731';
    // July is used here because the tests above have left uploads for August that would get in the
    // way.
    const { lastInsertRowid: upload } = await db.run(
      `INSERT INTO d394_imports (filename, data_import, status, user_id, tip_declaratie, cui, luna, an)
       VALUES ('d394.xml', '2025-08-20', 'imported', ?, 'D394', ?, 7, 2025)`,
      [userId, cui],
    );
    // Replaces the upload's single operation. The type is always written as AI, which the last
    // step below has to change.
    const uploadHas = async (baza: number, tva: number) => {
      await db.run('DELETE FROM d394_operatiuni WHERE import_id = ?', [upload]);
      await db.run(
        `INSERT INTO d394_operatiuni (import_id, tip, cota, cui_partener, den_partener, nr_fact, baza, tva)
         VALUES (?, 'AI', 21, '57133450', 'DIN CEA VECHE', 1, ?, ?)`,
        [upload, baza, tva],
      );
    };
    await uploadHas(900, 189);
    // The compared file has the purchase as A with 3500, the upload as AI with 900, so the numbers
    // tell which of the two was read.
    const corrected = { ...landlord, tip: 'A', nrFact: 1 };
    await compare(
      { importId: String(importId) },
      'd394.xml',
      d394({ cui, luna: 7, operations: [corrected] }),
    );
    const [newest] = (await ask('GET', `/comparisons/${importId}`)).body as ComparisonSummary[];
    const path = `/comparison/${newest?.id}`;
    const { results } = (await ask('GET', path)).body as ComparisonDetail;
    const purchases = results.find(({ valoare_declaratie }) => valoare_declaratie === 3500);
    // Asks both reports of the same comparison, which must give the same note, and returns that
    // note with the declared base from each. A partner missing from the second report counts as 0.
    const shown = async () => {
      const rows = (await ask('GET', `${path}/partners?rowIndex=${purchases?.rowIndex}`))
        .body as ComparisonPartners;
      const report = (await ask('GET', `${path}/ai-mismatch`)).body as AiMismatchResult;
      const item = report.items.find(({ cif }) => cif === corrected.cuiP);
      expect(report.note ?? null).toBe(rows.note);
      return [rows.note, rows.totals?.baza_decl, item?.d394.A_baza ?? 0];
    };
    // The operations kept with the comparison are used, and the differing upload is left aside
    // without a note.
    expect(await shown()).toEqual([null, 3500, 3500]);

    // With the kept operations gone, only an upload could supply the partners. This one has 900
    // where 3500 was compared, so it is not taken: both sums are 0 and the note says why.
    await db.run('DELETE FROM compared_operations WHERE comparison_id = ?', [newest?.id ?? 0]);
    expect(await shown()).toEqual([expect.stringContaining('nu este încărcată'), 0, 0]);
    // Now the base, the tax and, after the next step, the type agree with what was compared, and
    // the upload is accepted in place of the lost operations.
    await uploadHas(3500, 735);
    await db.run("UPDATE d394_operatiuni SET tip = 'A' WHERE import_id = ?", [upload]);
    expect(await shown()).toEqual([null, 3500, 3500]);
  });

  it('are found by their personal codes, before which the import writes what kind of partner it is', async () => {
    const code = '1900101123457';
    // A second import for the same user, so that the changed customer does not disturb the shared
    // one.
    const person = await importFixture(db, soundFile('services', '2025-08'), { userId });
    await db.run(
      "UPDATE customers SET tax_registration_number = ? WHERE import_id = ? AND name LIKE 'Clinica Aurora%'",
      [`03${code}`, person.importId],
    );
    // Goes below the routes: partnersOf gives a function from a customer's id to the partner,
    // which is why the id is read from the table first. The stored number is "03" and the code;
    // the partner must have the code alone.
    const found = await partnersOf(openBooks(person.importId), 'sales');
    const [customer] = await db.all<{ id: string }>(
      "SELECT customer_id AS id FROM customers WHERE import_id = ? AND name LIKE 'Clinica Aurora%'",
      [person.importId],
    );
    expect(found(customer?.id ?? '').cif).toBe(code);
  });

  it('abroad are found by their VAT numbers, however the import writes them', async () => {
    // The import writes 01, the country and the number in one string, while the declaration gives
    // the country and the number separately. Both have to lead to the same partner.
    await db.run(
      "UPDATE suppliers SET tax_registration_number = '01IE3884610QH' WHERE import_id = ? AND address_country = 'IE'",
      [importId],
    );
    const { lastInsertRowid } = await db.run(
      `INSERT INTO d394_imports (filename, data_import, status, user_id, tip_declaratie, cui, luna, an)
       VALUES ('d390.xml', '2025-09-20', 'imported', ?, 'D390', '57618731', 8, 2025)`,
      [userId],
    );
    const service = { tip: 'S', tara: 'IE', codO: '3884610QH', denO: 'CLOUDPORT', baza: 1500 };
    await db.run(
      `INSERT INTO d394_operatiuni (import_id, tip, cui_partener, den_partener, baza, tva, nr_fact)
       VALUES (?, 'S', ?, ?, ?, 0, 0)`,
      [lastInsertRowid, service.codO, service.denO, service.baza],
    );
    const declaration = d390({ cui: '57618731', luna: 8, operations: [service] });
    await compare({ importId: String(importId) }, 'd390.xml', declaration);
    const [newest] = (await ask('GET', `/comparisons/${importId}`)).body as ComparisonSummary[];
    const { body } = await ask('GET', `/comparison/${newest?.id}/partners?rowIndex=0`);
    const { partners } = body as ComparisonPartners;
    // One row and not two shows that the codes were matched. The difference is 1500 declared less
    // 1572 booked, so -72.
    expect(partners.map((one) => [one.partener, one.baza_decl, one.diff_total])).toEqual([
      ['CLOUDPORT', 1500, -72],
    ]);
  });

  it('are told when their purchases are classed otherwise than the tax codes say', async () => {
    // Makes a new comparison with the landlord under the given type and asks only for the partners
    // that are classed differently.
    const reportOf = async (tip: 'A' | 'AI') =>
      (await ask('GET', `/comparison/${await comparedD394(tip)}/ai-mismatch?mismatchOnly=1`))
        .body as AiMismatchResult;
    // The books have this purchase under cash VAT, so AI agrees and the list is empty. Declared as
    // A, the same 3500 stands on the other side and the report suggests AI.
    expect((await reportOf('AI')).items).toEqual([]);
    const { items, summary } = await reportOf('A');
    expect(summary).toMatchObject({ total_parteneri: 1, mismatch_count: 1, decl_a_saft_cashvat: 1 });
    expect(items).toMatchObject([
      {
        cif: '57133450',
        partener: 'SPATII BIROURI AVRAM',
        d394: { A_baza: 3500, AI_baza: 0 },
        saft: { cashvat_baza: 3500, cashvat_nr: 1, normal_baza: 0 },
        sugestie: expect.stringContaining('ar trebui declarat ca AI'),
      },
    ]);
  });
});

describe('a declaration and an import side by side', () => {
  // Set by the first test and needed by the second, which cannot run alone.
  let stranger: number;
  const correlate = (path: string, user: number) =>
    server.ask('GET', `/api/correlatie/${path}`, { token: tokenOf(user) });

  it('are paired by company and period, and agree on what the books say', async () => {
    // No user is passed, so the import comes with one of its own, apart from the shared user.
    const saft = await importFixture(db, soundFile('trading', '2025-09'));
    stranger = saft.userId;
    const store = async (luna: number, cui: string, kind = 'L') => {
      const { lastInsertRowid } = await db.run(
        `INSERT INTO d394_imports (filename, data_import, status, user_id, tip_declaratie, tip_d394, cui, luna, an, total_plata_a)
         VALUES ('d394.xml', '2025-10-20', 'imported', ?, 'D394', ?, ?, ?, 2025, 0)`,
        [saft.userId, kind, cui, luna],
      );
      return lastInsertRowid;
    };
    // Only this declaration fits the import. The others differ from it in one thing each: the
    // month, the company, or the kind, T instead of L.
    const id = await store(9, 'RO57120345');
    await store(8, 'RO57120345');
    await store(9, 'RO12345674');
    await store(9, 'RO57120345', 'T');
    // A file that could not be read has nothing to be compared.
    await db.run(
      "INSERT INTO d394_imports (filename, data_import, status, user_id) VALUES ('gol.xml', '', 'processing', ?)",
      [saft.userId],
    );
    const { perechi, d394Imports } = (await correlate('matching', saft.userId)).body as MatchingImports;
    // The pair is found although the declaration writes the code with RO, which the label leaves
    // out.
    expect(perechi.map(({ d394, label }) => [d394.id, label])).toEqual([
      [id, '57120345 — D394 9/2025 ↔ SAF-T 9/2025 - 9/2025'],
    ]);
    // Five were stored; the unreadable one is not listed.
    expect(d394Imports).toHaveLength(4);

    // By hand from the journal: one sale at 11%, less the advance. The honey went abroad, the rest to the till.
    await db.bulkInsert(
      'd394_operatiuni',
      ['import_id', 'tip', 'cota', 'nr_fact', 'baza', 'tva'],
      [[id, 'L', 11, 1, 1020, 112]],
    );
    const reply = await correlate(`${id}/${saft.importId}`, saft.userId);
    const { comparatie, cotaBreakdown, summary } = reply.body as D394CorrelationResult;
    // 11% of 1020 is 112.2, declared as 112. The difference of 0.2 still counts as ok.
    expect(comparatie[0]).toEqual({
      categorie: 'Vânzări (Livrări)',
      d394_baza: 1020,
      saft_baza: 1020,
      diff_baza: 0,
      d394_tva: 112,
      saft_tva: 112.2,
      diff_tva: 0.2,
      d394_nr: 1,
      saft_nr: 1,
      status: 'ok',
    });
    // This row compares tax with tax, although the sums stand in the columns for the base.
    expect(comparatie[2]).toMatchObject({ d394_baza: 112, saft_baza: 112.2 });
    expect(comparatie.at(-1)).toMatchObject({ categorie: 'TVA de plată (4423)', d394_baza: 112 });
    expect(comparatie.map(({ status }) => status)).toEqual(['ok', 'eroare', 'ok', 'eroare', 'info']);
    // The fifth row is only informative and counts neither as ok nor as an error; a single error
    // would be enough to explain the status of the whole, and here there are two.
    expect(summary).toMatchObject({ ok: 2, erori: 2, status: 'eroare' });
    // A rate is listed when either side knows it: 21 is in the books alone, 11 in both.
    expect(cotaBreakdown.map(({ cota, d394_baza, saft_nr }) => [cota, d394_baza, saft_nr])).toEqual([
      [21, 0, 3],
      // Listed in the tax table alone.
      [19, 0, 0],
      [11, 1020, 4],
    ]);
  });

  it('must both be the user’s own', async () => {
    // Each request pairs one thing of the user's own with one of somebody else's, so each of the
    // two ownership checks is reached by itself. The declaration is checked first.
    const [own] = await db.all<{ id: number }>('SELECT id FROM d394_imports WHERE user_id = ?', [stranger]);
    expect(await correlate(`${own?.id}/${importId}`, userId)).toMatchObject({
      status: 404,
      body: { error: 'Import D394 negăsit' },
    });
    expect(await correlate(`${own?.id}/${importId}`, stranger)).toMatchObject({
      status: 404,
      body: { error: 'Import SAF-T negăsit' },
    });
  });
});
