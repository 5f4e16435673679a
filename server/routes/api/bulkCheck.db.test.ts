import { read, utils } from '@e965/xlsx';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { BulkCheckReply } from '../../../contract/bulkCheck.ts';
import { companyCode } from '../../../test/fixtures/auditFile.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { startAnaf, type AnafFirm } from '../../../test/peers/anaf.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { yearsSince } from '../../services/monitoring/bulkCheck.ts';
import { currentYear } from '../../utils/clock.ts';

const lastYear = currentYear() - 1;
/** Figures in the order of the form: assets 1 to 6, debts, …, equity 10, …, turnover 13, income, expenses, results. */
const filed = ([turnover, profit, loss, debts, equity]: [number, number, number, number, number]) => [
  ...[100, 100, 0, 0, 0, 0, debts, 0, 0, equity, 0, 0],
  ...[turnover, turnover, turnover - profit + loss, profit, loss, profit, loss, 4],
];
/**
 * Statements of two years, so that a trend can be worked out.
 */
const sound: AnafFirm = {
  name: 'Sănătoasa SRL',
  code: companyCode(5001),
  since: '2019-03-05',
  vat: { from: '2015-01-01' },
  filed: { [lastYear - 1]: filed([800, 10, 0, 50, 100]), [lastYear]: filed([1000, 125, 0, 50, 100]) },
};
/**
 * Inactive since January 2025, published a month later, so a check for a day in 2024 must find it
 * active. It has one year of statements, no turnover and negative equity, the cases in which
 * ratios are awkward.
 */
const poor: AnafFirm = {
  name: 'Săraca SRL',
  code: companyCode(5002),
  inactiveFrom: '2025-01-01',
  inactivePublished: '2025-02-01',
  filed: { [lastYear]: filed([0, 0, 30, 80, -40]) },
};
const unknown = companyCode(5003);

let anaf: Awaited<ReturnType<typeof startAnaf>>;
let base: string;
let token: string;

beforeAll(async () => {
  anaf = await startAnaf();
  settings.outside.anaf = anaf.url;
  ({ base } = await startTestServer());
  const id = await createUser(getDatabase(), 'ana@exemplu.ro');
  token = generateToken({ id, email: 'ana@exemplu.ro', role: 'user' });
});
beforeEach(() => Object.assign(anaf, { firms: [sound, poor], fault: null, nextFaults: [], asked: [] }));
afterAll(() => anaf.close());

const post = (path: string, body: unknown, signal?: AbortSignal) =>
  fetch(`${base}/api/verificare-bulk${path}`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  });
/**
 * The status is not looked at: a refusal comes back as its body, an object with error alone.
 */
const check = async (entries: unknown, fields?: string[]) =>
  (await (await post('', { entries, fields })).json()) as BulkCheckReply;
/**
 * Questions about who a company is carry a JSON array; requests for statements do not and are left
 * out here.
 */
const batches = () =>
  anaf.asked
    .filter(({ body }) => body.startsWith('['))
    .map(({ body }) => JSON.parse(body) as { cui: number; data: string }[]);

it('says of each code what it is, and asks about none that cannot be one', async () => {
  for (const entries of [undefined, 'x', []]) {
    expect(await check(entries)).toEqual({ error: 'Lista de CUI-uri este goală' });
  }
  // The same code 501 times is refused too, because entries are counted and not distinct codes.
  expect(await check(Array(501).fill({ cui: sound.code }))).toEqual({
    error: 'Maxim 500 de CUI-uri per verificare',
  });

  // Adding 1 changes the end of the code, so its check digit no longer fits. It is sent as a
  // number below, which must be accepted like text.
  const wrongDigit = String(Number(sound.code) + 1);
  const { results, errors, total } = await check([
    { cui: `RO ${sound.code.slice(0, 2)}.${sound.code.slice(2)}` },
    { cui: 'A1' },
    { cui: poor.code, data: '2024-06-30' },
    { cui: Number(wrongDigit) },
    { cui: unknown },
    { cui: poor.code },
  ]);
  // Incorrect codes come first, as nobody is asked about them. Then follow the batches, those
  // without a date before that of 2024, and within a batch the firms found come before the unknown
  // one. So the same firm appears twice, inactive today and active in June 2024.
  expect(results.map((row) => [row.cui, row._status, row.inactiv_fiscal])).toEqual([
    ['A1', 'CIF incorect', false],
    [wrongDigit, 'CIF incorect', false],
    [sound.code, 'ok', false],
    [poor.code, 'ok', true],
    [unknown, 'CIF inexistent', false],
    [poor.code, 'ok', false],
  ]);
  expect(results[2]).toMatchObject({
    denumire: 'SANATOASA SRL',
    scpTVA: true,
    vechime_ani: yearsSince('05/03/2019'),
  });
  // The date in force is the day of publication, while the day of the decision is kept in a field
  // of its own.
  expect(results[3]).toMatchObject({ data_inactivare: '2025-02-01', data_inactivare_decizie: '2025-01-01' });
  expect(results[2]).not.toHaveProperty('cifra_afaceri');
  expect([errors, total]).toEqual([[], 6]);
  // Of six entries two are incorrect; the other four go out as three for today and one for the
  // given date.
  expect(batches().map((batch) => batch.length)).toEqual([3, 1]);
});

