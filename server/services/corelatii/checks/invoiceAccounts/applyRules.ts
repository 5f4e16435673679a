import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import { addResult, type Results } from '../../results.ts';
import { siftLines, slicesOf } from '../shared.ts';
import { journal, postings, purchases, sales, type Source } from './lines.ts';
import type { Finding, Objection, Rule, Run } from './rule.ts';

/**
 * Reads the lines of journal and invoices, puts each before all rules at once, and reports in the order of
 * the rules: an error for every finding, or the all-clear.
 */
export async function applyRules(run: Run, rules: Rule[]): Promise<void> {
  const reports = rules.map(reportOf);
  await readLines(run, postings, reports, (rule) => rule.postings);
  await readLines(run, journal, reports, (rule) => rule.journal);
  await readLines(run, purchases, reports, (rule) => rule.purchases);
  await readLines(run, sales, reports, (rule) => rule.sales);

  for (const { rule, add, errors } of reports) {
    for (const finding of rule.summary?.() ?? []) add(finding);
    for (const error of errors) run.results.push(error);
    if (errors.length > 0) continue;
    const { title, details, law } = rule.allClear;
    addResult(run.results, rule.category, title, rule.code, 'ok', details, null, null, law);
  }
}

interface Report {
  rule: Rule;
  errors: Results;
  add: (finding: Finding) => void;
}

function reportOf(rule: Rule): Report {
  const errors: Results = [];
  let last: Finding | null = null;
  return {
    rule,
    errors,
    add(finding) {
      // A rule can object to a million lines: neighbours that read alike share their texts.
      if (finding.title === last?.title) finding.title = last.title;
      if (finding.details === last?.details) finding.details = last.details;
      last = finding;
      const { title, details, found, law } = finding;
      addResult(errors, rule.category, title, rule.code, 'eroare', details, null, found, law);
    },
  };
}

function readLines<Line>(
  run: Run,
  source: Source<Line>,
  reports: Report[],
  objectionOf: (rule: Rule) => Objection<Line> | undefined,
): Promise<void> {
  const sieves = reports.flatMap(({ rule, add }) => {
    const objection = objectionOf(rule);
    if (!objection) return [];
    const { where, parameters, explained, once, finding } = objection;
    const isNew = newIn(once);
    const take = async (lines: Line[]) => {
      const isExplained = await explained?.(lines);
      const broken = isExplained ? lines.filter((line) => !isExplained(line)) : lines;
      for (const part of slicesOf(broken, 5000)) {
        for (const line of await source.complete(run, part)) {
          const found = isNew(line) ? finding(line) : null;
          if (found) add(found);
        }
        await turnOfEventLoop();
      }
    };
    return [{ where, parameters, take }];
  });
  return siftLines(run.db, run.importId, source, sieves);
}

/** Lets every line pass, or the first of those that are equal in the fields. */
function newIn<Line>(fields?: (keyof Line)[]): (line: Line) => boolean {
  if (!fields) return () => true;
  const seen = new Set<string>();
  return (line) => {
    const key = JSON.stringify(fields.map((field) => line[field]));
    if (seen.has(key)) return false;
    seen.add(key);
    return true;
  };
}
