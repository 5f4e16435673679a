/*
 * Turns the figures of a declaration report into tables held as plain data, with nothing drawn
 * here. A builder takes its own part of the report, names the columns and adds to the rows the
 * cells those columns look up by key; some also get bars through barsOf. The two tables that
 * compare months give null for fewer than two of them. toneOf later reads the written cells back,
 * so the arrows and signs that changeText and rotationTable put in front are also its input and
 * must change together with it.
 */
import type {
  DeclarationEvolution,
  DeclarationReport,
  PartnerRotationMonth,
} from '../../../../../contract/declarationReports.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';
import { formatPercentRo, type Column } from '../../../ui/index.ts';

/** A table of the report as data: the tabs differ in nothing else. */
export interface ReportTable {
  title: string;
  columns: Column<ReportRow>[];
  rows: ReportRow[];
  /**
   * Keyed like the rows, by column key.
   */
  totals?: Record<string, number | string | null>;
  /** What stands below it as bars. */
  bars?: { title: string; labels: string[]; series: { name: string; values: number[]; colour: string }[] };
}

/**
 * Columns find their cell by name, so a builder may leave further fields of the contract's row in
 * place. The key is demanded on top, to tell the rows of one table apart.
 */
export type ReportRow = Record<string, string | number> & {
  key: string | number;
};

const text = (key: string, label: string, phone?: 'name' | 'below' | 'none') => ({ key, label, phone });
/**
 * The literal type has to survive for the column to fit Column, hence "as const"; a plain string
 * would be too wide.
 */
const number = (key: string, label: string) => ({ key, label, kind: 'number' as const });
const amount = (key: string, label: string) => ({ key, label, kind: 'amount' as const });
/**
 * Shared by several tables; one that wants another heading spreads it and overrides the label
 * after the spread, as synthesisTable does.
 */
const base = { ...amount('baza', 'Bază impozabilă'), phone: 'first' as const };
const vat = { ...amount('tva', 'TVA'), phone: 'first' as const };
const operations = number('count', 'Nr. operațiuni');
const blue = 'var(--series-1)';

/**
 * The share of a row is worked out here from the total base: 250 of 1000 is 25%. A total of zero
 * would divide by zero, so its rows are written as 0% instead.
 */
export function balanceTable({ balantaTva, totals }: DeclarationReport): ReportTable {
  const { rows, totalBaza, totalTva } = balantaTva;
  return {
    title: 'Balanță TVA — Sumar pe tipuri operațiuni',
    columns: [
      text('label', 'Tip operațiune', 'name'),
      operations,
      base,
      vat,
      number('procent', '% din total'),
    ],
    rows: rows.map((row) => ({
      ...row,
      key: row.tip,
      procent: totalBaza === 0 ? '0%' : formatPercentRo((row.baza / totalBaza) * 100),
    })),
    totals: { label: 'TOTAL', count: totals.totalOps, baza: totalBaza, tva: totalTva, procent: '100%' },
    bars: barsOf('Bază impozabilă', rows, ({ label }) => label),
  };
}

/**
 * The same type comes back under several rates, so only type and rate together make the key.
 */
export function synthesisTable({ sintezaTipuri }: DeclarationReport): ReportTable {
  return {
    title: 'Sinteză pe Tipuri Operațiuni + Cote TVA',
    columns: [
      text('tip', 'Tip', 'name'),
      text('cotaTva', 'Cotă TVA', 'below'),
      operations,
      number('parteneri', 'Parteneri'),
      { ...base, label: 'Bază' },
      vat,
    ],
    rows: sintezaTipuri.map((row) => ({ ...row, key: `${row.tip} ${row.cota}`, cotaTva: `${row.cota}%` })),
  };
}

/**
 * Unlike in balanceTable, the share arrives already worked out in procent and is only formatted.
 */
export function ratesTable({ distributieCote }: DeclarationReport): ReportTable {
  return {
    title: 'Distribuție pe Cote TVA',
    columns: [text('cotaTva', 'Cotă TVA', 'name'), operations, base, vat, number('share', '% din total')],
    rows: distributieCote.map((row) => ({
      ...row,
      key: row.cota,
      cotaTva: `${row.cota}%`,
      share: formatPercentRo(row.procent),
    })),
    bars: barsOf('Bază impozabilă', distributieCote, ({ cota }) => `${cota}%`),
  };
}

