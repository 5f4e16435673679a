/*
 * Reads the newest row of onrc_meta and gives its load time in ISO form.
 */
import type { OnrcMeta } from '../../../../contract/tradeRegister.ts';
import { isoFromDatabase } from '../../../utils/clock.ts';
import { isBeforeFirstLoad, read } from './reading.ts';

/** The load that made the register; null before the first. */
export async function getMeta(): Promise<OnrcMeta | null> {
  const [meta] = await read<OnrcMeta>(
    `SELECT data_export, imported_at, rows_firme, rows_stari, rows_repr, rows_caen FROM onrc_meta
     ORDER BY id DESC LIMIT 1`,
  ).catch((error: unknown) => {
    // Only the error of a register not yet loaded counts as no row; others reach the caller.
    if (isBeforeFirstLoad(error)) return [];
    throw error;
  });
  return meta ? { ...meta, imported_at: isoFromDatabase(meta.imported_at) } : null;
}
