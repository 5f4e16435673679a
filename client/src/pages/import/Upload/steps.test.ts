/*
 * Covers the steps of an upload as the page shows them: that they agree with the server's own
 * order, that progress never runs backwards, and how the news of a step is worded in Romanian.
 */
import { expect, it } from 'vitest';
import type { StepNews } from '../../../../../contract/uploads.ts';
import { runOrder } from '../../../../../server/services/corelatii/runOrder.ts';
import { applyStep, firstSteps, newsText } from './steps.ts';

it('shows steps that the server has, in its order', () => {
  // Entries of the run order without a `step` are dropped.
  const sent = runOrder.flatMap((entry) => ('step' in entry ? [entry.step] : []));
  const shown = firstSteps().map(({ id }) => id);
  // A shown check that the server lacks, or has in another place, makes the two lists differ.
  expect(shown.filter((id) => id.startsWith('verify_'))).toEqual(sent.filter((id) => shown.includes(id)));
});

it('goes forward only, whatever a stream repeats', () => {
  let steps = applyStep(firstSteps(), 'import_journal', '812 tranzacții');
  const reached = steps;
  expect(steps.find(({ state }) => state === 'active')).toMatchObject({
    label: 'Import note contabile',
    detail: '812 tranzacții',
  });
  // One event is enough to complete all the steps before it, even those never reported.
  expect(steps.filter(({ state }) => state === 'done').map(({ id }) => id)).toEqual([
    'upload_done',
    'parse_xml',
    'import_accounts',
    'import_suppliers',
    'import_customers',
    'import_tax',
  ]);

  steps = applyStep(applyStep(steps, 'parse_xml'), 'efactura');
  expect(steps).toEqual(reached);
  // D300 stands before D390 in the list, so its late event changes nothing.
  steps = applyStep(applyStep(steps, 'decl_d390'), 'decl_d300');
  expect(steps.slice(-3).map(({ label, state }) => [label, state])).toEqual([
    ['Corelație D300 ↔ SAF-T', 'done'],
    ['Corelație D390 ↔ SAF-T', 'active'],
    ['Corelație D394 ↔ SAF-T', 'pending'],
  ]);
});

// Numbers ending in 20 to 99 take "de" before the noun: 2.034 and 20 do, while 812 and 312, which
// end in 12, do not. One has the singular.
it.each<[StepNews | undefined, string]>([
  [undefined, ''],
  [{ place: 2 }, 'În așteptare, locul 2 la rând.'],
  [{ transactions: 812, lines: 2034 }, '812 tranzacții, 2.034 de linii'],
  [{ invoices: 1, lines: 1 }, '1 factură, 1 linie'],
  [{ asked: 100, partners: 312 }, '100 din 312 parteneri'],
  [
    { asked: 3, partners: 20, latest: '✓ DE811569869 (Muster GmbH)' },
    '3 din 20 de parteneri: ✓ DE811569869 (Muster GmbH)',
  ],
])('%j is told as "%s"', (news, told) => {
  expect(newsText(news)).toBe(told);
});
