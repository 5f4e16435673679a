import { expect, it } from 'vitest';
import { runOrder } from '../../../../../server/services/corelatii/runOrder.ts';
import { applyStep, firstSteps, newsOf } from './steps.ts';

it('shows steps that the server has, in its order', () => {
  const sent = runOrder.flatMap((entry) => ('step' in entry ? [entry.step] : []));
  const shown = firstSteps().map(({ id }) => id);
  expect(shown.filter((id) => id.startsWith('verify_'))).toEqual(sent.filter((id) => shown.includes(id)));
});

it('goes forward only, whatever a stream repeats', () => {
  let steps = applyStep(firstSteps(), 'import_journal', '812 tranzacții');
  const reached = steps;
  expect(steps.find(({ state }) => state === 'active')).toMatchObject({
    label: 'Import note contabile',
    detail: '812 tranzacții',
  });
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
  steps = applyStep(applyStep(steps, 'decl_d390'), 'decl_d300');
  expect(steps.slice(-3).map(({ label, state }) => [label, state])).toEqual([
    ['Corelație D300 ↔ SAF-T', 'done'],
    ['Corelație D390 ↔ SAF-T', 'active'],
    ['Corelație D394 ↔ SAF-T', 'pending'],
  ]);
});

it.each([
  ['Import plan de conturi...', ''],
  ['Procesare D300...', ''],
  ['Fișiere încărcate', ''],
  ['Fișiere încărcate. În așteptare, locul 2 la rând.', 'În așteptare, locul 2 la rând.'],
  ['Import note contabile... 812 tranzacții, 2034 linii', '812 tranzacții, 2034 linii'],
  ['Interogare ANAF 100/312 furnizori...', '100/312 furnizori'],
  ['Interogare VIES 3/12: ✓ DE811569869 (Muster GmbH)', '3/12: ✓ DE811569869 (Muster GmbH)'],
])('"%s" tells beyond its step: "%s"', (message, news) => {
  expect(newsOf(message)).toBe(news);
});
