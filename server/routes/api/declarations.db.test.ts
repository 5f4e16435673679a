/*
 * Drives the life of an uploaded declaration from the upload through the checks of its partners to
 * the stored results, the PDF and the workbook. Local peers answer for ANAF and VIES; they record
 * each question in "asked" and misbehave as their "fault" says, so the tests can judge both what
 * was asked and what was made of the answer. Most tests upload generated XML and then read the
 * stored results, either from the table or through the API. Server, peers and settings are shared
 * by all tests, so a test that changes the firms or the time scale puts them back itself; faults,
 * recorded questions and the user are renewed before each test.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { romanianDate } from '../../../contract/calendar.ts';
import type {
  DeclarationImport,
  StoredDeclarationResult,
  UploadedDeclaration,
  ViesReverifyResult,
} from '../../../contract/declarations.ts';
import { auditFile, companyCode } from '../../../test/fixtures/auditFile.ts';
import { d300, d390, d394, pdfForm } from '../../../test/fixtures/declarations.ts';
import { firmNamed, firms } from '../../../test/fixtures/firms.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { startAnaf, type AnafFirm } from '../../../test/peers/anaf.ts';
import { startVies } from '../../../test/peers/vies.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { startTradeRegister } from '../../../test/setup/tradeRegister.ts';
import { uploadsTo } from '../../../test/setup/uploads.ts';
import { generateToken } from '../../base/tokens.ts';
import { asLongRun } from '../../base/outside/outsideService.ts';
import { asCaller } from '../../base/work/caller.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { classifyDeclaration } from '../../services/declarations/uploaded/declarationClassifier.ts';
import { deleteDeclaration } from '../../services/declarations/uploaded/declarationParser.ts';
import { deleteUnlessStanding } from '../../services/declarations/uploaded/newDeclarations.ts';
import { verifyDeclaration } from '../../services/declarations/uploaded/uploadedDeclarations.ts';
import { processCompanion, storeCompanion, verifyWithin } from '../../services/intake/companions.ts';
import { checkSuppliers } from '../../services/registries/anafApi.ts';
import { Refusal } from '../../utils/refusal.ts';

let server: Awaited<ReturnType<typeof startTestServer>>;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let vies: Awaited<ReturnType<typeof startVies>>;
let register: Awaited<ReturnType<typeof startTradeRegister>>;
let token: string;

/** Firms whose standing changes in March 2025, or is not what their partner declares. */
const changing: AnafFirm[] = [
  { name: 'Ieșită SRL', code: companyCode(7_000_001), vat: { from: '2015-01-01', to: '2025-03-12' } },
  {
    name: 'La Încasare SRL',
    code: companyCode(7_000_002),
    vat: { from: '2015-01-01' },
    cashVatFrom: '2025-03-10',
  },
  { name: 'La Facturare SRL', code: companyCode(7_000_003), vat: { from: '2015-01-01' } },
];
/**
 * Taken by position, so the order of the firms above must stay as it is.
 */
const [left, cashVat, usual] = changing.map(({ code }) => code);

beforeAll(async () => {
  server = await startTestServer();
  [anaf, vies, register] = await Promise.all([
    startAnaf([...firms, ...changing]),
    startVies(),
    startTradeRegister(),
  ]);
  // The services are pointed at the local peers here, before the first upload; without this the
  // checks would go to the addresses in the settings.
  Object.assign(settings.outside, { anaf: anaf.url, vies: vies.url });
});
// Clears the faults and questions of the test before. The trade register is off unless a test
// switches it on, so its rules do not add results elsewhere. A new user has no earlier
// declarations that an upload could replace.
beforeEach(async () => {
  vi.restoreAllMocks();
  Object.assign(anaf, { fault: null, asked: [] });
  Object.assign(vies, { fault: null, asked: [], away: {} });
  settings.onrc.configured = false;
  token = generateToken({ id: await createUser(getDatabase()), email: 'ana@exemplu.ro', role: 'user' });
});
afterAll(() => Promise.all([anaf.close(), vies.close(), register.close()]));

const send = (content: string | Uint8Array<ArrayBuffer>, name = 'declaratie.xml') =>
  uploadsTo(server.base, token).send('/api/d394/upload', 'saftFile', { name, content });

async function upload(content: string): Promise<UploadedDeclaration> {
  const { status, body } = await send(content);
  // The body is compared before the status, so that a refused upload shows its error message and
  // not just a number.
  expect(body).toMatchObject({ success: true });
  expect(status).toBe(200);
  return body as UploadedDeclaration;
}

async function read<T>(path: string): Promise<T> {
  const { status, body } = await server.ask('GET', `/api/d394${path}`, { token });
  expect(status).toBe(200);
  return body as T;
}

/**
 * Reads the table itself in order of id, which is the order in which the checks wrote their
 * results. The upload answers after the checks have ended, so there is no need to wait here.
 */
async function resultsOf(content: string): Promise<StoredDeclarationResult[]> {
  const { import: row } = await upload(content);
  return getDatabase().all<StoredDeclarationResult>(
    'SELECT * FROM d394_verificari WHERE import_id = ? ORDER BY id',
    [row.id],
  );
}

const brief = (results: Pick<StoredDeclarationResult, 'cod_regula' | 'status' | 'detalii'>[]) =>
  results.map(({ cod_regula, status, detalii }) => `${cod_regula} ${status}: ${detalii}`);

