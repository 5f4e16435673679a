import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { startAnaf } from '../../../../test/peers/anaf.ts';
import { type PublishedYear, startOpenData } from '../../../../test/peers/openData.ts';
import { getDatabase, type Value } from '../../../config/database.ts';
import { settings } from '../../../config/settings.ts';
import { closeOnrcPool } from '../../../config/tradeRegister.ts';
import { migrate } from '../../../migrate/index.ts';
import { addDenumireCond } from '../sfDenumire.ts';
import { importYears, yearsOf } from './importYears.ts';
import { completeNames, countyOf } from './names.ts';

const db = getDatabase();
const isMysql = db._type === 'mysql';
/**
 * The portal is started with this very object, so tests change its files in place and the next
 * import sees them.
 */
const year: PublishedYear = { year: 2023, files: {} };
let portal: Awaited<ReturnType<typeof startOpenData>>;
let anaf: Awaited<ReturnType<typeof startAnaf>>;
const told: string[] = [];

beforeAll(async () => {
  // What the code logs is part of what is tested: skipped years, abandoned files and the number of
  // names to complete.
  vi.spyOn(console, 'log').mockImplementation((...words) => void told.push(words.join(' ')));
  await migrate();
  portal = await startOpenData([year]);
  anaf = await startAnaf([{ name: 'Asociația Șoimii', code: '4433775' }]);
  settings.outside.openData = portal.url;
  settings.outside.anaf = anaf.url;
  // Only here is there a trade register to take names from; on SQLite the import leaves them null.
  if (isMysql) {
    // The register may stand in the same database as well as in one of its own.
    Object.assign(settings.onrc, { ...settings.db, configured: true });
    // The schema creates its tables with the suffix _new; without it they get the names that the
    // inserts below use.
    const schema = readFileSync(join(import.meta.dirname, '../../../onrc/schema.sql'), 'utf8');
    await db.exec(schema.replaceAll('_new', ''));
    // It has moved, and has another name since.
    await db.exec(`INSERT INTO onrc_firme (cui, denumire, adr_judet, cod_inmatriculare) VALUES
        ('123453', 'ALFA BETA SRL', 'Argeş', 'J03/2/2020'), ('123453', 'OMEGA SRL', 'Vâlcea', 'J38/1/2015');
      INSERT INTO onrc_stari_firma (cod_inmatriculare, cod) VALUES ('J03/2/2020', 1048), ('J38/1/2015', 1084)`);
  }
});
beforeEach(async () => {
  told.length = 0;
  await db.exec('DELETE FROM sf_situatii');
});
afterAll(async () => {
  await Promise.all([portal.close(), anaf.close(), closeOnrcPool()]);
});

const stored = () =>
  db.all<Record<string, Value>>(
    `SELECT cui, tip, caen, denumire, judet, cifra_afaceri AS ca, profit_net AS profit, active_total AS active,
       datorii, nr_salariati AS sal, raw FROM sf_situatii ORDER BY cui`,
  );

