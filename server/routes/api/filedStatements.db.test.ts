/*
 * Fills the table of filed statements with four rows and asks the administrators' routes about
 * them through a running server. The rows are shared by all tests and not reset, so a changed row
 * can alter the expected order and figures in several of them. They cover a readable raw record, a
 * broken one, a missing one, and an association without a turnover.
 */
import { beforeAll, expect, test } from 'vitest';
import { person } from '../../../test/setup/person.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { getDatabase } from '../../config/database.ts';

let server: Awaited<ReturnType<typeof startTestServer>>;
let admin: string;
/**
 * Asks as the administrator unless another token is given. The token is filled in by beforeAll, so
 * this works only inside tests.
 */
const ask = (path: string, token = admin) => server.ask('GET', `/api/admin/sf/${path}`, { token });

beforeAll(async () => {
  server = await startTestServer();
  ({ token: admin } = await person(server.base, { role: 'admin' }));
  for (const [cui, an, tip, turnover, profit, raw] of [
    [12, 2023, 'comercial', 700, -7, '{"I13":700,"I99":1}'],
    [12, 2024, 'comercial', 900, 9, '{'],
    [13, 2024, 'comercial', 500, 50, null],
    [14, 2024, 'ong', null, 5, '{"I13":3}'],
  ] as const) {
    await getDatabase().run(
      'INSERT INTO sf_situatii (cui, an, tip, cifra_afaceri, profit_net, raw, denumire) VALUES (?, ?, ?, ?, ?, ?, ?)',
      [cui, an, tip, turnover, profit, raw, `FIRMA ${an}`],
    );
  }
});

test('administrators see every figure that an entity filed', async () => {
  // The code arrives as ' ro 12' and is answered as '12'. Years come newest first and the name is
  // that of 2024. The raw text of that year, '{', is not valid JSON and gives an empty list
  // instead of an error.
  expect(await ask('istoric?cui=%20ro%2012')).toMatchObject({
    body: {
      cui: '12',
      denumire: 'FIRMA 2024',
      ani: [
        { an: 2024, indicatori: [] },
        {
          an: 2023,
          profit_net: -7,
          indicatori: [
            { cod: 'I13', eticheta: 'Cifra de afaceri netă', valoare: 700 },
            { cod: 'I99', eticheta: 'I99', valoare: 1 },
          ],
        },
      ],
    },
  });
  // The same code I13 has a label for a company but stands for itself here, so labels depend on
  // the type of the statement.
  const [association] = ((await ask('istoric?cui=14')).body as { ani: unknown[] }).ani;
  expect(association).toMatchObject({ indicatori: [{ cod: 'I13', eticheta: 'I13', valoare: 3 }] });
});

test('a year is searched within limits, entities without the figure last', async () => {
  const found = async (query: string) => {
    const { body } = (await ask(`cauta?an=2024&${query}`)) as { body: { rezultate: { cui: number }[] } };
    return body.rezultate.map(({ cui }) => cui);
  };
  expect(await ask('ultimul-an')).toMatchObject({ body: { an: 2024 } });
  // Turnovers are 900, 500 and none: descending by default, and the missing one stays last in both
  // directions.
  expect(await found('')).toEqual([12, 13, 14]);
  expect(await found('dir=asc')).toEqual([13, 12, 14]);
  expect(await found('max_ca=600')).toEqual([13]);
  // The limit includes its own value: profits 9 and 5 stay, 50 drops out. A turnover limit, as
  // above, also drops the entity that has no turnover.
  expect(await found('max_profit=9&order=profit_net')).toEqual([12, 14]);
});

test.each([
  ['istoric?cui=RO', 400, 'CUI invalid.'],
  ['cauta?an=0', 400, 'Anul (an) este obligatoriu.'],
])('%s is refused', async (path, status, error) => {
  expect(await ask(path)).toEqual({ status, body: { error } });
});

test('nobody else is let in', async () => {
  const { token } = await person(server.base);
  for (const path of ['istoric?cui=12', 'cauta?an=2024']) {
    expect(await ask(path, token)).toEqual({ status: 403, body: { error: 'Acces interzis' } });
  }
});
