import type { AnafEntry } from '../../../contract/anaf.ts';
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { countyIn } from '../../../contract/d394Form.ts';
import type { DerivedD394 } from '../../../contract/generatedDeclarations.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { noteFailure } from '../../base/outside/outsideService.ts';
import { romanianDate } from '../../utils/clock.ts';
import { answersOfToday } from '../registries/answersOfToday.ts';
import { askAnaf } from '../registries/firmSheets.ts';
import { filedActivities } from '../registries/situatii/ofFirms.ts';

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

interface OwnSheet {
  entry: AnafEntry;
  /** The day of which it is; "" while nobody answers. */
  day: string;
}

/** What the tax authority knows of the firm. */
export async function ownSheet(file: ImportRow): Promise<OwnSheet> {
  const cui = cuiCanonic(file.cui);
  return (await sheets([cui])).answers.get(cui) ?? { entry: {}, day: '' };
}

const sheets = answersOfToday<OwnSheet>(async (codes) => {
  const answers = await Promise.all(
    codes.map(async (cui) => {
      const answer = await askAnaf(cui).catch((error: unknown) => {
        noteFailure('[Declarații generate] ANAF:', error);
        return null;
      });
      if (!answer) return null;
      return [cui, { entry: answer.entry ?? {}, day: answer.lastKnown ?? romanianDate() }] as const;
    }),
  );
  return new Map(answers.filter((answer) => answer !== null));
});
