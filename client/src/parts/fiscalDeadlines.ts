/*
 * Turns a table of filing rules into dated deadlines with Romanian labels, and picks those to show
 * for a given day. For each month of a year, the rules that apply get a day that exists in that
 * month, which the calendar functions then move onto a working day. The view joins three such
 * years and cuts them by month, and the short list of near deadlines narrows that view. Dates are
 * YYYY-MM-DD strings with padded parts, so comparing text compares days.
 */
import { addDays, daysBetween, lastWorkingDay, nextWorkingDay } from '../../../contract/calendar.ts';

export interface FiscalDeadline {
  /**
   * Made of the year and the place among that year's original dates: the first of 2025 is 2025001.
   * A rule added or removed renumbers those after it, so ids hold only while the table stays the
   * same.
   */
  id: number;
  /** The day on which it falls, once moved away from days on which nobody works. */
  date: string;
  originalDate: string;
  shifted: boolean;
  name: string;
  description: string;
  frequency: Frequency;
  /** Most companies file it. */
  common: boolean;
}

/**
 * Only a label: the months in which a rule applies come from its `months`, not from this.
 */
export type Frequency = 'lunar' | 'trimestrial' | 'semestrial' | 'anual';

/** The common deadlines of today and of the next five days. */
export function nextDeadlines(today: string): FiscalDeadline[] {
  // The view begins with the first day of the month, so what is already past is dropped here. Both
  // ends count: on 20 March a deadline of the 25th is in, one of the 26th is not.
  return deadlinesInView(today).filter(
    ({ date, common }) => common && date >= today && daysBetween(today, date) <= 5,
  );
}

/** Those of today's month and later, up to the end of the year and of the month that is 60 days ahead. */
export function deadlinesInView(today: string): FiscalDeadline[] {
  const year = Number(today.slice(0, 4));
  // From early November on, sixty days reach into the next year: 2025-11-15 gives 2026-01, and the
  // view runs to the end of January. 2025-03-10 gives 2025-05, so December stays the end.
  const ahead = addDays(today, 60).slice(0, 7);
  const last = ahead > `${year}-12` ? ahead : `${year}-12`;
  // The year before is needed because a deadline of 31 December can move into January. The years
  // are joined without another sort, which keeps the order only while no January rule comes before
  // what spills over; the earliest is on the 10th. `flatMap` also passes an index, which a second
  // parameter of the builder would receive.
  return [year - 1, year, year + 1].flatMap(buildFiscalDeadlines).filter(({ date }) => {
    const month = date.slice(0, 7);
    return month >= today.slice(0, 7) && month <= last;
  });
}

export function remainingTime({ date }: FiscalDeadline, today: string): string {
  const left = daysBetween(today, date);
  // Only 0 and 1 have an entry; any other count finds undefined and falls through to the general
  // wording, as 4 gives "În 4 zile".
  return ['Astăzi!', 'Mâine'][left] ?? `În ${left} zile`;
}

/**
 * Every filing deadline of a year, by date. What would fall on 25 December is due on the 21st, or on the last
 * working day before it (Codul de procedură fiscală, art. 155).
 */
export function buildFiscalDeadlines(year: number): FiscalDeadline[] {
  // There are two sorts: ids are numbered in order of the original date, then the list is ordered
  // by the moved date. Sorting is stable, so deadlines of one day keep the order of the table.
  return everyMonth
    .flatMap((month) =>
      rules
        .filter(({ months = everyMonth }) => months.includes(month))
        .map(({ name, subject, frequency, day, period, common = false }) => {
          const isBeforeChristmas = month === 12 && day === 25;
          const dueDay = isBeforeChristmas ? 21 : dayIn(month, year, day);
          const originalDate = [year, twoDigits(month), twoDigits(dueDay)].join('-');
          // The two cases move in opposite directions. 21 December 2025 is a Sunday, so the date
          // goes back to Friday the 19th; 25 October 2025, a Saturday, goes forward to Monday the
          // 27th.
          const date = isBeforeChristmas ? lastWorkingDay(originalDate) : nextWorkingDay(originalDate);
          const description = period ? `${subject} — ${period(month, year)}` : subject;
          // `shifted` compares with the adjusted day: what is due on Monday 21 December 2026 does
          // not count as shifted, though its rule says 25.
          return { date, originalDate, shifted: date !== originalDate, name, description, frequency, common };
        }),
    )
    .sort((one, other) => daysBetween(other.originalDate, one.originalDate))
    .map((deadline, index) => ({ id: year * 1000 + index + 1, ...deadline }))
    .sort((one, other) => daysBetween(other.date, one.date));
}

interface Rule {
  name: string;
  subject: string;
  frequency: Frequency;
  /** In every month unless told otherwise. */
  months?: number[];
  /** 31 is the last of any month. */
  day: number | ((year: number) => number);
  /** What is declared, in a month in which it is due. */
  period?: (month: number, year: number) => string;
  common?: boolean;
}

