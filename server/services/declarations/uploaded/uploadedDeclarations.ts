import {
  wasRead,
  type DeclarationCheckCounts,
  type DeclarationImport,
  type UploadedDeclaration,
} from '../../../../contract/declarations.ts';
import { attachedXmlParts, isPdf } from '../../../base/files/pdfXmlExtractor.ts';
import { xmlFileParts } from '../../../base/files/xmlFile.ts';
import { placesFor } from '../../../base/work/placesFor.ts';
import { getDatabase } from '../../../config/database.ts';
import { readingFile, Refusal } from '../../../utils/refusal.ts';
import { madeOfDeclarations } from '../../books/views/declaredRows.ts';
import { verifyD390 } from './d390Verify.ts';
import { verifyD394 } from './d394Verify.ts';
import { headOf } from './declarationClassifier.ts';
import { atWorkOn } from './declarationsAtWork.ts';
import { deleteSurely, ofSamePeriod, storeInPlace, storeNew, uploadedAlone } from './newDeclarations.ts';

/** D394 and D390 declarations that users upload by themselves. */

/**
 * Stores a declaration, replaces the user's older ones of the same company and month once it has been read whole, and
 * asks the registries about its partners. When it cannot be read, its row stays as it stood and the older declaration
 * too. Of several uploads at once the latest stays, and all get its results.
 */
export async function uploadDeclaration(
  file: UploadedFile,
  { onStored, onRead }: { onStored: (declarationId: number) => void; onRead: () => Promise<void> },
): Promise<Omit<UploadedDeclaration, 'success'>> {
  const upload = { ...file, type: await typeOf(file.path), onStored };
  const { id, filed, stats, replaced } = await storeInPlace(upload, uploadedAlone);
  // Until its checks begin, nobody hears that they broke off.
  return atWorkOn(id, async () => {
    await onRead();
    await deleteSurely(...replaced);

    const latest = async () => (await ofSamePeriod(getDatabase(), upload, filed, uploadedAlone))[0] ?? id;
    for (let staying = await latest(); ;) {
      const verificari = await verifyDeclaration(staying).catch((error: unknown) => ({ error }));
      const row = await findDeclaration(staying, file.userId);
      if (row && !('error' in verificari)) return { import: row, stats, verificari };
      // It was replaced while its partners were looked up.
      const next = await latest();
      if (row || next <= staying) {
        throw 'error' in verificari
          ? verificari.error
          : new Refusal(409, 'Declarația a fost ștearsă în timpul verificării');
      }
      staying = next;
    }
  });
}

interface UploadedFile {
  userId: number;
  path: string;
  name: string;
}

const running = new Map<number, Promise<DeclarationCheckCounts>>();

/**
 * Asks the registries about the declaration's partners; its results replace the earlier ones. Who asks while they are
 * being looked up gets the same results.
 */
export function verifyDeclaration(declarationId: number): Promise<DeclarationCheckCounts> {
  let run = running.get(declarationId);
  if (!run) {
    run = atWorkOn(declarationId, () => verify(declarationId)).finally(() => running.delete(declarationId));
    running.set(declarationId, run);
  }
  return run;
}

async function verify(declarationId: number): Promise<DeclarationCheckCounts> {
  const row = await getDatabase().get<
    Pick<DeclarationImport, 'tip_declaratie' | 'status'> & { total_parteneri: number | null }
  >('SELECT tip_declaratie, status, total_parteneri FROM d394_imports WHERE id = ?', [declarationId]);
  // Else it would be told that it has no operations.
  if (row && !wasRead(row) && row.status !== 'deletion') {
    throw new Refusal(409, 'Fișierul declarației nu a putut fi citit. Încărcați-l din nou.');
  }
  const check = () =>
    row?.tip_declaratie === 'D390' ? verifyD390(declarationId) : verifyD394(declarationId);
  return hasManyPartners(row) ? largeOnes.use(check) : check();
}

/** Whatever is done with all of these declarations at once takes much more than with others. */
export function hasManyPartners(
  ...declarations: (Pick<DeclarationImport, 'total_parteneri'> | null)[]
): boolean {
  return declarations.reduce((sum, one) => sum + (one?.total_parteneri ?? 0), 0) > 20_000;
}

/** So long a list takes hours to check: an account has one checked at a time, beside those of others. */
const largeOnes = placesFor(6, { each: 1 });

/** The same for programs that keep every upload: older ones of the month stay. One that fails is marked so. */
export async function addDeclaration(file: UploadedFile): Promise<Omit<UploadedDeclaration, 'success'>> {
  let stored = 0;
  const onStored = (declarationId: number) => (stored = declarationId);
  const upload = { ...file, type: await typeOf(file.path), onStored };
  const { id, stats } = await storeNew(upload).catch(async (error: unknown) => {
    await getDatabase().run("UPDATE d394_imports SET status = 'error' WHERE id = ?", [stored]);
    throw error;
  });
  const verificari = await verifyDeclaration(id);
  const row = await findDeclaration(id, file.userId);
  if (!row) throw new Refusal(409, 'Declarația a fost ștearsă în timpul verificării');
  return { import: row, stats, verificari };
}

/** What replies tell of a declaration: its row also says which of its results count. */
export const declarationColumns = (
  [
    'id',
    'user_id',
    'filename',
    'cui',
    'company_name',
    'luna',
    'an',
    'tip_d394',
    'sistem_tva',
    'total_plata_a',
    'data_import',
    'status',
    'total_parteneri',
    'errors_count',
    'warnings_count',
    'ok_count',
    'info_count',
    'tip_declaratie',
    'verified_at',
  ] satisfies (keyof DeclarationImport)[]
).join(', ');

/** Newest first. */
export async function declarationsOf(userId: number): Promise<DeclarationImport[]> {
  return getDatabase().all<DeclarationImport>(
    `SELECT ${declarationColumns} FROM d394_imports WHERE user_id = ? AND status <> 'deletion'
     ORDER BY data_import DESC, id DESC`,
    [userId],
  );
}

export async function findDeclaration(
  declarationId: number,
  userId: number,
): Promise<DeclarationImport | null> {
  const row = await getDatabase().get<DeclarationImport>(
    `SELECT ${declarationColumns} FROM d394_imports WHERE id = ? AND user_id = ? AND status <> 'deletion'`,
    [declarationId, userId],
  );
  if (row) madeOfDeclarations([declarationId]);
  return row;
}

/** Whatever is no D390 counts as a D394, whose reader refuses it with a sentence. */
async function typeOf(path: string): Promise<'D390' | 'D394'> {
  const readHead = () => headOf(isPdf(path) ? attachedXmlParts(path) : xmlFileParts(path), 65_536);
  const head = await readingFile(readHead);
  return head.includes('<declaratie390') ? 'D390' : 'D394';
}
