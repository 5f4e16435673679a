import { messageOf } from '../../utils/errors.ts';
import { askAnaf } from './firmSheets.ts';
import { filedActivities } from './situatii/ofFirms.ts';

/**
 * The CAEN class of what a firm mainly does, as the tax authority has it, or else its latest statements; the trade
 * register marks none of those that it lists.
 */
export async function mainActivityOf(cui: string): Promise<string | null> {
  const answer = await askAnaf(cui).catch((error: unknown) => {
    console.warn('[CAEN principal] ANAF:', messageOf(error));
    return null;
  });
  const known = answer?.entry?.date_generale?.cod_CAEN;
  return known || ((await filedActivities([{ cui }])).get(Number(cui))?.cod ?? null);
}
