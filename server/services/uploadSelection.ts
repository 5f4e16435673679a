/*
 * Decides whether a set of classified uploads can be imported together. The single SAF-T file is
 * the yardstick: the selection is sorted out around it, then every companion is compared with its
 * company code and period. The first rule broken throws a Refusal with status 400, so the order of
 * the checks decides which message the user reads.
 */
import type { DeclarationType } from '../../contract/uploads.ts';
import { cuiCanonic } from '../../contract/companyCodes.ts';
import { Refusal } from '../utils/refusal.ts';
import type { Companion } from './companions.ts';
import type { ClassifiedDeclaration } from './declarationClassifier.ts';

export type ClassifiedUpload = ClassifiedDeclaration & { path: string };

/** One audit file with at most one companion of each type, all of one company and period; else refused. */
export function checkSelection(files: ClassifiedUpload[]): {
  audit: ClassifiedUpload;
  companions: Companion[];
} {
  // Taking two is enough: `second` is set as soon as there is more than one.
  const [audit, second] = files.filter(({ tip }) => tip === 'SAF-T');
  if (!audit) throw refused('Este obligatoriu cel puțin un fișier SAF-T (D406).');
  if (second) throw refused('Se acceptă un singur fișier SAF-T per import.');

  const unknown = files.filter(({ tip }) => tip === null).map(({ originalName }) => originalName);
  if (unknown.length > 0) throw refused(`Fișiere neidentificate: ${unknown.join(', ')}`);

  // No null type is left here, so this is everything but the SAF-T file.
  const companions = files.filter(isCompanion);
  const seen = new Set<DeclarationType>();
  for (const { tip } of companions) {
    if (seen.has(tip)) throw refused(`Sunt încărcate două fișiere ${tip}; trimiteți doar unul.`);
    seen.add(tip);
  }

  // Must come before the comparison: an empty code here would equal the empty code of a companion
  // and let it pass.
  if (cuiCanonic(audit.cui) === '') throw refused('Nu s-a putut extrage CIF din fișierul SAF-T');
  if (audit.an === null) throw refused('Nu s-a putut extrage anul din fișierul SAF-T');
  for (const companion of companions) checkCompanion(audit, companion);
  return { audit, companions };
}

function isCompanion(file: ClassifiedUpload): file is ClassifiedUpload & Companion {
  return file.tip !== 'SAF-T' && file.tip !== null;
}

function checkCompanion(audit: ClassifiedUpload, { tip, originalName, cui, luna, an }: Companion): void {
  const [expected, found] = [cuiCanonic(audit.cui), cuiCanonic(cui)];
  if (found !== expected) {
    throw refused(`CIF diferit: SAF-T are ${expected}, ${tip} (${originalName}) are ${found || 'lipsă'}.`);
  }
  // Only the year counts for this type: a D390 of 5/2025 passes beside a SAF-T of 3/2025.
  if (tip === 'D390') {
    if (an !== audit.an) throw refused(`An diferit: SAF-T ${audit.an}, D390 ${an ?? '?'}.`);
    return;
  }
  if (an !== audit.an || luna !== audit.luna) {
    // A missing part shows as a question mark, as in "?/2025".
    const period = (file: { luna: number | null; an: number | null }) =>
      `${file.luna ?? '?'}/${file.an ?? '?'}`;
    throw refused(`Perioadă diferită: SAF-T ${period(audit)}, ${tip} ${period({ luna, an })}.`);
  }
}

function refused(message: string): Refusal {
  return new Refusal(400, message);
}
