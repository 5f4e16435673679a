import { expect, it } from 'vitest';
import type { MonitoredPartner } from '../../../../../contract/monitoring.ts';
import { countPartners, foundPartners } from './partners.ts';

const partner = (changes: Partial<MonitoredPartner>) =>
  ({
    cui: '12345',
    company_name: null,
    nota: null,
    alerta: null,
    last_check: '2026-01-02T03:04:05Z',
    status_tva: null,
    status_activ: null,
    status_inactiv: null,
    status_tva_incasare: null,
    ...changes,
  }) as MonitoredPartner;

it('counts a partner of whom nobody could say anything as unchecked', () => {
  const partners = [
    partner({ status_tva: 1 }),
    partner({ status_tva: 0, alerta: 'NU este plătitor de TVA' }),
    partner({}),
    partner({ status_tva: 1, last_check: null }),
  ];
  expect(countPartners(partners)).toEqual({ total: 4, fine: 1, alerted: 1, unchecked: 2 });
});

it('searches codes, names and notes from two letters on', () => {
  const partners = [
    partner({ cui: '77' }),
    partner({ company_name: 'ALFA SRL' }),
    partner({ nota: '[Auto] x' }),
  ];
  const found = (text: string) => foundPartners(partners, text).map((one) => partners.indexOf(one));
  expect([found('7'), found('77'), found('alfa'), found('[auto]'), found('zz')]).toEqual([
    [0, 1, 2],
    [0],
    [1],
    [2],
    [],
  ]);
});