describe('the partners of a D394', () => {
  const inactive = firmNamed('Metal Global Impex SRL').code;

  it('are judged as of the first and the last day of its month', async () => {
    const results = await resultsOf(
      d394({
        operations: [
          { tip: 'A', cuiP: `RO${inactive}`, denP: 'Metal Global', baza: 100.1, tva: 19 },
          { tip: 'L', cuiP: inactive, denP: 'Metal', baza: 200.2, tva: 38 },
          { tip: 'V', cuiP: left, denP: 'Ieșită', baza: 1000, tva: 0 },
          { tip: 'A', cuiP: cashVat, denP: 'La Încasare', baza: 500, tva: 95 },
          { tip: 'AI', cuiP: usual, denP: 'La Facturare', baza: 300, tva: 57 },
          { tip: 'A', cuiP: companyCode(7_999_999), denP: 'Nimeni SRL', baza: 50, tva: 9.5 },
          // None of these can be looked up.
          { tip: 'L', cuiP: '1800101123456', tip_partener: 2 },
          { tip: 'L', cuiP: 'DE811569869', tip_partener: 1 },
          { tip: 'L', cuiP: 'ID-7', tip_partener: 2 },
          { tip: 'L', cuiP: companyCode(7_000_009), tip_partener: 4 },
        ],
      }),
    );
    // Ten operations lead to five codes per question: the inactive firm is asked about once
    // although it appears with and without RO, and the last four are left out. The second question
    // repeats the same five for the end of the month.
    expect(
      anaf.asked.map(({ body }) => (JSON.parse(body) as { data: string }[]).map(({ data }) => data)),
    ).toEqual([Array(5).fill('2025-03-01'), Array(5).fill('2025-03-31')]);
    // One partner may break several rules. The inactive firm gets 001 for its state and 002 for
    // the purchase, and the one who left on 12 March gets 007 for leaving and 006 for the reverse
    // charge sale. The summary comes last and has no states.
    expect(
      results.map(({ cod_regula, status, stare_declaratie, stare_anaf }) =>
        [cod_regula, status, stare_declaratie, stare_anaf].join(' | '),
      ),
    ).toEqual([
      'D394-001 | eroare | Plătitor TVA | Inactiv din 05.10.2023, Neplătitor TVA din 05.10.2023',
      'D394-002 | eroare | Plătitor TVA | Inactiv din 05.10.2023, Neplătitor TVA din 05.10.2023',
      'D394-007 | avertisment | Plătitor TVA | Neplătitor TVA din 12.03.2025',
      'D394-006 | avertisment | Plătitor TVA | Neplătitor TVA din 12.03.2025',
      'D394-008 | avertisment | Plătitor TVA | Plătitor TVA la încasare din 10.03.2025',
      'D394-009 | avertisment | Plătitor TVA la încasare | Plătitor TVA, TVA la facturare',
      'D394-005 | eroare | Plătitor TVA | Radiat / Inexistent',
      'D394-SUM | info |  | ',
    ]);
    // The purchase and the sale are joined under one partner: 100.1 + 200.2 = 300.3 and 19 + 38 =
    // 57. The role names both sides, and the stored name is that of ANAF, not the one declared.
    expect(results[0]).toMatchObject({
      regula: 'Partener INACTIV: Metal Global',
      cui_partener: inactive,
      den_partener: 'METAL GLOBAL IMPEX SRL',
      tip_rol: 'Furnizor / Client',
      total_baza: 300.3,
      total_tva: 57,
      detalii:
        `CUI ${inactive} (METAL GLOBAL IMPEX SRL) — INACTIV toată luna (01.03.2025 – 31.03.2025). ` +
        'Inactivat din 05.10.2023. 2 operațiuni, baza: 300,30 RON, TVA: 57,00 RON.',
    });
    // Only the purchase; a partner who left during the month invoiced while he was registered.
    expect(results[1]?.detalii).toContain('1 operațiune, baza: 100,10 RON, TVA: 19,00 RON.');
    expect(results[3]?.detalii).toContain(
      'plătitor TVA la 01.03.2025, neplătitor la 31.03.2025. Apar vânzări cu taxare inversă (tip "V"): 1 operațiune, ' +
        'baza: 1.000,00 RON, TVA: 0,00 RON. ATENȚIE, SCHIMBARE ÎN CURSUL LUNII: Ieșit din evidența TVA pe 12.03.2025. ' +
        'Verificați dacă facturile sunt din perioada în care partenerul era plătitor de TVA.',
    );
    expect(results.at(-1)?.detalii).toBe(
      'Au fost verificați 5 parteneri la ANAF (din 5 cu CUI) la datele 01.03.2025 și 31.03.2025. 1 inactiv. ' +
        '1 radiat/inexistent. 1 neplătitor cu TVA dedus. 1 problemă de taxare inversă.',
    );
  });

  // The first declaration is for the current month, so its last day is replaced by today. The
  // second is for the same month a year ahead, where both days lie in the future and both become
  // today; the text then speaks of both dates, not of the whole month.
  it('are judged as of today while the period goes on', async () => {
    const today = romanianDate();
    const [year, month] = today.split('-').map(Number) as [number, number];
    const operations = [{ tip: 'A', cuiP: inactive, baza: 1 }];
    await resultsOf(d394({ an: year, luna: month, operations }));
    const [result] = await resultsOf(d394({ an: year + 1, luna: month, operations }));
    expect(anaf.asked.map(({ body }) => (JSON.parse(body) as { data: string }[])[0]?.data)).toEqual([
      `${today.slice(0, 7)}-01`,
      today,
      today,
      today,
    ]);
    expect(result?.detalii).toContain('INACTIV la ambele date');
  });

  // A firm struck off in April is no matter for March, a warning for April, when the invoice may
  // precede the date, and an error for May. Month 0 is a May declaration whose partner ANAF does
  // not know, so the date is missing and the error becomes a warning.
  test.each([
    // Struck off on 13 April 2022.
    [3, []],
    [4, ['D394-ONRC-001 avertisment Este în această stare din 13.04.2022, în cursul lunii']],
    [5, ['D394-ONRC-001 eroare ']],
    [0, ['D394-ONRC-001 avertisment Nu se știe de când este în această stare']],
  ])('struck off are blamed for what they invoiced later: month %i', async (month, expected) => {
    settings.onrc.configured = true;
    const known = anaf.firms;
    const { code } = firmNamed('Rapid Construct Sud SRL');
    // Replaces the list and leaves the old one untouched, so that it can be put back after the
    // upload. This has to happen here, because the firms are not reset between tests.
    if (month === 0) anaf.firms = known.filter((firm) => firm.code !== code);
    const operations = [{ tip: 'L', cuiP: code, baza: 10, tva: 1.9 }];
    const results = await resultsOf(d394({ an: 2022, luna: month || 5, operations }));
    anaf.firms = known;
    const found = results.filter(({ cod_regula }) => cod_regula?.includes('ONRC'));
    expect(
      found.map(({ cod_regula, status, detalii }) => {
        // Picks out the reason for the doubt, up to the advice that follows it. A result without
        // one gives an empty text, which is why the expected error for May ends in a space.
        const [, doubt = ''] =
          /(Este în această stare din.*|Nu se știe.*): verificați/.exec(detalii ?? '') ?? [];
        return `${cod_regula} ${status} ${doubt}`;
      }),
    ).toEqual(expected);
  });

  it('are looked up in the trade register, with those who lead them', async () => {
    settings.onrc.configured = true;
    const [insolvent, struckOff, transport] = [
      'Nova Agro Cereale SRL',
      'Rapid Construct Sud SRL',
      'Vlad Transport Intern SRL',
    ].map((name) => firmNamed(name).code);
    // The declarant itself is a firm of the register, since common administrators can be found
    // only when his own are known.
    const results = await resultsOf(
      d394({
        cui: transport,
        operations: [
          { tip: 'A', cuiP: insolvent, baza: 100, tva: 19 },
          { tip: 'L', cuiP: struckOff, baza: 10, tva: 1.9 },
        ],
      }),
    );
    const ofRegisters = results.filter(({ cod_regula }) => /ONRC|AFIL/.test(cod_regula));
    expect(ofRegisters.map(({ cod_regula, status }) => `${cod_regula} ${status}`)).toEqual([
      'D394-ONRC-001I avertisment',
      'D394-ONRC-001 eroare',
      'D394-AFIL-001 avertisment',
      'D394-AFIL-SUM avertisment',
    ]);
    // The volume is that of the related partner alone, 100 and 19; the sale of 10 to the firm that
    // was struck off is not in it.
    expect(ofRegisters.at(-1)?.detalii).toBe(
      'Au fost verificați 2 parteneri. 1 are administrator comun cu firma declarantă. Volum total: bază 100,00 RON, ' +
        'TVA 19,00 RON.',
    );

    // Of a declarant whom the register does not know nobody can say that he shares no administrator.
    const ofStranger = await resultsOf(
      d394({ cui: usual, operations: [{ tip: 'A', cuiP: transport, baza: 100, tva: 19 }] }),
    );
    expect(ofStranger.filter(({ cod_regula }) => cod_regula.includes('AFIL'))).toMatchObject([
      {
        status: 'info',
        regula: 'Părți afiliate neverificate: administratorii firmei declarante nu sunt cunoscuți',
      },
    ]);
  });

  // Each case ends in a single result that says why nothing was checked, and no summary follows
  // it. Partners who are all persons are merely noted, while missing operations or a missing month
  // give a warning.
  test.each([
    [
      'without operations',
      d394({ operations: [] }),
      ['D394-000 avertisment: Declarația 394 nu conține operațiuni (elemente op1).'],
    ],
    [
      'with persons only',
      d394({ operations: [{ cuiP: '1800101123456', tip_partener: 2 }] }),
      ['D394-000 info: Toți partenerii sunt persoane fizice sau nu au CUI valid.'],
    ],
    [
      'without a month',
      d394({ root: { luna: undefined } }),
      [
        'D394-ERR avertisment: Declarația nu spune luna și anul, deci partenerii nu au fost verificați la ANAF.',
      ],
    ],
  ])('ask nobody %s', async (_case, content, expected) => {
    expect(brief(await resultsOf(content))).toEqual(expected);
    expect(anaf.asked).toEqual([]);
  });

  // The day of leaving is no longer a registered one. Whoever left on 1 March was outside VAT for
  // the whole month, which is an error; one day later he was inside on the first day, which leaves
  // a warning.
  test.each([
    ['2025-03-01', ['D394-002 eroare']],
    ['2025-03-02', ['D394-007 avertisment']],
  ])('who left VAT on %s', async (to, expected) => {
    const known = anaf.firms;
    const supplier = { name: 'Ieșită SRL', code: companyCode(7_123_456), vat: { from: '2020-01-01', to } };
    anaf.firms = [...known, supplier];
    const results = await resultsOf(
      d394({ operations: [{ tip: 'A', cuiP: supplier.code, baza: 100, tva: 19 }] }),
    );
    anaf.firms = known;
    const codes = results.map(({ cod_regula, status }) => `${cod_regula} ${status}`);
    // Drops the summary, so that only the verdict on the supplier is compared.
    expect(codes.filter((code) => /D394-00/.test(code))).toEqual(expected);
  });

  // An error page is no answer about a firm. The two partners must therefore give neither a
  // missing firm nor the sentence that no problems were found.
  it('are never called missing while the tax authority is away, nor all well', async () => {
    anaf.fault = 'error page';
    const results = await resultsOf(d394());
    expect(results.map(({ cod_regula }) => cod_regula)).toEqual(['D394-ERR', 'D394-SUM']);
    expect(results[0]?.detalii).toContain('Nu s-au putut verifica 2 CUI-uri: ');
    expect(results[1]?.detalii).toBe(
      'Nu a fost verificat niciun partener la ANAF (din 2 cu CUI) la datele 01.03.2025 și 31.03.2025.',
    );
  });

  it('are checked some thousand at a time, in one run with one summary', async () => {
    // Enough for more than one portion: 5,000 partners and then 150.
    const partners = Array.from({ length: 5150 }, (_, i) => ({ tip: 'A', cuiP: companyCode(8_000_000 + i) }));
    // The first partner's other purchase stands at the end of the file.
    const content = d394({ operations: [...partners, { tip: 'A', cuiP: partners[0]?.cuiP }] });
    const { timeScale } = settings.outside;
    // Shared by the whole process and not reset between tests, so it is put back right after the
    // upload, before anything is compared.
    settings.outside.timeScale = 0.001;
    const results = await resultsOf(content);
    settings.outside.timeScale = timeScale;
    const days = anaf.asked.map(({ body }) => (JSON.parse(body) as { data: string }[])[0]?.data.slice(-2));
    // With 100 codes to a question the first portion takes 50 questions for the first day and 50
    // for the last, and only then does the second portion take 2 and 2.
    expect(days.join(' ')).toBe(
      [50, 2]
        .map((calls) => `${'01 '.repeat(calls)}${'31 '.repeat(calls)}`)
        .join('')
        .trim(),
    );
    // The results keep the order of the file across the portions; the single null at the end is
    // the summary, which has no partner.
    expect(results.map(({ cui_partener }) => cui_partener)).toEqual([
      ...partners.map(({ cuiP }) => cuiP),
      null,
    ]);
    // The second purchase lies beyond the first portion and is counted all the same, so the sums
    // of a partner have to be made over the whole file before it is divided.
    expect(results[0]?.detalii).toMatch(/\. 2 operațiuni, baza totală: 6\.000,00 RON\.$/);
    expect(results.at(-1)?.detalii).toContain(
      'Au fost verificați 5.150 de parteneri la ANAF (din 5.150 cu CUI)',
    );

    // Three questions in a row fail, 100 codes each, and the run stops asking. The other 5,150 -
    // 300 = 4,850 partners are reported as not asked, in one result and not one by one.
    Object.assign(anaf, { fault: 'closed', asked: [] });
    expect(brief(await resultsOf(content))).toEqual([
      expect.stringContaining('Nu s-au putut verifica 300 de CUI-uri: ANAF nu răspunde.'),
      expect.stringContaining(
        'Nu s-au putut verifica 4.850 de CUI-uri: ANAF nu a răspuns de trei ori la rând',
      ),
      expect.stringContaining('Nu a fost verificat niciun partener'),
    ]);
    expect(anaf.asked).toHaveLength(3);
  });

  // Each case sets one more operation beside a partner without problems, so whatever the summary
  // says beyond that comes from the second operation.
  it('are said to be faultless only if all of them were asked and nothing was found', async () => {
    const summaryOf = async (operation: Record<string, string | undefined>, root = {}) =>
      (await resultsOf(d394({ root, operations: [{ cuiP: usual, tip: 'A' }, operation] }))).at(-1)?.detalii;
    expect(await summaryOf({ cuiP: usual })).toMatch(/Fără probleme detectate\.$/);
    // A warning alone: a supplier on cash VAT. To a firm that is on it itself it says nothing.
    const supplier = { cuiP: cashVat, tip: 'A' };
    expect(await summaryOf(supplier)).not.toContain('Fără probleme');
    expect(await summaryOf(supplier, { sistemTVA: 1 })).toContain('Fără probleme');
    // Sales to either are no fault of the declarant, but nobody may call them well.
    expect(await summaryOf({ cuiP: companyCode(7_654_321), tip: 'L' })).toMatch(
      /^Au fost verificați 2 parteneri la ANAF \(din 2 cu CUI\).*\. 1 radiat\/inexistent\.$/,
    );
    expect(await summaryOf({ cuiP: inactive, tip: 'L' })).toMatch(/ 1 inactiv\.$/);
    // A number that is no valid CUI and an empty code. Neither can be asked about, so the summary
    // names the partner instead of passing over him.
    for (const [cuiP, shown] of [
      ['12345678', 'Client 2 SRL (12345678)'],
      ['', 'Client 2 SRL (fără cod)'],
    ]) {
      // A string given to toMatch is looked for as it stands, so the brackets and dots in it need
      // no escaping.
      expect(await summaryOf({ cuiP })).toMatch(
        `Nu au putut fi verificați, fiindcă nu au un CUI valid: ${shown}.`,
      );
    }
  });

  // The firm left VAT on 12 March. It was outside for all of April, hence the error, whereas the
  // period of type S that ends in June still reaches back to its last registered days, hence just
  // the warning.
  it('may charge VAT for as long as they are registered, also within a quarter', async () => {
    const rulesOf = async (tip_D394: string, luna: number) =>
      (await resultsOf(d394({ luna, root: { tip_D394 }, operations: [{ tip: 'A', cuiP: left }] }))).map(
        ({ cod_regula }) => cod_regula,
      );
    expect(await rulesOf('L', 4)).toEqual(['D394-002', 'D394-SUM']);
    expect(await rulesOf('S', 6)).toEqual(['D394-007', 'D394-SUM']);
  });
});

