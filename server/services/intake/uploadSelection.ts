import { cuiCanonic } from '../../../contract/companyCodes.ts';
import { filingDifferences } from '../../../contract/filing.ts';
import type { DeclarationType } from '../../../contract/uploads.ts';
import { Refusal } from '../../utils/refusal.ts';
import type { Companion } from './companions.ts';
import { refuseOtherCountry } from './saftImporter/header.ts';
import type { ClassifiedDeclaration } from '../declarations/declarationClassifier.ts';

export type ClassifiedUpload = ClassifiedDeclaration & { path: string };

/** One audit file with at most one companion of each type, all of one company and period; else refused. */
export function checkSelection(files: ClassifiedUpload[]): {
  audit: ClassifiedUpload;
  companions: Companion[];
} {
  const [audit, second] = files.filter(({ tip }) => tip === 'SAF-T');
  if (!audit) throw refused('Este obligatoriu cel puțin un fișier SAF-T (D406).');
  if (second) throw refused('Se acceptă un singur fișier SAF-T per import.');

  const unknown = files.filter(({ tip }) => tip === null).map(({ originalName }) => originalName);
  if (unknown.length > 0) throw refused(`Fișiere neidentificate: ${unknown.join(', ')}`);

  const companions = files.filter(isCompanion);
  const seen = new Set<DeclarationType>();
  for (const { tip } of companions) {
    if (seen.has(tip)) throw refused(`Sunt încărcate două fișiere ${tip}; trimiteți doar unul.`);
    seen.add(tip);
  }

  refuseOtherCountry(audit.country);
  if (cuiCanonic(audit.cui) === '') throw refused('Nu s-a putut extrage CIF din fișierul SAF-T');
  if (audit.an === null) throw refused('Nu s-a putut extrage anul din fișierul SAF-T');
  const [difference] = companions.flatMap((companion) =>
    filingDifferences(audit, companion, companion.originalName, 'lipsă'),
  );
  if (difference) throw refused(difference);
  return { audit, companions };
}

function isCompanion(file: ClassifiedUpload): file is ClassifiedUpload & Companion {
  return file.tip !== 'SAF-T' && file.tip !== null;
}

function refused(message: string): Refusal {
  return new Refusal(400, message);
}
