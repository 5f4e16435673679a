import { sumOf } from '../../../../utils/money.ts';
import { importRecord } from '../../../books/record.ts';
import { figuresOfPeriods, yearSoFar, type Run } from '../shared.ts';
import type { Period } from '../figures.ts';

const limited = ['70', '691', '6231', '6582', '6584'] as const;
type Limited = (typeof limited)[number];

/** What the limits of a year are held against: all since January, or the file alone where a month is missing. */
export async function yearTurnover({ importId }: Run, { lastMonth }: Period) {
  // Another upload may take its place while it is checked again.
  const { periods, isWhole } = await yearSoFar(await importRecord(importId));
  const figures = await figuresOfPeriods(periods, { turnover: limited });
  const moved = (side: 'debit' | 'credit', accounts: Limited[], among = figures) =>
    sumOf(
      among.flatMap(({ turnover }) => accounts.map((account) => turnover[account])),
      side,
    );
  const isFinal = isWhole && lastMonth === 12;
  return {
    profit: sumOf(figures, 'result'),
    debited: (...accounts: Limited[]) => moved('debit', accounts),
    credited: (...accounts: Limited[]) => moved('credit', accounts),
    /** What was debited, where the file adds to it or the year ends with it; else nothing new can be said of it. */
    spentOn: (...accounts: Limited[]) =>
      isFinal || moved('debit', accounts, figures.slice(-1)) > 0 ? moved('debit', accounts) : 0,
    isWhole,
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