describe('while many imports ask the tax authority, a small D394', () => {
  const colleagues = 12;

  // The two numbers are the least and the most questions of others that may come between the two
  // of the small declaration. With turns each of the 12 colleagues gets about one in between, give
  // or take 4; going first, it waits for 4 at most.
  it.each([
    ['that is uploaded by itself goes before them', verifyDeclaration, 0, 4],
    ['that came with an import takes turns with them', verifyWithin, colleagues - 4, colleagues + 4],
  ])('%s', async (_case, verify, least, most) => {
    const { import: row } = await upload(d394());
    // Forgets the questions of the upload itself, which has already checked this declaration once.
    anaf.asked = [];
    const enough = new AbortController();
    const partners = Array.from({ length: 2000 }, (_, i) => ({ supplier_id: companyCode(3_000_000 + i) }));
    // Each import runs under a caller of its own, since taking turns needs callers that can be
    // told apart.
    const imports = Array.from({ length: colleagues }, (_, i) =>
      asCaller(`colleague ${i}`, () =>
        asLongRun(
          () => checkSuppliers(partners, '2025-03-31', undefined, { skipSaftPrefix: true }),
          enough.signal,
        ),
      ),
    );
    // The colleagues have to be asking already when the small check begins, or it would have
    // nobody to overtake.
    await expect.poll(() => anaf.asked.length).toBeGreaterThan(1);
    await asCaller(row.user_id ?? 0, () => verify(row.id));
    // The imports have many more questions to ask, so they are broken off once the small check is
    // done. They end in a rejection, which allSettled takes in.
    enough.abort(new Refusal(400, 'enough'));
    await Promise.allSettled(imports);
    // It asks for the first and for the last day of its month.
    const isOwn = ({ body }: { body: string }) => body.includes(companyCode(1_000_000));
    // Counts what lies strictly between the first and the last own question: at places 5 and 18
    // there would be 18 - 5 - 1 = 12.
    const between = anaf.asked.findLastIndex(isOwn) - anaf.asked.findIndex(isOwn) - 1;
    expect(between).toBeGreaterThanOrEqual(least);
    expect(between).toBeLessThanOrEqual(most);
  });
});

