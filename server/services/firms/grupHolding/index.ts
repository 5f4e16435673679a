/*
 * Builds the whole report of a firm group by calling the neighbouring modules in a fixed order.
 * The closing month decides the list of months, the months decide which books each member holds,
 * and only members with books are scored. The scores then feed the dependency shares, the turnover
 * totals, the financing list, the alerts and the consolidation, so they have to be ready before
 * these. One invoice reader is shared by the mirror check and the alerts.
 */
import type { FirmScore, GroupReport, HoldingGroup } from '../../../../contract/groups.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { round2 } from '../../../utils/money.ts';
import { figuresOfPeriods, type FirmPeriod } from '../../books/index.ts';
import { balanceSheetOf } from '../../statements/balanceSheet.ts';
import { alertsOf } from './alerts.ts';
import { consolidate } from './consolidated.ts';
import { dividendsWithin } from './dividends.ts';
import { companiesOfGroup, hasBooks, latestMonth, latestOf, membersOf, monthsUpTo } from './members.ts';
import { mirrorTrade, tradeReader } from './mirror.ts';
import { scoredTurnover, scoreOf, type ScoredFigures } from './scorecard.ts';

export * from './groups.ts';
export { suggestMembers } from './suggestions.ts';

/**
 * What the books of a group's firms say together, up to the end of a month; without one, of the latest for which any
 * of them has books.
 */
export async function buildGroupReport(
  userId: number,
  group: HoldingGroup,
  asked: { an: number; luna: number } | null,
): Promise<GroupReport> {
  const companies = await companiesOfGroup(userId, group);
  // Padding turns year 2025 and month 3 into "2025-03", the form in which the books name their
  // months and in which text order is also time order.
  const end = asked ? `${asked.an}-${String(asked.luna).padStart(2, '0')}` : latestMonth(companies);
  if (!end) throw new Refusal(400, 'Nicio firmă din grup nu are importuri SAF-T.');
  const luni = monthsUpTo(end, companies);
  const members = membersOf(group, luni, companies);
  const withBooks = members.filter(hasBooks);

  // Taken from all periods of a member, not from the held ones, so a firm without books for the
  // asked months keeps its trend. Twelve counts files, not months: a quarter takes one place.
  const evolution = members.map(({ cui, periods }) => ({ cui, periods: periods.slice(-12) }));
  const figures: ScoredFigures = await figuresOf([
    ...withBooks.flatMap(({ held }) => held),
    ...evolution.flatMap(({ periods }) => periods),
  ]);
  const scores: FirmScore[] = [];
  // Members without books get no score here; the scorecard below puts a no_data entry in their
  // place.
  for (const member of withBooks) {
    scores.push(scoreOf(member, figures, await balanceSheetOf(latestOf(member))));
  }

  const read = tradeReader(members);
  const trade = await mirrorTrade(members, read);
  // Sales of 250 to other members against a turnover of 1000 give 25 percent. With a turnover of
  // zero or less the share is null, since dividing by it would say nothing.
  const dependenta = scores.map(({ cui, denumire, cifra_afaceri }) => {
    const sold = trade.sales.get(cui) ?? [];
    const vanzari_intragrup = round2(sold.reduce((sum, { turnover }) => sum + turnover, 0));
    const procent = cifra_afaceri > 0 ? round2((100 * vanzari_intragrup) / cifra_afaceri) : null;
    return { cui, denumire, vanzari_intragrup, cifra_afaceri, procent };
  });
  // With turnovers of 1000 and 500 and inner sales of 250, ca_agregata is 1500 and ca_consolidata
  // 1250.
  const total_intragrup = round2(dependenta.reduce((sum, one) => sum + one.vanzari_intragrup, 0));
  const ca_agregata = round2(scores.reduce((sum, { cifra_afaceri }) => sum + cifra_afaceri, 0));
  const [an = 0, luna = 0] = end.split('-').map(Number);

  return {
    grup: { id: group.id, nume: group.nume },
    an,
    luna,
    luni,
    firme: members.map((member) => ({
      cui: member.cui,
      denumire: member.name,
      is_mama: member.isMother,
      are_date: hasBooks(member),
      luni_lipsa: member.missing,
      perioade_disponibile: member.periods.map(endOf),
    })),
    scorecard: members.map(
      ({ cui, name, isMother }) =>
        scores.find((score) => score.cui === cui) ?? {
          cui,
          denumire: name,
          is_mama: isMother,
          no_data: true,
        },
    ),
    intragrup: {
      matrix: trade.matrix,
      denumiri: Object.fromEntries(members.map(({ cui, name }) => [cui, name])),
      dependenta,
      total_intragrup,
      ca_agregata,
      ca_consolidata: round2(ca_agregata - total_intragrup),
    },
    oglinda: trade.findings,
    facturi_comparate: trade.compared,
    solduri_reciproce: trade.balances,
    finantare: scores
      .map(({ cui, denumire, ...score }) => ({
        cui,
        denumire,
        imprumuturi_primite: score.imprumuturi_afiliati_dat,
        imprumuturi_acordate: score.imprumuturi_afiliati_acordat,
        dividende_de_plata: score.dividende_de_plata,
      }))
      .filter((one) =>
        [one.imprumuturi_primite, one.imprumuturi_acordate, one.dividende_de_plata].some((sum) => sum > 0.01),
      ),
    alerte: await alertsOf(an, members, read, scores, dependenta),
    evolutie: Object.fromEntries(
      evolution.map(({ cui, periods }) => [
        cui,
        periods.map((period) => {
          const { revenue = 0, result = 0 } = figures.get(period) ?? {};
          // The label is made by the same function as those of perioade_evolutie, so a firm's
          // points can be matched to that common axis.
          return { perioada: labelOf(period), venituri: revenue, profit: result };
        }),
      ]),
    ),
    perioade_evolutie: [
      ...new Set(
        evolution
          .flatMap(({ periods }) => periods)
          .sort((a, b) =>
            a.lastDay < b.lastDay ? -1 : a.lastDay > b.lastDay ? 1 : a.months.length - b.months.length,
          )
          .map(labelOf),
      ),
    ],
    consolidat: consolidate(scores, trade, dividendsWithin(withBooks, figures)),
  };
}

/**
 * The result is keyed by the period objects themselves, so look-ups need the same objects, not
 * equal copies. Held periods are filtered out of a member's periods and therefore share them,
 * which lets the Set drop those asked for twice. Pairing by index relies on the figures coming
 * back in the order of the periods.
 */
async function figuresOf(asked: FirmPeriod[]): Promise<ScoredFigures> {
  const periods = [...new Set(asked)];
  const figures = await figuresOfPeriods(periods, { turnover: scoredTurnover });
  return new Map(figures.map((one, index) => [periods[index] as FirmPeriod, one]));
}

/** "03/2025". */
function endOf({ lastDay }: FirmPeriod): string {
  return `${lastDay.slice(5, 7)}/${lastDay.slice(0, 4)}`;
}

/** The same, and "01–03/2025" for a quarter, which is no month among others. */
function labelOf(period: FirmPeriod): string {
  const start = period.months.length > 1 ? `${period.firstDay.slice(5, 7)}–` : '';
  return start + endOf(period);
}
