/*
 * Decides which files of a batch are taken before any of them is checked. Every file is classified
 * first, because the verdict on one depends on the others: on earlier copies, on the companies of
 * the audit files and on the months these cover. Each file sent gets an entry in the order sent,
 * with the reason if it is refused, and the accepted ones keep their place in that list.
 */
import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import type { BatchFile } from '../../../../contract/externalApi.ts';
import type { DeclarationType } from '../../../../contract/uploads.ts';
import { toldMessage } from '../../../utils/errors.ts';
import { isSamePart } from '../../books/index.ts';
import {
  auditFileFor,
  auditFilesFor,
  lackOfAuditFile,
  unreadAuditFile,
} from '../../declarations/compared/auditFiles.ts';
import {
  classifyDeclaration,
  type ClassifiedDeclaration,
} from '../../declarations/uploaded/declarationClassifier.ts';

export interface SentFile {
  path: string;
  originalName: string;
}

export interface AcceptedFile extends ClassifiedDeclaration, SentFile {
  tip: DeclarationType;
  /** The file's place in the batch. */
  place: number;
}

interface SentDeclaration extends SentFile {
  head: ClassifiedDeclaration | null;
  /** Why it could not be read. */
  fault?: string;
}

/** What each file of a batch is, and whether it is taken; the first reason against it counts. */
export async function selectBatch(
  userId: number,
  files: SentFile[],
): Promise<{ fisiere: BatchFile[]; accepted: AcceptedFile[] }> {
  const sent: SentDeclaration[] = [];
  for (const file of files) sent.push(await lookInto(file));
  const audits = sent.filter(({ head }) => head?.tip === 'SAF-T');
  // Taken from all audit files wherever they stand in the batch, so a declaration sent before its
  // audit file is judged the same way.
  const auditCodes = [...new Set(audits.map(({ head }) => cuiCanonic(head?.cui)).filter(Boolean))];

  const fisiere: BatchFile[] = [];
  const accepted: AcceptedFile[] = [];
  for (const [place, file] of sent.entries()) {
    const { head, path, originalName } = file;
    const motiv = await reasonAgainst(file, place);
    fisiere.push({
      fisier: originalName,
      tip: head?.tip ?? null,
      cui: cuiCanonic(head?.cui) || null,
      denumire: head?.denumire ?? null,
      perioada: head?.tip ? periodText(head) : null,
      ...(motiv ? { status: 'respins', motiv } : { status: 'acceptat' }),
    });
    // `place` is the index in `fisiere`, by which a later result finds its entry again.
    if (!motiv && head?.tip) accepted.push({ ...head, tip: head.tip, path, place });
  }
  return { fisiere, accepted };

  async function reasonAgainst(file: SentDeclaration, place: number): Promise<string | null> {
    const { head, fault } = file;
    if (!head?.tip) {
      return fault || 'Fișier nerecunoscut — nu este o declarație SAF-T/D300/D394/D390 validă.';
    }
    // Only earlier files are compared, so the first copy stays: with copies at places 0 and 2, the
    // one at 2 is refused.
    if (sent.slice(0, place).some((earlier) => isSameDocument(earlier, file))) {
      return 'Duplicat în lot — același tip, firmă și perioadă apare de două ori.';
    }
    if (head.tip === 'SAF-T') return null;
    const cui = cuiCanonic(head.cui);
    // Without a company code from an audit file, declarations of any company pass this step.
    if (auditCodes.length > 0 && !auditCodes.includes(cui)) {
      return `Declarația nu aparține firmei din SAF-T (CIF în lot: ${auditCodes.join(', ')}).`;
    }
    // A D394 or D390 has checks of its own and needs no audit file; a D300 is only compared with
    // one.
    if (head.tip !== 'D300') return null;
    // The batch's audit files are not imported yet, so entries made from their heads stand for
    // them in the search.
    const ofBatch = audits.flatMap((audit) => (audit.head ? unreadAuditFile(audit.head) : []));
    // The account is asked only if the batch itself has no match.
    if (auditFilesFor(head, ofBatch).length > 0 || (await auditFileFor(userId, head))) return null;
    const lack = await lackOfAuditFile(userId, head, ofBatch);
    if (lack) return lack;
    return `D300 se verifică prin corelare cu SAF-T, dar nu există un SAF-T pentru ${periodText(head)} — încărcați-l în același lot sau în prealabil.`;
  }
}

async function lookInto(file: SentFile): Promise<SentDeclaration> {
  try {
    return { ...file, head: await classifyDeclaration(file.path, file.originalName) };
  } catch (error) {
    // One unreadable file does not stop the batch; its fault becomes the reason for refusing it.
    return { ...file, head: null, fault: toldMessage(error) };
  }
}

/**
 * Files without a head never match, so two unreadable ones are not called duplicates. Two files of
 * one month also differ if they are not the same part.
 */
function isSameDocument(one: SentDeclaration, other: SentDeclaration): boolean {
  return (
    one.head !== null &&
    other.head !== null &&
    one.head.tip === other.head.tip &&
    isOfSameMonth(one.head, other.head) &&
    isSamePart(one.head, other.head)
  );
}

function isOfSameMonth(one: ClassifiedDeclaration, other: ClassifiedDeclaration): boolean {
  return cuiCanonic(one.cui) === cuiCanonic(other.cui) && one.luna === other.luna && one.an === other.an;
}

/**
 * A D390 shows its year alone, "2025", where the others show "3/2025"; a missing month gives
 * "?/2025".
 */
const periodText = (head: ClassifiedDeclaration): string =>
  head.tip === 'D390' ? String(head.an ?? '?') : monthOf(head);

export const monthOf = ({ luna, an }: Pick<ClassifiedDeclaration, 'luna' | 'an'>): string =>
  `${luna ?? '?'}/${an ?? '?'}`;
