/*
 * Reads the findings of an import for the analyses, as sums in lei and as short lists. impactOf
 * adds up the differences by status, while firstFindings picks the ids that match and then has
 * readFindings fetch those rows in slices. Both look only at current results. Both also respect
 * countingRules: such differences are left out of the sums and come back as null in the lists.
 */
import type { ResultStatus, StoredResult } from '../../../contract/results.ts';
import { getDatabase } from '../../config/database.ts';
import { wholeSentences } from '../../base/documents/pdfFormats.ts';
import { placeholders } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import { openBooks } from '../books/index.ts';
import { isCurrent } from '../books/views/currentResults.ts';
import { allInSlices } from '../books/views/slices.ts';
import { suggestionStart } from '../corelatii/advice.ts';
import { plainDetails } from '../corelatii/resultGroups.ts';
import { currentIds } from '../corelatii/resultViews.ts';
import { ruleBook } from '../corelatii/rules/index.ts';
import { withSubject, type ResultRow } from '../corelatii/storedSubjects.ts';

/** Rules whose values differ by other things than lei. */
const countingRules = new Set(ruleBook.filter(({ inLei }) => inLei === false).map(({ code }) => code));

/** The differences in lei that the findings of an import name, added up. */
export async function impactOf(importId: number): Promise<{ erori: number; avertismente: number }> {
  const sums: Partial<Record<ResultStatus, number>> = {};
  for await (const rows of openBooks(importId).slices<{ status: ResultStatus; impact: number }>({
    select: 'line.status, SUM(ABS(line.diferenta)) AS impact',
    from: 'verificari',
    join: 'JOIN imports owner ON owner.id = line.import_id',
    where: `line.status IN ('eroare', 'avertisment') AND line.diferenta IS NOT NULL
      AND COALESCE(line.cod_regula, '') NOT IN (${placeholders([...countingRules])}) AND ${isCurrent('line')}`,
    parameters: [...countingRules],
    groupBy: 'line.status',
  })) {
    // The rows arrive in batches that are each grouped by themselves, so a status can turn up more
    // than once and has to be added to what is there.
    for (const { status, impact } of rows) sums[status] = (sums[status] ?? 0) + impact;
  }
  // A status without rows has no entry in sums and counts as 0. Rounding waits until the end so
  // that no cents are lost between batches.
  return { erori: round2(sums.eroare ?? 0), avertismente: round2(sums.avertisment ?? 0) };
}

/**
 * The first findings of a status by category, of one category or rule, but for some rules. Their details are plain text
 * and short: a finding may bring a table of hundreds of rows, and a file thousands of findings.
 */
export async function firstFindings(
  importId: number,
  {
    status,
    categorie,
    cod_regula,
    most,
    except = [],
  }: Partial<Pick<StoredResult, 'categorie' | 'cod_regula'>> & {
    status: ResultStatus;
    most: number;
    except?: string[];
  },
): Promise<(StoredResult & { detalii: string })[]> {
  const current = await currentIds(importId);
  // Only undefined means no filter. A null is a wish of its own: it becomes an empty string below
  // and finds the rows whose column is null or empty.
  const meant = Object.entries({ categorie, cod_regula }).filter(([, wanted]) => wanted !== undefined);
  const condition = meant.map(([column]) => `AND COALESCE(${column}, '') = ?`).join(' ');
  const values = meant.map(([, wanted]) => wanted ?? '');
  const others = except.length > 0 ? `AND COALESCE(cod_regula, '') NOT IN (${placeholders(except)})` : '';
  // Only ids are read here, so the long details are fetched for the chosen rows alone. The values
  // must follow the order of the placeholders: import, status, filters, exceptions, then those of
  // the current results.
  const found = await getDatabase().all<{ id: number }>(
    `SELECT id FROM verificari WHERE import_id = ? AND status = ? ${condition} ${others} AND ${current.condition}
     ORDER BY categorie, id LIMIT ${most}`,
    [importId, status, ...values, ...except, ...current.values],
  );
  const findings: (StoredResult & { detalii: string })[] = [];
  for await (const rows of allInSlices(found, readFindings)) findings.push(...rows);
  return findings;
}

async function readFindings(these: string, ids: number[]) {
  // SUBSTR cuts in the database, so a huge table never reaches memory whole. Selecting by id
  // promises no order, hence the sort is repeated.
  const rows = await getDatabase().all<ResultRow>(
    `SELECT id, categorie, regula, cod_regula, status, SUBSTR(detalii, 1, ${longestHtml}) AS detalii,
       valoare_asteptata, valoare_gasita, diferenta, referinta_legala,
       subject_kind, subject_code, subject_id, subject_line
     FROM verificari WHERE id ${these} ORDER BY categorie, id`,
    ids,
  );
  return rows.map((row) => ({
    ...withSubject(row),
    detalii: shortDetails(row.detalii ?? ''),
    diferenta: countingRules.has(row.cod_regula ?? '') ? null : row.diferenta,
  }));
}

const longestHtml = 8000;

function shortDetails(html: string): string {
  // A text that reaches the limit counts as cut, unless the suggestion has already begun: then the
  // finding's own words before it are complete and need no ellipsis.
  const isCut = html.length >= longestHtml - 1 && !html.includes(suggestionStart);
  // The cut may go through a tag.
  const text = plainDetails({ detalii: isCut ? html.replace(/<[^>]*$/, '') : html });
  // The ellipsis is added before shortening, so wholeSentences gets the mark of the first cut
  // along with the text.
  return wholeSentences(isCut ? `${text} …` : text, 1000);
}
