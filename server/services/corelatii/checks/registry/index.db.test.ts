/*
 * Judges the registry checks by importing invented books into a database and comparing the rows
 * the checks write. Local peers answer for the tax authority, VIES and the trade register; they
 * start once and are shared, so beforeEach clears their faults and the questions they recorded. A
 * test builds books with dealing, abroad or a fixture, then said imports them, starts a run and
 * awaits the given checks on it in order. Whatever a test changes beyond what beforeEach resets,
 * such as the register's states or anaf.firms, it has to put back itself.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { companyCode, emptyBooks, type AuditFile } from '../../../../../test/fixtures/auditFile.ts';
import { asRow } from '../../../../../test/fixtures/checkResults.ts';
import { firmNamed, firms } from '../../../../../test/fixtures/firms.ts';
import { importFixture } from '../../../../../test/fixtures/importFixture.ts';
import { soundFile } from '../../../../../test/fixtures/soundBooks/index.ts';
import { waysToWrite } from '../../../../../test/fixtures/waysToWrite.ts';
import { startAnaf } from '../../../../../test/peers/anaf.ts';
import { startVies } from '../../../../../test/peers/vies.ts';
import { startTradeRegister } from '../../../../../test/setup/tradeRegister.ts';
import { romanianDate } from '../../../../../contract/calendar.ts';
import { getDatabase } from '../../../../config/database.ts';
import { settings } from '../../../../config/settings.ts';
import { getOnrcPool } from '../../../../config/tradeRegister.ts';
import { migrate } from '../../../../migrate/index.ts';
import { startRun } from '../../run.ts';
import type { Check } from '../../runOrder.ts';
import { verifyAnomaliiAvansate } from '../anomalies/index.ts';
import { verifyAnafSuppliers } from './anafSuppliers.ts';
import { verifyCompanyTaxType } from './companyTaxType.ts';
import { verifyOnrcPartners } from './onrcPartners.ts';
import { verifyRelatedPartiesByAdministrator } from './relatedParties.ts';
import { verifyViesSuppliers } from './viesSuppliers.ts';

/**
 * Filled in beforeAll, so these can be read inside hooks and tests, but not while the describe
 * bodies are being collected.
 */
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let vies: Awaited<ReturnType<typeof startVies>>;
let register: Awaited<ReturnType<typeof startTradeRegister>>;

beforeAll(async () => {
  // The schema has to stand before a test imports books. The three peers do not wait for one
  // another, so they start together.
  await migrate();
  [anaf, vies, register] = await Promise.all([startAnaf(), startVies(), startTradeRegister()]);
});
beforeEach(() => {
  // The asked list starts empty for each test, which lets a test count exactly the questions it
  // caused. The peer's firms are left as they are: a test that adds one must take it out again.
  Object.assign(anaf, { fault: null, asked: [] });
  Object.assign(vies, { fault: null, asked: [], away: {} });
  // Set again each time because one test blanks the tax authority's address, and that would
  // otherwise silence the tests after it.
  Object.assign(settings.outside, { anaf: anaf.url, vies: vies.url });
  // The last test of the register switches this off. Its remoteUrl is not restored here, so that
  // test clears it on its own.
  settings.onrc.configured = true;
});
afterAll(() => Promise.all([anaf.close(), vies.close(), register.close()]));

/** What the families say of a file, one after another as in a run. */
async function said(checks: Check[], file: AuditFile) {
  // Every call imports the file anew under its own id, so a test may change the same file object
  // and call again without mixing the results of the two runs.
  const { importId } = await importFixture(getDatabase(), file);
  const run = startRun(importId, 0.01);
  // Awaited one by one, not in parallel, because checks share the run: the trade register check
  // reads run.anafVatCuis and asks less when the codes are already there.
  for (const check of checks) await check(run);
  return [...run.results].map(asRow);
}

/** Of a firm that registries know, or of nobody. */
const codeOf = (name: string) =>
  firms.find((firm) => firm.name === name)?.code ?? companyCode(5_000_000 + name.length);
/**
 * A name outside the fixtures gets a code built from its length: this one has 14 characters, so
 * its base is 5,000,014. Two invented names of equal length would share a code, so use different
 * lengths when they must be different partners.
 */
const unknown = codeOf('Necunoscut SRL');

