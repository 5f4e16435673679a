/*
 * Checks the search in the trade register: how a query is read, how rows are merged, when the tax
 * authority is asked and how the rows are filled in afterwards. The tests that need the network
 * replace the global fetch with a stub that picks its reply from the address or holds it back
 * until the test answers. The requests counted are therefore part of what is checked, not just the
 * rows returned.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { BilantIndicators } from '../../../../../contract/bilant.ts';
import type { OnrcSearchRow } from '../../../../../contract/tradeRegister.ts';
import { rowStateClass } from '../../../parts/company/tradeRegister.ts';
import {
  enrichRowsWithTaxStatus,
  isCuiQuery,
  lastFinancialYear,
  mergeRegistryRows,
  searchRegister,
  type RegistryRow,
} from './search.ts';

// Puts the real fetch back after each test, so that one test's stub does not answer the next one.
afterEach(() => vi.unstubAllGlobals());

// Eleven digits pass the pattern for digits, so it is typedCui that turns them down. In mode "cui"
// the text is not looked at, which is why "abc" counts as a code, and in mode "nume" even digits
// are words.
it.each([
  ['RO 123 45', 'auto', true],
  ['ro12345', 'auto', true],
  ['12345678901', 'auto', false],
  ['12345 SRL', 'auto', false],
  ['abc', 'cui', true],
  ['12345', 'nume', false],
])('"%s" in mode %s asks for a code: %s', (query, mode, expected) => {
  expect(isCuiQuery(query, mode)).toBe(expected);
});

/**
 * Rows built here share one registration number unless a test gives another, so by default they
 * merge into one.
 */
const found = (fields: Partial<OnrcSearchRow>) =>
  ({
    id: 1,
    cui: '14',
    cod_inmatriculare: 'J12/1/2000',
    stari: [],
    stare_cod: null,
    ...fields,
  }) as OnrcSearchRow;

it('shows a registration once, with every state of its rows', () => {
  // Rows 1 and 3 share J12/1/2000. Row 1 has no list of states, so its own stare_cod 1048 is
  // taken; row 3 repeats 1048, which is skipped, and adds 1107. Row 4 has neither registration nor
  // code and is kept apart by its id; its null state adds nothing.
  const rows = mergeRegistryRows([
    found({ stare_cod: 1048, stare_denumire: 'funcțiune' }),
    found({ id: 2, cod_inmatriculare: 'J12/2/2000', stare_cod: 1048 }),
    found({
      id: 3,
      stari: [
        { cod: 1048, denumire: null },
        { cod: 1107, denumire: 'insolvenţă' },
      ],
    }),
    found({ id: 4, cod_inmatriculare: '', cui: null }),
  ]);
  expect(rows.map(({ id, stari }) => [id, ...stari.map(({ cod }) => cod)])).toEqual([
    [1, 1048, 1107],
    [2, 1048],
    [4],
  ]);
  expect(rows.map((row) => rowStateClass(row).status)).toEqual(['eroare', undefined, undefined]);
});

it('finds a code at the tax authority when the register lacks it', async () => {
  const asked: string[] = [];
  // Read by the stub at each call, so changing it between the calls below changes only what the
  // tax authority answers. The register keeps finding nothing.
  let status = 200;
  vi.stubGlobal('fetch', (address: string) => {
    asked.push(address);
    if (address.includes('/onrc/')) return Promise.resolve(Response.json({ results: [] }));
    if (status === 429) return Promise.resolve(new Response('Prea multe cereri.', { status }));
    const reply = { found: true, date_generale: { denumire: 'ASOCIATIA ALFA' } };
    return Promise.resolve(Response.json(reply, { status }));
  });
  expect(await searchRegister('RO 123', 'auto', '')).toMatchObject([
    { cui: '123', denumire: 'ASOCIATIA ALFA', cod_inmatriculare: '—', _anafOnly: true },
  ]);
  // Two requests and no more: a query with a digit is not tried as a person's name, and the empty
  // county leaves no parameter in the address.
  expect(asked).toEqual([
    '/api/public/onrc/search?q=RO+123&type=auto&limit=50',
    '/api/public/anaf/lookup/123',
  ]);
  expect(await searchRegister('alfa', 'auto', '')).toEqual([]);
  status = 400;
  expect(await searchRegister('12345678901', 'cui', '')).toEqual([]);
  status = 500;
  // A failure from 500 up is replaced by a message that names the code, since an empty list would
  // claim that nobody has it.
  await expect(searchRegister('123', 'cui', '')).rejects.toThrow('ANAF nu a răspuns');
  // Our own limit says nothing of the tax authority.
  status = 429;
  await expect(searchRegister('123', 'cui', '')).rejects.toThrow('Prea multe cereri.');
});