// 150 codes go out as batches of 100 and 50. The first meets an error page, so its 100 codes are
// named in errors, while the 50 of the second still get their rows.
it('names the codes of whom nobody could be asked', async () => {
  const codes = Array.from({ length: 150 }, (_, i) => companyCode(6000 + i));
  anaf.firms = codes.map((code) => ({ name: `Firma ${code}`, code }));
  anaf.nextFaults = ['error page', null];
  const { results, errors } = await check(codes.map((cui) => ({ cui })));
  expect(results.map(({ cui }) => cui)).toEqual(codes.slice(100));
  expect(errors).toEqual([{ batch: codes.slice(0, 100).join(','), error: expect.stringContaining('ANAF') }]);
});

it('says that the trade register is silent, where there is one', async () => {
  settings.onrc.remoteUrl = 'http://127.0.0.1:2';
  const { results, errors } = await check([{ cui: sound.code }]);
  // Put back before the expectations, so that a failing one does not leave the setting to the next
  // tests.
  settings.onrc.remoteUrl = null;
  expect(results[0]).not.toHaveProperty('onrc_stare');
  // The company has its row and is named among the errors too, so a code in errors does not mean
  // that it has no result.
  expect(errors).toEqual([
    { batch: sound.code, error: expect.stringContaining('Registrul comerțului nu răspunde') },
  ]);
});

it('brings the figures of the last statements when they are wanted', async () => {
  const { results } = await check([{ cui: sound.code }, { cui: poor.code }], ['altman']);
  // For the first firm 125 of 1000 is 12.5 %, debts of 50 on equity of 100 are 50 %, and 1000
  // after 800 is a rise of 25 %. The second has no turnover, so its margin is null, and debts of
  // 80 on equity of -40 give -200 %.
  expect(results).toMatchObject([
    {
      cifra_afaceri: 1000,
      cifra_afaceri_an: lastYear,
      marja_profit: 12.5,
      grad_indatorare: 50,
      ca_trend_pct: 25,
      ca_trend_dir: 'up',
      scor_z_an: lastYear,
    },
    { profit_pierdere: -30, marja_profit: null, grad_indatorare: -200 },
  ]);
  expect(results[1]).not.toHaveProperty('ca_trend_pct');
});

it('stops when the caller has gone', async () => {
  const codes = Array.from({ length: 20 }, (_, i) => companyCode(7000 + i));
  anaf.firms = codes.map((code) => ({ name: `Firma ${code}`, code }));
  // It says who they are, and keeps the first of them waiting for its statements.
  Object.assign(anaf, { nextFaults: [null], fault: 'silent', brokenOff: 0 });
  const caller = new AbortController();
  const reply = post('', { entries: codes.map((cui) => ({ cui })), fields: ['datorii'] }, caller.signal);
  // The expectation is attached before the abort, so that the rejection finds a handler waiting
  // for it.
  const ended = expect(reply).rejects.toThrow();
  // The first request asks who the companies are, the second is for the first statements and stays
  // unanswered.
  await expect.poll(() => anaf.asked.length).toBe(2);
  caller.abort();
  await ended;
  // Long before they would be given up.
  await expect.poll(() => anaf.brokenOff, { timeout: 5000 }).toBe(1);
  anaf.fault = null;
  await check([{ cui: sound.code }]);
  // The third request is that of the check just made. Had the abandoned one gone on, the remaining
  // companies would have added theirs.
  expect(anaf.asked).toHaveLength(3);
});

