import { mkdirSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { firmNamed, firms } from '../../../test/fixtures/firms.ts';
import { believable, startAnaf } from '../../../test/peers/anaf.ts';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { startTradeRegister } from '../../../test/setup/tradeRegister.ts';
import { withWholeFile } from '../../base/documents/wholeFile.ts';
import { settings } from '../../config/settings.ts';
import { currentYear } from '../../utils/clock.ts';
import { queryAnafRaw } from './anafApi.ts';
import { upsertBatch } from './anafCache/index.ts';
import { generateCifPdf } from './cifPdfGenerator.ts';
import { getFirmaByCui, getOnrcPool } from './onrcDb.ts';

let anaf: Awaited<ReturnType<typeof startAnaf>>;
let register: Awaited<ReturnType<typeof startTradeRegister>>;

beforeAll(async () => {
  [anaf, register] = [await startAnaf(), await startTradeRegister()];
  settings.outside.anaf = anaf.url;
});
beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
  settings.onrc.configured = true;
});
afterAll(() => Promise.all([anaf.close(), register.close()]));

/** All that a report says. It stays among the pictures, to be looked at. */
async function report(name: string): Promise<string> {
  const drawn = watchPdfs();
  const { code } = firmNamed(name);
  mkdirSync('test/e2e/pictures', { recursive: true });
  await withWholeFile(
    () => generateCifPdf(code),
    ({ read }) => writeFile(`test/e2e/pictures/raport-${code}.pdf`, read()),
  );
  return drawn.texts.map(({ text }) => text).join('\n');
}

const sections = [
  'Detalii firmă',
  'Date ONRC (Registrul Comerțului)',
  'Conexiuni cu alte firme (părți afiliate)',
  'Evaluare risc financiar',
  'Date financiare',
  'Grafice',
  'Scor Altman Z',
];
const sectionsOf = (text: string) => text.split('\n').filter((line) => sections.includes(line));

it('tells all that the registries know of a firm', async () => {
  const told = await report('Feronerie Napoca SRL');
  expect(sectionsOf(told)).toEqual(sections);
  for (const text of [
    '\nINREGISTRAT\n',
    'DA — din 08.09.1997',
    '(din 08.09.1997)',
    'MOGA TUDOR (administrator)',
    'Prin administratorii comuni, firma este legată de 3 alte firme, prin 1 persoană.',
    '1.541.550 lei',
    'Nr. mediu salariați',
    'Zona SIGURĂ',
  ]) {
    expect(told).toContain(text);
  }
  expect(told).not.toContain('Pierdere netă');
});

it('warns of linked firms in trouble, and draws no charts of a single year', async () => {
  const firm = firmNamed('Metal Global Impex SRL');
  const filed = { [currentYear() - 1]: believable(firm, 2022) };
  anaf.firms = [{ ...firm, filed }, ...firms];
  const told = await report('Metal Global Impex SRL');
  expect(sectionsOf(told)).toEqual(sections.filter((section) => section !== 'Grafice'));
  expect(told).toContain('firma este legată de 1 altă firmă, prin 1 persoană.');
  expect(told).toContain('1 dintre firmele conectate are stare negativă');
  expect(told).toMatch(/RAPID CONSTRUCT SUD SRL\nradiată/);
});

it('says that a firm in function is insolvent, and how many activities it leaves out', async () => {
  const { current } = (await getFirmaByCui(firmNamed('Ceramică Corund SRL').code))!;
  const rows = Array.from(
    { length: 22 },
    (_, place) => `('${current.cod_inmatriculare}', '${9000 + place}', '3')`,
  );
  await getOnrcPool().exec(
    `INSERT INTO onrc_caen_autorizat (cod_inmatriculare, cod_caen, ver_caen) VALUES ${rows.join(', ')}`,
  );
  await getOnrcPool().run('INSERT INTO onrc_stari_firma (cod_inmatriculare, cod) VALUES (?, 1107)', [
    current.cod_inmatriculare,
  ]);
  const told = await report('Ceramică Corund SRL');
  expect(told).toContain('FUNCŢIUNE, INSOLVENŢĂ');
  // Besides the two that it had.
  expect(told).toContain('9017\n… și încă 4');
});

it('goes on without a source that does not answer, and names it', async () => {
  settings.onrc.configured = false;
  const years = [null, null, 'error page', null, null] as const;
  anaf.nextFaults = [null, ...years];
  const told = await report('Feronerie Napoca SRL');
  expect(sectionsOf(told)).toEqual(sections.filter((section) => !/ONRC|Conexiuni/.test(section)));
  expect(told).toContain('Datele din Registrul Comerțului nu au putut fi citite.');
  expect(told).toMatch(/Serviciul de bilanțuri nu a răspuns pentru: \d{4}\./);
});

it('says of which day it tells while the tax authority is silent', async () => {
  const { code } = firmNamed('Nova Agro Cereale SRL');
  await upsertBatch([code], await queryAnafRaw([code], '2026-03-31'), '2026-03-31');
  anaf.nextFaults = ['closed'];
  expect(await report('Nova Agro Cereale SRL')).toContain(
    'ANAF nu a răspuns: datele sale sunt cele din 31.03.2026.',
  );
});

it('is not made of a code that the tax authority does not know', async () => {
  expect(firms.map(({ code }) => code)).not.toContain('123');
  await expect(generateCifPdf('123')).rejects.toThrow('CUI-ul 123 nu a fost găsit în baza ANAF.');
});
