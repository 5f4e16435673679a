/** The page buttons of a list: every page up to seven, else the ends and the neighbours; null stands for "…". */
export function pageButtons(page: number, pages: number): (number | null)[] {
  if (pages <= 7) return Array.from({ length: pages }, (_, index) => index + 1);
  const first = Math.max(2, page - 1);
  const last = Math.min(pages - 1, page + 1);
  const middle = Array.from({ length: last - first + 1 }, (_, index) => first + index);
  return [1, ...(page > 3 ? [null] : []), ...middle, ...(page < pages - 2 ? [null] : []), pages];
}