it('the log is silent of a declaration that goes while it is checked, and names one whose check fails', async () => {
  // Also keeps the expected error out of the output of the test run.
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  const { importId, userId, filePath } = await importFixture(getDatabase(), auditFile());
  const path = `${filePath}.d394`;
  writeFileSync(path, d394());
  const declaration = await classifyDeclaration(path, 'd394.xml');
  const check = async (meanwhile: (id: number) => unknown) => {
    // The peer holds its answer until release is called, which gives a fixed moment in the middle
    // of the check at which to interfere.
    Object.assign(anaf, { fault: 'held', asked: [] });
    let id = 0;
    const onStored = (stored: number) => (id = stored);
    const owner = { userId, importId, time: '', onStored };
    const checked = processCompanion({ ...declaration, tip: 'D394', path }, owner);
    // Once the question has arrived the declaration is stored, so onStored has already filled in
    // the id that is handed on below.
    await expect.poll(() => anaf.asked.length).toBe(1);
    await meanwhile(id);
    anaf.release();
    await checked;
    return id;
  };
  // The results then have no declaration to belong to. That is what the owner asked for, so
  // processCompanion must neither reject nor log.
  await check(deleteDeclaration);
  expect(logged).not.toHaveBeenCalled();

  // The write is made to fail only after the declaration is stored and its check is waiting, so it
  // is the saving of the results that breaks. processCompanion still resolves; the log line with
  // the id is the sole trace.
  const id = await check(() =>
    vi.spyOn(getDatabase(), 'bulkInsert').mockRejectedValueOnce(new Error('away')),
  );
  expect(logged.mock.calls).toEqual([['[Declaration]', id, 'away']]);
  // Processing leaves the files to its caller, so both are removed here.
  for (const file of [filePath, path]) rmSync(file);
});

