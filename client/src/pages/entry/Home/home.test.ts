/*
 * Checks the helpers behind the home page: fiscal deadlines, the wording of journal entries and
 * the company search box. The current day or moment is handed to them as an argument, so the
 * expected texts hold whenever the tests run. The search cases go through cleaning, suggestions
 * and outcome in that order, as one submission.
 */
import { expect, it } from 'vitest';
import type { CompanySearch } from '../../../../../contract/partners.ts';
import { toldActivity } from '../../../parts/activity.ts';
import {
  cleanedSearch,
  searchedCompanies,
  searchOutcome,
  suggestedCompanies,
} from '../../../parts/company/companySearch.ts';
import { buildFiscalDeadlines, nextDeadlines, remainingTime } from '../../../parts/fiscalDeadlines.ts';

it.each([
  // Orthodox Pentecost of 2026 is the last day of May.
  ['D394 — Declarație informativă', '2026-05-30', '2026-06-02'],
  ['D406 — SAF-T', '2026-11-30', '2026-12-02'],
  ['D300 — Decont TVA', '2026-12-21', '2026-12-21'],
  // Easter Monday of 2027 is the third of May.
  ['D394 — Declarație informativă', '2027-04-30', '2027-05-04'],
  ['D394 — Declarație informativă', '2028-02-29', '2028-02-29'],
  ['D406 — SAF-T', '2028-02-29', '2028-02-29'],
  ['D311 — TVA cu codul anulat', '2026-10-25', '2026-10-26'],
  ['D114 — Impozit microîntreprinderi', '2026-04-25', '2026-04-27'],
])('%s of %s falls on %s', (name, originalDate, date) => {
  // The year is cut from the original date, since the list is built for a whole year at a time.
  const deadlines = buildFiscalDeadlines(Number(originalDate.slice(0, 4)));
  expect(deadlines).toContainEqual(
    expect.objectContaining({ name, originalDate, date, shifted: date !== originalDate }),
  );
});

it('lists the deadlines of six calendar days, also when the clocks change among them', () => {
  const told = (today: string) =>
    nextDeadlines(today).map(
      (deadline) => `${deadline.name.split(' ')[0]} ${remainingTime(deadline, today)}`,
    );
  // Deadlines of one day keep the order in which they were built.
  expect(told('2026-03-24')).toEqual(['D100 Mâine', 'D112 Mâine', 'D300 Mâine', 'D390 Mâine']);
  // The clocks change on 29 March, between today and both dates. The 31st is exactly five days
  // away and still counts.
  expect(told('2026-03-26')).toEqual(['D394 În 4 zile', 'D406 În 5 zile']);
  expect(told('2026-03-31')).toEqual(['D406 Astăzi!']);
  expect(told('2026-01-05')).toEqual([]);
  // The last ones of December 2028 wait for the holidays to pass.
  expect(told('2029-01-01')).toEqual(['D394 În 2 zile', 'D406 În 2 zile']);
});

/**
 * Milliseconds in a minute, to set an entry back from the fixed moment below.
 */
const minute = 60_000;
it.each([
  ['upload_saft', 0.9, 'Upload SAF-T', 'ok', 'Acum'],
  ['delete_import', 59, 'Import șters', 'eroare', 'Acum 59 min'],
  ['export_zip', 90, 'Export ZIP', 'info', 'Acum 1h'],
  ['create_ticket', 24 * 60, 'Ticket creat', undefined, 'Acum 1 zi'],
  ['ceva_nou', 8 * 24 * 60, 'ceva_nou', undefined, '02 iun.'],
])('tells %s of %d minutes ago', (action, minutes, label, status, age) => {
  const now = Date.parse('2025-06-10T12:00:00Z');
  // Gives the time as "2025-06-10 11:01:00", in UTC but without a zone mark.
  const created_at = new Date(now - minutes * minute).toISOString().slice(0, 19).replace('T', ' ');
  const entry = { action, created_at };
  expect(toldActivity(entry, now)).toMatchObject({ label, status, age });
});

it('finds a company by its code or among those searched before', () => {
  const search = (cui: string, denumire: string): CompanySearch => ({
    id: 1,
    cui,
    denumire,
    searched_at: '',
  });
  // One entry has no code and one repeats a code with "-" for a name. The expectations below want
  // the first left out and the second merged, without losing the real name.
  const companies = searchedCompanies([
    search('12345674', 'Alfa Șoimii SRL'),
    search('', 'Fără cod'),
    search('230', 'Alfa Nord SA'),
    search('12345674', '-'),
  ]);
  // Suggestions are looked up with the cleaned text, not with what was typed.
  const submit = (typed: string) => {
    const text = cleanedSearch(typed);
    return searchOutcome(text, suggestedCompanies(text, companies));
  };
  const unknown = { error: 'Firma nu există în căutările tale anterioare.' };
  const malformed = { error: 'Introduceți un CUI valid (2-10 cifre) sau un nume de firmă.' };

  expect(suggestedCompanies('', companies).map(({ cui }) => cui)).toEqual(['12345674', '230']);
  // A full code is accepted without its dots and spaces even with no name to go with it.
  expect(submit(' 12.345.674 ')).toEqual({ company: { cui: '12345674', denumire: '' } });
  expect(submit('șoimii')).toMatchObject({ company: { cui: '12345674', denumire: 'Alfa Șoimii SRL' } });
  // Two companies share this word, so the user has to choose.
  expect(submit('alfa')).toEqual({ choose: true });
  expect(submit('RO 12.345.674')).toEqual({ company: { cui: '12345674', denumire: '' } });
  // Words after the digits make it a name, not a code, and no earlier search has that name.
  expect(submit('RO 2000 Impex')).toEqual(unknown);
  // One digit is too short for a code, which needs at least two.
  expect(submit('7')).toEqual(malformed);
  expect(submit('')).toEqual(malformed);
  // The length is right but the check digit is not: 123 calls for 5 at the end, not 4.
  expect(submit('1234')).toEqual({
    error: 'CUI invalid: 1234 nu este un cod fiscal valid (cifră de control greșită).',
  });
});
