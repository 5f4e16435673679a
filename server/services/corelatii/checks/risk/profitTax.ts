import { inForce, legalLimits } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import { markup, percent, type Run } from '../shared.ts';
import { isInUse, resultTurnover, type Period } from '../figures.ts';

/**
 * Whether what profit tax leaves out or limits matters to the company: `no` where it pays a tax on its turnover
 * instead, `unknown` where the books show neither, as between two quarters.
 */
export async function paysProfitTax({ books }: Pick<Run, 'books'>): Promise<'yes' | 'no' | 'unknown'> {
  if (await isInUse(books, '691', '4411')) return 'yes';
  return (await isInUse(books, '698', '4418')) ? 'no' : 'unknown';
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
export async function sponsorshipLimit(run: Run, { end }: Period): Promise<SponsorshipLimit> {
  const { credited, debited } = resultTurnover(run);
  const [turnover, tax] = await Promise.all([credited('70'), debited('691')]);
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
