/*
 * Checks the two views that set the firms of an accountant side by side, sinteza-firme and
 * portofoliu, from imported books to the JSON or workbook that comes back. Each test signs up its
 * own person, imports files made by the fixtures and compares the figures derived from them.
 * Answers about firms come from a local ANAF peer, shared by the tests and steered through its
 * firms and fault fields. What a test sets there stays for the next one. Company codes are new for
 * each firm, so that an answer kept from an earlier test cannot slip in.
 */
import { read, utils } from '@e965/xlsx';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { FirmSynthesis, PortfolioClient } from '../../../contract/portfolio.ts';
import { auditFile, companyCode, credit, debit, emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { firmNamed } from '../../../test/fixtures/firms.ts';
import { fileKinds } from '../../../test/fixtures/fileKinds.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { person } from '../../../test/setup/person.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { startTradeRegister } from '../../../test/setup/tradeRegister.ts';
import { closeDatabase, getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { buildSintezaFirme } from '../../services/firms/sintezaFirme.ts';

let server: Awaited<ReturnType<typeof startTestServer>>;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
beforeAll(async () => {
  [server, anaf] = [await startTestServer(), await startAnaf([])];
  // From here on the server puts its ANAF questions to the local peer.
  settings.outside.anaf = anaf.url;
});
afterAll(() => Promise.all([closeDatabase(), anaf.close()]));
// No trade register is set up here.
beforeEach(() => void vi.spyOn(console, 'error').mockReturnValue());

/** A code that no test before has asked about: answers are kept for the day. */
let codes = 6_000_000;
const newCode = () => companyCode((codes += 137));

/**
 * Signs up a new person at each call, so that a test sees just the firms it has added. The files
 * of one add call are imported one after the other in the order given.
 */
async function accountant() {
  const { token, userId } = await person(server.base);
  const ask = async (path: string) => (await server.ask('GET', `/api/${path}`, { token })).body;
  return {
    token,
    userId,
    add: async (...files: ReturnType<typeof auditFile>[]) => {
      for (const file of files) await importFixture(getDatabase(), file, { userId });
    },
    firms: async () => ((await ask('sinteza-firme')) as { firme: FirmSynthesis[] }).firme,
    clients: async () => ((await ask('portofoliu')) as { clienti: PortfolioClient[] }).clienti,
    ask,
  };
}

test('the year of a firm up to its latest file', async () => {
  const { add, firms, userId, token } = await accountant();
  const cui = newCode();
  anaf.firms = [{ name: 'Exemplu SRL', code: cui, struckOff: '2025-02-03' }];
  const march = auditFile({ cui });
  march.post([debit('641', 800), credit('421', 800)]);
  march.post([debit('421', 280), credit('4315', 280)]);
  // A loan from a shareholder, paid in cash: the same 60,000 must show as loan and as till
  // balance, the latter above the legal limit.
  march.post([debit('5311', 60_000), credit('4551', 60_000)]);
  march.post([debit('4424', 5000), credit('4428', 5000)]);
  const april = march.next();
  await add(march, april);
  const [firm] = await firms();
  // Two months bring 5,000 of turnover and 3,500 of profit each; less the 800 of wages, 7,000
  // becomes 6,200. Net assets are the capital of 21,190 plus that profit, 27,390. The first file
  // is of March, so January and February are missing.
  expect(firm).toMatchObject({
    ultima_luna: '04/2025',
    luni_perioada: 1,
    luni_lipsa: ['2025-01', '2025-02'],
    cifra_afaceri: 10_000,
    profit_pierdere: 6200,
    are_salariati: true,
    active_nete: 27_390,
    capital_social: 21_190,
    eligibil_dividende: true,
    imprumut_asociati: 60_000,
    sold_casa: 60_000,
    sold_casa_peste_limita: true,
    audit_obligatoriu: 'Nu',
    stare_anaf_label: 'Radiată',
    stare_onrc_label: null,
    nr_importuri_ytd: 2,
  });
  // What is to be recovered, and VAT that is not due yet, lessen nothing.
  const vat = -april
    .settled()
    .accounts.reduce(
      (sum, one) =>
        one.account_id === '4423' ? sum + one.closing_debit_balance - one.closing_credit_balance : sum,
      0,
    );
  // 280 are the contributions of March, still unpaid. The sum over 4423 counts debit minus credit,
  // and the minus in front turns it, so that VAT owed is positive.
  expect(firm?.datorii_stat).toBe(280 + vat);
  // Assets and what stands against them come to the same.
  const sheet = april.settled().accounts;
  // The two patterns together leave classes 2 to 5. Class 1 stays out, because its balances are
  // not counted as owed here.
  const owed = sheet
    .filter(({ account_id }) => /^[1-5]/.test(account_id) && !/^1/.test(account_id))
    .reduce((sum, one) => sum + one.closing_credit_balance, 0);
  expect(firm?.total_activ).toBeCloseTo((firm?.active_nete ?? 0) + owed, 2);

  // The month is sent again, with "RO" before the code; a file of assets comes too.
  const repeated = { ...march.header, cui: `RO${cui}` };
  // This is the march object itself with a new header, not a copy, so the first import and april
  // had to be made before it.
  const again = Object.assign(march, { header: repeated });
  const assets = auditFile({ cui, start_date: '2025-05-01' });
  await add(again, assets);
  // The mark is set after the import and finds the file by its period, May, the one month that no
  // other file of this user has.
  await getDatabase().run("UPDATE imports SET header_comment = 'A' WHERE user_id = ? AND period_end = 5", [
    userId,
  ]);
  // Nothing may move: the repeated March is not counted twice, the code with RO is the same firm,
  // and the file of May does not become the latest month.
  expect(await firms()).toEqual([firm]);

  // As the books stood in March, and who has none of February.
  const { firme } = await buildSintezaFirme(userId, { an: 2025, luna: 3 });
  // March alone has 5,000 of turnover, and its two imports count as one. For February there are no
  // books yet, so the firm moves to fara_date.
  expect(firme).toMatchObject([{ ultima_luna: '03/2025', cifra_afaceri: 5000, nr_importuri_ytd: 1 }]);
  expect(await buildSintezaFirme(userId, { an: 2025, luna: 2 })).toMatchObject({
    firme: [],
    fara_date: [{ cui, denumire: 'Exemplu SRL' }],
  });

  const reply = await fetch(`${server.base}/api/sinteza-firme/export?token=${token}`);
  const { Sheets } = read(await reply.arrayBuffer());
  const rows = utils.sheet_to_json<string[]>(Sheets['Sinteză firme'] ?? {}, { header: 1 });
  // The note names just the trade register, as ANAF has answered. In the row of the firm its
  // unknown state becomes a dash, and the missing months are drawn together into a range.
  expect(rows[0]).toEqual([expect.stringContaining('Surse fără răspuns: Registrul comerțului.')]);
  expect(rows[2]?.slice(1, 7)).toEqual(['Exemplu SRL', '04/2025', 'Radiată', '—', 10_000, 'ian – feb 2025']);
});

test('the year begins on 1 January, the till may lack cash, and duties are late once a month has left them', async () => {
  const { add, firms } = await accountant();
  const januaryOf = (name: string, paid: number) => {
    const file = auditFile({
      cui: newCode(),
      company_name: name,
      start_date: '2025-01-01',
      end_date: '2025-01-31',
    });
    // Last year's profit has not been moved yet, nor its tax or December's contributions been due.
    for (const [account, amount] of [
      ['121', 9000],
      ['4315', 500],
      ['4411', 700],
    ] as const) {
      file.account(account, { opening_credit_balance: amount });
    }
    // Balances the opening credits: 9,000 + 500 + 700 = 10,200.
    file.account('5121', { opening_debit_balance: 10_200 });
    // A payment lessens the 500 carried over from December first: 500 paid leaves nothing late,
    // 100 leaves 400.
    file.post([debit('4315', paid), credit('5121', paid)]);
    // These contributions arise in January itself, so they cost profit but are not late yet.
    file.post([debit('641', 300), credit('4315', 300)]);
    file.post([debit('6022', 10), credit('5311', 10)]);
    return file;
  };
  await add(januaryOf('A: plătit', 500), januaryOf('B: neplătit', 100));
  // The 3,500 of the fixture less 300 and 10 of expenses; the 9,000 of last year stay out. The
  // till had nothing and paid 10.
  const own = { profit_pierdere: 3500 - 310, sold_casa: -10, luni_lipsa: [] };
  expect(await firms()).toMatchObject([
    { ...own, datorii_stat_restante: 0 },
    { ...own, datorii_stat_restante: 400 },
  ]);
});

test('a firm lacks no month from before it was founded', async () => {
  const { add, firms } = await accountant();
  // The first test finds January and February missing before a March file. Here the books begin
  // with the paid-in capital, and the same month lacks none.
  const file = emptyBooks({ cui: newCode() });
  file.post([debit('5121', 5000), credit('1012', 5000)]);
  file.post([debit('628', 400), credit('5121', 400)]);
  await add(file);
  expect(await firms()).toMatchObject([{ ultima_luna: '03/2025', luni_lipsa: [], profit_pierdere: -400 }]);
});

test('who may pay dividends', async () => {
  const { add, firms } = await accountant();
  const booked = (name: string, ...entry: Parameters<ReturnType<typeof auditFile>['post']>[0]) => {
    const file = auditFile({ cui: newCode(), company_name: name });
    if (entry.length > 0) file.post(entry);
    return file;
  };
  // Each firm after the first breaks one condition: old losses of 9,000 exceed the profit of
  // 3,500, the whole profit is already distributed, or 15,000 moved from 1068 into a debt brings
  // the net assets down.
  await add(
    booked('A: profit'),
    booked('B: pierderi vechi', debit('117', 9000), credit('462', 9000)),
    booked('C: deja repartizat', debit('129', 3500), credit('1061', 3500)),
    booked('D: active nete mici', debit('1068', 15_000), credit('462', 15_000)),
  );
  expect(
    (await firms()).map(({ firma, eligibil_dividende }) => [firma.slice(0, 1), eligibil_dividende]),
  ).toEqual([
    ['A', true],
    ['B', false],
    ['C', false],
    ['D', false],
  ]);
});

test('the clients of an accountant', async () => {
  const { add, clients, userId } = await accountant();
  const [cluj, capital] = [newCode(), newCode()];
  const at = { judet: 'Cluj', localitate: 'Mun. Cluj-Napoca', strada: 'Horea', nr: '2' };
  // The second firm gets no address, which must leave its county null and not fail the list.
  anaf.firms = [
    { name: 'Zorile SRL', code: cluj, at },
    { name: 'Capitala SRL', code: capital },
  ];
  const file = auditFile({ cui: `RO${cluj}`, company_name: 'Zorile &amp; Fiii SRL' });
  file.post([debit('5121.01', 10), credit('5311', 10)]);
  // An account without movements still counts: with 5121.01 it makes two bank accounts.
  file.account('5121.02');
  await add(file, auditFile({ cui: capital, company_name: 'Capitala SRL', company_email: '' }));
  // Whoever took a firm off his list still has it as a client.
  await getDatabase().run('DELETE FROM firme WHERE user_id = ? AND cui = ?', [userId, cluj]);
  // The latest month belongs to a declaration that failed, so the one of February must be shown as
  // the last.
  for (const [type, luna, status] of [
    ['L', 1, 'verified'],
    ['D390', 2, 'imported'],
    ['L', 3, 'error'],
  ] as const) {
    await getDatabase().run(
      `INSERT INTO d394_imports (user_id, filename, cui, luna, an, tip_d394, data_import, status)
       VALUES (?, 'd.xml', ?, ?, 2025, ?, '', ?)`,
      [userId, cluj, luna, type, status],
    );
  }
  const [first, second] = await clients();
  expect(first).toMatchObject({ client: 'Capitala SRL', judet: null, ultima_decl: null, email_saft: null });
  // County and town come in capitals and without "Mun.". The code keeps the RO of the file,
  // although ANAF and the list of firms know it without. The till stands at -10 after the transfer
  // to the bank.
  expect(second).toMatchObject({
    cui: `RO${cluj}`,
    judet: 'CLUJ',
    oras: 'CLUJ-NAPOCA',
    firma_id: null,
    ultima_luna_saft: '3/2025',
    ultima_decl: '2/2025',
    ultima_decl_tip: 'D390',
    nr_facturi_vanzare: 2,
    nr_facturi_cumparare: 2,
    nr_conturi_bancare: 2,
    are_salariati: false,
    sold_casa: -10,
    email_saft: 'contabil@exemplu.ro',
    email: null,
  });
  const entries = await getDatabase().get<{ total: number }>(
    'SELECT COUNT(*) AS total FROM tranzactii WHERE import_id = ?',
    [second?.import_id ?? 0],
  );
  expect(second?.nr_note_contabile).toBe(entries?.total);
  // The firm keeps what was told of it.
  const asked = anaf.asked.length;
  // The first reading found no entry in the list of firms and had firma_id null; it has written
  // one itself, since nothing else ran in between. The second takes the county from there without
  // asking ANAF.
  expect((await clients())[1]).toMatchObject({ judet: 'CLUJ', firma_id: expect.any(Number) });
  expect(anaf.asked.length).toBe(asked);
});

test('of a firm whose file holds no figures nobody says that they are zero', async () => {
  const { ask, clients, userId } = await accountant();
  await importFixture(getDatabase(), fileKinds.nonResident(), { userId });
  expect(await ask('sinteza-firme')).toMatchObject({
    firme: [],
    fara_date: [{ denumire: 'Băcănia Dealul Verde SRL' }],
  });
  // Invoices can be counted, but employees and cash stay null, as false or 0 would claim something
  // that the file does not tell.
  expect(await clients()).toMatchObject([{ nr_facturi_vanzare: 2, are_salariati: null, sold_casa: null }]);
});

test('the address of a client', async () => {
  const { add, clients, token, userId } = await accountant();
  const cui = newCode();
  await add(auditFile({ cui }));
  // Without its entry the firm has to be put back by what follows.
  await getDatabase().run('DELETE FROM firme WHERE user_id = ?', [userId]);
  const save = (written: object) =>
    server.ask('PUT', '/api/portofoliu/email', { token, body: { cui: `RO ${cui}`, ...written } });
  // Refused are a code without digits, a domain without an ending and two addresses in one field.
  for (const [written, error] of [
    [{ cui: 'RO' }, 'CUI invalid.'],
    [{ email: 'contabil@firma' }, 'Adresă de email invalidă.'],
    [{ email: 'unu@firma.ro doi@firma.ro' }, 'Adresă de email invalidă.'],
  ] as const)
    expect(await save(written)).toEqual({ status: 400, body: { error } });
  expect((await save({ email: ' sef@firma.ro ' })).body).toEqual({ success: true, email: 'sef@firma.ro' });
  expect(await clients()).toMatchObject([{ email: 'sef@firma.ro' }]);
  // An empty text clears the address that was typed in; the one from the file stays in its own
  // field.
  expect((await save({ email: '' })).body).toEqual({ success: true, email: null });
  expect(await clients()).toMatchObject([{ email: null, email_saft: 'contabil@exemplu.ro' }]);
  // After several saves and readings there is one entry, with the bare code although "RO " was
  // sent, and with the name from the import.
  expect(
    await getDatabase().all('SELECT cui, denumire, is_default FROM firme WHERE user_id = ?', [userId]),
  ).toEqual([{ cui, denumire: 'Exemplu SRL', is_default: 1 }]);
});

test('with every registry silent the books still speak', async () => {
  const { add, ask } = await accountant();
  await add(auditFile({ cui: newCode() }));
  // The code is new, so no answer from earlier in the day can stand in for the silent service.
  anaf.fault = 'closed';
  expect(await ask('sinteza-firme')).toMatchObject({
    surse_fara_raspuns: ['ANAF', 'Registrul comerțului'],
    firme: [{ cifra_afaceri: 5000, stare_anaf_label: null, stare_onrc_label: null }],
  });
  // This view names ANAF alone as silent; the summary above names the trade register too.
  expect(await ask('portofoliu')).toMatchObject({
    surse_fara_raspuns: ['ANAF'],
    clienti: [{ client: 'Exemplu SRL', judet: null }],
  });
  // For some minutes nobody asks again.
  const asked = anaf.asked.length;
  await ask('sinteza-firme');
  expect(anaf.asked.length).toBe(asked);
  // The peer is shared, so the fault must not outlast the test.
  anaf.fault = null;
});

test('a firm that trades on while it is insolvent is called so', async () => {
  const register = await startTradeRegister();
  try {
    const { add, firms } = await accountant();
    for (const name of ['Brutăria Spicul Câmpiei SRL', 'Apicultura Blaj SRL']) {
      await add(auditFile({ cui: firmNamed(name).code, company_name: name }));
    }
    // Both labels contain the word for a trading firm, so that word must not decide; the
    // insolvency after it makes the state negative.
    expect(await firms()).toMatchObject([
      { stare_onrc_label: 'Funcțiune', stare_onrc_negative: false },
      { stare_onrc_label: 'funcţiune, procedura insolvenţei', stare_onrc_negative: true },
    ]);
  } finally {
    await register.close();
    // Runs after a failed expectation too, so that nothing later asks a register that is closed.
    settings.onrc.configured = false;
  }
});