describe('the statements of a year', () => {
  // Of the two web_uu files for 2023 the updated one counts, so company 999 is not stored. Neither
  // is 888, whose file is for 2022, nor the row without a company code.
  it('are read from its newest files; absurd figures are left out', async () => {
    year.files = {
      'web_uu_2023.txt': 'CUI;CAEN;I1\n999;1;1',
      'web_uu_2023-actualizat2024.txt': [
        'CUI;CAEN;I1;I2;I7;I13;I18;I19;I20',
        '123453;111;10;20;5;1 000;500;;3000000000',
        ';4711;1;1;1;1;1;1;1',
        '10080;4711;;;;2;;;4',
      ].join('\r\n'),
      'web_uu_2022.txt': 'CUI;CAEN;I1\n888;1;1',
      'descriere_2023.txt': 'nothing of interest',
      'web_ong_2023.txt': 'CUI,CAEN,I1,I2,I7,I30,I42,I44,I46,I47\n4433775,9499,10,20,5,700,0,50,3,9\n',
      'web_ong_2023.csv': Buffer.from(
        'Active imobilizate;I1\nActive circulante - total;I2\nExcedent/profit;I42\nDeficit/pierdere;I44\nNum\xe3r mediu de salaria\xfei;I46\nSalariati, prevederi;I47\n',
        'latin1',
      ),
    };
    await importYears([2023, 2024]);
    // Of the two register rows for 123453 the one with state 1048 is expected, not the later OMEGA
    // SRL. Its county was inserted with a cedilla and comes back with a comma below.
    const known = isMysql ? { denumire: 'ALFA BETA SRL', judet: 'Argeș' } : { denumire: null, judet: null };
    const none = { denumire: null, judet: null };
    // Assets are I1 + I2, here 10 + 20 = 30, and null where both are empty. Three billion
    // employees become null in the column but stay in raw. The association's result is surplus
    // less deficit, 0 - 50 = -50, and its staff is 3, from I46, not the 9 of I47, which the legend
    // gives to provisions.
    expect(await stored()).toEqual([
      // prettier-ignore
      { cui: 10080, tip: 'comercial', caen: 4711, ...none, ca: 2, profit: null, active: null, datorii: null, sal: 4, raw: '{"I13":2,"I20":4}' },
      // prettier-ignore
      { cui: 123453, tip: 'comercial', caen: 111, ...known, ca: 1000, profit: 500, active: 30, datorii: 5, sal: null, raw: '{"I1":10,"I2":20,"I7":5,"I13":1000,"I18":500,"I20":3000000000}' },
      // prettier-ignore
      { cui: 4433775, tip: 'ong', caen: 9499, ...none, ca: 700, profit: -50, active: 30, datorii: 5, sal: 3, raw: '{"I1":10,"I2":20,"I7":5,"I30":700,"I42":0,"I44":50,"I46":3,"I47":9}' },
    ]);
    // A year without a package is logged and does not keep the other year from being stored.
    expect(told.join('\n')).toContain('Nu am găsit pachetul „Situații financiare 2024" pe 127.0.0.1');
  });

  it('replace what was stored, but never a name by none; a file that is none is given up and named', async () => {
    year.files = {
      'web_uu_2023.txt': 'CUI;CAEN;I13\n10080;4711;5\n',
      'web_ifn_2023.txt': '<html>503</html>',
    };
    await importYears([2023]);
    // The import finds no name for 10080, so one is set by hand to see whether the next import
    // keeps it while turnover goes from 5 to 7.
    await db.run("UPDATE sf_situatii SET denumire = 'BETA SRL', judet = 'Cluj'");
    year.files['web_uu_2023.txt'] = 'CUI;CAEN;I13\n10080;4711;7\n';
    await importYears([2023]);
    expect(await stored()).toMatchObject([{ cui: 10080, ca: 7, denumire: 'BETA SRL', judet: 'Cluj' }]);
    expect(told.join('\n')).toContain('[web_ifn_2023] ifn ABANDONAT după 3 încercări');
  });
});

test('names that the trade register lacks come from the tax authority', async () => {
  await db.exec(`INSERT INTO sf_situatii (cui, an, tip) VALUES (4433775, 2022, 'ong'), (4433775, 2023, 'ong'),
    (10080, 2023, 'comercial')`);
  await completeNames(false);
  const names = await db.all<{ denumire: string | null }>(
    'SELECT denumire FROM sf_situatii ORDER BY cui, an',
  );
  // Ordered by code, 10080 comes first and stays without a name. Both years of 4433775 are filled,
  // yet the log counts them as one.
  expect(names.map(({ denumire }) => denumire)).toEqual([null, 'ASOCIATIA SOIMII', 'ASOCIATIA SOIMII']);
  expect(told[0]).toBe('De completat: 1');
});

