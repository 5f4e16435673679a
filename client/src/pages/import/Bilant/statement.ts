import type {
  BalanceRow,
  BilantStatement,
  ResultRow,
  StatementSection,
} from '../../../../../contract/statements.ts';
import { formatNumberRo } from '../../../ui/index.ts';

export type StatementKey = 'f10' | 'f20';

/** A row of either statement: what stood before, and what stands now. */
export interface Row {
  rd: number;
  /** Its number on the official form. */
  official: string;
  label: string;
  before: number;
  now: number;
  isTotal: boolean;
  /** A total of several rows; one that repeats a part of another is none. */
  isSum: boolean;
  totalRefs: number[] | null;
  subtractRefs: number[] | null;
  /** A total that is never below 0. */
  oneSided: boolean;
  /** A profit or a loss that there is. */
  result?: 'profit' | 'loss';
  accounts: AccountLine[];
}

interface AccountLine {
  account_id: string;
  description: string;
  before: number;
  now: number;
  subtract: boolean;
}

/** What the table of a statement draws. */
export type Line = { key: string } & (
  | { kind: 'section' | 'subsection'; title: string }
  | { kind: 'row' | 'sectionTotal'; row: Row }
  | { kind: 'account'; account: AccountLine }
);

export function rowsOf(statement: BilantStatement, key: StatementKey): Row[] {
  return key === 'f10' ? statement.f10.rows.map(rowOf) : statement.f20.rows.map(rowOf);
}

function rowOf(source: BalanceRow | ResultRow): Row {
  const { rd, official, label, isTotal, totalRefs, subtractRefs, profitOnly, lossOnly } = source;
  const isSum = (totalRefs ?? []).length + (subtractRefs ?? []).length > 1;
  const common = { rd, official, label: cleanRowLabel(label), isTotal, isSum, totalRefs, subtractRefs };
  const oneSided = profitOnly || lossOnly;
  if ('closing' in source) {
    const accounts = source.accounts.map(({ opening, closing, ...account }) => ({
      ...account,
      before: opening,
      now: closing,
    }));
    return { ...common, oneSided, before: source.opening, now: source.closing, accounts };
  }
  const { previous, current, isProfit, isLoss } = source;
  const exists = previous > 0 || current > 0;
  return {
    ...common,
    oneSided,
    before: previous,
    now: current,
    result: exists && isProfit ? 'profit' : exists && isLoss ? 'loss' : undefined,
    accounts: source.accounts.map((account) => ({
      ...account,
      before: account.previous,
      now: account.current,
    })),
  };
}

/** The sections with their rows; below the open ones stand their accounts. */
export function linesOf(
  statement: BilantStatement,
  key: StatementKey,
  rows: readonly Row[],
  open: ReadonlySet<string>,
): Line[] {
  const byNumber = new Map(rows.map((row) => [row.rd, row]));
  const lines = (listed: readonly { rd: number }[] = []) =>
    listed.flatMap(({ rd }): Line[] => {
      const row = byNumber.get(rd);
      if (!row) return [];
      const rowKey = `${key}-${rd}`;
      const accounts = open.has(rowKey) ? row.accounts : [];
      return [
        { key: rowKey, kind: 'row', row },
        ...accounts.map((account): Line => ({
          key: `${rowKey} ${account.account_id}`,
          kind: 'account',
          account,
        })),
      ];
    });
  const sections: (StatementSection<{ rd: number }> & { totalRow?: { rd: number } })[] =
    statement[key].sections;
  return sections.flatMap(({ title, rows: own, subsections = [], totalRow }): Line[] => {
    const total = totalRow && byNumber.get(totalRow.rd);
    return [
      { key: title, kind: 'section', title },
      ...subsections.flatMap((part): Line[] => [
        { key: `${title} ${part.title}`, kind: 'subsection', title: part.title },
        ...lines(part.rows),
      ]),
      ...lines(own),
      ...(total ? [{ key: `${key}-${total.rd}`, kind: 'sectionTotal', row: total } as const] : []),
    ];
  });
}

/** Without the accounts and rows that make it. */
export function cleanRowLabel(label: string): string {
  return label.replace(/\s*\((?:ct\.|rd\.)[^)]*\)\s*/g, ' ').trim();
}

/** An amount in a table, where 0 stands for itself by leaving its cell empty. */
export function cellText(amount: number): string {
  return amount === 0 ? '' : formatNumberRo(amount);
}
