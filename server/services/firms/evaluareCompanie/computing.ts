/*
 * Turns a company's gathered figures into a weighted value with a lower and an upper end.
 * Multiples for its line of business are scaled by size and risk, a point between their ends is
 * picked from how the company does, and turnover and profit are multiplied by it; net assets join
 * as a method of their own. Remarks for the reader collect in one list, nota, which netAssets also
 * adds to. Without a year of turnover the result is a reason in place of figures, so callers have
 * to test posibil first.
 */
import { discountMarime, multipliPentruCaen } from '../../../data/evaluareMultipli.ts';
import { fmtWhole } from '../../../utils/money.ts';
import type { EvaluareData } from './gathering.ts';

/** One way to a value, in whole lei. */
export interface MetodaEvaluare {
  nume: string;
  val: number;
  low: number;
  high: number;
  /** Its share of the central value, from 0 to 1. */
  pondere: number;
}

export interface Evaluare {
  posibil: true;
  nota: string[];
  baza: NonNullable<EvaluareData['baza']>;
  mult: ReturnType<typeof multipliPentruCaen>;
  marime: ReturnType<typeof discountMarime>;
  /** From 0, where the range of multiples begins, to 1. */
  pozitie: number;
  /** What risk leaves of every multiple. */
  riscFactor: number;
  /**
   * May be below zero: the method's own row keeps the sign, while central and minim are held at 0.
   */
  anc: number;
  ancSursa: string;
  evs: Multiplied;
  profitNormalizat: number;
  /** Null for a company without profit. */
  pe: Multiplied | null;
  metode: MetodaEvaluare[];
  central: number;
  minim: number;
  maxim: number;
}

interface Multiplied {
  multiplu: number;
  val: number;
  low: number;
  high: number;
}

export type EvaluareRezultat = Evaluare | { posibil: false; motiv: string };

/** A range of what the company may be worth: its assets, and what others pay for such turnover and profit. */
export function computeEvaluare(data: EvaluareData): EvaluareRezultat {
  const { baza, bilanturiNecitite, datoriiNete } = data;
  // A message about statements that could not be read goes before the general one, which would
  // wrongly say that none were filed.
  if (!baza) return { posibil: false, motiv: bilanturiNecitite ?? noStatements };
  const nota = bilanturiNecitite ? [bilanturiNecitite] : [];
  const mult = multipliPentruCaen(baza.caen);
  const marime = discountMarime(baza.ca);

  const signs = positions(data);
  // A plain mean, so a missing sign leaves more weight to the others: 0.8, 0.6 and 0.7 give 0.7.
  const pozitie = signs.length > 0 ? signs.reduce((sum, one) => sum + one, 0) / signs.length : 0.5;
  if (signs.length === 0) nota.push('Fără date de sector — s-a folosit mijlocul intervalului de multipli.');
  const riscFactor = riskOf(data);
  const ajustare = marime.factor * riscFactor;
  const { anc, ancSursa } = netAssets(data, nota);

  // With a range of 0.4 to 0.8, a position of 0.75 and an adjustment of 0.8, the multiple is (0.4
  // + 0.3) × 0.8 = 0.56, and the ends are worked out from 0.32 and 0.64.
  const multiplied = ([low, high]: [number, number], value: (multiple: number) => number): Multiplied => {
    const multiplu = (low + (high - low) * pozitie) * ajustare;
    return { multiplu, val: value(multiplu), low: value(low * ajustare), high: value(high * ajustare) };
  };
  // Turnover times the multiple values the business with its debts, so net debt comes off
  // afterwards; net cash is negative here and adds to the value.
  const evs = multiplied(mult.evs, (multiple) => Math.max(0, Math.round(baza.ca * multiple - datoriiNete)));
  const profitNormalizat = Math.round(baza.profit + data.cipAnualizat);
  const pe =
    profitNormalizat > 0 ? multiplied(mult.pe, (multiple) => Math.round(profitNormalizat * multiple)) : null;
  if (!pe) {
    nota.push(
      'Profitul normalizat nu este pozitiv — metoda P/E nu se poate aplica; ponderea ei a fost redistribuită.',
    );
  }

  // The weights add up to 1 with the profit method (0.45 + 0.35 + 0.2) and without it (0.6 + 0.4);
  // a change to one has to be balanced in the same set.
  const metode: MetodaEvaluare[] = [
    ...(pe ? [{ nume: 'Multiplu de profit (P/E)', ...rangeOf(pe), pondere: 0.45 }] : []),
    { nume: 'Multiplu de cifră de afaceri (EV/Sales)', ...rangeOf(evs), pondere: pe ? 0.35 : 0.6 },
    { nume: 'Activ net contabil (ANC)', val: anc, low: anc, high: anc, pondere: pe ? 0.2 : 0.4 },
  ];
  const central = Math.round(metode.reduce((sum, { val, pondere }) => sum + val * pondere, 0));
  // The sales method stops at 0 and the profit method needs a positive profit, so a minimum below
  // zero comes from net assets, as the remark says.
  const minim = Math.min(...metode.map(({ low }) => low));
  if (minim < 0) {
    nota.push(
      'Capitalurile proprii sunt negative — pragul patrimonial al intervalului a fost plafonat la 0; valoarea firmei stă exclusiv în capacitatea activității de a genera venituri.',
    );
  }
  return {
    posibil: true,
    nota,
    baza,
    mult,
    marime,
    pozitie,
    riscFactor,
    anc,
    ancSursa,
    evs,
    profitNormalizat,
    pe,
    metode,
    central: Math.max(0, central),
    minim: Math.max(0, minim),
    maxim: Math.max(...metode.map(({ high }) => high)),
  };
}

