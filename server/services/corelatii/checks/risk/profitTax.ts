import { inForce, legalLimits } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import { findImport } from '../../../books/record.ts';
import {
  figuresOfPeriods,
  importAsPeriod,
  markup,
  percent,
  yearToDate,
  type Run,
  type Turnover,
} from '../shared.ts';
import type { Period } from '../figures.ts';
import type { YearTurnover } from './yearLimits.ts';

/**
 * Whether what profit tax leaves out or limits matters to the company: `no` where it pays a tax on its turnover
 * instead. What was charged last this year decides, for debts may be those of a year with the other tax: `unknown` where
 * neither was charged yet.
 */
export async function paysProfitTax({ books }: Pick<Run, 'books'>): Promise<'yes' | 'no' | 'unknown'> {
  const { of } = books.turnoverWithoutClosing;
  const own = chargedTax({ 691: await of('691'), 698: await of('698') });
  if (own) return own;
  const file = await findImport(books.importId);
  if (!file) return 'unknown';
  const { firstDay } = importAsPeriod(file);
  const earlier = (await yearToDate(file)).filter(({ lastDay }) => lastDay < firstDay);
  const figures = await figuresOfPeriods(earlier, { turnover: ['691', '698'] });
  return (
    figures.reduceRight<Tax | null>((tax, { turnover }) => tax ?? chargedTax(turnover), null) ?? 'unknown'
  );
}

type Tax = 'yes' | 'no';

function chargedTax(charged: Record<'691' | '698', Turnover>): Tax | null {
  const isCharged = ({ debit, credit }: Turnover) => round2(debit - credit) > 0;
  if (isCharged(charged['691'])) return 'yes';
  return isCharged(charged['698']) ? 'no' : null;
}

/** Ends a sentence on profit tax where the books don't show that it is paid. */
export function ifItIsPaid(profitTax: 'yes' | 'unknown'): string {
  return profitTax === 'yes' ? '' : ', dacă plătiți impozit pe profit';
}

export interface SponsorshipLimit {
  most: number;
  /** What it is a part of. */
  of: string;
  inWords: string;
}

/** How much of its sponsorship a company takes off its profit tax: the smaller of two limits. */
export function sponsorshipLimit({ credited, debited }: YearTurnover, { end }: Period): SponsorshipLimit {
  const [turnover, tax] = [credited('70'), debited('691')];
  const share = inForce(legalLimits.sponsorship, end) ?? 0;
  const shareOfTax = inForce(legalLimits.sponsorshipOfTax, end) ?? 0;
  const most = round2((turnover * share) / 100);
  const ofTurnover = `${percent(share)} din CA`;
  const ofTax = `${percent(shareOfTax)} din impozitul pe profit`;
  const first = markup`Plafon ${percent(share)} × CA (${turnover} RON): ${most} RON`;
  if (tax <= 0) return { most, of: ofTurnover, inWords: `${first}, dar nu mai mult de ${ofTax} datorat.` };
  // Account 691 holds what was left of the tax.
  const second = round2((tax * shareOfTax) / (100 - shareOfTax));
  const inWords = `${first}; ` + markup`${ofTax}: ${second} RON. Se aplică cel mai mic.`;
  return second < most ? { most: second, of: ofTax, inWords } : { most, of: ofTurnover, inWords };
}
