import { counted } from '../../../../contract/counts.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { isSamePart, monthsOf, periodsBeside } from '../../books/periods/periods.ts';
import { slices } from '../../books/slices.ts';

/**
 * Checks keep a file's accounts, customers and suppliers in memory, statements the accounts of a period. Those of the
 * largest firms are a fifth of this.
 */
export const mostListed = { inFile: 400_000, inPeriod: 300_000 };

export function refuseLongLists(listed: number): void {
  if (listed <= mostListed.inFile) return;
  throw new Refusal(
    400,
    `Fișierul are peste ${counted(mostListed.inFile, 'cont', 'conturi, clienți și furnizori')}. Exportați-l din nou, numai cu cei din perioada lui.`,
  );
}

/** Each segment of a file may bring accounts of its own. */
export async function refuseLongPeriod(file: ImportRow): Promise<void> {
  const months = monthsOf(file).join();
  const [period] = await periodsBeside(
    file,
    (other) =>
      other.total_segments === file.total_segments &&
      monthsOf(other).join() === months &&
      // This one takes the place of an earlier one of its part.
      (other.id === file.id || !isSamePart(other, file)),
  );
  const segments = period?.imports ?? [];
  if (segments.reduce((sum, { total_accounts }) => sum + total_accounts, 0) <= mostListed.inPeriod) return;
  const different = new Set<string>();
  for (const { id } of segments.length > 1 ? segments : []) {
    for await (const rows of slices<{ account: string }>(id, {
      select: 'account_id AS account',
      from: 'conturi',
    })) {
      for (const { account } of rows) different.add(account);
      if (different.size <= mostListed.inPeriod) continue;
      throw new Refusal(
        400,
        `Segmentele acestei perioade au împreună peste ${counted(mostListed.inPeriod, 'cont diferit', 'conturi diferite')}. Exportați-le din nou, numai cu conturile folosite.`,
      );
    }
  }
}