/** Books with an invoice of 1000 lei and its VAT from each of the firms, who are customers where told. */
function dealing(suppliers: string[], { customers = [] as string[], cui = '', date = '2025-03-05' } = {}) {
  // Without a cui the fixture's own company keeps the books; the tests about common administrators
  // pass one to choose whose partners are judged.
  const file = emptyBooks(cui ? { cui } : {});
  // The prefix 00 marks the code of a Romanian firm in these books, so the checks must strip it
  // before they compare codes with a registry.
  const idOf = (name: string) => `00${codeOf(name)}`;
  for (const supplier of suppliers) {
    // The first record has its own supplier_id and the second only another account, so one firm
    // stands twice among the suppliers and the checks have to merge the two by code.
    file.supplier(supplier, { registration_number: idOf(supplier), supplier_id: idOf(supplier) });
    // A second account of the same partner counts nothing twice.
    file.supplier(supplier, { registration_number: idOf(supplier), account_id: '408' });
    // The base of 1000 carries VAT of 190, the sum that later expectations quote. Each supplier
    // has an invoice with the same number F-1, so a number alone does not tell invoices apart.
    file.purchase({
      supplier,
      invoice_no: 'F-1',
      invoice_date: date,
      lines: [{ account_id: '628', amount: 1000 }],
    });
  }
  // A sale of 500 carries VAT of 95. A name given in both lists becomes supplier and customer
  // under one code, which is how the tests get a partner with two roles.
  for (const customer of customers) {
    file.customer(customer, { registration_number: idOf(customer), customer_id: idOf(customer) });
    file.sale({ customer, lines: [{ account_id: '704', amount: 500 }] });
  }
  return file;
}

