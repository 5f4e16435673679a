/*
 * Checks that `countPartners` puts a partner into one count only, with rows that override a base
 * whose flags are all unknown.
 */
import { expect, it } from 'vitest';
import { countPartners, type MonitoredPartner } from './monitoring.ts';

const partner = (changes: Partial<MonitoredPartner>) =>
  ({
    alerta: null,
    last_check: '2026-01-02T03:04:05Z',
    status_tva: null,
    status_activ: null,
    status_inactiv: null,
    status_tva_incasare: null,
    ...changes,
  }) as MonitoredPartner;

it('counts a partner of whom nobody could say anything as unchecked', () => {
  // The third lacks any flag and the fourth a check date: either gap makes a partner unchecked.
  const partners = [
    partner({ status_tva: 1 }),
    partner({ status_tva: 0, alerta: 'NU este plătitor de TVA' }),
    partner({}),
    partner({ status_tva: 1, last_check: null }),
  ];
  expect(countPartners(partners)).toEqual({ total: 4, fine: 1, alerted: 1, unchecked: 2 });
});
