import type { DeclarationType } from '../../../../../contract/uploads.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';
import { formatAmountRo } from '../../../ui/index.ts';

/** The colour by which a type of declaration is known. */
export const typeStatus: Record<DeclarationType, ResultStatus> = {
  'SAF-T': 'info',
  D300: 'avertisment',
  D394: 'ok',
  D390: 'ok',
};

/** "312 B", "1,8 KB", "48,2 MB". */
export function sizeText(bytes: number): string {
  if (bytes === 0) return '—';
  if (bytes < 1024) return `${bytes} B`;
  const [size, unit] = bytes < 1024 ** 2 ? [bytes / 1024, 'KB'] : [bytes / 1024 ** 2, 'MB'];
  return `${formatAmountRo(size, { decimals: 1 })} ${unit}`;
}

/** "03 / 2025", or the year alone. */
export function monthText({ luna, an }: { luna: number; an: number }): string {
  return luna && an ? `${String(luna).padStart(2, '0')} / ${an}` : String(an || '—');
}
