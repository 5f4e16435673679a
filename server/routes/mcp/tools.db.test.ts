/*
 * Calls the tools that read a firm's books and e-invoices through connected MCP clients, once with
 * a key of the whole account and once with a client key issued for a single firm. Setup imports
 * two months of the trading firm and one of the services firm for the same user, then archives
 * received invoices for both. The tests share this database and the mail peer and build on each
 * other in order: invoices archived and mails sent in one test count in the next. Tests that need
 * other books or another import state work under a user of their own.
 */
import { buffer } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { emptyBooks } from '../../../test/fixtures/auditFile.ts';
import { eInvoiceXml } from '../../../test/fixtures/eInvoices/index.ts';
import { fileKinds } from '../../../test/fixtures/fileKinds.ts';
import { importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFigures, soundFile } from '../../../test/fixtures/soundBooks/index.ts';
import { startSmtpServer } from '../../../test/peers/smtpServer.ts';
import { callTool, connectClients } from '../../../test/setup/mcpClients.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { zipArchive } from '../../base/documents/zip.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { makeApiKey } from '../../services/accounts/apiKeys.ts';
import { issueClientKey } from '../../services/assistant/mcp/clientKeys.ts';
import { archiveMessage } from '../../services/efactura/efacturaArchive.ts';

/** The firm's archive holds all messages from January 2025 to 1 October. */
function synchronised(userId: number, cif: string) {
  // The covered time is a list of ranges in milliseconds, here a single one, whose end is also the
  // moment of the last synchronisation.
  const [from, until] = [Date.parse('2025-01-01'), Date.parse('2025-10-01T08:00Z')];
  return getDatabase().run(
    'INSERT INTO efactura_firms (user_id, cif, covered, last_sync_ms) VALUES (?, ?, ?, ?)',
    [userId, cif, JSON.stringify([[from, until]]), until],
  );
}

type Clients = Awaited<ReturnType<typeof connectClients>>;
type Answer = Record<string, unknown>;

let base: string;
let clients: Clients;
/**
 * Connected with a key issued for `cui` alone, though its user also owns the books of `otherCui`.
 */
let ofClient: Clients;
let userId: number;
let invoice: number;
/** Those of a firm that the client's key does not open. */
let otherImport: number;
let otherInvoice: number;
let mailServer: Awaited<ReturnType<typeof startSmtpServer>>;
const cui = cuiCanonic(soundFile('trading', '2025-08').header.cui);
const otherCui = cuiCanonic(soundFile('services', '2025-08').header.cui);
const [before, now] = [soundFigures('trading', '2025-08'), soundFigures('trading', '2025-09')];

/**
 * Stores a received e-invoice as an archived zip with one XML and as a database row, and returns
 * the row's id. `changes` touch the row only; the XML stays the same. It reads `userId` when
 * called, so the first import must have run.
 */
