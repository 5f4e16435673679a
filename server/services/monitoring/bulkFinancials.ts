/*
 * Asks for the filed statements of one firm after another and writes the figures drawn from them
 * into the row objects it was given; only the errors are returned. Firms with an unanswered year
 * are gathered into a single error entry, and a run of silent firms ends the asking. Figures that
 * cannot be worked out are either null or left off the row.
 */
import type { BilantIndicators } from '../../../contract/bilant.ts';
import type { BulkCheckReply, BulkCheckRow, BulkFinancials } from '../../../contract/bulkCheck.ts';
import { currentYear } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import {
  calculateAltmanZScore,
  evaluateFinancialRisk,
  extractIndicators,
  getLastFiled,
} from '../registries/bilantApi.ts';

/** After so many companies in a row without any answer, the others are not asked about. */
const patience = 3;

/** Adds the figures of the last filed statements; tells of whom some year is not known. */
export async function addFinancials(
  firms: BulkCheckRow[],
  signal: AbortSignal,
): Promise<BulkCheckReply['errors']> {
  const year = currentYear();
  const unanswered: string[] = [];
  let silent = 0;
  for (const firm of firms) {
    signal.throwIfAborted();
    // Once the limit is reached nothing resets `silent`, so all the firms that remain are listed
    // as unanswered. If the first three of 50 stay silent, the other 47 are not asked about.
    if (silent >= patience) {
      unanswered.push(firm.cui);
      continue;
    }
    try {
      const { years, aniFaraRaspuns } = await getLastFiled(firm.cui, year - 2, year);
      if (aniFaraRaspuns.length > 0) unanswered.push(firm.cui);
      // The range from `year - 2` to `year` covers three years, so 3 means that no year was
      // answered. One or two missing years still put the firm on the list, but they end the run of
      // silence and the other years are used. Whoever changes the range must change this number
      // too.
      silent = aniFaraRaspuns.length === 3 ? silent + 1 : 0;
      Object.assign(firm, financialsOf(years.map(extractIndicators)));
    } catch (error) {
      signal.throwIfAborted();
      console.warn(`[Verificare Bulk financials] ${firm.cui}:`, messageOf(error));
      unanswered.push(firm.cui);
    }
  }
  if (unanswered.length === 0) return [];
  const error =
    'Serviciul de bilanțuri ANAF nu a răspuns pentru toți anii; indicatorii financiari pot lipsi.';
  return [{ batch: unanswered.join(','), error }];
}

/** Of statements in the order of their years. */
export function financialsOf(years: BilantIndicators[]): Partial<BulkFinancials> {
  // toReversed makes a copy, so `years` keeps its rising order for the risk and Altman
  // calculations below. Without any statement no field is set at all.
  const [latest, previous] = years.toReversed();
  if (!latest) return {};
  const turnover = latest.cifraAfaceri ?? 0;
  // Profit and loss are separate figures: a profit of 0 and a loss of 500 give -500.
  const result = latest.profitNet - latest.pierdereNeta;
  const risk = evaluateFinancialRisk(years);
  const altman = calculateAltmanZScore(years)?.at(-1);
  return {
    fin_an: latest.an,
    cifra_afaceri_an: latest.an,
    cifra_afaceri: turnover,
    profit_net: latest.profitNet,
    pierdere_neta: latest.pierdereNeta,
    profit_pierdere: result,
    capitaluri: latest.capitaluri,
    nr_salariati: latest.nrMediuSalariati,
    datorii: latest.datorii,
    venituri_totale: latest.venituriTotale,
    cheltuieli_totale: latest.cheltuieliTotale,
    marja_profit: percent(result, turnover),
    grad_indatorare: percent(latest.datorii, latest.capitaluri),
    ...(previous && { ca_trend_an: previous.an, ...trend(turnover, previous.cifraAfaceri ?? 0) }),
    risc_financiar: risk.level,
    risc_financiar_scor: risk.score,
    risc_financiar_color: risk.color,
    ...(altman && { scor_z_altman: altman.zScore, scor_z_zona: altman.zona, scor_z_an: altman.an }),
  };
}

/**
 * Without a positive earlier turnover there is no percentage to give, so both trend fields stay
 * away. From 100 to 150 gives 50 and "up".
 */
function trend(now: number, before: number): Partial<BulkFinancials> {
  if (before <= 0) return {};
  return {
    ca_trend_pct: percent(now - before, before) ?? 0,
    ca_trend_dir: now > before ? 'up' : now < before ? 'down' : 'flat',
  };
}

/** With one decimal; null of nothing. */
function percent(part: number, whole: number): number | null {
  // Multiplying by 1000 and dividing by 10 keeps one decimal: 1 of 3 gives 333 and then 33.3.
  // Adding 0 turns a negative zero, as from -1 of 10000, into a plain 0.
  return whole === 0 ? null : Math.round((part / whole) * 1000) / 10 + 0;
}