const everyMonth = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12];
const afterQuarter = [1, 4, 7, 10];
/**
 * The eight months left over. Together with `afterQuarter` they cover the year without overlap, so
 * a declaration with one rule for each appears once a month.
 */
const withinQuarter = everyMonth.filter((month) => !afterQuarter.includes(month));
const months = 'ian. feb. mar. apr. mai iun. iul. aug. sep. oct. nov. dec.'.split(' ');

/**
 * January has to be caught first, as `month - 2` would be -1. March 2025 reads index 1 and gives
 * "feb. 2025".
 */
const lastMonth = (month: number, year: number) =>
  month === 1 ? `dec. ${year - 1}` : `${months[month - 2]} ${year}`;
/**
 * Whole numbers come out only for the months in `afterQuarter`: April gives (4 - 1) / 3 = 1, so
 * T1, while May would give a fraction.
 */
const lastQuarter = (month: number, year: number) =>
  month === 1 ? `T4 ${year - 1}` : `T${(month - 1) / 3} ${year}`;
const lastHalf = (month: number, year: number) => (month < 7 ? `sem. II ${year - 1}` : `sem. I ${year}`);
const lastYear = (_month: number, year: number) => `an ${year - 1}`;
/** Some file by month, others by quarter. */
const monthOrQuarter = (month: number, year: number) =>
  afterQuarter.includes(month)
    ? `${lastMonth(month, year)} / ${lastQuarter(month, year)}`
    : lastMonth(month, year);

/** 150 days after the end of the year. */
const withBalanceSheet = (year: number) => (year % 4 === 0 ? 29 : 30);

/**
 * Spread first in a rule, so that fields written after it win: D100 replaces `lastMonth` by
 * `monthOrQuarter` this way. `as const` keeps 'lunar' from widening to string, which `Frequency`
 * would refuse.
 */
const monthly = { frequency: 'lunar', period: lastMonth } as const;
const quarterly = { frequency: 'trimestrial', months: afterQuarter, period: lastQuarter } as const;
const yearly = { frequency: 'anual', period: lastYear } as const;

