/*
 * Sorts firms into named groups and derives the texts and status marks shown for them. The filters
 * are data: each pairs a text, which may name the legal limits, with a test on one firm, and
 * hasAlert runs the tests of those marked as alerts. The delay of a firm's files is worked out
 * from today's date and the last month filed, so it can change from day to day without new data.
 * The audit text and the status marks start from verdicts and labels that the firm already
 * carries.
 */
import { addDays, nextWorkingDay, romanianDate } from '../../../../../contract/calendar.ts';
import type { AuditLimits, FirmSynthesis } from '../../../../../contract/portfolio.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';
import { countRo, formatAmountRo, formatNumberRo } from '../../../ui/index.ts';

/** The limits of the law that the page names. */
export interface Limits {
  cash: number;
  audit: AuditLimits;
}

export interface FirmFilter {
  key: string;
  label: string;
  icon: string;
  about: (limits: Limits) => string;
  holds: (firm: FirmSynthesis) => boolean;
  /** Firms that it finds need somebody's attention. */
  isAlert?: true;
}

export const firmFilters: FirmFilter[] = [
  {
    key: 'pierdere',
    label: 'Cu pierdere',
    icon: '📉',
    about: () => 'Profit/pierdere < 0',
    holds: ({ profit_pierdere }) => profit_pierdere < 0,
    isAlert: true,
  },
  {
    key: 'casa',
    label: 'Casă peste limită',
    icon: '💵',
    about: ({ cash }) => `Sold casă > ${formatNumberRo(cash)} RON`,
    // The verdict comes with the firm; the cash limit serves the text alone, so another limit here
    // moves no firm in or out.
    holds: ({ sold_casa_peste_limita }) => sold_casa_peste_limita,
    isAlert: true,
  },
  {
    key: 'datorii',
    label: 'Datorii la stat',
    icon: '⚠️',
    about: () => 'Datorii la stat de la începutul ultimei perioade, rămase neplătite la sfârșitul ei',
    // Duties are paid in whole lei.
    holds: ({ datorii_stat_restante }) => datorii_stat_restante >= 1,
    isAlert: true,
  },
  {
    key: 'inactiva',
    label: 'ANAF inactivă/radiată',
    icon: '⛔',
    about: () => 'Stare ANAF: Inactivă sau Radiată',
    holds: isClosed,
    isAlert: true,
  },
  {
    key: 'in_urma',
    label: 'SAF-T în urmă',
    icon: '⏱️',
    about: () => 'Lipsește un SAF-T al cărui termen a trecut',
    // No day is passed, so the test goes by the date of the call.
    holds: (firm) => delayOf(firm) !== null,
    isAlert: true,
  },
  {
    key: 'imprumut',
    label: 'Împrumut asociați',
    icon: '🤝',
    about: () => 'Sold 455 > 0',
    holds: ({ imprumut_asociati }) => imprumut_asociati > 0,
  },
  {
    key: 'audit',
    label: 'Audit obligatoriu/posibil',
    icon: '🔍',
    about: ({ audit }) =>
      `CA > ${millions(audit.cifra_afaceri)} sau Activ > ${millions(audit.total_activ)} RON`,
    holds: ({ audit_obligatoriu }) => audit_obligatoriu !== 'Nu',
  },
];

/**
 * A loan from associates or a possible audit raises no alert, as those two filters carry no
 * isAlert.
 */
export const hasAlert = (firm: FirmSynthesis) =>
  firmFilters.some(({ isAlert, holds }) => isAlert && holds(firm));

export function isClosed({ stare_anaf_label: state }: FirmSynthesis): boolean {
  return state === 'Inactivă' || state === 'Radiată';
}

/**
 * How far a firm's files are behind the last month that is over, or the last quarter where it files by the quarter; null
 * while the next one may still come, until the end of the month that follows or the first working day after it.
 */
