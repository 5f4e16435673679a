import { counted } from '../../../contract/counts.ts';
import type { ImportRow } from '../../../contract/imports.ts';

/** Papers about the checks of a file don't hide that its declarations contradict it; null where they don't. */
export function comparisonNote({ comparison_errors: errors }: ImportRow): string | null {
  if (!errors) return null;
  const found = counted(errors, 'eroare', 'erori');
  return `Comparația cu declarațiile depuse are ${found}, care nu sunt în acest raport: vedeți „Corelații Declarații”.`;
}
