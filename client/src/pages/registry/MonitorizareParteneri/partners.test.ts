import { expect, it } from 'vitest';
import { foundPartners } from './partners.ts';

it('searches codes, names and notes from two letters on', () => {
  const partners = [
    { cui: '77', company_name: null, nota: null },
    { cui: '12345', company_name: 'Alfa Construcții SRL', nota: null },
    { cui: '12345', company_name: null, nota: '[Auto] x' },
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
