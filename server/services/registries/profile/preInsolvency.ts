import type { AltmanYear, BilantIndicators } from '../../../../contract/bilant.ts';
import { romanianDate } from '../../../../contract/calendar.ts';
import type { PreInsolvency } from '../../../../contract/serviceApis.ts';
import { isActiveCode, statesOfFirm, type OnrcFirmaDetail } from '../../../../contract/tradeRegister.ts';
import { fmtNum } from '../../../utils/money.ts';

type Signal = PreInsolvency['semnale'][number];

/**
 * How near a company is to insolvency; `complete` unless some years of its statements could not be asked for. `isKnown`
 * where a register has answered for it: of any other company nobody knows how sound it is.
 */
export function calcPreinsolventa(
  {
    label,
    inactive,
    years,
    altman,
    complete,
    isKnown,
  }: {
    label: string;
    inactive: boolean;
    /** Oldest first. */
    years: BilantIndicators[];
    altman: AltmanYear[] | null;
    complete: boolean;
    isKnown: boolean;
  },
  today = romanianDate(),
): PreInsolvency {
  const semnale: Signal[] = [
    ...ofRegister(label),
    ...when(inactive, 'danger', 15, 'Declarată inactivă fiscal de ANAF'),
    ...when(years.length === 0 && complete, 'warning', 10, 'Niciun bilanț depus în ultimii 3 ani'),
    ...ofStatements(years, complete, today),
    ...ofAltman(altman?.at(-1)),
  ];
  const scor = Math.min(
    100,
    semnale.reduce((sum, { puncte }) => sum + puncte, 0),
  );
  if (!isKnown) return { scor, nivel: null, color: null, semnale };
  const [, nivel, color] = levels.find(([least]) => scor >= least) ?? levels[4];
  return { scor, nivel, color, semnale };
}

const levels = [
  [75, 'CRITIC', 'danger'],
  [50, 'RIDICAT', 'danger'],
  [25, 'MEDIU', 'warning'],
  [10, 'SCĂZUT', 'success'],
  [0, 'MINIM', 'success'],
] as const;

function ofRegister(label: string): Signal[] {
  if (['INSOLVENȚĂ', 'FALIMENT', 'REORGANIZARE', 'DIZOLVARE/LICHIDARE'].includes(label)) {
    return when(true, 'critical', 40, `Stare ONRC: ${label}`);
  }
  return [
    ...when(label === 'SUSPENDATĂ', 'danger', 20, 'Activitate suspendată la ONRC'),
    ...when(label === 'RADIATĂ', 'critical', 40, 'Firmă radiată'),
  ];
}

function ofStatements(years: BilantIndicators[], complete: boolean, today: string): Signal[] {
  const newest = years.at(-1);
  if (!newest) return [];
  const before = years.at(-2);
  const { an, capitaluri, datorii, activeCirculante } = newest;
  const result = resultOf(newest);
  // Until the end of July the statements of the last year are not due.
  const age = Number(today.slice(0, 4)) - an;
  const isOld = complete && age >= (today.slice(5) < '08-01' ? 3 : 2);
  const liquidity = activeCirculante / datorii;
  const lately = years.slice(-3);
  const losses = lately.filter((year) => resultOf(year) < 0).length;
  const change =
    before && before.venituriTotale > 0
      ? ((newest.venituriTotale - before.venituriTotale) / before.venituriTotale) * 100
      : 0;
  return [
    ...when(isOld, 'warning', 10, `Ultimul bilanț depus în ${an} (mai vechi de 2 ani)`),
    ...when(capitaluri <= 0, 'critical', 25, `Capitaluri proprii ≤ 0 (${lei(capitaluri)} lei)`),
    ...when(result < 0, 'danger', 15, `Pierdere netă în ${an}: ${lei(-result)} lei`),
    ...when(
      datorii > 0 && liquidity < 1,
      'danger',
      20,
      `Lichiditate curentă ${fmtNum(liquidity)} (sub 1 — datoriile depășesc activele circulante)`,
    ),
    ...when(losses >= 2, 'danger', 10, `Pierderi nete în ${losses} din ultimii ${lately.length} ani`),
    ...when(change < -30, 'danger', 15, `Scădere venituri ${Math.round(change)}% (${before?.an} → ${an})`),
  ];
}

function ofAltman(year: AltmanYear | undefined): Signal[] {
  const score = year?.zScore ?? null;
  if (score === null) return [];
  if (score < 1.23) return when(true, 'danger', 20, `Altman Z' = ${fmtNum(score)} (zona de pericol)`);
  return when(score < 2.9, 'warning', 10, `Altman Z' = ${fmtNum(score)} (zona gri)`);
}

export const resultOf = ({ profitNet, pierdereNeta }: BilantIndicators) => profitNet - pierdereNeta;

const whole = new Intl.NumberFormat('ro-RO', { maximumFractionDigits: 0, useGrouping: 'always' });
const lei = (amount: number) => whole.format(amount);

function when(holds: boolean, severitate: Signal['severitate'], puncte: number, text: string): Signal[] {
  return holds ? [{ severitate, puncte, text }] : [];
}

const named: [part: string, label: string][] = [
  ['FALIMENT', 'FALIMENT'],
  ['INSOLVEN', 'INSOLVENȚĂ'],
  ['REORGANIZ', 'REORGANIZARE'],
  ['LICHIDARE', 'DIZOLVARE/LICHIDARE'],
  ['DIZOLVARE', 'DIZOLVARE/LICHIDARE'],
  ['SUSPEND', 'SUSPENDATĂ'],
  ['RADIAT', 'RADIATĂ'],
];

/** One word for all that the trade register says of a firm's state. */
export function onrcStareLabel(firm: OnrcFirmaDetail | null): string {
  if (!firm) return 'NECUNOSCUT';
  if (firm.is_active && !firm.has_negative_status) return 'ACTIVĂ';
  const troubles = statesOfFirm(firm.stari).filter(({ cod }) => !isActiveCode(cod));
  const states = troubles.flatMap(({ denumire }) => (denumire ? [denumire.toUpperCase()] : []));
  for (const state of states) {
    const found = named.find(([part]) => state.includes(part));
    if (found) return found[1];
  }
  return states[0] ?? (firm.has_negative_status ? 'INACTIVĂ' : 'NECUNOSCUT');
}
