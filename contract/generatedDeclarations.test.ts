/*
 * Checks that `partnersIn` counts distinct partners, not rows, for both declarations.
 */
import { expect, test } from 'vitest';
import { partnersIn, type D390Operation, type D394Operation } from './generatedDeclarations.ts';

test('who has rows of several types and rates is one partner', () => {
  const rows = [
    { cuiP: '123', denP: 'Moara SRL', cota: 21 },
    { cuiP: '123', denP: 'Moara SRL', cota: 11 },
    { cuiP: '', denP: 'Pop Ion' },
  ] as D394Operation[];
  // "123" counts once; where the code is empty, the name identifies the partner.
  expect(partnersIn(rows)).toBe(2);
  const abroad = [
    { tip: 'L', tara: 'DE', codO: '5', denO: 'Muster GmbH' },
    { tip: 'P', tara: 'DE', codO: '5', denO: 'Muster GmbH' },
    { tip: 'L', tara: 'AT', codO: '5', denO: 'Alpen GmbH' },
  ] as D390Operation[];
  // "DE5" twice and "AT5" once: the country keeps equal codes apart.
  expect(partnersIn(abroad)).toBe(2);
});
