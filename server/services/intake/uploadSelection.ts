/*
 * Decides whether a set of already classified files can be imported together, and throws a Refusal
 * at the first rule that is broken. The audit file is settled first, then unidentified files and
 * doubled types. Its country, company code and year are checked before any companion is held
 * against it, since the comparison takes the audit file as its measure.
 */
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { filingDifferences } from '../../../contract/filing.ts';
import type { DeclarationType, RefusedFiles } from '../../../contract/uploads.ts';
import { Refusal } from '../../utils/refusal.ts';
import type { Companion } from './companions.ts';
import { otherCountry } from './saftImporter/header.ts';
import type { ClassifiedDeclaration } from '../declarations/uploaded/declarationClassifier.ts';

export type ClassifiedUpload = ClassifiedDeclaration & { path: string };

/** One audit file with at most one companion of each type, all of one company and period; else refused. */
export function checkSelection(files: ClassifiedUpload[]): {
  audit: ClassifiedUpload;
  companions: Companion[];
} {
  const [audit, second] = files.filter(({ tip }) => tip === 'SAF-T');
  if (!audit) throw refused('Este obligatoriu cel puțin un fișier SAF-T (D406).');
  if (second) throw refused('Se acceptă un singur fișier SAF-T per import.');

  const unknown = files.filter(({ tip }) => tip === null);
  if (unknown.length > 0) {
    const names = unknown.map(({ originalName }) => originalName);
    throw refused(`Fișiere neidentificate: ${names.join(', ')}`, unknown);
  }

  const companions = files.filter(isCompanion);
  const seen = new Set<DeclarationType>();
  for (const companion of companions) {
    const { tip } = companion;
    // The file named as at fault is the later of the two; the first stays in `seen`.
    if (seen.has(tip)) throw refused(`Sunt încărcate două fișiere ${tip}; trimiteți doar unul.`, [companion]);
    seen.add(tip);
  }

  const foreign = otherCountry(audit.country);
  if (foreign) throw refused(foreign, [audit]);
  if (cuiCanonic(audit.cui) === '') throw refused('Nu s-a putut extrage CIF din fișierul SAF-T', [audit]);
  if (audit.an === null) throw refused('Nu s-a putut extrage anul din fișierul SAF-T', [audit]);
  for (const companion of companions) {
    // Only the first difference is told, and only for the first companion that has one.
    const [difference] = filingDifferences(audit, companion, companion.originalName, 'lipsă');
    if (difference) throw refused(difference, [companion]);
  }
  return { audit, companions };

  function refused(message: string, atFault: ClassifiedUpload[] = []): Refusal {
    // Positions count from zero in the list as it was passed in: if the second of three files is
    // unidentified, this gives [1]. Without a file at fault the list is empty.
    const positions: RefusedFiles = { refused: atFault.map((file) => files.indexOf(file)) };
    return new Refusal(400, message, positions);
  }
}

function isCompanion(file: ClassifiedUpload): file is ClassifiedUpload & Companion {
  return file.tip !== 'SAF-T' && file.tip !== null;
}
