import { inTurns } from '../../utils/longLists.ts';
import {
  addResult,
  type ResultFacts,
  type ResultSink,
  type ResultStatus,
  type ResultSubject,
} from './results.ts';
import type { Rule } from './rules/rule.ts';

/** What a check found out: its findings, or else the all-clear, where there is something to clear. */
export interface Outcome {
  findings?: Notice | Notice[] | false;
  allClear?: Notice | false;
}

/** What an accountant reads, beyond what the rule says itself: titles are plain text, details are HTML. */
export interface Notice {
  title?: string;
  details: string;
  expected?: number;
  found?: number;
  law?: string;
  status?: Rule['status'];
  /** What the page leads to. */
  subject?: ResultSubject;
  /** What others count or reckon with. */
  facts?: ResultFacts;
}

export function report(run: { results: ResultSink }, rule: Rule, { findings, allClear }: Outcome): void {
  const found = [findings || []].flat();
  for (const finding of found) reportFinding(run, rule, finding);
  if (found.length > 0 || !allClear) return;
  const { law = rule.allClear?.law } = allClear;
  add(run, rule, 'ok', { ...rule.allClear, ...allClear, law });
}

/** For rules that look at each of many items, such as accounts: all of them may be wrong. */
export async function reportEach<Item>(
  run: { results: ResultSink },
  rule: Rule,
  items: Iterable<Item>,
  findingIn: (item: Item) => Notice | null,
  allClear: Outcome['allClear'],
): Promise<void> {
  let count = 0;
  await inTurns(items, (item) => {
    const finding = findingIn(item);
    if (!finding) return;
    reportFinding(run, rule, finding);
    count += 1;
  });
  if (count === 0) report(run, rule, { allClear });
}

/** For rules that can find so much that it is reported as it comes. */
export function reportFinding(run: { results: ResultSink }, rule: Rule, finding: Notice): void {
  const { status = rule.status ?? 'eroare', law = rule.law } = finding;
  add(run, rule, status, { ...finding, law });
}

function add({ results }: { results: ResultSink }, rule: Rule, status: ResultStatus, notice: Notice) {
  const { title = rule.title ?? rule.code, details, expected, found, law, subject, facts } = notice;
  // A file may leave a code empty: then there is nothing to lead to.
  const lead = subject?.code ? subject : undefined;
  addResult(results, rule.category, title, rule.code, status, details, expected, found, law, lead, facts);
}