it('finds the firms of a person, too, when a name may be his', async () => {
  const asked: string[] = [];
  const trade = found({ cod_inmatriculare: 'F01/1/2020', denumire: 'POP ION PFA' });
  const company = found({ id: 2, denumire: 'ALFA SRL', persoana_imputernicita: 'POP ION' });
  vi.stubGlobal('fetch', (address: string) => {
    asked.push(address);
    const named = address.includes('ionescu') ? [] : [trade];
    // The search by representative repeats the first firm under another id. It must still be
    // dropped, because firms are compared by registration number.
    const results = address.includes('type=reprezentant') ? [{ ...trade, id: 3 }, company] : named;
    return Promise.resolve(Response.json({ results }));
  });
  const rows = await searchRegister('pop ion', 'auto', '');
  expect(rows.map(({ denumire }) => denumire)).toEqual(['POP ION PFA', 'ALFA SRL']);
  await searchRegister('pop ion', 'nume', '');
  await searchRegister('alfa', 'auto', '');
  // "pop ion" in mode "auto" asks twice, by firm and by person. Mode "nume" asks once, and so does
  // "alfa", a single word for which a firm was found: 2 + 1 + 1 = 4.
  expect(asked).toHaveLength(4);
  // A family name alone, which no firm has.
  expect(await searchRegister('ionescu', 'auto', '')).toHaveLength(2);
});

it('asks the tax authority about five firms at a time, and about none once the list is gone', async () => {
  const answers: ((reply: Response) => void)[] = [];
  vi.stubGlobal('fetch', () => new Promise((answer) => answers.push(answer)));
  // The first row has no code and is passed over, so seven of the eight wait to be asked about.
  const rows = Array.from({ length: 8 }, (_, id) => ({ id, cui: id ? `1${id}` : null }) as RegistryRow);
  let isShown = true;
  // Not awaited yet: the replies are still held in answers, and the promise cannot settle before
  // the test gives them.
  const done = enrichRowsWithTaxStatus(rows, () => isShown);
  expect(answers).toHaveLength(5);
  answers[0]!(Response.json({ found: true, inregistrare_scop_Tva: { scpTVA: true } }));
  // The worker that got its answer takes the sixth firm. The reply said nothing about inactivity,
  // which is stored as false rather than left undefined.
  await expect.poll(() => answers.length).toBe(6);
  expect(rows[1]).toMatchObject({ _anafLoading: false, scpTVA: true, inactiv_fiscal: false });
  isShown = false;
  // Answers the five requests still open. Each worker then finds the list gone and stops, so the
  // seventh firm is never asked about. The refusals do not reject the whole; they mark the row as
  // missing.
  for (const answer of answers.slice(1))
    answer(Response.json({ error: 'Prea multe cereri' }, { status: 429 }));
  await done;
  expect(answers).toHaveLength(6);
  expect(rows[2]).toMatchObject({ _anafMissing: true });
});

it('takes the last year that has figures', () => {
  const year = (an: number, cifraAfaceri: number | null) =>
    ({ an, cifraAfaceri, venituriTotale: 0, activeImobilizate: 0, activeCirculante: 0 }) as BilantIndicators;
  // Zero and null both count as no figures, so 2025 and 2024 are passed over and 2023 is taken.
  expect(lastFinancialYear([year(2022, 5), year(2023, 7), year(2024, 0), year(2025, null)])).toBe(2023);
  expect(lastFinancialYear([year(2022, 0)])).toBeNull();
});