// A county marked as such wins wherever it stands, so ALBA at the start yields to JUDEŢUL ILFOV.
// București counts as the municipality but not as part of a street name, and a bare county name is
// enough where nothing is marked.
test.each([
  ['STR. LUNGĂ 1, JUD. BISTRITA NASAUD', 'Bistrița-Năsăud'],
  ['JUD. ARGEŞ, MUN. PITEŞTI', 'Argeș'],
  ['SECTOR 3, MUN. BUCUREŞTI, STR. CLUJ', 'București'],
  ['MUNICIPIUL BUCUREŞTI, SECTOR 5, CALEA CRAIOVEI, ARAD', 'București'],
  ['JUD. DOLJ, MUN. CRAIOVA, CALEA BUCUREŞTI, NR. 10', 'Dolj'],
  ['Calea București 10, Craiova, județul Dolj', 'Dolj'],
  ['ALBA, STR. BUCURESTI, JUDEŢUL ILFOV', 'Ilfov'],
  ['CLUJ, TURDA', 'Cluj'],
  ['STR. OLTULUI NR. 4', null],
  [null, null],
])('the county of "%s" is %s', (address, county) => {
  expect(countyOf(address)).toBe(county);
});

test('years come as words and ranges, each once', () => {
  // The range gives 2021, 2022 and 2023; the second 2022 is dropped and the result is sorted.
  expect(yearsOf(['2021-2023', '2022', '2019'])).toEqual([2019, 2021, 2022, 2023]);
  expect(() => yearsOf(['toate'])).toThrow('Nu este un an: toate');
});

describe('a name is found', () => {
  const names = [
    'ALFA BETA CONSTRUCT SRL',
    'BETALINK SA',
    'AB 100% SRL',
    'ALFA S.R.L.',
    'X.Y. S.R.L.',
    'GAMA COM SRL',
    'ŞTEFAN & FIII SRL',
    'IONESCU V. ANA-MARIA PERSOANĂ FIZICĂ AUTORIZATĂ',
  ];
  // The outer hook has emptied the table by now, so these rows are the only ones and each cui is
  // the place in the list plus one.
  beforeEach(() =>
    db.bulkInsert(
      'sf_situatii',
      ['cui', 'an', 'tip', 'denumire'],
      names.map((name, place) => [place + 1, 1999, 'ong', name]),
    ),
  );

  // Legal forms, dots, diacritics and the order of words make no difference, and "și" matches "&".
  // A percent sign is not a wildcard, and a blank term adds no condition, so all eight are found.
  test.each<[string, number[]]>([
    ['beta', [1, 2]],
    ['constr +alfa', [1]],
    ['ab', [3]],
    // Of short names only the beginning counts.
    ['0%', []],
    ['a.b. 100', [3]],
    ['ALFA S.R.L.', [1, 4]],
    ['S.C. Alfa SRL', [1, 4]],
    ['SC „Alfa-Beta" S.R.L.', [1]],
    ['societatea comercială alfa', [1, 4]],
    ['XY SRL', [5]],
    ['gama com', [6]],
    ['Ștefan și Fiii', [7]],
    ['stefan & fiii s.r.l.', [7]],
    ['Ionescu Ana Maria P.F.A.', [8]],
    ['ionescu ana pfa', [8]],
    ['  ', [1, 2, 3, 4, 5, 6, 7, 8]],
  ])('by "%s"', async (term, found) => {
    const cond = ['an = ?'];
    const params: Value[] = [1999];
    // Adds its conditions and values to both arrays, so the year must already stand first in each
    // for the placeholders to match.
    addDenumireCond(term, cond, params);
    const rows = await db.all<{ cui: number }>(
      `SELECT cui FROM sf_situatii WHERE ${cond.join(' AND ')} ORDER BY cui`,
      params,
    );
    expect(rows.map(({ cui }) => cui)).toEqual(found);
  });
});
