import type { Need } from '../../../../contract/fileContents.ts';
import type { Category } from './categories.ts';

/** What is known of a rule before any file is read. Category and code together name it. */
export interface Rule {
  code: string;
  category: Category;
  /** What it finds, in one sentence for those who look at all firms together. */
  finds: string;
  /** What findings are called, and the all-clear with them, unless they name themselves. */
  title?: string;
  /** Findings are errors, unless the rule or they themselves say otherwise. */
  status?: 'avertisment' | 'info';
  /** What findings are founded on. */
  law?: string;
  /** The same by the kind of document, which line rules choose by themselves. */
  laws?: Readonly<Record<string, string>>;
  /** What the all-clear is called and founded on. */
  allClear?: { title?: string; law?: string };
  /** Its values are counts or shares: what they differ by is no money. */
  inLei?: false;
  /** Says that a registry was silent, or sums up what it answered: by itself no problem of the firm. */
  ofRegistry?: true;
  /** What a file must hold for it; else the ledger. Of others it says nothing, not even that all is well. */
  needs?: Need;
  /** What an accountant looks at first when the rule reports something. */
  tips?: readonly Tip[];
}

/** HTML; one with accounts is for findings that list an account which begins like one of them. */
export type Tip = string | { accounts: readonly string[]; tip: string };

/** The rules of a group, each under its code. */
export function rulesOf<Code extends string>(records: Record<Code, RuleRecord>): Record<Code, Rule> {
  const rules = Object.entries<RuleRecord>(records).map(([code, record]) => [code, { code, ...record }]);
  return Object.fromEntries(rules) as Record<Code, Rule>;
}

type RuleRecord = Omit<Rule, 'code'>;
