import type { Value } from '../../../config/database.ts';
import { getOnrcPool } from '../../../config/tradeRegister.ts';
import { codeOf } from '../../../utils/errors.ts';
import { Refusal } from '../../../utils/refusal.ts';

/** Lists of codes differ in length at every call, so the statements are sent as text and none is kept prepared. */
export async function read<T>(sql: string, parameters: Value[] = []): Promise<T[]> {
  try {
    const [rows] = await getOnrcPool().query<T>(sql, parameters);
    return rows;
  } catch (error) {
    if (!isBeforeFirstLoad(error)) throw error;
    throw Object.assign(new Refusal(503, 'Registrul comerțului nu a fost încărcat încă.'), { cause: error });
  }
}

/** Then the register has no tables, or no database. */
export const isBeforeFirstLoad = (error: unknown) =>
  ['ER_NO_SUCH_TABLE', 'ER_BAD_DB_ERROR'].includes(codeOf(error) ?? '');

export function grouped<T, K>(rows: T[], keyOf: (row: T) => K): Map<K, T[]> {
  const groups = new Map<K, T[]>();
  for (const row of rows) {
    const key = keyOf(row);
    const group = groups.get(key);
    if (group) group.push(row);
    else groups.set(key, [row]);
  }
  return groups;
}

/** A whole number for LIMIT: `usual` when none is asked for, never above `most`. */
export function limitOf(wanted: number | null | undefined, usual = 50, most = 200): number {
  const limit = Math.trunc(wanted ?? 0);
  return limit > 0 ? Math.min(limit, most) : usual;
}
