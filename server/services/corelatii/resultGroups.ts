import type { ResultStatus, VerificationResult } from '../../../contract/results.ts';
import { getDatabase } from '../../config/database.ts';
import { sortedByName } from '../../utils/alphabet.ts';
import { textOfHtml } from '../../utils/html.ts';
import { openBooks } from '../books/index.ts';
import { isCurrent } from '../books/views/currentResults.ts';
import { allInSlices } from '../books/views/slices.ts';
import { suggestionStart } from './advice.ts';

/** The results of one category that have the same status: a document reads them when their turn comes. */
export interface ResultGroup {
  categorie: string;
  status: ResultStatus;
  ids: number[];
  /** The laws that they name, each once. */
  laws: Set<string>;
  /** The rules that report them. */
  codes: Set<string>;
}

export type GroupedResult = Omit<VerificationResult, 'subject'> & { id: number };

const severity: ResultStatus[] = ['eroare', 'avertisment', 'ok', 'info'];

/**
 * The results of an import by severity, then by category. A file full of errors has hundreds of thousands:
 * only their ids are kept.
 */
export async function resultGroups(importId: number): Promise<ResultGroup[]> {
  const groups = new Map<string, ResultGroup>();
  for await (const results of openBooks(importId).slices<Head>({
    select: 'line.id, line.categorie, line.status, line.cod_regula AS code, line.referinta_legala AS law',
    from: 'verificari',
    join: 'JOIN imports owner ON owner.id = line.import_id',
    where: isCurrent('line'),
  })) {
    for (const { id, categorie, status, code, law } of results) {
      const key = `${status}\0${categorie}`;
      let group = groups.get(key);
      if (!group)
        groups.set(key, (group = { categorie, status, ids: [], laws: new Set(), codes: new Set() }));
      group.ids.push(id);
      if (law) group.laws.add(law);
      if (code) group.codes.add(code);
    }
  }
  const rank = ({ status }: ResultGroup) => severity.indexOf(status);
  return sortedByName([...groups.values()], ({ categorie }) => categorie).sort((a, b) => rank(a) - rank(b));
}

interface Head extends Pick<ResultGroup, 'categorie' | 'status'> {
  id: number;
  code: string | null;
  law: string | null;
}

export function countOf(groups: ResultGroup[], status?: ResultStatus): number {
  const counted = status ? groups.filter((group) => group.status === status) : groups;
  return counted.reduce((sum, { ids }) => sum + ids.length, 0);
}

/** The results of these groups, one after the other. */
export async function* resultsOf(groups: Iterable<ResultGroup>): AsyncGenerator<GroupedResult> {
  for (const { ids } of groups) {
    const parts = allInSlices(Int32Array.from(ids), (these, part) =>
      getDatabase().all<GroupedResult>(
        `SELECT id, categorie, regula, cod_regula, status, detalii, valoare_asteptata, valoare_gasita,
           diferenta, referinta_legala
         FROM verificari WHERE id ${these} ORDER BY id`,
        part,
      ),
    );
    for await (const results of parts) yield* results;
  }
}

export async function* titlesOf(groups: Iterable<ResultGroup>): AsyncGenerator<string> {
  for await (const { regula } of resultsOf(groups)) yield regula;
}

/** Its details as plain text, without the advice after them; a table keeps a line for each of its rows. */
export function plainDetails({ detalii }: Pick<GroupedResult, 'detalii'>): string {
  const [own = ''] = (detalii ?? '').split(suggestionStart, 1);
  return own
    .split(/<\/(?:tr|summary)>/)
    .map((row) => plainText(row.replace(/<\/t[dh]>(?=\s*<t[dh])/g, ' · ')))
    .filter(Boolean)
    .join('\n');
}

/** The same with the advice. */
export function wholeDetails(details: string): string {
  return [plainDetails({ detalii: withoutMarks(details) }), adviceIn(details)].filter(Boolean).join('\n');
}

/** The advice alone, a line for each piece of it; "" where there is none. */
export function adviceIn(details: string | null): string {
  const [, ...advice] = withoutMarks(details ?? '').split(suggestionStart);
  return advice
    .flatMap((part) => part.split(/<\/(?:li|div)>/).map(plainText))
    .filter(Boolean)
    .join('\n');
}

/** Within a sentence, a removed tag leaves no blank. */
const withoutMarks = (details: string) => details.replace(/<\/?(?:code|strong|em|b)>|💡 /g, '');

/** The same of any details, all that they say. Nobody can click on paper. */
export function plainText(details: string | null): string {
  return textOfHtml(details ?? '').replace(' — click pentru detalii', ':');
}
