import { expect, it } from 'vitest';
import { nextWorkingDay } from '../../../contract/calendar.ts';
import { buildFiscalDeadlines, deadlinesInView, nextDeadlines } from './fiscalDeadlines.ts';

/** The tax authority's calendar for the rest of 2026: written date and declarations. */
const monthly25 = 'D100 D112 D300 D301 D307 D390 D208 D224';
const quarterly25 = 'D100 D112 D300 D301 D307 D311 D390 D208 D224 D114';
const published = `
05-15 Declarații
05-25 ${monthly25} D212 D200
05-30 D394 D222 Bilanț D406
05-31 D398 D406
06-15 Declarații
06-25 ${monthly25}
06-30 D394 D222 D398 D406
07-15 Declarații
07-25 ${quarterly25}
07-30 D394 D222
07-31 D398 D406
08-02 D395
08-15 Declarații
08-25 ${monthly25}
08-30 D394 D222
08-31 D398 D406
09-15 Declarații
09-25 ${monthly25}
09-30 D394 D222 D398 D406
10-15 Declarații
10-25 ${quarterly25}
10-30 D394 D222
10-31 D398 D406
11-15 Declarații
11-25 ${monthly25}
11-30 D394 D222 D398 D406
12-15 Declarații
12-21 ${monthly25}
12-30 D394 D222
12-31 D398 D406`;

it('gives the deadlines that the tax authority has published', () => {
  const expected = published
    .trim()
    .split('\n')
    .flatMap((line) => {
      const [day, ...names] = line.split(' ');
      return names.map((name) => `${nextWorkingDay(`2026-${day}`)} ${name}`);
    });
  const built = buildFiscalDeadlines(2026)
    .filter(({ originalDate }) => originalDate >= '2026-05')
    .map(({ date, name }) => `${date} ${name.split(' ')[0]}`);
  expect(built).toEqual(expected);
  // Earlier months were published with their dates already moved.
  const early = buildFiscalDeadlines(2026).filter(({ originalDate }) => originalDate < '2026-05');
  const days = new Set(early.map(({ date }) => date.slice(5)));
  expect([...days].join(' ')).toBe(
    '01-12 01-15 01-20 01-26 01-30 02-02 02-16 02-25 03-02 03-16 03-25 03-30 03-31 04-14 04-15 04-27 04-30',
  );
});

it('knows that a leap year has its 150th day earlier', () => {
  const balanceSheet = (year: number) =>
    buildFiscalDeadlines(year).find(({ name }) => name === 'Bilanț contabil')?.originalDate;
  expect([2027, 2028].map(balanceSheet)).toEqual(['2027-05-30', '2028-05-29']);
});

it.each([
  ['D300', 2024, '2024-12-20'],
  ['D112', 2025, '2025-12-19'],
  ['D100', 2027, '2027-12-21'],
  ['D394', 2028, '2028-02-29'],
  ['D010', 2027, '2027-01-11'],
  ['D401', 2027, '2027-04-12'],
  ['D401', 2028, '2028-04-10'],
])('%s of %i has its last day on %s', (name, year, date) => {
  const ofMonth = buildFiscalDeadlines(year).filter((deadline) => deadline.date.startsWith(date.slice(0, 7)));
  expect(ofMonth.find((deadline) => deadline.name.startsWith(name))?.date).toBe(date);
});

it('names the period that is declared', () => {
  const told = buildFiscalDeadlines(2027)
    .filter(({ name, date }) => /^D(300|398|395|101)/.test(name) && date < '2027-05')
    .map(
      ({ name, description, frequency }) => `${name.slice(0, 4)} ${frequency} ${description.split(' — ')[1]}`,
    );
  expect(told).toEqual([
    'D300 lunar dec. 2026 / T4 2026',
    'D398 trimestrial T4 2026',
    'D395 semestrial sem. II 2026',
    'D300 lunar ian. 2027',
    'D398 lunar ian. 2027',
    'D300 lunar feb. 2027',
    'D101 anual an 2026',
    'D398 lunar feb. 2027',
    'D300 lunar mar. 2027 / T1 2027',
  ]);
});

it('looks past the end of the year', () => {
  const months = (today: string) => [...new Set(deadlinesInView(today).map(({ date }) => date.slice(0, 7)))];
  expect(months('2026-12-31')).toEqual(['2026-12', '2027-01', '2027-02', '2027-03']);
  expect(months('2026-10-31')).toEqual(['2026-10', '2026-11', '2026-12']);
  expect(nextDeadlines('2027-12-30').map(({ name, date }) => `${name.slice(0, 4)} ${date}`)).toEqual([
    'D394 2027-12-30',
    'D406 2027-12-31',
  ]);
});
