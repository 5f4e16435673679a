/*
 * Adds up the members' sheets and results line by line and takes off what they have among
 * themselves. The sums to eliminate are worked out first, and `row` then builds each line from the
 * scores and its share of them. What leaves the assets must leave the liabilities too, or the two
 * totals drift apart. The notes repeat the sums and name what was not eliminated.
 */
import type { ConsolidatedRow, FirmScore, GroupReport, GroupSheet } from '../../../../contract/groups.ts';
import { fmtNum, round2 } from '../../../utils/money.ts';
import type { MirroredTrade } from './mirror.ts';

/** The statements of all members added up, less what they owe, sell and distribute to each other. */
export function consolidate(
  scores: FirmScore[],
  { sales, matrix, findings, balances, loans }: MirroredTrade,
  dividends: number,
): GroupReport['consolidat'] {
  // Only what both sides booked goes: a claim of 2380 against a debt of 1190 eliminates 1190.
  // Without the filter a negative balance would win the `Math.min` and lower the sum.
  const commercial = round2(
    balances
      .filter(({ creanta, datorie }) => creanta > 0 && datorie > 0)
      .reduce((sum, { creanta, datorie }) => sum + Math.min(creanta, datorie), 0),
  );
  const total = (column: keyof GroupSheet) => round2(scores.reduce((sum, { bl }) => sum + bl[column], 0));
  // These columns name no partner, so the smaller side is taken once for the whole group and not
  // pair by pair.
  const affiliates = Math.min(total('afiliati_451d'), total('afiliati_451c'));
  const financing = round2(affiliates + loans);
  // What was sold to a member without books stands in nobody's expenses.
  const withBooks = new Set(scores.map(({ cui }) => cui));
  // Codes are compared as plain text, so sellers and buyers must be written just like the keys of
  // `matrix` and the `cui` of the scores.
  const isInBoth = (seller: string, buyer: string) =>
    matrix[seller]?.[buyer] !== undefined && withBooks.has(buyer);
  // The seller's figure is taken off income and expenses alike. The result therefore stays the
  // same even where the buyer booked another amount or books the invoice a month later.
  const traded = round2(
    [...sales]
      .flatMap(([seller, invoices]) => invoices.filter(({ partner_cif }) => isInBoth(seller, partner_cif)))
      .reduce((sum, { revenue }) => sum + revenue, 0),
  );

  const row = (
    key: string,
    eticheta: string,
    valueOf: (score: FirmScore) => number,
    eliminated = 0,
    look: Pick<ConsolidatedRow, 'sub' | 'nota' | 'total'> = {},
  ): ConsolidatedRow => {
    // Both sums are rounded before the subtraction, so the three figures shown always agree:
    // 13,000 less 3000 is 10,000.
    const agregat = round2(scores.reduce((sum, score) => sum + valueOf(score), 0));
    const eliminari = round2(eliminated);
    return {
      key,
      eticheta,
      per_firma: Object.fromEntries(scores.map((score) => [score.cui, valueOf(score)])),
      agregat,
      eliminari,
      consolidat: round2(agregat - eliminari),
      ...look,
    };
  };
  // Arguments left out arrive in `row` as undefined, so its defaults apply.
  const ofSheet = (
    key: keyof GroupSheet,
    eticheta: string,
    eliminated?: number,
    look?: Pick<ConsolidatedRow, 'sub' | 'nota' | 'total'>,
  ) => row(key, eticheta, ({ bl }) => bl[key], eliminated, look);

  // Receivables bear this sum alone, while the liabilities split it between trade debts and other
  // debts. With 2380 of trade and 5800 of loans, 8180 leaves each side.
  const both = commercial + financing;
  const holdings = total('participatii_26x');
  // Dividends have no expense to match them, so they lower income and result: 600 of them take 600
  // off both and nothing off the expenses. The sheet doesn't take them into account.
  return {
    bilant: [
      ofSheet('imobilizari', 'Active imobilizate (cl. 2)'),
      ofSheet('participatii_26x', '— din care participații (26x)', 0, {
        sub: true,
        nota: 'neeliminat automat',
      }),
      ofSheet('stocuri', 'Stocuri (cl. 3)'),
      ofSheet('creante', 'Creanțe', both),
      ofSheet('cash', 'Casa și banca (cl. 5)'),
      ofSheet('total_activ', 'TOTAL ACTIV', both, { total: true }),
      ofSheet('capitaluri', 'Capitaluri proprii'),
      ofSheet('capital_social', '— din care capital social', 0, { sub: true }),
      ofSheet('provizioane', 'Provizioane (15x)'),
      ofSheet('imprumuturi_lt', 'Împrumuturi (16x)'),
      ofSheet('datorii_comerciale', 'Datorii comerciale (40x, 419)', commercial),
      ofSheet('alte_datorii', 'Alte datorii (42x–46x, 519, 457)', financing),
      ofSheet('total_pasiv', 'TOTAL PASIV', both, { total: true }),
    ],
    pnl: [
      row('venituri', 'Venituri totale (cl. 7)', ({ venituri }) => venituri, traded + dividends),
      row('cheltuieli', 'Cheltuieli totale (cl. 6)', ({ cheltuieli }) => cheltuieli, traded),
      row('profit', 'REZULTAT (profit/pierdere)', ({ profit }) => profit, dividends, { total: true }),
    ],
    note: [
      'Situații consolidate manageriale, simplificate — nu constituie situații financiare consolidate statutare (OMFP 2844/2016).',
      `Eliminări comerciale: ${fmtNum(commercial)} lei (creanțe/datorii reciproce, min(creanță, datorie) pe fiecare pereche).`,
      `Eliminări de finanțare: ${fmtNum(affiliates)} lei (împrumuturi între afiliați, ct. 451, la nivel de grup).`,
      ...(loans > 0
        ? [
            `Eliminări de finanțare pe perechi: ${fmtNum(loans)} lei (creanță pe 461 la o firmă, datorie pe 455 la cealaltă, suma mai mică).`,
          ]
        : []),
      `Eliminări P&L: ${fmtNum(traded)} lei (bazele facturilor intragrup, scăzute simetric din venituri și cheltuieli).`,
      ...(dividends > 0
        ? [
            `Dividende între firmele grupului: ${fmtNum(dividends)} lei, scăzute din venituri și din rezultat (înregistrate pe 761 la o firmă și distribuite prin 457 sau 463 de alta, suma mai mică).`,
          ]
        : []),
      ...(holdings > 0.01
        ? [
            `Participațiile (26x: ${fmtNum(holdings)} lei) nu au fost eliminate automat — eliminarea participații ↔ capitaluri necesită procentele de deținere.`,
          ]
        : []),
      ...(findings.length > 0 || balances.some(({ ok }) => !ok)
        ? [
            'Există diferențe în verificarea în oglindă / solduri reciproce neînchise — eliminările pot fi afectate; vezi tabul Intragrup.',
          ]
        : []),
    ],
  };
}
