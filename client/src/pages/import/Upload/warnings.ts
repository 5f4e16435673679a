import { filingDifferences } from '../../../../../contract/filing.ts';
import type { Detected } from './detection.ts';

/** A chosen file and what was read of it. */
export interface SelectedFile extends Detected {
  id: number;
  file: File;
  /** What it is may still change. */
  reading: boolean;
}

/** Why the server would refuse these files; nothing when they belong together. */
export function selectionWarnings(files: readonly SelectedFile[]): string[] {
  if (files.length === 0) return [];
  const unknown = files.filter(({ tip }) => !tip).map(({ file }) => file.name);
  const audits = files.filter(({ tip }) => tip === 'SAF-T');
  const declarations = files.filter(({ tip }) => tip && tip !== 'SAF-T');
  const repeated = declarations.filter(({ tip }, i) => declarations.findIndex((one) => one.tip === tip) < i);
  const [audit] = audits;
  return [
    ...(unknown.length > 0 ? [`Fișiere neidentificate: ${unknown.join(', ')}.`] : []),
    ...(audit ? [] : ['Lipsește fișierul SAF-T (D406).']),
    ...(audits.length > 1 ? ['Doar un singur fișier SAF-T este permis.'] : []),
    ...repeated.map(({ tip }) => `Sunt selectate mai multe fișiere ${tip}; păstrați doar unul.`),
    ...(audit ? declarations.flatMap((declaration) => differences(audit, declaration)) : []),
  ];
}

/** What a browser cannot read of a form, the server compares when it arrives. */
function differences(audit: SelectedFile, declaration: SelectedFile): string[] {
  const { tip, file } = declaration;
  if (!tip || tip === 'SAF-T' || isForm(declaration) || (isForm(audit) && !audit.cif)) return [];
  return filingDifferences(filing(audit), { ...filing(declaration), tip }, file.name, '—');
}

const isForm = ({ file }: SelectedFile) => /\.pdf$/i.test(file.name);
const filing = ({ cif, luna, an, comment }: SelectedFile) => ({
  cui: cif,
  luna,
  an,
  header_comment: comment,
});
