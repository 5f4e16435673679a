import { round2 } from '../../../../../contract/money.ts';
import type { CompactResultsPage } from '../../../../../contract/importViews.ts';
import type { ResultStatus, StoredResult } from '../../../../../contract/results.ts';
import { parseDetailMarkers, type CheckRow } from './details.ts';

export interface ResultFilters {
  /** Empty for all. */
  status: ResultStatus | '';
  categorie: string;
}

/** What the page shows of an import's results under its filters. */
export interface CheckResults extends Pick<CompactResultsPage, 'total' | 'counts' | 'categoryCounts'> {
  rows: CheckRow[];
}

export function readResults({ data, total, counts, categoryCounts }: CompactResultsPage): CheckResults {
  return { rows: parseDetailMarkers(data), total, counts, categoryCounts };
}

/** Answers as the server would, out of a reply that holds every result. */
export function filterResults(all: CheckResults, { status, categorie }: ResultFilters): CheckResults {
  const ofStatus = status ? all.rows.filter((row) => row.status === status) : all.rows;
  const rows = categorie ? ofStatus.filter((row) => row.categorie === categorie) : ofStatus;
  const byCategory = new Map<string, number>();
  for (const row of ofStatus) byCategory.set(row.categorie, (byCategory.get(row.categorie) ?? 0) + 1);
  const categoryCounts = Object.fromEntries(
    Object.keys(all.categoryCounts).flatMap((name) => {
      const count = byCategory.get(name);
      return count ? [[name, count]] : [];
    }),
  );
  return { rows, total: rows.length, counts: all.counts, categoryCounts };
}

/** The results of one rule, known by category and code, with one status, folded into a single row of the table. */
export interface CheckGroup extends Pick<
  StoredResult,
  'status' | 'categorie' | 'cod_regula' | 'referinta_legala'
> {
  key: string;
  items: CheckRow[];
  groupTitle: string;
  /** What every item says, when there are several and all say the same. */
  commonDetalii: string | null;
  /** The causes and lists that every item repeats: shown once for all of them. */
  commonMore: string;
  totalGasit: number | null;
}

/** Groups come in the order of their first results; a result without a rule code stands alone. */
export function groupVerificationRows(rows: readonly CheckRow[]): CheckGroup[] {
  const byKey = new Map<string, [CheckRow, ...CheckRow[]]>();
  for (const row of rows) {
    const key = row.cod_regula ? `${row.status}_${row.categorie}_${row.cod_regula}` : `single_${row.id}`;
    const items = byKey.get(key);
    if (items) items.push(row);
    else byKey.set(key, [row]);
  }
  return [...byKey].map(([key, items]) => {
    const [first] = items;
    const { status, categorie, cod_regula, referinta_legala } = first;
    const isAlone = items.length === 1;
    const common = (field: 'detalii' | 'more') =>
      !isAlone && items.every((item) => item[field] === first[field]);
    return {
      key,
      status,
      categorie,
      cod_regula,
      referinta_legala,
      items,
      groupTitle: isAlone ? first.regula : sharedTitle(items.map(({ regula }) => regula)),
      commonDetalii: common('detalii') ? first.lead || null : null,
      commonMore: common('more') ? first.more : '',
      totalGasit: isAlone ? null : totalOf(items),
    };
  });
}

/** The part before the colon that all titles share, else their common leading words. */
function sharedTitle([first = '', ...others]: string[]): string {
  const colon = first.indexOf(':');
  if (colon > 0) {
    const title = first.slice(0, colon).trim();
    return others.every((other) => other.startsWith(title)) ? title : first;
  }
  if (others.every((other) => other === first)) return first;
  let shared = first;
  for (const other of others) while (!other.startsWith(shared)) shared = shared.slice(0, -1);
  const lastBlank = shared.lastIndexOf(' ');
  // "Sold negativ la 2025-03-05": no title ends with "la".
  return lastBlank > 0 ? shared.slice(0, lastBlank).replace(/ la$/, '') : first;
}

function totalOf(items: CheckRow[]): number | null {
  const found = items.flatMap(({ valoare_gasita }) => valoare_gasita ?? []);
  return found.length > 0 ? round2(found.reduce((sum, value) => sum + value, 0)) : null;
}
