import { round2, sumOf } from '../../../../utils/money.ts';
import { findImport } from '../../../books/views/record.ts';
import { figuresOfPeriods, yearSoFar, type Run } from '../shared.ts';
import type { Period } from '../figures.ts';

const limited = ['70', '691', '6231', '6582', '6584'] as const;
type Limited = (typeof limited)[number];

/** What the limits of a year are held against: all since January, or the file alone where a month is missing. */
export async function yearTurnover({ importId }: Run, { lastMonth }: Period) {
  const file = await findImport(importId);
  if (!file) throw new Error('Importul nu mai există');
  const { periods, isWhole } = await yearSoFar(file);
  const figures = await figuresOfPeriods(periods, { turnover: limited });
  const moved = (side: 'debit' | 'credit', accounts: Limited[]) =>
    round2(
      accounts.reduce(
        (sum, account) =>
          sum +
          sumOf(
            figures.map(({ turnover }) => turnover[account]),
            side,
          ),
        0,
      ),
    );
  const isFinal = isWhole && lastMonth === 12;
  return {
    profit: sumOf(figures, 'result'),
    debited: (...accounts: Limited[]) => moved('debit', accounts),
    credited: (...accounts: Limited[]) => moved('credit', accounts),
    /** The year has ended: nothing that follows can change what its limits allow. */
    isFinal,
    /** Ends what is said of a limit. */
    remark: isWhole
      ? (periods.length > 1 ? ' Sumele sunt cumulate de la începutul anului.' : '') +
        (isFinal ? '' : ' Plafonul definitiv este al întregului an.')
      : ' Sumele sunt numai ale perioadei din fișier: decide plafonul întregului an, cumulat.',
  };
}

export type YearTurnover = Awaited<ReturnType<typeof yearTurnover>>;