async function archived(cif: string, anafId: string, changes: Record<string, string | number | null> = {}) {
  const xml = eInvoiceXml({ number: 'FV 12/a', lines: [{ name: 'Cafea', amount: 100, rate: 11 }] });
  const zip = await buffer(zipArchive([{ name: `${anafId}.xml`, content: xml }]));
  // The amounts agree with the XML: 100 at 11% gives 11 of VAT and 111 in all.
  const row = {
    user_id: userId,
    cif,
    anaf_id: anafId,
    directie: 'primita',
    invoice_number: 'FV 12/a',
    issue_date: '2025-09-12',
    partner_name: 'Prăjitoria Turda SRL',
    partner_cif: '57188626',
    total_fara_tva: 100,
    total_tva: 11,
    total: 111,
    currency: 'RON',
    file_path: await archiveMessage(userId, anafId, zip),
    ...changes,
  };
  // Columns are taken from the row's keys, so `changes` may also bring a column that is not listed
  // above, as `data_mesaj` does further down. Keys and values come in the same order, which keeps
  // each placeholder with its column.
  const columns = Object.keys(row);
  const { lastInsertRowid } = await getDatabase().run(
    `INSERT INTO efactura_invoices (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
    Object.values(row),
  );
  return lastInsertRowid;
}

beforeAll(async () => {
  mailServer = await startSmtpServer();
  const { host, port, user, password: pass } = mailServer;
  Object.assign(settings.smtp, { host, port, user, pass });
  ({ base } = await startTestServer());
  const db = getDatabase();
  // September is stored before August on purpose of the checks below: the import with the highest
  // id is then not the one of the latest month.
  ({ userId } = await importFixture(db, soundFile('trading', '2025-09')));
  await importFixture(db, soundFile('trading', '2025-08'), { userId });
  ({ importId: otherImport } = await importFixture(db, soundFile('services', '2025-08'), { userId }));
  // Both firms get an invoice numbered FV 12/a, so a lookup by number alone is ambiguous for the
  // account but not for the client key. The third one is in euro and must stay out of totals in
  // lei.
  invoice = await archived(cui, '71');
  otherInvoice = await archived(otherCui, '72', { issue_date: '2025-09-20' });
  await archived(cui, '73', { invoice_number: 'EU 7', total: 50, currency: 'EUR', issue_date: '2025-09-02' });
  clients = await connectClients(base, await makeApiKey(userId));
  ofClient = await connectClients(base, (await issueClientKey(userId, cui, '')).api_key);
});

afterAll(() => mailServer.close());

/**
 * Gives the structured value only; a test that expects a refusal uses `callTool` to see the text
 * and the error flag.
 */
const ask = async (name: string, input: object = {}, client = clients.current) =>
  (await callTool(client, name, input)).value as Answer;

/** A call of each tool that reads a firm's data; the import of September was stored first. */
const ofFirms: [name: string, input: object][] = [
  ['verificari_firma', {}],
  ['analiza_produse', {}],
  ['statistica_ue', { trimestru: 3, an: 2025 }],
  ['facturi_spv', {}],
  ['factura_pdf', { numar: 'FV 12/a' }],
  ['trimite_factura_email', { numar: 'FV 12/a', catre: 'ion@exemplu.ro' }],
  ['balanta_firma', {}],
  ['solduri_parteneri', { tip: 'clienti' }],
  ['detalii_factura', { numar: 'FV 12/a' }],
  ['note_contabile', { sumar: false }],
  ['fisa_cont', { cont: '401' }],
  ['vechime_creante', { tip: 'furnizori' }],
  ['reconciliere_spv_saft', { luna: '2025-09' }],
  ['verifica_parteneri_bulk', {}],
  ['comparatie_perioade', {}],
  ['tva_sumar', {}],
  ['plati_incasari', {}],
  ['sumar_firma', {}],
];

test('clients of both generations call every tool that reads a firm, and a client key reads no other one', async () => {
  // This counts the whole offer, which is more than the tools in `ofFirms`; adding or removing a
  // tool changes the number.
  expect((await clients.earlier.listTools()).tools).toHaveLength(27);
  for (const [name, input] of ofFirms) {
    for (const client of [clients.current, clients.earlier as unknown as Clients['current']]) {
      const answer = await callTool(client, name, { cui, ...input });
      // The tool's name is part of the compared value, so that a failure inside the loop tells
      // which tool it was.
      expect([name, answer.isError, answer.value === null]).toEqual([name, false, false]);
    }
    // The same call for the user's other firm must fail through the client key, even though the
    // account key may read that firm.
    const { text, isError } = await callTool(ofClient.current, name, { cui: otherCui, ...input });
    expect([name, isError, text]).toEqual([name, true, expect.stringContaining('este limitată la firma')]);
  }
  // Here the firm is the key's own but the import belongs to the other one. The answer is that it
  // does not exist, so an import id cannot lead around the limit on the firm.
  for (const [name, input] of ofFirms.filter(([name]) => /firma$|cont|vechime|bulk|tva|plati/.test(name))) {
    // The pattern catches this name as well, through its ending, but it is left out of this round.
    if (name === 'sumar_firma') continue;
    const foreign = await callTool(ofClient.current, name, { cui, import_id: otherImport, ...input });
    expect([name, foreign.text]).toEqual([
      name,
      'Eroare: Firma sau declarația nu există pentru acest utilizator.',
    ]);
  }
  // An invoice id names the firm only indirectly, so these three are asked without a `cui`. The
  // recipient is added just for the mailing tool; spreading `false` adds nothing.
  for (const name of ['factura_pdf', 'detalii_factura', 'trimite_factura_email']) {
    const input = { id: otherInvoice, ...(name.endsWith('email') && { catre: 'ion@exemplu.ro' }) };
    expect((await callTool(ofClient.current, name, input)).text).toContain('este limitată la firma');
  }
  // Both firms have an invoice of this number; the key's own is meant.
  expect(await ask('detalii_factura', { numar: 'FV 12/a' }, ofClient.current)).not.toHaveProperty(
    'nota_duplicat',
  );
});

test('the figures are those of the books', async () => {
  const september = (await ask('lista_firme')) as unknown as { cui: string; perioade: string }[];
  // The periods run from the earliest to the latest, whatever the order of storing.
  expect(september.find((firm) => firm.cui === cui)?.perioade).toBe('8/2025 - 8/2025 … 9/2025 - 9/2025');

  // Without months given, the latest is compared with the one before: `vechi` is August and `nou`
  // is September.
  const { rulaje } = await ask('comparatie_perioade', { cui });
  expect(rulaje).toMatchObject({
    venituri: { vechi: before.revenues, nou: now.revenues },
    cheltuieli: { vechi: before.expenses, nou: now.expenses },
    profit: { vechi: before.result, nou: now.result },
  });
  // The import stored last is that of August; the latest month is September.
  const latest = await ask('tva_sumar', { cui });
  expect(latest.rulaje).toMatchObject({ tva_colectat_4427: now.vat.collected });
  const vat = await ask('tva_sumar', { cui, luna: '2025-08' });
  expect(vat.rulaje).toMatchObject({
    tva_colectat_4427: before.vat.collected,
    tva_deductibil_4426: before.vat.deductible,
  });
  // `toEqual` allows no further key, so the estimate must consist of the VAT to pay and nothing
  // else.
  expect(vat.estimare).toEqual({ tva_de_plata: before.vat.due });

  const account = before.accounts['5121'];
  expect(await ask('fisa_cont', { cui, cont: '5121', luna: '2025-08' })).toMatchObject({
    sold_initial: { debit: account?.opening, credit: 0 },
    rulaje: { debit: account?.debit, credit: account?.credit },
    sold_final: { debit: account?.closing, credit: 0 },
  });
  const { parteneri } = await ask('solduri_parteneri', { cui, tip: 'furnizori', limita: 1 });
  // In the fixture a debt to a supplier is a negative balance, so ascending order puts the largest
  // debt first. The tool tells it as a positive amount: a balance of -500 would be told as 500.
  const owed = Object.entries(now.partners['401'] ?? {}).sort(([, a], [, b]) => a - b)[0];
  expect(parteneri).toMatchObject([{ nume: owed?.[0], sold: -(owed?.[1] ?? 0) }]);
});

test('notes are filtered in the summary, too, and each has its own lines', async () => {
  const wanted = { cui, cont: '5311', de_la: '2025-08-10', pana_la: '2025-08-31' };
  // Without `sumar: false` the tool gives totals only; the same filter must then lead to the same
  // notes in both forms.
  const summary = await ask('note_contabile', wanted);
  const { note } = await ask('note_contabile', { ...wanted, sumar: false, limita: 100 });
  // A note is chosen when at least one of its lines is on the account, but it comes with all its
  // lines. The summary must therefore count the lines on other accounts, too. The comparison holds
  // only while the limit of 100 leaves no note out.
  const lines = (note as { data: string; linii: { cont: string; debit?: number }[] }[]).flatMap((one) => {
    expect(one.data >= '2025-08-10' && one.linii.some(({ cont }) => cont === '5311')).toBe(true);
    return one.linii;
  });
  expect(summary.numar_linii).toBe(lines.length);
  // Credit lines have no debit and add 0. The sum is of floating-point numbers, hence the
  // tolerance.
  expect(summary.total_debit).toBeCloseTo(lines.reduce((sum, { debit = 0 }) => sum + debit, 0));
});

test('money comes from the journal where payments name the partner alone, and transfers are none', async () => {
  const { pe_luni, pe_conturi_trezorerie } = await ask('plati_incasari', { cui, luna: '2025-08' });
  const [month] = pe_luni as { luna: string; incasari: number; plati: number }[];
  expect(month).toMatchObject({ luna: '2025-08', incasari: expect.any(Number) });
  expect(month?.plati).toBeGreaterThan(0);
  // Account 581 carries transfers between the firm's own accounts, which are neither received nor
  // paid to anyone.
  expect((pe_conturi_trezorerie as { cont: string }[]).map(({ cont }) => cont)).not.toContain('581');
});

test('e-invoices are listed with the totals of all, shown and mailed', async () => {
  // Sent twice.
  await archived(cui, '710');
  expect(await ask('facturi_spv', { cui, limita: 1 })).toMatchObject({
    numar_facturi: 2,
    total_cu_tva: 111,
    total_alte_monede: { EUR: 50 },
    facturi: [{ id: invoice, numar: 'FV 12/a', total: 111 }],
    facturi_omise: 1,
  });
  const [latest, undated] = [{ id: invoice }, { numar: null, data: null }];
  // An invoice without a date sorts last: a limit of 2 does not show it, a limit of 3 does. Each
  // expected list's length serves as the limit.
  await archived(cui, '74', { invoice_number: null, issue_date: null });
  for (const facturi of [
    [latest, { numar: 'EU 7' }],
    [latest, { numar: 'EU 7' }, undated],
  ]) {
    expect(await ask('facturi_spv', { cui, limita: facturi.length })).toMatchObject({ facturi });
  }
  // The extra invoice has to go, since the counts of 2 that follow do not include it.
  await getDatabase().run("DELETE FROM efactura_invoices WHERE anaf_id = '74'", []);
  expect(await ask('sumar_firma', { cui })).toMatchObject({ efactura: { facturi_primite: 2 } });
  // A partner is found without diacritics and with a legal form in front, and by a tax code
  // written with RO and dots.
  for (const partener of ['S.C. Prajitoria Turda', 'RO 57.188.626']) {
    expect(await ask('facturi_spv', { cui, partener })).toMatchObject({ numar_facturi: 2 });
  }
  expect(await ask('detalii_factura', { id: invoice })).toMatchObject({
    linii: [{ denumire: 'Cafea', valoare: 100, cota_tva: 11 }],
  });
  const { link_pdf } = await ask('factura_pdf', { id: invoice });
  // Only the path of the link is kept and asked of the test server. The request carries no key, so
  // the link alone must open the document.
  const pdf = await fetch(base + new URL(link_pdf as string).pathname);
  expect([pdf.status, pdf.headers.get('content-type')]).toEqual([200, 'application/pdf']);

  const mail = { id: invoice, catre: 'maria@exemplu.ro' };
  // The message is text, so its tags must arrive escaped. In the file name the blank and the slash
  // of FV 12/a become underscores.
  expect(await ask('trimite_factura_email', { ...mail, mesaj: 'Bună <b>Maria</b>' })).toMatchObject({
    trimis: true,
    atasament: 'Factura-FV_12_a.pdf',
  });
  // The peer also holds the mails of the first test, so this one is picked by its recipient.
  const sent = mailServer.mails.find(({ recipients }) => recipients.includes('maria@exemplu.ro'));
  expect(sent?.html).toContain('Bună &lt;b&gt;Maria&lt;/b&gt;');
  expect(sent?.html).toMatch(/emisă la \d\d\.\d\d\.\d{4}/);
  expect(sent?.attachments.map(({ filename }) => filename)).toEqual(['Factura-FV_12_a.pdf']);
  // A malformed address may be turned down by a rejected call or by an error answer; both are
  // brought to the same shape.
  const wrong = await callTool(clients.current, 'trimite_factura_email', {
    id: invoice,
    catre: 'maria',
  }).catch(() => ({ isError: true }));
  expect(wrong.isError).toBe(true);
  // With the one mail above this makes 5 to the same address, and the sixth is refused.
  for (let more = 0; more < 4; more += 1) await ask('trimite_factura_email', mail);
  expect((await callTool(clients.current, 'trimite_factura_email', mail)).text).toContain(
    '5 mesaje la maria',
  );

  // A client has few of its own, and takes none from the accountant.
  const sendAsClient = async (catre: string) =>
    (await callTool(ofClient.current, 'trimite_factura_email', { id: invoice, catre })).text;
  // Each mail goes to a new address, so the limit per recipient plays no part: ten pass and the
  // eleventh meets the limit of the connector. The calls this key was refused in the first test
  // have not used up any of the ten.
  for (let more = 0; more < 10; more += 1) {
    expect(await sendAsClient(`client${more}@exemplu.ro`)).toContain('"trimis": true');
  }
  expect(await sendAsClient('client@exemplu.ro')).toContain('Prin acest conector s-au trimis deja 10 mesaje');
  // The account can still write, even to an address the client has already used.
  expect(await ask('trimite_factura_email', { ...mail, catre: 'client0@exemplu.ro' })).toMatchObject({
    trimis: true,
  });
});

test('an e-invoice that the books lack is named, and what the archive cannot know is said', async () => {
  const { directii, avertisment } = await ask('reconciliere_spv_saft', {
    cui,
    luna: '2025-09',
    directie: 'primita',
  });
  // The order is by date, 2 September before 12 September. FV 12/a appears once although two
  // messages carry it, since the array must match in length.
  expect(directii).toMatchObject({
    primita: {
      in_spv_lipsa_din_saft: [
        { numar: 'EU 7', moneda: 'EUR' },
        { numar: 'FV 12/a', total: 111 },
      ],
    },
  });
  expect(avertisment).toContain('nu este sincronizată');

  await synchronised(userId, cui);
  // Without a number this invoice counts as unread: it is mentioned in the warning instead of
  // being compared.
  await archived(cui, '74', { invoice_number: null, data_mesaj: '202509301000' });
  const later = await ask('reconciliere_spv_saft', { cui, luna: '2025-09', directie: 'primita' });
  expect(later.avertisment).toContain('facturile emise după 23.09.2025 puteau fi transmise și după aceea');
  expect(later.avertisment).toContain('1 factură din SPV nu a putut fi citită');
  // Only of days whose messages are all there.
  const { in_saft_lipsa_din_spv: missing } = (
    later.directii as { primita: { in_saft_lipsa_din_spv: object[] } }
  ).primita;
  // An empty list would let the next check pass without proving anything. The dates are in
  // year-month-day form, so comparing them as strings follows the calendar.
  expect(missing.length).toBeGreaterThan(0);
  expect(missing.filter((invoice) => (invoice as { data: string }).data > '2025-09-23')).toEqual([]);
});

test('an invoice whose VAT the buyer owes comes to what its supplier is paid', async () => {
  const file = emptyBooks({ start_date: '2025-09-01' });
  // The VAT is 21% of 4860, that is 1020.6. As the buyer owes it, the total to compare is 4860 and
  // not 5880.6.
  const line = { account_id: '604', amount: 4860, tax_code: '300906', tax_amount: 1020.6 };
  file.purchase({ supplier: 'Papetărie SRL', lines: [line] });
  const { userId: other } = await importFixture(getDatabase(), file);
  // Invoices are reported as missing from the archive only for days it covers, so without this the
  // expected entry would not appear.
  await synchronised(other, file.header.cui);
  const { current } = await connectClients(base, await makeApiKey(other));
  const input = { cui: file.header.cui, luna: '2025-09', directie: 'primita' };
  const { directii } = await ask('reconciliere_spv_saft', input, current);
  expect(directii).toMatchObject({ primita: { in_saft_lipsa_din_spv: [{ total: 4860 }] } });
});

test('books without their invoices are no books in which invoices are missing', async () => {
  // The same `cui` now belongs to a second user, whose key sees these books and not the ones from
  // setup.
  const { userId: other } = await importFixture(getDatabase(), fileKinds.withoutDocuments());
  const { current } = await connectClients(base, await makeApiKey(other));
  const lack = 'îi lipsește secțiunea SourceDocuments';
  // Comparing and ageing invoices is impossible without them, so both tools fail with the reason
  // instead of giving an empty result.
  const compared = await callTool(current, 'reconciliere_spv_saft', { cui, luna: '2025-09' });
  expect(compared).toMatchObject({ isError: true, text: expect.stringContaining(lack) });
  const aged = await callTool(current, 'vechime_creante', { cui, tip: 'clienti' });
  expect(aged).toMatchObject({ isError: true, text: expect.stringContaining(lack) });
  // The VAT summary can still answer in part: the reason stands where the figures by tax code
  // would be.
  const tax = await ask('tva_sumar', { cui }, current);
  expect(tax).toMatchObject({ pe_coduri_taxa: expect.stringContaining(lack) });
  const trade = await ask('statistica_ue', { cui, trimestru: 3, an: 2025 }, current);
  // A count of 0 declarations alone could be read as nothing to declare, so the months must say
  // that it is not known.
  expect(trade).toMatchObject({ declaratii: 0, luni: expect.stringMatching(/^Nu se știe/) });
});

test('a registry that is silent never reads as "no problem"', async () => {
  // This setup starts neither registry. All partners are asked for, yet none may be listed as free
  // of problems, and both sources are named as silent.
  expect(await ask('verifica_parteneri_bulk', { cui, doar_probleme: false })).toMatchObject({
    surse_fara_raspuns: ['ANAF', 'ONRC'],
    fara_probleme: [],
  });
  for (const name of ['verifica_cui', 'date_financiare_anaf', 'onrc_firma']) {
    // The client key asks about a firm it does not open, and the answer is about the silence, not
    // about the key: these tools are not bound to the key's firm.
    const { isError, text } = await callTool(ofClient.current, name, { cui: otherCui });
    expect([name, isError, text]).toEqual([name, true, expect.stringContaining('Încearcă mai târziu.')]);
  }
});

test('nobody hears that nothing is wrong, or that nothing was sent, while a file is checked or read', async () => {
  const db = getDatabase();
  const { userId: other, importId } = await importFixture(db, soundFile('trading', '2025-09'));
  const { current } = await connectClients(base, await makeApiKey(other));
  // Takes a whole SET clause, so that one call can change several columns of the import.
  const become = (state: string) => db.run(`UPDATE imports SET ${state} WHERE id = ?`, [importId]);
  // The books are stored but their checks still run: figures such as the revenues are told
  // already, while every place for check results says that they are in progress.
  await become("status = 'imported', unfinished = 'run'");
  const stillChecked = expect.stringContaining('Încă în curs') as string;
  const summary = await ask('sumar_firma', { cui }, current);
  expect(summary).toMatchObject({
    declaratii_recente: [{ import_id: importId, verificari: stillChecked }],
    ultima_declaratie: { primele_erori: stillChecked, rulaje: { venituri: now.revenues } },
  });
  // No part of the summary may give a count of zero errors, wherever it is nested.
  expect(JSON.stringify(summary)).not.toContain('"erori":0');
  expect(await ask('lista_firme', {}, current)).toMatchObject([
    { ultima_declaratie: { verificari: stillChecked } },
  ]);
  expect((await callTool(current, 'verificari_firma', { cui })).text).toContain(
    'Verificările importului sunt',
  );

  // While the file itself is being read, even the figures are withheld, and the tools refuse
  // whether they are asked for a month, for a firm or for the mere list.
  await become("status = 'processing'");
  for (const [name, input] of [
    ['lista_firme', {}],
    ['sumar_firma', { cui }],
    ['balanta_firma', { cui, luna: '2025-09' }],
    ['statistica_ue', { cui }],
    ['reconciliere_spv_saft', { cui, luna: '2025-09' }],
  ] as const) {
    const { isError, text } = await callTool(current, name, input);
    expect([name, isError, text]).toEqual([
      name,
      true,
      expect.stringContaining('Importul este încă în lucru'),
    ]);
  }
});
