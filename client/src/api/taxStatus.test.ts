/*
 * Pins down how tax-authority data become display texts: first the yes-or-no summaries with their
 * dates, then the badges for a company's state. Both tables also cover missing blocks and missing
 * values.
 */
import { expect, it } from 'vitest';
import { inactiveStatusText, taxStates, vatOnCollectionStatusText, vatStatusText } from './taxStatus.ts';

// The functions run while the table is built, so one that throws stops the whole file, not a
// single case. Among the rules held: the publication date goes before that of inactivation, and a
// time of day is cut off.
it.each([
  [vatStatusText({ scpTVA: true, perioade_TVA: [] }), true, 'DA'],
  [
    vatStatusText({ scpTVA: true, perioade_TVA: [{ data_inceput_ScpTVA: '2019-03-01T00:00:00' }] }),
    true,
    'DA — din 2019-03-01',
  ],
  [
    vatStatusText({
      scpTVA: false,
      perioade_TVA: [{ data_sfarsit_ScpTVA: '2021-07-15' }, { data_sfarsit_ScpTVA: '2019-03-01T00:00:00' }],
    }),
    false,
    'NU — radiat din 2021-07-15',
  ],
  [vatStatusText(undefined), false, 'NU — Niciodată'],
  [vatOnCollectionStatusText({ statusTvaIncasare: false, dataInceputTvaInc: '2020-01-01' }), false, 'NU'],
  [vatOnCollectionStatusText({ dataAnulareTvaInc: '2022-05-01' }), false, 'NU — până la 2022-05-01'],
  [vatOnCollectionStatusText(null), false, 'NU — Niciodată'],
  [
    inactiveStatusText({ statusInactivi: true, dataInactivare: '2020-01-10', dataPublicare: '2020-02-01' }),
    true,
    'DA — din 2020-02-01',
  ],
  [inactiveStatusText({ statusInactivi: null, dataInactivare: '2020-01-10' }), false, 'NU'],
])('sums up a tax-authority block as %o', (result, status, text) => {
  expect(result).toEqual({ status, text });
});

// Dates change from 2025-02-03 to 03.02.2025, fiscal inactivity comes before the register's state,
// and an unknown state gives no badge.
it.each([
  ['INREGISTRAT din data 2010-01-15', 1, {}, ['Activ']],
  ['RADIERE din data 2025-02-03', 0, { statusInactivi: false }, ['RADIERE din data 03.02.2025']],
  [
    'SUSPENDARE ACTIVITATE din data 2026-05-12',
    0,
    { statusInactivi: true, dataInactivare: '2026-06-01' },
    ['Inactiv fiscal din 01.06.2026', 'SUSPENDARE ACTIVITATE din data 12.05.2026'],
  ],
  [undefined, null, { statusInactivi: false }, []],
] as const)('a company whose state is %s', (stare_inregistrare, stare_activa, stare_inactiv, badges) => {
  const states = taxStates({ stare_activa, stare_inactiv, date_generale: { stare_inregistrare } });
  expect(states.map(({ text }) => text)).toEqual(badges);
});
