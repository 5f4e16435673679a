import { isNonOnrcRequiredEntity } from '../registry/registeredElsewhere.ts';
import type { Run } from '../shared.ts';

/**
 * Whether owners share a capital in the firm of these books, as its name tells. Associations have none, nor have
 * branches of foreign firms or a person's own business, whose earnings are his to take out. A company may call itself an
 * agency or a medic: its form tells.
 */
export async function hasShareCapital({ db, importId }: Pick<Run, 'db' | 'importId'>): Promise<boolean> {
  const file = await db.get<{ name: string | null }>(
    'SELECT company_name AS name FROM imports WHERE id = ?',
    [importId],
  );
  const name = file?.name ?? '';
  if (/\bsucursal/i.test(name)) return false;
  return company.test(name) || (!soleTrader.test(name) && !isNonOnrcRequiredEntity(name));
}

const soleTrader =
  /(?<!\p{L})(?:persoan[aă] fizic[aă]|p\.?\s?f\.?\s?[ai]|[iî]ntreprindere(?:a)? (?:individual|familial)[aă]|[iî]\.?\s?[if])(?!\p{L})/iu;
/** Associations go by letters, too, such as A.S.A. and S.A.L.T. */
const company = /(?<!\p{L}|\b\p{L}\.)s\.?\s?(?:r\.?\s?l|a)(?!\p{L}|\.\p{L}\b)/iu;
