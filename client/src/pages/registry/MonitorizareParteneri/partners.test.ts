import { expect, it } from 'vitest';
import type { MonitoredPartner } from '../../../../../contract/monitoring.ts';
import { foundPartners } from './partners.ts';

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

it('searches codes, names and notes from two letters on', () => {
  const partners = [
    partner({ cui: '77' }),
    partner({ company_name: 'Alfa Construcții SRL' }),
    partner({ nota: '[Auto] x' }),
  ];
  const found = (text: string) => foundPartners(partners, text).map((one) => partners.indexOf(one));
  expect([found('7'), found('77'), found('constructii'), found('[auto]'), found('zz')]).toEqual([
    [0, 1, 2],
    [0],
    [1],
    [2],
    [],
  ]);
});