describe('the tax authority about suppliers', () => {
  const check = [verifyAnafSuppliers];

  test('tells who is inactive, pays no VAT, or is not known', async () => {
    const [metal, delta, avram] = [
      'Metal Global Impex SRL',
      'Delta Trade Consult SRL',
      'Spații Birouri Avram SRL',
    ];
    // Four suppliers go in, yet the summary speaks of three checked: the one the authority does
    // not know gets ANAF-005 and is left out of that number. The first firm gets two rows, one for
    // being inactive and one for the VAT deducted.
    const rows = await said(check, dealing([metal, delta, avram, 'Necunoscut SRL']));
    const { code } = firmNamed(metal);
    expect(rows.map(([rule, status, title]) => [rule, status, title])).toEqual([
      ['ANAF-001', 'eroare', 'Furnizor INACTIV: METAL GLOBAL IMPEX SRL'],
      ['ANAF-002', 'eroare', 'TVA dedus de la furnizor neînregistrat TVA: METAL GLOBAL IMPEX SRL'],
      ['ANAF-002', 'eroare', 'TVA dedus de la furnizor neînregistrat TVA: DELTA TRADE CONSULT SRL'],
      ['ANAF-003', 'info', 'Furnizor cu TVA la încasare: SPATII BIROURI AVRAM SRL'],
      ['ANAF-005', 'avertisment', 'Furnizor negăsit la ANAF: Necunoscut SRL'],
      ['ANAF-SUM', 'eroare', '3 furnizori verificați la ANAF'],
    ]);
    // The inactivity dates from 05.10.2023 and the invoice from 05.03.2025, so the invoice falls
    // after it and is named in the details.
    expect(rows[0]?.[3]).toBe(
      `CUI ${code} (METAL GLOBAL IMPEX SRL) este INACTIV fiscal din 05.10.2023. ` +
        'Facturile de la furnizori inactivi nu sunt deductibile fiscal. ' +
        'Factura F-1 (05.03.2025) este emisă la/după această dată.',
    );
    // After the details come the two amounts of the row, here 0 and 190. Rows without amounts end
    // at the details.
    expect(rows[2]?.slice(3)).toEqual([
      expect.stringContaining(
        'NU este plătitor de TVA la data 31.03.2025 (cod anulat la 01.07.2024). Factura F-1 cu TVA total 190,00 RON',
      ),
      0,
      190,
    ]);
    expect(rows[5]?.[3]).toBe('Verificat 3 furnizori unici la data 31.03.2025. 1 cu TVA la încasare.');
    // Four codes, once each, as of the last day of the month.
    expect(
      anaf.asked.map(({ body }) => (JSON.parse(body) as { data: string }[]).map(({ data }) => data)),
    ).toEqual([Array(4).fill('2025-03-31')]);
  });

  test('says nothing of invoices from before, nor of VAT that is not deducted or compensates farmers', async () => {
    // The invoice is one day older than the inactivity of 05.10.2023. Both the inactive row and
    // the VAT row disappear, so the invoice's own date decides, although the authority is still
    // asked as of the end of March.
    const before = await said(check, dealing(['Metal Global Impex SRL'], { date: '2023-10-04' }));
    expect(before).toEqual([
      ['ANAF-SUM', 'ok', '1 furnizor verificat la ANAF', 'Verificat 1 furnizor unic la data 31.03.2025.'],
    ]);
    for (const code of ['350104', '308301']) {
      // The same supplier gives ANAF-002 in the first test; here only the tax code on the lines
      // differs, and that alone must leave just the summary.
      const file = dealing(['Delta Trade Consult SRL']);
      for (const { lines } of file.purchases) for (const line of lines) line.tax_code = code;
      expect((await said(check, file)).map(([rule]) => rule)).toEqual(['ANAF-SUM']);
    }
  });

  test.each(['VAT as a line of its own', 'VAT beside the lines and as one, which repeats it as its tax'])(
    'counts the VAT that was deducted once: %s',
    async (way) => {
      // The plain result is taken before the books are rewritten in place, and the rewritten books
      // must give equal rows. If the VAT were counted from both the line and its repetition, the
      // total would no longer be 190.
      const file = dealing(['Delta Trade Consult SRL']);
      const plain = await said(check, file);
      expect(plain[0]?.[3]).toContain('cu TVA total 190,00 RON');
      // The names in the table have to be keys of waysToWrite; an absent name would leave the file
      // as it was.
      waysToWrite[way]?.(file);
      expect(await said(check, file)).toEqual(plain);
    },
  );

  test('asks as of today while the period goes on', async () => {
    const file = dealing(['Metal Global Impex SRL']);
    const { importId } = await importFixture(getDatabase(), file);
    // Moves the end of the period far into the future after the import and before the run starts.
    // That is why this test takes the steps of said by hand: said leaves no gap between importing
    // and starting.
    await getDatabase().run('UPDATE imports SET period_end_year = 2999 WHERE id = ?', [importId]);
    await verifyAnafSuppliers(startRun(importId, 0.01));
    // One request with one code, dated today in Romania and not at the end of the period, which
    // has not come yet.
    expect(anaf.asked.map(({ body }) => JSON.parse(body) as { data: string }[])).toEqual([
      [expect.objectContaining({ data: romanianDate() })],
    ]);
  });

  test('a failure is told, and no service is no row', async () => {
    // One warning stands for the whole failed question: no supplier is called unknown and no
    // summary follows.
    anaf.fault = 'error page';
    expect((await said(check, dealing(['Nimeni SRL']))).map(([rule, status]) => [rule, status])).toEqual([
      ['ANAF-ERR', 'avertisment'],
    ]);
    settings.outside.anaf = '';
    // Both checks have to stay silent, without even an error row. The address comes back in the
    // next beforeEach.
    expect(await said([...check, verifyCompanyTaxType], dealing(['Necunoscut SRL']))).toEqual([]);
  });
});

