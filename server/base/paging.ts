import type { Paging } from '../../contract/replies.ts';
import { getDatabase, type Value } from '../config/database.ts';
import { leadingWholeNumber } from '../utils/numbers.ts';
import { textOf } from '../utils/records.ts';

/** The page and its length as a query gives them: texts with a whole number at their start, or nothing. */
export function pageWanted(page: unknown, limit: unknown, { usual, least, most }: LimitRule): PageWanted {
  return {
    page: Math.min(lastPage, Math.max(1, leadingWholeNumber(textOf(page)) ?? 1)),
    limit: Math.min(most, Math.max(least, leadingWholeNumber(textOf(limit)) || usual)),
  };
}

/** One page of a list, with what a reply tells of the whole list. */
export async function readPage<Row>(
  wanted: PageWanted,
  { columns = '*', from, values, order }: PagedList,
): Promise<{ rows: Row[] } & Paging> {
  const db = getDatabase();
  const counted = await db.get<{ total: number }>(`SELECT COUNT(*) AS total FROM ${from}`, values);
  const rows = await db.all<Row>(
    `SELECT ${columns} FROM ${from} ORDER BY ${order} ${pageClause(wanted)}`,
    values,
  );
  return { rows, ...paging(counted?.total ?? 0, wanted) };
}

/** A list as its statement says it; the values are those of `from`. */
export interface PagedList {
  columns?: string;
  /** Tables and conditions. */
  from: string;
  values: Value[];
  order: string;
}

/** The part of a statement that cuts the page out: whole numbers only, so they can stand in the text. */
export function pageClause({ page, limit }: PageWanted): string {
  return `LIMIT ${Math.trunc(limit)} OFFSET ${Math.trunc((page - 1) * limit)}`;
}

export function paging(total: number, { page, limit }: PageWanted): Paging {
  return { total, page, limit, totalPages: Math.ceil(total / limit) };
}

export interface PageWanted {
  page: number;
  limit: number;
}

export interface LimitRule {
  usual: number;
  least: number;
  most: number;
}

/** Beyond any list, and still a whole number when it is multiplied by the length of a page. */
const lastPage = 1_000_000_000;
