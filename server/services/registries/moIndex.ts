/*
 * Reads at most 100 stored announcements for one company code, sorted by `data_mo` and then `id`,
 * both descending; a code that cleans to nothing gives an empty list without a query.
 */
import { cleanCui } from '../../../contract/companyCodes.ts';
import type { MoPublication } from '../../../contract/gazette.ts';
import { getDatabase } from '../../config/database.ts';

/** The latest announcements of a firm, whoever watches it. */
export async function publicationsOf(code: string): Promise<MoPublication[]> {
  const cui = cleanCui(code);
  if (!cui) return [];
  return getDatabase().all(
    `SELECT nr_mo, an, data_mo, doc, subfolder, page, tip_act, nr_hotarare, data_act, ref_publicare, excerpt
     FROM mo_anunturi WHERE cui = ? ORDER BY data_mo DESC, id DESC LIMIT 100`,
    [cui],
  );
}