describe('the company itself', () => {
  const own = firmNamed('Tâmplăria Făget SRL').code;
  // Keeps the rule, status and title of the first row only. It answers undefined when the check
  // wrote no row, which is what the last case of the table expects.
  const typeOf = async (company_tax_type: string, cui = own) => {
    const [row] = await said([verifyCompanyTaxType], emptyBooks({ company_tax_type, cui }));
    return row?.slice(0, 3);
  };

  // Each case holds the declared type, the company's code and the expected row. The first three
  // use one company, so only the declaration changes the verdict: 100010 is right, 100040 is wrong
  // and the row names 100010 instead, and 100060 is not a known type.
  test.each([
    ['100010', own, ['TAXTYPE-003', 'ok', 'TaxType companie corect: 100010']],
    ['100040', own, ['TAXTYPE-004', 'eroare', 'TaxType companie incorect: 100040 → ar trebui 100010']],
    ['100060', own, ['TAXTYPE-001', 'avertisment', 'TaxType necunoscut în SAF-T: 100060']],
    ['100010', unknown, ['TAXTYPE-002', 'avertisment', `CUI companie ${unknown} negăsit la ANAF`]],
    // Cancelled at its own wish, and never registered.
    [
      '100050',
      firmNamed('Delta Trade Consult SRL').code,
      ['TAXTYPE-003', 'ok', 'TaxType companie corect: 100050'],
    ],
    [
      '100010',
      firmNamed('Stan Media Online SRL').code,
      ['TAXTYPE-004', 'eroare', 'TaxType companie incorect: 100010'],
    ],
    ['', own, undefined],
  ])('declares %s', async (type, cui, row) => expect(await typeOf(type, cui)).toEqual(row));

  // A closed connection must give TAXTYPE-ERR and not TAXTYPE-002, because a service that did not
  // answer has not said that the company is unknown.
  test('is not judged by a service that fails', async () => {
    anaf.fault = 'closed';
    expect(await typeOf('100010', codeOf('Nimeni SRL'))).toEqual([
      'TAXTYPE-ERR',
      'avertisment',
      'Eroare la verificarea TaxType ANAF',
    ]);
  });
});