export function delayOf(
  { ultima_luna_num, luni_perioada }: Pick<FirmSynthesis, 'ultima_luna_num' | 'luni_perioada'>,
  today = romanianDate(),
): { short: string; text: string } | null {
  // Period lengths that divide by three, such as 3 or 12, are counted in quarters, the others in
  // months.
  const length = luni_perioada % 3 === 0 ? 3 : 1;
  const [year = 0, month = 0] = today.split('-').map(Number);
  // Months are numbered through the years, so a difference holds across a new year: May 2025 is
  // 2025 * 12 + 5 = 24305.
  const now = year * 12 + month;
  const filed = Math.floor(ultima_luna_num / 100) * 12 + (ultima_luna_num % 100);
  // The last period end before the given month. 12 divides by 3, so quarters end on multiples of
  // 3: for May 2025 that is 24304 (April) by the month and 24303 (March) by the quarter.
  const endedBefore = (count: number) => count - 1 - ((count - 1) % length);
  const deadline = nextWorkingDay(addDays(`${today.slice(0, 7)}-01`, -1));
  // Past the deadline the month before last is due, until then the one before it: on 10 May 2025
  // March must be there. Dates compare as text because the year comes first.
  if (filed >= endedBefore(today > deadline ? now - 1 : now - 2)) return null;
  // Counts up to the last period that ended, even if its own deadline still runs: on 10 May 2025
  // with February filed, 24304 - 24302 = 2 months. Rounding up makes a quarter filed in part count
  // whole.
  const count = Math.ceil((endedBefore(now) - filed) / length);
  return length === 3
    ? { short: `${count}T`, text: `SAF-T în urmă cu ${countRo(count, 'trimestru', 'trimestre')}` }
    : { short: `${count}L`, text: `SAF-T în urmă cu ${countRo(count, 'lună', 'luni')}` };
}

/** Why a firm may need an audit; empty where nothing speaks for one. */
export function auditText(
  { audit_obligatoriu, cifra_afaceri, total_activ }: FirmSynthesis,
  limits: AuditLimits,
): string {
  if (audit_obligatoriu === 'Nu') return '';
  // A list of one line or none, so that spreading it leaves no gap; an amount equal to the limit
  // does not exceed it.
  const criterion = (name: string, amount: number, limit: number) =>
    amount > limit ? [`• ${name} ${formatAmountRo(amount)} > ${formatNumberRo(limit)} RON`] : [];
  return [
    audit_obligatoriu === 'Da'
      ? 'Audit obligatoriu — îndeplinește 2 din 3 criterii legale:'
      : 'Audit posibil obligatoriu — îndeplinește 1 din 3 criterii legale (verifică și nr. salariați >50):',
    ...criterion('CA YTD', cifra_afaceri, limits.cifra_afaceri),
    ...criterion('Total activ', total_activ, limits.total_activ),
    '',
    `(Praguri OMFP 1802/2014, pct. 563: CA>${millions(limits.cifra_afaceri)} RON, Activ>${millions(limits.total_activ)} RON, >50 salariați medii)`,
  ].join('\n');
}

const millions = (amount: number) => `${formatNumberRo(amount / 1_000_000)}M`;

export const auditStatus: Record<FirmSynthesis['audit_obligatoriu'], ResultStatus | undefined> = {
  Da: 'eroare',
  Posibil: 'avertisment',
  Nu: undefined,
};

export function taxStatus(firm: FirmSynthesis): ResultStatus | undefined {
  if (isClosed(firm)) return 'eroare';
  return firm.stare_anaf_label === 'Activă' ? 'ok' : undefined;
}

export function registerStatus({
  stare_onrc_label: label,
  stare_onrc_negative: isNegative,
}: FirmSynthesis): ResultStatus | undefined {
  // The negative flag goes before the label, so even a firm without a label gets its error.
  if (isNegative) return 'eroare';
  if (!label || label === '—') return undefined;
  return label === 'Funcțiune' ? 'ok' : 'avertisment';
}
