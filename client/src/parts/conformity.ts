import type { ResultStatus } from '../../../contract/results.ts';

/** How good a percentage of "ok" results is; nothing is said of none. */
export function conformityStatus(rate: number | null): ResultStatus | undefined {
  if (rate === null) return undefined;
  if (rate >= 80) return 'ok';
  return rate >= 50 ? 'avertisment' : 'eroare';
}