/**
 * The rank is the position in the list received; nothing is sorted or cut to length here, so the
 * order of topParteneri is what the reader sees.
 */
export function topTable({ topParteneri }: DeclarationReport): ReportTable {
  return {
    title: 'Top 20 Parteneri (după baza impozabilă)',
    columns: [
      { ...text('rank', '#', 'none'), width: '3rem' },
      text('den', 'Partener', 'name'),
      text('cui', 'CUI', 'below'),
      base,
      vat,
      number('nrFact', 'Nr. facturi'),
    ],
    rows: topParteneri.map((row, index) => ({ ...row, key: row.cui, rank: index + 1 })),
  };
}

/**
 * Individual and cumulative shares both come ready from the report. The cumulative one makes sense
 * only in the order received, which the rank follows.
 */
export function paretoTable({ concentrarePareto }: DeclarationReport): ReportTable {
  return {
    title: 'Concentrare Parteneri (Pareto 80/20)',
    columns: [
      { ...text('rank', '#', 'none'), width: '3rem' },
      text('den', 'Partener', 'name'),
      base,
      number('share', '% individual'),
      number('cumulative', '% cumulativ'),
    ],
    rows: concentrarePareto.rows.map((row, index) => ({
      ...row,
      key: row.cui,
      rank: index + 1,
      share: formatPercentRo(row.pct),
      cumulative: formatPercentRo(row.cumulativePct),
    })),
  };
}

/**
 * The bars measure the taxable base, while their labels carry the number of partners, so the two
 * figures of a type stand side by side.
 */
export function partnerTypeTable({ analizaTipPartener }: DeclarationReport): ReportTable {
  return {
    title: 'Analiză pe Tip Partener',
    columns: [
      text('label', 'Tip partener', 'name'),
      operations,
      number('parteneri', 'Parteneri unici'),
      base,
      vat,
    ],
    rows: analizaTipPartener.map((row) => ({ ...row, key: row.tipPartener })),
    bars: barsOf(
      'Distribuție pe tipuri',
      analizaTipPartener,
      ({ label, parteneri }) => `${label}: ${parteneri} partn.`,
      'var(--series-3)',
    ),
  };
}

/** Null while there is nothing to compare. */
export function evolutionTable(evolution: DeclarationEvolution | null): ReportTable | null {
  // A missing evolution becomes an empty list, and the length test below then covers both cases.
  const months = evolution?.months ?? [];
  if (months.length < 2) return null;
  // Each month is compared with the row before it. The first has none, so it passes 0 as the
  // earlier base and changeText leaves its cell empty.
  return {
    title: 'Evoluție Lunară',
    columns: [
      text('label', 'Perioadă', 'name'),
      amount('totalBaza', 'Bază impozabilă'),
      number('change', 'Față de luna precedentă'),
      amount('totalTva', 'TVA'),
      number('parteneri', 'Parteneri'),
      number('operatiuni', 'Operațiuni'),
      number('errors', 'Erori'),
      number('warnings', 'Avertismente'),
    ],
    rows: months.map(({ label, totalBaza, totalTva, parteneri, operatiuni, errors, warnings }, index) => ({
      key: index,
      label,
      totalBaza,
      totalTva,
      parteneri,
      operatiuni,
      errors,
      warnings,
      change: changeText(months[index - 1]?.totalBaza ?? 0, totalBaza),
    })),
    bars: barsOf(
      'Bază impozabilă — evoluție vizuală',
      months.map(({ label, totalBaza: baza }) => ({ label, baza })),
      ({ label }) => label,
    ),
  };
}

