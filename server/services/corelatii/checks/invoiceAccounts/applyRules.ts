import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import { addResult, type Results } from '../../results.ts';
import { slices, slicesOf } from '../shared.ts';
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

async function readLines<Line extends object>(
  run: Run,
  source: Source<Line>,
  reports: Report[],
  objectionOf: (rule: Rule) => Objection<Line> | undefined,
): Promise<void> {
  const objections = reports.flatMap(({ rule, add }, i) => {
    const objection = objectionOf(rule);
    return objection ? [{ ...objection, isNew: newIn(objection.once), add, bit: 2 ** i }] : [];
  });
  const parameters = objections.flatMap((objection) => objection.parameters ?? []);
  // A line comes with the rules that it breaks as the bits of one number: every column costs time.
  const broken = objections.map(({ where, bit }) => `CASE WHEN ${where} THEN ${bit} ELSE 0 END`).join(' + ');

  for await (const lines of slices<Line & { broken: number }>(run.db, run.importId, {
    select: `${source.select}, ${broken} AS broken`,
    selectParameters: parameters,
    from: source.from,
    join: source.join,
    where: objections.map(({ where }) => `(${where})`).join(' OR '),
    parameters,
  })) {
    for (const { bit, explained, isNew, finding, add } of objections) {
      let suspects: Line[] = lines.filter((line) => line.broken & bit);
      if (suspects.length > 0 && explained) {
        const isExplained = await explained(suspects);
        suspects = suspects.filter((line) => !isExplained(line));
      }
      for (const part of slicesOf(suspects, 5000)) {
        for (const line of await source.complete(run, part)) {
          const found = isNew(line) ? finding(line) : null;
          if (found) add(found);
        }
        await turnOfEventLoop();
      }
    }
  }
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