describe('the trade register', () => {
  const [struckOff, insolvent, sound] = [
    'Rapid Construct Sud SRL',
    'Nova Agro Cereale SRL',
    'Auto Feleac SA',
  ];

  test('tells who is out of business, and who does not exist', async () => {
    const file = dealing([struckOff, sound, 'Necunoscut SRL'], { customers: [insolvent, sound] });
    // Five mentions make four partners, since the sound firm is both supplier and customer: three
    // are found and one is missing.
    const rows = await said([verifyOnrcPartners], file);
    const { code } = firmNamed(insolvent);
    // Rows about states come first and the missing partner after them, because the check asks the
    // tax authority about missing ones once the states are reported. Found partners appear under
    // the register's name in capitals, the missing one under the name from the books. The pattern
    // for the state spells ţ with a cedilla, as the register does, unlike the check's own words.
    expect(rows).toEqual([
      [
        'ONRC-002',
        'eroare',
        'Partener RADIAT/DIZOLVAT/LICHIDARE: RAPID CONSTRUCT SUD SRL',
        expect.any(String),
      ],
      [
        'ONRC-002I',
        'avertisment',
        'Partener în INSOLVENȚĂ / REORGANIZARE: NOVA AGRO CEREALE SRL',
        expect.stringMatching(
          `^CUI ${code} \\(NOVA AGRO CEREALE SRL, client\\) — stare ONRC: ".*insolvenţ.*"\\. `,
        ),
      ],
      [
        'ONRC-001',
        'avertisment',
        'Partener inexistent în ONRC: Necunoscut SRL',
        `CUI ${unknown} (Necunoscut SRL, furnizor) nu a fost găsit în baza locală ONRC și nu figurează ca înregistrat ` +
          'în scopuri de TVA la ANAF. Posibil partener nou neimportat încă, CUI invalid sau persoană fizică.',
      ],
      [
        'ONRC-SUM',
        'eroare',
        '4 parteneri verificați la ONRC',
        'Verificat 4 CUI-uri în baza ONRC (găsite: 3, negăsite: 1). 1 partener în stare radiată/dizolvată. ' +
          '1 partener în insolvență/reorganizare.',
      ],
    ]);
  });

  test('lets a partner move to another county', async () => {
    const pool = getOnrcPool();
    // States are filed under the registration number and not the company code, so the number is
    // looked up first.
    const [{ number } = {}] = await pool.all<{ number: string }>(
      'SELECT cod_inmatriculare AS number FROM onrc_firme WHERE cui = ?',
      [codeOf(sound)],
    );
    const become = async (...states: number[]) => {
      // Old states go first, so that the firm has exactly the ones listed and each step starts
      // clean of the step before.
      await pool.run('DELETE FROM onrc_stari_firma WHERE cod_inmatriculare = ?', [number ?? '']);
      for (const state of states) {
        await pool.run('INSERT INTO onrc_stari_firma (cod_inmatriculare, cod) VALUES (?, ?)', [
          number ?? '',
          state,
        ]);
      }
    };
    const rules = async () => (await said([verifyOnrcPartners], dealing([sound]))).map(([rule]) => rule);
    // This pair of states must count as no problem, leaving only the summary. Adding 1107 to the
    // same pair must bring up the insolvency, so the first two may not hide it.
    await become(1053, 1084);
    expect(await rules()).toEqual(['ONRC-SUM']);
    await become(1053, 1084, 1107);
    expect(await rules()).toEqual(['ONRC-002I', 'ONRC-SUM']);
    // The register is shared and beforeEach does not restore it. Later tests use this firm as one
    // in good standing.
    await become(1048);
  });

  test('need not know associations and VAT payers, and nobody is accused while nobody answers', async () => {
    // Takes the details of the ONRC rows alone, since some calls also run the tax authority's
    // check, whose rows do not matter here.
    const details = async (checks: Check[], name: string) =>
      (await said(checks, dealing([name])))
        .filter(([rule]) => String(rule).startsWith('ONRC'))
        .map((row) => row[3]);
    // The word for an association in the name is enough: the partner is in no register, yet it
    // gets no ONRC-001 and is only mentioned in the summary.
    expect(await details([verifyOnrcPartners], 'Necunoscut - Asociația')).toEqual([
      expect.stringContaining('1 entitate exclusă'),
    ]);
    // Makes the unknown code a VAT payer at the tax authority while it stays absent from the trade
    // register, as a foreign firm's branch would be.
    anaf.firms = [...anaf.firms, { name: 'Branch Co', code: unknown, vat: { from: '2020-01-01' } }];
    expect(await details([verifyOnrcPartners], 'Necunoscut SRL')).toEqual([
      expect.stringContaining('1 entitate cu cod de TVA'),
    ]);
    // Cleared so that the count below covers just this run. With both checks together there is a
    // single question, because the second passes over codes that the run already knows as VAT
    // payers.
    anaf.asked = [];
    expect(await details([verifyAnafSuppliers, verifyOnrcPartners], 'Necunoscut SRL')).toHaveLength(1);
    expect(anaf.asked).toHaveLength(1);
    // Takes the added firm out again. With the service failing, the partner is still reported as
    // missing, but the sentence ends after the register: nothing may be said about VAT that nobody
    // confirmed.
    anaf.firms = anaf.firms.slice(0, -1);
    anaf.fault = 'error page';
    expect((await details([verifyOnrcPartners], 'Nimeni SRL'))[0]).toContain('în baza locală ONRC. Posibil');
  });

  test('finds who is led by the same people', async () => {
    const [own, holding] = ['Someș Proiect SRL', 'Someș Holding SRL'];
    const cui = firmNamed(own).code;
    // The company stands among its own suppliers here. It counts as one of the three partners
    // checked, but must not be reported as affiliated with itself.
    const rows = await said(
      [verifyRelatedPartiesByAdministrator],
      dealing([holding, sound, own], { customers: [holding], cui }),
    );
    // The holding is supplier and customer, yet gives one row. Its amount is 1000 + 500 = 1500,
    // the bases of both invoices without the 190 and 95 of VAT.
    expect(rows).toEqual([
      [
        'AFIL-001',
        'avertisment',
        'Tranzacții cu parte afiliată: SOMES HOLDING SRL',
        expect.stringContaining(
          'SABAU GHEORGHE. Furnizor: 1 factură, bază 1.000,00 RON, TVA 190,00 RON | Client: 1 factură, bază 500,00 RON, TVA 95,00 RON. ',
        ),
        null,
        1500,
      ],
      [
        'AFIL-SUM',
        'avertisment',
        '1 partener afiliat detectat',
        expect.stringContaining('Verificat 3 parteneri. Cu administrator comun: 1 ('),
        null,
        1500,
      ],
    ]);
    // Without a common administrator AFIL-OK takes the place of the summary.
    const others = await said([verifyRelatedPartiesByAdministrator], dealing([sound], { cui }));
    expect(others.map(([rule, status]) => [rule, status])).toEqual([['AFIL-OK', 'ok']]);
    // His own sole trade, and somebody whom the register does not know.
    const apiary = firmNamed('Apicultura Blaj SRL').code;
    const trade = await said(
      [verifyRelatedPartiesByAdministrator],
      dealing(['Crăciun Matei PFA', 'Necunoscut SRL'], { cui: apiary }),
    );
    expect(trade.map(([rule, , title]) => [rule, title])).toEqual([
      ['AFIL-001', 'Tranzacții cu parte afiliată: CRACIUN MATEI PFA'],
      ['AFIL-SUM', '1 partener afiliat detectat'],
    ]);
    // Two partners were given, but only the one found in the register counts as checked; the other
    // is mentioned apart, so its silence is not read as a clean result.
    expect(trade[1]?.[3]).toMatch(/^Verificat 1 partener\..* 1 partener neverificat: registrul comerțului/);
    // Some files write the company's code with zeros; of one that is not registered nobody knows who leads it.
    const leads = async (code: string) => {
      const file = dealing([holding], { cui: code });
      return (await said([verifyRelatedPartiesByAdministrator], file)).map(([rule, status]) => [
        rule,
        status,
      ]);
    };
    expect((await leads(`RO ${cui.padStart(10, '0')}`))[0]).toEqual(['AFIL-001', 'avertisment']);
    // Only a remark, since nothing broke: the register answered but has no such company. The last
    // test of this group expects a warning under the same rule when the register cannot be
    // reached.
    expect(await leads(unknown)).toEqual([['AFIL-ERR', 'info']]);
  });

  test('tells of a young supplier on whom a refund of VAT rests', async () => {
    const refundIn = async (month: string, supplier: string) => {
      const file = dealing([supplier]);
      // Raises the purchases and the VAT to be recovered in account 4424 high enough for RMB-001
      // to speak, so the supplier's age is what decides its status.
      for (const { lines } of file.purchases) for (const line of lines) line.amount = 200_000;
      file.account('4424', { closing_debit_balance: 80_000 });
      // Only Date is faked. Timers stay real, because the database and the peers are still awaited
      // while the clock stands at the tenth of the month.
      vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${month}-10T10:00:00Z`) });
      const rows = await said([verifyAnomaliiAvansate], file);
      vi.useRealTimers();
      return rows.find(([rule]) => rule === 'RMB-001');
    };
    // The same firm is used again below with another clock and the same invoice, so the difference
    // in status comes from its age today.
    expect((await refundIn('2025-05', sound))?.[1]).toBe('info');
    // Registered anew two months ago, in another county.
    expect((await refundIn('2021-05', 'Prahova Lemn SRL'))?.[1]).toBe('info');
    // From 05.12.2001 to 10.05.2002 five full months have passed, and the remark becomes a warning
    // that names the age.
    const young = await refundIn('2002-05', sound);
    expect(young?.[1]).toBe('avertisment');
    expect(young?.[3]).toContain(' Furnizorul dominant este înmatriculat de doar 5 luni (05.12.2001). ');
    expect(young?.[3]).toContain('furnizor dominant nou-înființat este profilul');
  });

  test('is asked only where there is one, and its failure is told', async () => {
    const checks = [verifyOnrcPartners, verifyRelatedPartiesByAdministrator];
    settings.onrc.configured = false;
    expect(await said(checks, dealing([sound]))).toEqual([]);
    // An address alone makes the checks try, although configured is still false. Nothing answers
    // there, so each of the two reports its own failure once.
    settings.onrc.remoteUrl = 'http://127.0.0.1:2';
    const rows = await said(checks, dealing([sound]));
    // Put back before the expectation, so a failed comparison does not leave the address behind
    // for other tests.
    settings.onrc.remoteUrl = null;
    expect(rows.map(([rule, status]) => [rule, status])).toEqual([
      ['ONRC-ERR', 'avertisment'],
      ['AFIL-ERR', 'avertisment'],
    ]);
  });
});

describe('VIES about suppliers from the Union', () => {
  // Builds one purchase of 100 for each partner. VAT is 0 unless given, and the code keeps its
  // country prefix. The ampersand in the invoice number is there to show whether the details are
  // escaped for HTML.
  const abroad = (partners: [code: string, name: string, tax_amount?: number, tax_code?: string][]) => {
    const file = emptyBooks();
    for (const [registration_number, name, tax_amount = 0, tax_code = '301101'] of partners) {
      file.supplier(name, { registration_number });
      file.purchase({
        supplier: name,
        invoice_no: 'R&D',
        lines: [{ account_id: '628', amount: 100, tax_amount, tax_code }],
      });
    }
    return file;
  };

  test('tells whose number is not valid, or is another firm', async () => {
    const rows = await said(
      [verifyViesSuppliers],
      abroad([
        ['DE999999999', 'Falsch & Söhne', 19],
        ['01FR11111111111', 'Rien SARL'],
        ['ATU78304611', 'Feinkost Lindner'],
        ['IE3884610QH', 'Altcineva SRL'],
        ['RO12345674', 'Român SRL'],
      ]),
    );
    // Five partners, but three rows and a summary: the German number is invalid with VAT deducted,
    // the French one invalid without VAT, the Irish one belongs to another name. The valid
    // Austrian and the Romanian supplier give no row. Sorting leaves the order of the rows free.
    expect(rows.map(([rule, status]) => [rule, status]).sort()).toEqual([
      ['VIES-001', 'avertisment'],
      ['VIES-002', 'eroare'],
      ['VIES-003', 'info'],
      ['VIES-SUM', 'eroare'],
    ]);
    // The title keeps the plain ampersand while the details hold it as an entity, since details
    // are markup and the title is text.
    expect(rows.find(([rule]) => rule === 'VIES-002')?.slice(2)).toEqual([
      'VAT invalid UE cu TVA dedus: Falsch & Söhne',
      'DE999999999 (Falsch &amp; Söhne) NU are VAT valid în VIES. Factura R&amp;D cu TVA total 19,00 RON. ' +
        'TVA-ul nu este deductibil.',
      0,
      19,
    ]);
    expect(rows.at(-1)?.[3]).toContain('<li><strong>DE999999999</strong> — Falsch &amp; Söhne</li>');
  });

  // The tax code marks VAT the buyer worked out himself, so the invalid number stays VIES-001
  // whether the invoice states 19 or 0, and no amount is attached to the row.
  test.each([19, 0])('finds no fault with VAT that the buyer worked out himself (%d)', async (stated) => {
    const [first] = await said([verifyViesSuppliers], abroad([['DE999999999', 'Falsch', stated, '300701']]));
    expect(first).toEqual([
      'VIES-001',
      'avertisment',
      'VAT invalid UE: Falsch',
      'DE999999999 (Falsch) NU are VAT valid în VIES. TVA-ul din facturile lui este calculat de ' +
        'dumneavoastră, prin taxare inversă.',
    ]);
  });

  test('calls nobody valid while a country is away', async () => {
    // Only this country fails while the service itself answers, so the supplier counts as a
    // communication error, neither valid nor invalid.
    vies.away = { DE: 'MS_UNAVAILABLE' };
    const rows = await said([verifyViesSuppliers], abroad([['DE347182058', 'Kaffee']]));
    expect(rows).toEqual([
      [
        'VIES-ERR',
        'avertisment',
        'VIES indisponibil: Kaffee',
        expect.stringContaining('momentan indisponibil în VIES'),
      ],
      [
        'VIES-SUM',
        'avertisment',
        '0 furnizori UE verificați la VIES',
        expect.stringContaining('1 eroare de comunicare.'),
      ],
    ]);
    // With nobody checked, a sentence that all are valid would be true of an empty list and still
    // mislead.
    expect(rows[1]?.[3]).not.toContain('sunt valide');

    const file = abroad([
      ['DE347182058', 'Kaffee'],
      ['ATU78304611', 'Feinkost Lindner'],
    ]);
    // The first row is the error of the German supplier. The summary may count the one valid
    // number but must not speak of all.
    const [, summary] = await said([verifyViesSuppliers], file);
    expect(summary?.[3]).toContain('1 valid:');
    expect(summary?.[3]).not.toContain('Toate');
  });
});

test.each([
  ['trading', []],
  ['services', [['ANAF-003', 'Furnizor cu TVA la încasare: SPATII BIROURI AVRAM SRL']]],
] as const)('of the sound books of a %s company they say what is true', async (company, news) => {
  const rows = await said(
    [
      verifyAnafSuppliers,
      verifyCompanyTaxType,
      verifyViesSuppliers,
      verifyOnrcPartners,
      verifyRelatedPartiesByAdministrator,
    ],
    soundFile(company, '2025-08'),
  );
  // Sound books should leave only rows with status ok. The services company has one true remark
  // besides, about a supplier who applies VAT on collection.
  expect(rows.filter(([, status]) => status !== 'ok').map(([rule, , title]) => [rule, title])).toEqual(news);
});
