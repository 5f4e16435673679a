/*
 * Checks when a party counts as called by the searched name, and which source a followed case is
 * assigned to.
 */
import { expect, it } from 'vitest';
import type { DosarRecord } from '../../../../../contract/courts.ts';
import { ICCJ_INSTITUTIE } from '../../../../../server/services/registries/portalJust.ts';
import { followRequest, isNamed } from './courtCases.ts';

// The first pair differs in capitals, in the way Ţ is written and in the legal form, and still
// matches. "AB" is refused although the party's name starts with it.
it.each([
  ['S.C. DISTRIBUŢIE ALIMENTARĂ NORD S.R.L.', 'Distribuție Alimentară Nord', true],
  ['NOVA AGRO SRL', 'Distribuție', false],
  ['AB SRL', 'AB', false],
])('%s is called "%s": %s', (party, query, expected) => {
  expect(isNamed(party, query)).toBe(expected);
});

it('follows a case where it was found', () => {
  const at = (institutie: string) => followRequest({ numar: '1/2', institutie } as DosarRecord, 'x').sursa;
  expect([at(ICCJ_INSTITUTIE), at('TribunalulCLUJ')]).toEqual(['iccj', 'portal']);
});