// The break comes either instead of the transaction, and the older declaration remains, or after
// its work is done but before the caller hears of it, and the newer one has taken its place. In
// both cases exactly one is left standing.
it.each([
  ['before it stands', ['older.xml'], () => Promise.reject(new Error('cut'))],
  ['as it begins to stand', ['newer.xml'], (store: () => Promise<unknown>) => store()],
])('one D394 stays where the connection breaks %s', async (_case, left, first) => {
  const db = getDatabase();
  const userId = await createUser(db);
  const path = join(testFolder, `${randomUUID()}.xml`);
  writeFileSync(path, d394());
  const store = async (name: string, time: string) =>
    storeCompanion({ ...(await classifyDeclaration(path, name)), tip: 'D394', path }, 'D394', {
      userId,
      time,
    });
  await store('older.xml', '2025-04-01');
  // Bound before the spy goes in, so that the second case can still run the real transaction.
  const transaction = db.runTransaction.bind(db);
  // Applies to the next transaction alone. The error is thrown after the work has been carried
  // out, as when the reply to a commit is lost.
  vi.spyOn(db, 'runTransaction').mockImplementationOnce(async (work) => {
    await first(() => transaction(work));
    throw new Error('cut');
  });
  await expect(store('newer.xml', '2025-04-02')).rejects.toThrow('cut');
  const standing = "SELECT filename FROM d394_imports WHERE user_id = ? AND status = 'imported'";
  expect((await db.all<{ filename: string }>(standing, [userId])).map(({ filename }) => filename)).toEqual(
    left,
  );

  // What could not be deleted at once is tried later, when it may have been checked.
  await db.run("UPDATE d394_imports SET status = 'verified' WHERE user_id = ? AND status = 'imported'", [
    userId,
  ]);
  const verified = "SELECT id FROM d394_imports WHERE user_id = ? AND status = 'verified'";
  const kept = await db.get<{ id: number }>(verified, [userId]);
  // A verified declaration counts as standing just as an imported one does, so the late deletion
  // has to leave it alone.
  await deleteUnlessStanding(kept?.id ?? 0);
  expect(await db.get(verified, [userId])).toEqual(kept);
  // Without this the comparison above could hold for two missing rows.
  expect(kept).not.toBeNull();
});