/** "↑ 12,5%"; nothing when there was nothing before. */
export function changeText(before: number, now: number): string {
  // No percentage can be taken of zero, so the cell stays empty rather than showing infinity.
  if (before === 0) return '';
  // Dividing by the absolute value keeps the direction right for negative bases: from -100 to -150
  // is -50 / 100, a fall of 50%.
  const change = ((now - before) / Math.abs(before)) * 100;
  // The arrow carries the sign, so the number is written without one. An unchanged base counts as
  // a rise of zero.
  return `${change >= 0 ? '↑' : '↓'} ${formatPercentRo(Math.abs(change))}`;
}

/**
 * Tells new, recurring and lost partners month by month, with retention measured against the total
 * of the month before.
 */
export function rotationTable(months: PartnerRotationMonth[] | null): ReportTable | null {
  if (!months || months.length < 2) return null;
  // The first month has nothing to be compared with, so the bars start from the second.
  const since = months.slice(1);
  return {
    title: 'Parteneri Noi vs. Recurenți',
    columns: [
      text('label', 'Perioadă', 'name'),
      number('total', 'Total parteneri'),
      number('noi', 'Noi'),
      number('recurenti', 'Recurenți'),
      number('pierduti', 'Pierduți'),
      number('retention', 'Rată retenție'),
    ],
    rows: months.map(({ label, total, noi, recurenti, pierduti }, index) => {
      const before = months[index - 1];
      // Only the first month lands here: its partners all count as new, and "-" marks what cannot
      // be known without an earlier month.
      if (!before) {
        return { key: index, label, total, noi: total, recurenti: '-', pierduti: '-', retention: '-' };
      }
      // The minus before lost partners is what toneOf looks for, so none lost must stay a bare
      // "0". With 4 partners before and 3 recurring, retention is 75%; a month before without
      // partners gives "-".
      return {
        key: index,
        label,
        total,
        noi: `+${noi}`,
        recurenti,
        pierduti: pierduti > 0 ? `-${pierduti}` : '0',
        retention: before.total === 0 ? '-' : `${Math.round((recurenti / before.total) * 100)}%`,
      };
    }),
    bars: {
      title: 'Compoziție parteneri',
      labels: since.map(({ label }) => label),
      series: [
        { name: 'Recurenți', values: since.map(({ recurenti }) => recurenti), colour: blue },
        { name: 'Noi', values: since.map(({ noi }) => noi), colour: 'var(--series-ok)' },
      ],
    },
  };
}

/** What a figure says by its colour. */
export function toneOf(column: string, value: unknown): ResultStatus | undefined {
  const written = String(value);
  // The raw value is tested, not its text: the number 0 has no tone, but a string "0" would count
  // as an error.
  if (column === 'errors') return value ? 'eroare' : undefined;
  if (column === 'warnings') return value ? 'avertisment' : undefined;
  // Anything but a falling arrow is good, the empty cell of a first month included.
  if (column === 'change') return written.startsWith('↓') ? 'eroare' : 'ok';
  if (column === 'cumulative') return Number.parseFloat(written) <= 80 ? 'info' : undefined;
  if (column === 'noi') return 'ok';
  // "-1" is a loss, while a lone "-" means not known and stays without colour.
  if (column === 'pierduti') return written.startsWith('-') && written !== '-' ? 'eroare' : undefined;
  // parseInt stops at the percent sign, so "75%" reads as 75 and is good; "69%" is a warning. "-"
  // falls through to no tone.
  if (column === 'retention' && written !== '-') return Number.parseInt(written) >= 70 ? 'ok' : 'avertisment';
  return undefined;
}

/**
 * The column keys for which toneOf has a branch; a new branch there needs its key here.
 */
export const toned = ['errors', 'warnings', 'change', 'cumulative', 'noi', 'pierduti', 'retention'];

/**
 * Rows need only a baza, which is why evolutionTable renames its totalBaza before calling.
 */
function barsOf<Row extends { baza: number }>(
  title: string,
  rows: Row[],
  labelOf: (row: Row) => string,
  colour = blue,
): NonNullable<ReportTable['bars']> {
  // Labels and values run in the same order and pair up by position. Lengths are absolute, so a
  // negative base still gets a bar of its size.
  return {
    title,
    labels: rows.map(labelOf),
    series: [{ name: 'Bază impozabilă', values: rows.map(({ baza }) => Math.abs(baza)), colour }],
  };
}
