import { firmCode } from '../../../../contract/companyCodes.ts';
import type { HoldingGroup } from '../../../../contract/groups.ts';
import { hasFigures, companiesOf, type FirmPeriod } from '../../books/index.ts';

/** A firm of the group, with the books that the user has of it. */
export interface Member {
  cui: string;
  name: string;
  isMother: boolean;
  /** All, in order. */
  periods: FirmPeriod[];
  /** Those of the report's months; none for a firm whose books do not reach their end. */
  held: FirmPeriod[];
  /** The report's months that they lack. */
  missing: string[];
}

export type MemberWithBooks = Member & { held: [FirmPeriod, ...FirmPeriod[]] };

export function hasBooks(member: Member): member is MemberWithBooks {
  return member.held.length > 0;
}

/** The period that balances are taken from. */
export function latestOf({ held }: MemberWithBooks): FirmPeriod {
  return held.at(-1) ?? held[0];
}

export type Companies = ReadonlyMap<string, { name: string; periods: FirmPeriod[] }>;

/** The books of the group's firms, by `firmCode`. */
export async function companiesOfGroup(userId: number, { firme }: HoldingGroup): Promise<Companies> {
  const codes = new Set(firme.map(({ cui }) => firmCode(cui)));
  const companies = (await companiesOf(userId, hasFigures)).filter(({ cui }) => codes.has(cui));
  return new Map(companies.map((company) => [company.cui, company]));
}

/** The latest month with which some firm's books end, "2025-03". */
export function latestMonth(companies: Companies): string | undefined {
  return [...companies.values()]
    .flatMap(({ periods }) => periods.flatMap(({ months }) => months.at(-1) ?? []))
    .sort()
    .at(-1);
}

/** Up to this month: those of the longest file that ends then, so that nobody's quarter stands beside a month. */
export function monthsUpTo(end: string, companies: Companies): string[] {
  const endings = [...companies.values()].flatMap(({ periods }) =>
    periods.filter(({ months }) => months.at(-1) === end).map(({ months }) => months),
  );
  return endings.reduce((longest, months) => (months.length > longest.length ? months : longest), [end]);
}

export function membersOf({ firme }: HoldingGroup, months: string[], companies: Companies): Member[] {
  return firme.map(({ cui, denumire, is_mama }) => {
    const { name = '', periods = [] } = companies.get(firmCode(cui)) ?? {};
    const within = periods.filter((period) => period.months.every((month) => months.includes(month)));
    const held = within.at(-1)?.months.at(-1) === months.at(-1) ? within : [];
    return {
      cui,
      name: denumire || name || cui,
      isMother: is_mama === 1,
      periods,
      held,
      missing: months.filter((month) => !held.some((period) => period.months.includes(month))),
    };
  });
}
