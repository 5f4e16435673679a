import { addResult, type ResultStatus, type Results } from './results.ts';

/** An entry of the rule book: what its code stands for, and what was found. */
export interface Rule {
  code: string;
  category: string;
  /** What findings and the all-clear are called, unless they name themselves. */
  title?: string;
  /** Findings are errors, unless the rule or they themselves say otherwise. */
  status?: 'avertisment' | 'info';
  /** What findings are founded on, unless they name something else. */
  law?: string;
  findings?: Notice | Notice[] | false;
  allClear?: Notice | false;
}

/** What an accountant reads: the title is plain text, the details are HTML. */
export interface Notice {
  title?: string;
  details: string;
  expected?: number;
  found?: number;
  law?: string;
  status?: Rule['status'];
}

/** A result for every finding, or the all-clear. */
export function report(results: Results, rule: Rule): void {
  const { allClear } = rule;
  const findings = [rule.findings || []].flat();
  for (const finding of findings) reportFinding(results, rule, finding);
  if (findings.length === 0 && allClear) add(results, rule, 'ok', allClear.law, allClear);
}

/** For rules that can find so much that it is reported as it comes. */
export function reportFinding(results: Results, rule: Rule, finding: Notice): void {
  add(results, rule, finding.status ?? rule.status ?? 'eroare', finding.law ?? rule.law, finding);
}

function add(results: Results, rule: Rule, status: ResultStatus, law: string | undefined, notice: Notice) {
  const { details, expected, found } = notice;
  const title = notice.title ?? rule.title ?? rule.code;
  addResult(results, rule.category, title, rule.code, status, details, expected, found, law);
}
