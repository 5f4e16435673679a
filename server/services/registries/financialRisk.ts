/*
 * Scores a company's risk of failing from its yearly statements and explains the score line by
 * line. `evaluateFinancialRisk` puts its questions to small functions that return a `Finding` or
 * nothing, adds up the points, and lists the lines in the order of the questions. Most questions
 * read the latest year alone; `trend` and `staff` compare it with the one before, and
 * `repeatedLosses` reads the whole list.
 */
import type { BilantIndicators, FinancialRisk } from '../../../contract/bilant.ts';
import { counted } from '../../../contract/counts.ts';
import { fmtPct } from '../../base/documents/pdfFormats.ts';
import { fmtNum } from '../../utils/money.ts';

/** What one question adds to the score, and the line that explains it. */
interface Finding {
  points: number;
  line?: FinancialRisk['details'][number];
}

/**
 * One shared object is returned for every company without statements, so callers must not change
 * it.
 */
const noStatements: FinancialRisk = {
  score: null,
  level: 'necunoscut',
  color: 'gray',
  details: [
    {
      type: 'warning',
      text: 'Nu există bilanțuri depuse la ANAF în ultimii ani. Evaluarea nu poate fi realizată.',
    },
  ],
};

/** How likely it is that a company fails, from its filed statements, oldest year first. */
export function evaluateFinancialRisk(indicators: BilantIndicators[]): FinancialRisk {
  // `toReversed` copies, so the caller's list keeps its order. `previous` is the entry before the
  // latest, whatever its year, and undefined when there is only one.
  const [latest, previous] = indicators.toReversed();
  if (!latest) return noStatements;
  const findings = [
    result(latest),
    margin(latest),
    liquidity(latest),
    debt(latest),
    previous && trend(latest, previous),
    staff(latest, previous),
    cash(latest),
    repeatedLosses(indicators),
  ].filter((finding) => finding !== undefined);
  // The cap is needed: the worst answers add up to 30 + 10 + 20 + 25 + 10 + 5 + 5 + 15 = 120.
  const score = Math.min(
    100,
    findings.reduce((sum, { points }) => sum + points, 0),
  );
  // A finding may have points without a line, as a negative margin does; `flatMap` over an empty
  // array leaves it out.
  return { score, ...levelOf(score), details: findings.flatMap(({ line }) => line ?? []) };
}

/**
 * Each bound belongs to the higher level: 50 is RIDICAT, 49 and 25 are MEDIU, 24 and 10 are
 * SCĂZUT, 9 is MINIM.
 */
function levelOf(score: number): Pick<FinancialRisk, 'level' | 'color'> {
  if (score >= 50) return { level: 'RIDICAT', color: 'danger' };
  if (score >= 25) return { level: 'MEDIU', color: 'warning' };
  return { level: score >= 10 ? 'SCĂZUT' : 'MINIM', color: 'success' };
}

function result(latest: BilantIndicators): Finding {
  const profit = profitOf(latest);
  if (profit < 0) return danger(30, `Pierdere brută de ${lei(-profit)} lei în ${latest.an}`);
  if (profit === 0 && latest.venituriTotale === 0) {
    return warning(15, `Fără activitate în ${latest.an} (venituri = 0)`);
  }
  return success(`Profit brut de ${lei(profit)} lei în ${latest.an}`);
}

function margin(latest: BilantIndicators): Finding | undefined {
  // Keeps the division below from a zero or negative divisor.
  if (latest.venituriTotale <= 0) return;
  const percent = (profitOf(latest) / latest.venituriTotale) * 100;
  // The loss itself has its line already.
  if (percent < 0) return { points: 10 };
  if (percent < 5) return warning(5, `Marjă profit scăzută: ${fmtPct(percent)}`);
  return success(`Marjă profit: ${fmtPct(percent)}`);
}

function liquidity({ activeCirculante, datorii }: BilantIndicators): Finding | undefined {
  // Answered apart, since the ratio needs debts above zero. With debts, 120 against 100 gives 1.2
  // and 5 points.
  if (datorii <= 0) {
    return activeCirculante > 0 ? success('Fără datorii — lichiditate excelentă') : undefined;
  }
  const ratio = activeCirculante / datorii;
  const shown = fmtNum(ratio);
  if (ratio < 1) return danger(20, `Lichiditate curentă scăzută: ${shown} (sub 1 — nu acoperă datoriile)`);
  if (ratio < 1.5) return warning(5, `Lichiditate curentă acceptabilă: ${shown}`);
  return success(`Lichiditate curentă bună: ${shown}`);
}

function debt({ datorii, capitaluri }: BilantIndicators): Finding {
  // Must come before the ratio: debts of 300 over capital of -100 would give -3 and pass as low
  // debt.
  if (capitaluri <= 0) return danger(25, 'Capitaluri negative sau zero — situație critică');
  const ratio = datorii / capitaluri;
  const shown = `${(ratio * 100).toFixed(0)}% din capitaluri`;
  if (ratio > 2) return danger(15, `Grad de îndatorare ridicat: ${shown}`);
  if (ratio > 1) return warning(5, `Grad de îndatorare moderat: ${shown}`);
  return success(`Grad de îndatorare scăzut: ${shown}`);
}

function trend(latest: BilantIndicators, previous: BilantIndicators): Finding | undefined {
  if (previous.venituriTotale <= 0) return;
  // From 100 to 80 is exactly -20 and costs 3 points; from 100 to 79 costs 10.
  const change = ((latest.venituriTotale - previous.venituriTotale) / previous.venituriTotale) * 100;
  const shown = `venituri de ${fmtPct(Math.abs(change))} față de ${previous.an}`;
  if (change < -20) return danger(10, `Scădere ${shown}`);
  if (change < 0) return warning(3, `Scădere ${shown}`);
  return success(`Creștere ${shown}`);
}

function staff(latest: BilantIndicators, previous?: BilantIndicators): Finding | undefined {
  if (latest.nrMediuSalariati === 0) return warning(5, 'Fără salariați declarați');
  const fewer = (previous?.nrMediuSalariati ?? 0) - latest.nrMediuSalariati;
  // Reported with no points: a cut in staff does not change the score.
  if (previous && fewer > 0)
    return warning(0, `Reducere de ${counted(fewer, 'salariat', 'salariați')} față de ${previous.an}`);
}

function cash({ casaSiConturi, venituriTotale }: BilantIndicators): Finding | undefined {
  if (casaSiConturi <= 0 && venituriTotale > 0) return warning(5, 'Casa și conturi la bănci = 0');
}

function repeatedLosses(indicators: BilantIndicators[]): Finding | undefined {
  // The latest year counts here as well, so its loss can add to the points that `result` gave.
  const losses = indicators.filter(({ pierdereBruta }) => pierdereBruta > 0).length;
  if (losses >= 2) return danger(15, `Pierderi în ${losses} din ${indicators.length} ani analizați`);
}

const danger = (points: number, text: string): Finding => ({ points, line: { type: 'danger', text } });
const warning = (points: number, text: string): Finding => ({ points, line: { type: 'warning', text } });
const success = (text: string): Finding => ({ points: 0, line: { type: 'success', text } });

/**
 * Negative for a loss: a profit of 0 and a loss of 500 give -500.
 */
const profitOf = ({ profitBrut, pierdereBruta }: BilantIndicators) => profitBrut - pierdereBruta;

const whole = new Intl.NumberFormat('ro-RO', { maximumFractionDigits: 0, useGrouping: 'always' });
const lei = (amount: number) => whole.format(amount);
