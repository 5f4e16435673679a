import type { DeclarationCheckCounts } from '../../../contract/declarations.ts';
import type { CompanionResult, CompanionType } from '../../../contract/uploads.ts';
import { asLongRun } from '../../base/outside/outsideService.ts';
import { importPlaces } from '../../base/work/places.ts';
import { asCaller } from '../../base/work/caller.ts';
import { isPassing, messageOf, toldMessage } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';
import { compareDeclarationWithSaft } from '../declarations/compared/declarationComparison.ts';
import { comparisonsOf, storeComparison } from '../declarations/compared/storedComparisons.ts';
import { readD300Xml } from '../declarations/uploaded/d300Parser.ts';
import type { ClassifiedDeclaration } from '../declarations/uploaded/declarationClassifier.ts';
import { atWorkOn } from '../declarations/uploaded/declarationsAtWork.ts';
import {
  deleteSurely,
  deleteUnlessStanding,
  storeInPlace,
  withAuditFile,
} from '../declarations/uploaded/newDeclarations.ts';
import { verifyDeclaration } from '../declarations/uploaded/uploadedDeclarations.ts';

/** A declaration that came with an audit file, and where its file lies. */
export interface Companion extends ClassifiedDeclaration {
  tip: CompanionType;
  path: string;
}

export interface CompanionOwner {
  userId: number;
  /** The import of the audit file. */
  importId: number;
  /** The upload time that the audit file's row carries as well. */
  time: string;
  /** Hears of every D394 and D390 that gets a row of its own, once its firm and month are known. */
  onStored?: (declarationId: number, fileName: string) => void;
}

/** A failing companion is reported in its entry and never fails the audit file that it came with. */
export async function processCompanion(
  companion: Companion,
  owner: CompanionOwner,
): Promise<CompanionResult> {
  const { tip, originalName: file } = companion;
  try {
    const id = tip === 'D300' ? await checkD300(companion) : await storeCompanion(companion, tip, owner);
    if (id !== null) await verifyCompanion(id);
    return { tip, file, d394_import_id: id, ...(await compareCompanion(companion, owner)) };
  } catch (error) {
    // What is wrong with a user's file is told to him alone.
    if (!(error instanceof Refusal)) console.error(`[Upload-multi ${tip} error]`, messageOf(error));
    return { tip, file, error: toldMessage(error), isPassing: isPassing(error) || undefined };
  }
}

/** What an upload does with its declarations, for one that comes when the import has long been there. */
export function compareWithImport(companion: Companion, owner: CompanionOwner): Promise<CompanionResult> {
  return asCaller(owner.userId, () => importPlaces.use(() => processCompanion(companion, owner)));
}

/** A comparison that fails, or is with other months, is stored as one that says so, and counts nothing. */
async function compareCompanion(companion: Companion, { importId, userId }: CompanionOwner) {
  const { tip: type, originalName: filename } = companion;
  const result = await compareDeclarationWithSaft(companion.xmlContent, importId, type);
  const comparison_id = await storeComparison({ userId, importId, type, filename }, result);
  const stored = (await comparisonsOf(importId)).find(({ id }) => id === comparison_id);
  const reason = result.error ?? stored?.foreign;
  return reason ? { comparison_id, summary: null, reason } : { comparison_id, summary: result.summary };
}

/** A D300 has no row of its own: it is stored with its comparison. */
async function checkD300(companion: Companion): Promise<null> {
  await readD300Xml(companion.xmlContent);
  return null;
}

/** The user's older declaration of the same company and period goes only once the new one stands. */
export async function storeCompanion(
  { path, originalName: name }: Companion,
  type: 'D394' | 'D390',
  { userId, time, onStored }: Omit<CompanionOwner, 'importId'>,
): Promise<number> {
  let id = 0;
  const hear = (declarationId: number) => {
    id = declarationId;
    onStored?.(id, name);
  };
  const file = { userId, path, name, type, time, onStored: hear };
  const { replaced } = await storeInPlace(file, withAuditFile).catch(async (error: unknown) => {
    if (id > 0) await deleteUnlessStanding(id);
    throw error;
  });
  await atWorkOn(id, () => deleteSurely(...replaced));
  if (!replaced.includes(id)) return id;
  throw new Refusal(
    409,
    'Între timp a fost importată o declarație mai nouă a aceleiași companii și perioade',
  );
}

/**
 * Checks a declaration that came with other files: its partners are looked up while others import, and behind those whom
 * somebody waits for at a page.
 */
export function verifyWithin(declarationId: number): Promise<DeclarationCheckCounts> {
  return importPlaces.away(() => asLongRun(() => verifyDeclaration(declarationId)));
}

/** Without its results the declaration stands all the same. */
async function verifyCompanion(declarationId: number): Promise<void> {
  try {
    await verifyWithin(declarationId);
  } catch (error) {
    // Its user has deleted it meanwhile, or sent a newer one.
    if (error instanceof Refusal && error.status === 404) return;
    console.error('[Declaration]', declarationId, messageOf(error));
  }
}
