import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import { tryLater } from '../../../base/work/laterTries.ts';
import { getDatabase, type Statements } from '../../../config/database.ts';
import { isoTime } from '../../../utils/clock.ts';
import { messageOf } from '../../../utils/errors.ts';
import { parseD390 } from './d390Parser.ts';
import { parseD394 } from './d394Parser.ts';
import {
  deleteDeclaration,
  markDeleted,
  type Alongside,
  type DeclarationParseSummary,
  type FiledDeclaration,
} from './declarationParser.ts';

/** How a D394 or D390 gets its row, and takes the place of the user's older ones of its company and period. */

export interface NewDeclaration {
  userId: number;
  path: string;
  name: string;
  type: 'D394' | 'D390';
  /** When it was sent, if that was earlier. */
  time?: string;
  /** Hears of its row once that names firm and month, unless the file could not be read. */
  onStored: (declarationId: number) => void;
}

/** Which declarations are of one company, and which of them is the latest. */
export interface Replacing {
  /** Without a code it replaces nothing, and nothing replaces it. */
  codeOf: (cui: string) => string;
  order: string;
}

/** Only what names its company by plain digits can replace anything. */
export const uploadedAlone: Replacing = {
  codeOf: (cui) => (/^\d+$/.test(cui) ? cui : ''),
  order: 'id DESC',
};

/** Their rows are made as the import gets to them, which need not be the order in which they were sent. */
export const withAuditFile: Replacing = { codeOf: cuiCanonic, order: 'data_import DESC, id DESC' };

/**
 * At any moment one of them stands whole: the new one begins to as the older ones end. `replaced` still have to be deleted;
 * the new one is among them where a later one stands already.
 */
export async function storeInPlace(file: NewDeclaration, replacing: Replacing) {
  let replaced: number[] = [];
  const stored = await storeNew(file, async (statements, filed) => {
    [, ...replaced] = await ofSamePeriod(statements, file, filed, replacing);
    for (const older of replaced) await markDeleted(statements, older);
  });
  return { ...stored, replaced };
}

export async function storeNew(
  { userId, path, name, type, time = isoTime(), onStored }: NewDeclaration,
  alongside?: Alongside,
): Promise<{ id: number; filed: FiledDeclaration; stats: Omit<DeclarationParseSummary, 'filed'> }> {
  const { lastInsertRowid: id } = await getDatabase().run(
    `INSERT INTO d394_imports (filename, data_import, status, user_id, tip_declaratie)
     VALUES (?, ?, 'processing', ?, ?)`,
    [name, time, userId, type],
  );
  const parse = type === 'D390' ? parseD390 : parseD394;
  const { filed, ...stats } = await parse(path, id, alongside).finally(() => onStored(id));
  return { id, filed, stats };
}

/** The latest first. */
export async function ofSamePeriod(
  statements: Statements,
  { userId, type }: Pick<NewDeclaration, 'userId' | 'type'>,
  { cui, luna, an }: FiledDeclaration,
  { codeOf, order }: Replacing,
): Promise<number[]> {
  const code = codeOf(cui ?? '');
  if (!code || !an) return [];
  const rows = await statements.all<{ id: number; cui: string | null }>(
    `SELECT id, cui FROM d394_imports WHERE user_id = ? AND tip_declaratie = ? AND an = ?
       AND ${luna === null ? 'luna IS NULL' : 'luna = ?'} ORDER BY ${order}`,
    [userId, type, an, ...(luna === null ? [] : [luna])],
  );
  return rows.flatMap((row) => (codeOf(row.cui ?? '') === code ? row.id : []));
}

/** From its mark on a declaration has gone for everybody: where its rows stay for now, no upload has failed. */
export async function deleteSurely(...declarations: number[]): Promise<void> {
  for (const id of declarations) await surely(id, () => deleteDeclaration(id));
}

/** One that stands has taken the older one's place, though the connection may have broken before it said so. */
export function deleteUnlessStanding(declarationId: number): Promise<void> {
  return surely(declarationId, async () => {
    // A later try may find that it has been checked by now.
    const unread = "SELECT id FROM d394_imports WHERE id = ? AND status IN ('processing', 'deletion')";
    if (await getDatabase().get(unread, [declarationId])) await deleteDeclaration(declarationId);
  });
}

async function surely(declarationId: number, deletion: () => Promise<void>): Promise<void> {
  await deletion().catch((error: unknown) => {
    console.error('[Declaration]', declarationId, messageOf(error));
    tryLater(`declaration ${declarationId}`, deletion);
  });
}