/** In the order in which those of one day are listed. */
const rules: Rule[] = [
  {
    name: 'D010 — Înregistrare fiscală',
    subject: 'Declarația de înregistrare fiscală sau de mențiuni pentru schimbarea perioadei fiscale',
    frequency: 'anual',
    months: [1],
    day: 10,
  },
  {
    name: 'D707 — Declarație rectificativă',
    subject: 'Declarația de rectificare a obligațiilor reținute la sursă',
    frequency: 'anual',
    months: [1],
    day: 15,
  },
  {
    name: 'Declarații accize',
    subject: 'Situațiile lunare ale produselor accizabile',
    frequency: 'lunar',
    day: 15,
  },
  {
    name: 'D089 — Taxare inversă',
    subject: 'Declarația pe propria răspundere pentru aplicarea taxării inverse',
    frequency: 'anual',
    months: [1],
    day: 20,
  },
  {
    ...monthly,
    name: 'D100 — Obligații la bugetul de stat',
    subject: 'Impozitele pe profit, pe venit și pe dividende',
    day: 25,
    period: monthOrQuarter,
    common: true,
  },
  {
    ...monthly,
    name: 'D112 — Contribuții sociale',
    subject: 'Contribuțiile sociale, impozitul pe salarii și evidența asiguraților',
    day: 25,
    common: true,
  },
  {
    ...monthly,
    name: 'D300 — Decont TVA',
    subject: 'Decontul de taxă pe valoarea adăugată',
    day: 25,
    period: monthOrQuarter,
    common: true,
  },
  {
    ...monthly,
    name: 'D301 — Decont special TVA',
    subject: 'Decontul special de taxă pe valoarea adăugată',
    day: 25,
  },
  {
    name: 'D306 — Decont TVA forfetari',
    subject: 'Declarația agricultorilor care aplică regimul special de TVA',
    frequency: 'trimestrial',
    months: [2],
    day: 25,
  },
  {
    ...monthly,
    name: 'D307 — Ajustări de TVA',
    subject: 'TVA datorată de persoanele al căror cod de TVA a fost anulat, din ajustări',
    day: 25,
  },
  {
    ...quarterly,
    name: 'D311 — TVA cu codul anulat',
    subject: 'TVA colectată de persoanele al căror cod de TVA a fost anulat',
    day: 25,
    common: true,
  },
  {
    ...monthly,
    name: 'D311 — TVA cu codul anulat',
    subject: 'TVA colectată de persoanele al căror cod de TVA a fost anulat',
    months: [2, 3],
    day: 25,
  },
  {
    ...monthly,
    name: 'D390 VIES',
    subject: 'Declarația recapitulativă a operațiunilor intracomunitare',
    day: 25,
    common: true,
  },
  {
    ...monthly,
    name: 'D208 — Transferuri imobiliare',
    subject: 'Declarația informativă a impozitului pe transferul proprietăților imobiliare',
    day: 25,
  },
  {
    ...monthly,
    name: 'D224 — Salarii din străinătate',
    subject: 'Declarația veniturilor din salarii obținute din străinătate',
    day: 25,
  },
  {
    name: 'D106 — Distribuiri dividende',
    subject: 'Declarația informativă a dividendelor cuvenite acționarilor',
    frequency: 'anual',
    months: [1],
    day: 25,
  },
  {
    name: 'D217 — Impozit pe profit nerezidenți',
    subject: 'Declarația impozitului pe profit al persoanelor nerezidente',
    frequency: 'anual',
    months: [1],
    day: 25,
  },
  {
    ...quarterly,
    name: 'D114 — Impozit microîntreprinderi',
    subject: 'Impozitul pe veniturile microîntreprinderilor',
    day: 25,
    common: true,
  },
  {
    ...yearly,
    name: 'D101 — Impozit pe profit',
    subject: 'Declarația anuală privind impozitul pe profit',
    months: [3],
    day: 25,
  },
  {
    ...yearly,
    name: 'D212 — Declarația unică PFA',
    subject: 'Declarația unică a persoanelor fizice: impozit pe venit și contribuții',
    months: [5],
    day: 25,
  },
  {
    ...yearly,
    name: 'D200 — Venituri persoane fizice',
    subject: 'Declarația veniturilor realizate de persoanele fizice',
    months: [5],
    day: 25,
  },
  {
    name: 'D395 — Declarație informativă colete poștale',
    subject: 'Declarația informativă a coletelor livrate cu plata la primire',
    frequency: 'semestrial',
    months: [2, 8],
    day: 2,
    period: lastHalf,
  },
  {
    name: 'D401 — Imobile ale rezidenților altor state',
    subject: 'Declarația informativă a bunurilor imobile deținute de rezidenți ai altor state',
    frequency: 'anual',
    months: [4],
    day: 10,
  },
  {
    ...monthly,
    name: 'D394 — Declarație informativă',
    subject: 'Livrările, prestările și achizițiile efectuate pe teritoriul național',
    day: 30,
    period: monthOrQuarter,
    common: true,
  },
  {
    ...monthly,
    name: 'D222 — Începerea și încetarea activității',
    subject: 'Declarația informativă a persoanelor cu salarii din străinătate',
    day: 30,
  },
  {
    name: 'D120 — Decont accize',
    subject: 'Decontul anual privind accizele',
    frequency: 'anual',
    months: [4],
    day: 30,
  },
  {
    ...yearly,
    name: 'Bilanț contabil',
    subject: 'Situațiile financiare anuale',
    months: [5],
    day: withBalanceSheet,
  },
  {
    ...yearly,
    name: 'D406 — SAF-T Active',
    subject: 'Fișierul standard de control fiscal, secțiunea activelor',
    months: [5],
    day: withBalanceSheet,
  },
  {
    ...quarterly,
    name: 'D398 — Decont special TVA în UE',
    subject: 'Decontul special de TVA pentru operațiuni în Uniunea Europeană',
    day: 31,
  },
  {
    ...monthly,
    name: 'D398 — Decont special TVA în UE',
    subject: 'Decontul special de TVA pentru operațiuni în Uniunea Europeană',
    months: withinQuarter,
    day: 31,
  },
  {
    ...monthly,
    name: 'D406 — SAF-T',
    subject: 'Fișierul standard de control fiscal',
    day: 31,
    period: monthOrQuarter,
    common: true,
  },
  {
    ...yearly,
    name: 'D205 — Rețineri la sursă',
    subject: 'Declarația informativă a impozitului reținut la sursă, pe beneficiari',
    months: [2],
    day: 31,
  },
  {
    ...yearly,
    name: 'D207 — Venituri nerezidenți',
    subject: 'Declarația informativă a impozitului reținut nerezidenților',
    months: [2],
    day: 31,
  },
  {
    ...yearly,
    name: 'D204 — Venituri din asocieri',
    subject: 'Declarația anuală a veniturilor asocierilor fără personalitate juridică',
    months: [2],
    day: 31,
  },
  {
    ...yearly,
    name: 'D402 — Venituri ale rezidenților altor state',
    subject: 'Declarația informativă a veniturilor plătite rezidenților altor state',
    months: [2],
    day: 31,
  },
  {
    ...yearly,
    name: 'D403 — Asigurări de viață',
    subject: 'Declarația informativă a produselor de asigurări de viață',
    months: [2],
    day: 31,
  },
];

function dayIn(month: number, year: number, rule: Rule['day']): number {
  // Day 0 is the last day of the month before, and Date.UTC counts months from 0, so passing the
  // month counted from 1 asks for its own end: (2024, 2, 0) is 29 February. UTC keeps the local
  // time zone from moving the day.
  const lastDay = new Date(Date.UTC(year, month, 0)).getUTCDate();
  // Day 31 becomes 30 in April and 28 in February 2025, where the 30 of D394 becomes 28 too.
  return Math.min(typeof rule === 'number' ? rule : rule(year), lastDay);
}

function twoDigits(number: number): string {
  return String(number).padStart(2, '0');
}