const noStatements =
  'Nu există bilanțuri anuale depuse pentru firmă în baza de date — metodele pe multipli au nevoie de cifra de afaceri anuală.';

const rangeOf = ({ val, low, high }: Multiplied) => ({ val, low, high });

const within = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));

/** How the company does, from 0 to 1: beside others, and beside itself some years ago. */
function positions({ sector, cagr }: EvaluareData): number[] {
  // Unchanged turnover gives 0.5, growth of 30% a year or more gives 1, and a fall of 30% or more
  // gives 0.
  return [
    ...(sector && sector.pctMarja !== null ? [sector.pctMarja / 100] : []),
    ...(sector ? [sector.pctCA / 100] : []),
    ...(cagr !== null ? [within(0.5 + cagr / 60, 0, 1)] : []),
  ];
}

/** From this share of the sales on, the largest client's leaving would change what the company is worth. */
export const DEPENDENTA_CLIENT = 60;

function riskOf({ riskScore, concentrareMax }: EvaluareData): number {
  // A score of 50 leaves 1.05 − 0.25 = 0.8, and a client with 65% of the sales brings that to
  // 0.72; no score is neutral.
  const ofScore = riskScore === null ? 1 : within(1.05 - 0.005 * riskScore, 0.6, 1.05);
  return Math.max(0.5, ofScore * (concentrareMax >= DEPENDENTA_CLIENT ? 0.9 : 1));
}

function netAssets({ imp, istoric, capitaluriSaft }: EvaluareData, nota: string[]) {
  const last = istoric.at(-1);
  // Equity of exactly 0 is treated like a missing figure, and the balances of the books take its
  // place.
  if (!last?.capitaluri) return { anc: capitaluriSaft, ancSursa: 'soldurile SAF-T la finalul perioadei' };
  const { an, capitaluri: anc } = last;
  // Against filed equity of 100,000, books showing 125,000 bring the remark and books showing
  // 115,000 do not; the filed figure is used either way.
  if (capitaluriSaft !== 0 && Math.abs(capitaluriSaft - anc) > 0.2 * Math.abs(anc)) {
    const reason =
      an < (imp.period_end_year ?? Infinity)
        ? 'diferența vine de regulă din rezultatul exercițiului curent, neînchis încă'
        : 'fișierul SAF-T este mai vechi decât bilanțul';
    nota.push(
      `Capitalurile proprii din soldurile SAF-T curente (${fmtWhole(capitaluriSaft)} RON) diferă de cele din ultimul bilanț anual — ANC folosește bilanțul; ${reason}.`,
    );
  }
  return { anc, ancSursa: `bilanțul ${an}` };
}
