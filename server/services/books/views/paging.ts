import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { placeholders, slicesOf } from '../../../utils/lists.ts';
import { leadingWholeNumber } from '../../../utils/numbers.ts';
import { textOf } from '../../../utils/records.ts';

/** The page and its length as a query gives them: texts with a whole number at their start, or nothing. */
export interface PageWanted {
  page: number;
  limit: number;
}

export interface LimitRule {
  usual: number;
  least: number;
  most: number;
}

export function pageWanted(page: unknown, limit: unknown, { usual, least, most }: LimitRule): PageWanted {
  return {
    page: Math.min(lastPage, Math.max(1, leadingWholeNumber(textOf(page)) ?? 1)),
    limit: Math.min(most, Math.max(least, leadingWholeNumber(textOf(limit)) || usual)),
  };
}

/** Beyond any list, and still a whole number when it is multiplied by the length of a page. */
const lastPage = 1_000_000_000;

/** The part of a statement that cuts the page out: whole numbers only, so they can stand in the text. */
export function pageClause({ page, limit }: PageWanted): string {
  return `LIMIT ${limit} OFFSET ${(page - 1) * limit}`;
}

export function paging(total: number, { page, limit }: PageWanted) {
  return { total, page, limit, totalPages: Math.ceil(total / limit) };
}

/** Reads rows by their ids, which are in order already, and lets others have their turn in between. */
export async function* inSlices<Row>(
  inOrder: { id: number }[],
  read: (these: string, ids: number[]) => Row[] | Promise<Row[]>,
): AsyncGenerator<Row[]> {
  for (const part of slicesOf(inOrder, 500)) {
    yield read(
      `IN (${placeholders(part)})`,
      part.map(({ id }) => id),
    );
    await turnOfEventLoop();
  }
}
