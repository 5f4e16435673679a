/*
 * Checks how the list of monitored partners is narrowed by text and by standing, and in which
 * order it comes out.
 */
import { expect, it } from 'vitest';
import type { MonitoredPartner } from '../../../../../contract/monitoring.ts';
import { foundPartners } from './partners.ts';

const partner = (fields: Partial<MonitoredPartner>) => fields as MonitoredPartner;

it('searches codes, names and notes from two letters on', () => {
  const partners = [
    partner({ cui: '77', company_name: null, nota: null }),
    partner({ cui: '12345', company_name: 'Alfa Construcții SRL', nota: null }),
    partner({ cui: '12345', company_name: null, nota: '[Auto] x' }),
  ];
  // Positions stand for the partners because two of them share a code. This relies on the filter
  // handing back the same objects, not copies.
  const found = (text: string) => foundPartners(partners, text).map((one) => partners.indexOf(one));
  expect([found('7'), found('77'), found('constructii'), found('[auto]'), found('zz')]).toEqual([
    [0, 1, 2],
    [0],
    [1],
    [2],
    [],
  ]);
});

it('lists alerts first, or one standing alone', () => {
  const checked = { last_check: '2025-03-01T08:00:00Z', status_tva: 1 } as const;
  const partners = [
    partner({ id: 1, ...checked }),
    partner({ id: 2 }),
    partner({ id: 3, ...checked, alerta: 'INACTIV' }),
  ];
  // Without a standing, partner 3 moves up for its alert, while 1 and 2 keep their order because
  // the sort is stable.
  const found = (standing?: string) => foundPartners(partners, '', standing).map(({ id }) => id);
  expect([found(), found('alerted'), found('fine'), found('unchecked')]).toEqual([[3, 1, 2], [3], [1], [2]]);
});