describe('the partners of a D390', () => {
  // Six operations make four partners to ask about: the two of ATU78304611 are joined, while
  // 347182058 stays two partners because AT and DE are different countries. The one from GB has no
  // code that VIES could answer for.
  const file = d390({
    operations: [
      { tara: 'AT', codO: 'U78304611', denO: 'Altă Firmă GmbH', baza: 1000 },
      { tara: 'AT', codO: 'U78304611', denO: 'Altă Firmă GmbH', baza: 500.5 },
      { tara: 'AT', codO: '347182058', denO: 'Fals GmbH', baza: 40 },
      { tara: 'DE', codO: '347182058', denO: 'Muster GmbH', baza: 30 },
      { tara: 'IE', codO: '3884610QH', denO: 'Cloudport Ireland', baza: 20 },
      { tara: 'GB', codO: '123456789', denO: 'Britain Ltd', baza: 10 },
    ],
  });

  it('are asked about in VIES, by country and number; those that failed are asked again', async () => {
    vies.away = { IE: 'MS_UNAVAILABLE' };
    const { import: row, stats, verificari } = await upload(file);
    expect(stats).toMatchObject({ operatiuni: 6, luna: '3', an: '2025' });
    // The total is of results, not of partners: one error, two warnings and the summary, which is
    // neither of these and is stored as info.
    expect(verificari).toEqual({ total: 4, erori: 1, avertismente: 2, ok: 0 });
    expect(row).toMatchObject({ status: 'verified', errors_count: 1, warnings_count: 2, info_count: 1 });
    const history = await read<ViesReverifyResult['history']>(`/imports/${row.id}/vies-istoric`);
    // The invalid come first, then the failed, then the valid. The joined partner shows 2
    // operations and 1000 + 500.5 = 1500.5.
    expect(
      history.map((entry) => [entry.vat_complet, entry.status, entry.nr_operatiuni, entry.baza_totala]),
    ).toEqual([
      ['AT347182058', 'invalid', 1, 40],
      ['IE3884610QH', 'eroare', 1, 20],
      ['ATU78304611', 'valid', 2, 1500.5],
      ['DE347182058', 'valid', 1, 30],
    ]);
    // The partner whose question failed gets a warning and is left out of those checked, so the
    // summary says 3 of 4. The one from GB is named apart and is not in the 4.
    expect(brief(await read(`/imports/${row.id}/verificari`))).toEqual([
      'D390-001 eroare: Codul VAT AT347182058 (Fals GmbH) nu este valid conform VIES. 1 operațiune, baza totală: 40,00 RON.',
      'D390-ERR avertisment: Nu s-a putut verifica IE3884610QH: MS_UNAVAILABLE',
      'D390-002 avertisment: Numele din VIES "Feinkost Lindner GmbH" diferă de cel din declarație "Altă Firmă GmbH" ' +
        '(VAT: ATU78304611).',
      'D390-SUM info: Au fost verificați 3 parteneri la VIES (din 4 cu cod operator). 1 cu VAT invalid. ' +
        '1 eroare de comunicare. Nu pot fi verificați la VIES, fiindcă nu au un cod din UE: Britain Ltd (GB123456789).',
    ]);

    // The service is back, and the count of questions starts again, so that those of the second
    // check can be told from the first.
    Object.assign(vies, { away: {}, asked: [] });
    const path = `/api/d394/imports/${row.id}/vies-istoric/reverify-errors`;
    const again = (await server.ask('POST', path, { token })).body as ViesReverifyResult;
    expect(again).toMatchObject({ checked: 1, resolved: 1, stillError: 0 });
    expect(again.history.map((entry) => [entry.vat_complet, entry.status])).toEqual([
      ['AT347182058', 'invalid'],
      ['ATU78304611', 'valid'],
      ['IE3884610QH', 'valid'],
      ['DE347182058', 'valid'],
    ]);
    // One question for the one that failed; the partners already answered are not asked about
    // again.
    expect(vies.asked).toHaveLength(1);
    // The counts of the declaration follow the second check: the warning about the failed question
    // is gone, while the invalid code and the differing name remain.
    expect(await read(`/imports/${row.id}`)).toMatchObject({ errors_count: 1, warnings_count: 1 });
    // With nothing left that failed, a further request is no error. It reports zeros and returns
    // the history unchanged.
    const none = (await server.ask('POST', path, { token })).body;
    expect(none).toEqual({ checked: 0, resolved: 0, stillError: 0, history: again.history });
  });

  it('are checked some thousand at a time, in one run that gives a silent service up once', async () => {
    vies.fault = 'closed';
    const { timeScale } = settings.outside;
    settings.outside.timeScale = 0.001;
    const operations = Array.from({ length: 5150 }, (_, i) => ({ tara: 'AT', codO: `U${10_000_000 + i}` }));
    const { import: row, verificari } = await upload(d390({ operations }));
    settings.outside.timeScale = timeScale;
    // One warning for each of the 5,150 partners and one summary make 5,151.
    expect(verificari).toEqual({ total: 5151, erori: 0, avertismente: 5150, ok: 0 });
    // The silence of the service holds for the whole run: neither the other partners nor the
    // second portion start asking anew. Each partner still gets his entry in the history below.
    expect(vies.asked.length).toBeLessThan(20);
    expect(await read(`/imports/${row.id}/vies-istoric`)).toHaveLength(5150);
  });

  it('are said to be faultless only if VIES could be asked about all of them', async () => {
    // An empty country leaves just the German partner, which shows that he alone is faultless; any
    // other adds a second partner whose effect on the summary is being tested.
    const summaryOf = async (tara: string) => {
      const operations = [
        { tara: 'DE', codO: '347182058', denO: 'Kaffeetechnik Huber GmbH' },
        { tara, codO: '123456789', denO: 'Altul' },
      ];
      return (await resultsOf(d390({ operations: tara ? operations : operations.slice(0, 1) }))).at(-1)
        ?.detalii;
    };
    expect(await summaryOf('')).toMatch(/Fără probleme detectate\.$/);
    for (const tara of ['GB', 'RO']) expect(await summaryOf(tara)).toContain(`UE: Altul (${tara}123456789).`);
    // Greece, by the code of its addresses.
    expect(await summaryOf('GR')).toContain('Au fost verificați 2 parteneri');
  });

  it('fill the report, which fits its page', async () => {
    const { import: row } = await upload(file);
    // Stays in place for both PDFs below, so the width at the end is that of the widest text in
    // either of them.
    const drawn = watchPdfs();
    const reply = await fetch(`${server.base}/api/d394/imports/${row.id}/verificari/pdf?token=${token}`);
    expect(reply.headers.get('content-disposition')).toContain(
      'Verificare_D390_Exemplu_Fiii_SRL_03_2025.pdf',
    );
    expect(Buffer.from(await reply.arrayBuffer()).toString('latin1')).toMatch(/^%PDF/);
    const report = await fetch(`${server.base}/api/d394/imports/${row.id}/rapoarte/pdf?token=${token}`);
    expect(report.headers.get('content-disposition')).toContain('Raport_D390_Exemplu_Fiii_SRL_03_2025.pdf');
    const workbook = await fetch(`${server.base}/api/d394/imports/${row.id}/export?token=${token}`);
    expect(workbook.headers.get('content-type')).toContain('spreadsheetml');
    // A workbook is a ZIP archive, and those begin with PK.
    expect(Buffer.from(await workbook.arrayBuffer()).toString('latin1')).toMatch(/^PK/);
    const texts = drawn.texts.map(({ text }) => text);
    expect(texts).toContain('Istoric verificări VIES — parteneri D390 (4)');
    expect(texts).toContain('✗ Invalid');
    expect(Math.max(...drawn.texts.map(({ right }) => right))).toBeLessThan(802);
  });
});

