import { round2, sumOf } from '../../../utils/money.ts';
import type { MemberWithBooks } from './members.ts';
import type { ScoredFigures } from './scorecard.ts';

/**
 * What members of the group have distributed to each other: what some booked as income from dividends and others
 * distributed, the smaller of both. Nobody distributes to himself: what a holding gets from outside and hands on to
 * its owners are no dividends within the group.
 */
export function dividendsWithin(members: readonly MemberWithBooks[], figures: ScoredFigures): number {
  const firms = members.map(({ held }) => {
    const moved = held.flatMap((period) => figures.get(period)?.turnover ?? []);
    const credited = (account: '457' | '463' | '761') =>
      moved.reduce((sum, { [account]: { credit, debit } }) => sum + credit - debit, 0);
    return {
      received: Math.max(0, credited('761')),
      // Paying them out takes them off 457 again; those of the running year stand on 463 until they are settled.
      distributed: Math.max(
        0,
        sumOf(
          moved.map((turnover) => turnover['457']),
          'credit',
        ) - credited('463'),
      ),
    };
  });
  const [received, distributed] = [sumOf(firms, 'received'), sumOf(firms, 'distributed')];
  const besides = firms.map((firm) => received - firm.received + distributed - firm.distributed);
  return round2(Math.min(received, distributed, ...besides));
}
