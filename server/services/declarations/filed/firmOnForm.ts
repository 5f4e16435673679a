import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import { countyIn } from '../../../../contract/d394Form.ts';
import type { DerivedD394 } from '../../../../contract/generatedDeclarations.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { filedActivities } from '../../registries/situatii/ofFirms.ts';
import { ownSheet } from '../booked/ownRegistration.ts';

/** What a declaration says of the firm itself, as far as registers know it. */
export async function firmOnForm(file: ImportRow): Promise<DerivedD394['propuneri']> {
  const cui = cuiCanonic(file.cui);
  const { date_generale: general, adresa_sediu_social: seat } = (await ownSheet(file)).entry;
  // The trade register marks none of the activities that it lists: the latest statements do.
  const caen = general?.cod_CAEN || (await filedActivities([{ cui }])).get(Number(cui))?.cod;
  const county = countyIn(seat?.sdenumire_Judet || general?.adresa?.split(',')[0]);
  const known = {
    caen,
    adresa: general?.adresa,
    telefon: general?.telefon,
    functie_reprez: 'Administrator',
    taraP: 'RO',
    judP: county?.judP,
  };
  return Object.fromEntries(Object.entries(known).filter(([, value]) => value));
}