describe('an uploaded declaration', () => {
  it('replaces the one of the same type, company and month once it has been read', async () => {
    const first = await upload(d394({ operations: [] }));
    const other = await upload(d390({ operations: [] }));
    const april = await upload(d394({ luna: 4, operations: [] }));
    // Refused with 400, yet it leaves a row behind that was not read; this row is used next.
    const refused = await send(d300());
    expect(refused).toEqual({
      status: 400,
      body: { error: 'Fișierul nu conține un element declaratie394 valid' },
    });
    // The list begins with the newest, so the first entry is the refused one. There is nothing in
    // it to check again, hence the 409.
    const [unread] = await read<DeclarationImport[]>('/imports');
    const again = await server.ask('POST', `/api/d394/imports/${unread?.id}/reverify`, { token });
    expect(again).toMatchObject({ status: 409, body: { error: expect.stringContaining('citit') } });
    const second = await upload(d394({ operations: [] }));
    const prefixed = await upload(d394({ cui: `RO${companyCode(1234567)}`, operations: [] }));
    const list = await read<DeclarationImport[]>('/imports');
    const idsOf = (...ones: UploadedDeclaration[]) => ones.map((one) => one.import.id);
    // The first declaration is gone, replaced by the second, while another type, another month and
    // the one under the prefixed code stand beside it. The refused upload replaced nothing and is
    // still listed as not verified.
    expect(list.filter(({ status }) => status === 'verified').map(({ id }) => id)).toEqual(
      idsOf(prefixed, second, april, other),
    );
    expect(list.filter(({ status }) => status !== 'verified')).toHaveLength(1);
    expect((await server.ask('GET', `/api/d394/imports/${first.import.id}`, { token })).status).toBe(404);
  });

  // Each of the ten replaces those before it while these may still be in their checks. None may
  // fail for that, and only one row is left at the end.
  it('that comes ten times at once stays once, and everybody gets its results', async () => {
    const uploads = await Promise.all(Array.from({ length: 10 }, () => send(d394())));
    expect(uploads.map(({ status }) => status)).toEqual(Array(10).fill(200));
    const list = await read<DeclarationImport[]>('/imports');
    expect(list).toMatchObject([{ status: 'verified' }]);
    const ids = uploads.map(({ body }) => (body as UploadedDeclaration).import.id);
    // Those whose own row was replaced can be given the one that stays. How many share it depends
    // on timing, so just more than one is asked for.
    expect(ids.filter((id) => id === list[0]?.id).length).toBeGreaterThan(1);
  });

  it('may be a PDF form; no file stays behind', async () => {
    expect((await send(pdfForm(d394({ operations: [] })), 'D394.pdf')).status).toBe(200);
    expect(await send(pdfForm(), 'D394.pdf')).toMatchObject({
      status: 400,
      body: { error: 'PDF-ul nu conține fișiere atașate (XML)' },
    });
    // A PDF without attachments is refused before a row is made for it, so the list holds the
    // first upload alone.
    expect(await read<DeclarationImport[]>('/imports')).toHaveLength(1);
    // The folder may not exist at all, which also means that no file was left in it.
    expect(existsSync(settings.uploadsDir) ? readdirSync(settings.uploadsDir) : []).toEqual([]);
  });

  it('that is nothing but elements within elements costs nobody else anything', async () => {
    // 15 million characters that are all alike and so shrink to almost nothing when packed. The
    // text below repeats itself less, gets past that limit and is stopped by the depth of its
    // elements, as the two messages show.
    const nested = '<x>'.repeat(5_000_000);
    // Packed as no real form can be, and as one could.
    const varied = Array.from({ length: 500_000 }, (_none, i) => `<x a="${i}">`).join('');
    // Taken once both texts exist, so the growth measured is what the two uploads cost.
    const before = process.memoryUsage().rss;
    for (const [content, error] of [
      [nested, 'niciunul nu este XML valid'],
      [varied, 'pe prea multe niveluri'],
    ] as const) {
      expect(await send(pdfForm(`<declaratie390 an="2025" luna="3">${content}`), 'D390.pdf')).toEqual({
        status: 400,
        body: { error: expect.stringContaining(error) },
      });
    }
    expect(process.memoryUsage().rss - before).toBeLessThan(500e6);
  });

  // The refused D300 leaves a declaration that was not checked and so has no results. In the
  // report this must not read like a check that found nothing.
  it('is not called faultless when its checks never ended', async () => {
    await send(d300());
    const [unread] = await read<DeclarationImport[]>('/imports');
    const drawn = watchPdfs();
    await fetch(`${server.base}/api/d394/imports/${unread?.id}/verificari/pdf?token=${token}`);
    const texts = drawn.texts.map(({ text }) => text).join('\n');
    expect(texts).toContain('Verificarea declarației nu s-a finalizat.');
    expect(texts).not.toContain('Nicio problemă');
  });

  it('is for its owner alone', async () => {
    const { import: row } = await upload(d394({ operations: [] }));
    const stranger = generateToken({
      id: await createUser(getDatabase()),
      email: 'alt@exemplu.ro',
      role: 'user',
    });
    for (const [method, path] of [
      ['GET', ''],
      ['GET', '/operatiuni'],
      ['GET', '/verificari'],
      ['GET', '/verificari/pdf'],
      ['GET', '/export'],
      ['GET', '/vies-istoric'],
      ['POST', '/vies-istoric/reverify-errors'],
      ['POST', '/reverify'],
    ] as const) {
      const reply = await server.ask(method, `/api/d394/imports/${row.id}${path}`, { token: stranger });
      // The path is compared along with the status, so that a failure tells which route answered.
      expect([path, reply.status]).toEqual([path, 404]);
    }
    const path = `/api/d394/imports/${row.id}`;
    // Deleting what belongs to somebody else is answered like a success but removes nothing, as
    // the next request by the owner shows.
    expect((await server.ask('DELETE', path, { token: stranger })).body).toEqual({ success: true });
    expect((await server.ask('GET', path, { token })).status).toBe(200);
    await server.ask('DELETE', path, { token });
    expect((await server.ask('GET', path, { token })).status).toBe(404);
    // The check looks the declaration up anew by its id, so one that was deleted in the meantime
    // ends in this refusal.
    await expect(verifyDeclaration(row.id)).rejects.toThrow('Import D394 negăsit');
  });
});