it('writes the rows into a workbook with the chosen fields', async () => {
  const sheetFor = async (body: object) => {
    const reply = await post('/export', body);
    expect(reply.headers.get('content-disposition')).toMatch(/Verificare_Bulk_\d{4}-\d\d-\d\d\.xlsx/);
    const { Sheets, SheetNames } = read(await reply.arrayBuffer());
    expect(SheetNames).toEqual(['Rezultate verificare']);
    // Rows come as arrays, and empty cells are filled with '' so that each value keeps its column.
    return utils.sheet_to_json<unknown[]>(Sheets['Rezultate verificare'] ?? {}, { header: 1, defval: '' });
  };
  expect(await (await post('/export', {})).json()).toEqual({ error: 'Lipsesc rezultatele' });
  // The incorrect code comes first in the reply, so results[0] is A1 and results[1] the inactive
  // firm, against the order in which they were asked.
  const { results } = await check([{ cui: poor.code }, { cui: 'A1' }], ['altman']);
  const rows = await sheetFor({
    results: [
      { ...results[1], onrc_stare: null },
      results[0],
      { ...results[1], stare_inregistrare: 'RADIERE din data 05.06.2019' },
      { ...results[1], inactiv_fiscal: false },
      {
        ...results[1],
        inactiv_fiscal: false,
        stare_inregistrare: 'SUSPENDARE ACTIVITATE din data 2025-05-05',
      },
    ],
    fields: ['grad_indatorare', 'inactivitate'],
  });
  // The columns keep the order of the sheet and not that of the request, which named the debt
  // ratio before the inactivity.
  expect(rows[0]).toEqual([
    ...[
      'CUI',
      'Status',
      'Denumire',
      'Stare ANAF',
      'Stare ONRC',
      'Inactiv fiscal',
      'Data inactivare (efectivă)',
    ],
    ...[
      'Data inactivare (decizie)',
      'Data publicare registru',
      'Data reactivare',
      'Grad îndatorare (%)',
      'Data interogare',
    ],
  ]);
  // A trade register state of null is written as not found there, while the row of the incorrect
  // code gets a dash.
  expect(rows[1]).toEqual(expect.arrayContaining([poor.code, 'Inactiv', 'negăsită ONRC', 'Da', 'Risc']));
  expect(rows[2]?.slice(0, 6)).toEqual(['A1', 'CIF incorect', '', '', '—', '—']);
  // The firm of the first of these three is inactive as well, so being struck off outranks
  // inactivity in the status.
  expect(rows.slice(3).map((row) => row[1])).toEqual(['Radiat', 'OK', 'Suspendat']);
  // Without a choice of fields the sheet has all its 43 columns, even when there are no rows.
  expect((await sheetFor({ results: [] }))[0]).toHaveLength(43);

  const silent = { batch: `${poor.code},${sound.code}`, error: 'ANAF nu răspunde.' };
  const partly = await post('/export', { results: [results[1]], errors: [silent], fields: [] });
  const { Sheets } = read(await partly.arrayBuffer());
  const [all, reasons] = Object.values(Sheets).map((sheet) => utils.sheet_to_json<object>(sheet));
  // The batch names two firms, but one of them has a row already; only the other is added as not
  // checked.
  expect(all).toMatchObject([{ CUI: poor.code }, { CUI: sound.code, Status: 'Neverificat' }]);
  expect(reasons).toEqual([{ Motiv: silent.error, 'CUI-uri': `${poor.code}, ${sound.code}` }]);

  const codes = Array.from({ length: 501 }, (_, i) => companyCode(8000 + i));
  const statusOf = async (found: string[], unanswered: string[]) => {
    const errors = [{ batch: unanswered.join(','), error: silent.error }];
    return (await post('/export', { results: found.map((cui) => ({ cui })), errors })).status;
  };
  expect(await statusOf(codes.slice(0, 500), codes.slice(0, 500))).toBe(200);
  expect(await statusOf(codes.slice(0, 250), codes.slice(250))).toBe(400);
  expect(await statusOf(codes, [])).toBe(400);
  // 50,001 digits and 50,000 commas are 100,001 letters, one more than the errors may hold
  // together.
  expect(await statusOf([], Array<string>(50_001).fill('1'))).toBe(400);
});
