/**
 * How far a company's archive is whole. The tax authority lists the messages of 60 days, so what no synchronisation
 * has fetched by then can never be: an invoice from there is missing without having been left out by anybody.
 */

/** From and to, in milliseconds: every message created between them is archived. */
export type Span = [from: number, to: number];

/** These columns of `efactura_firms`. */
export interface CoverageOfFirm {
  covered: string | null;
  first_sync_ms: number | null;
  last_sync_ms: number | null;
}

/** The spans in their order; none for a company that was never synchronised. */
export function spansOf(firm: CoverageOfFirm): Span[] {
  if (firm.covered) return JSON.parse(firm.covered) as Span[];
  const last = firm.last_sync_ms ?? 0;
  // Older versions kept no spans; they missed only downloads that failed.
  return last > 0 ? [[(firm.first_sync_ms || last) - 60 * day, last]] : [];
}

/** With one more span; those that meet become one. */
export function withSpan(spans: Span[], [from, to]: Span): Span[] {
  if (to < from) return spans;
  const joined: Span[] = [];
  for (const [start, end] of [...spans, [from, to] satisfies Span].sort((a, b) => a[0] - b[0])) {
    const last = joined.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else joined.push([start, end]);
  }
  return joined;
}

/** Whether all messages between two moments are archived. */
export function isCovered(spans: Span[], from: number, to: number): boolean {
  return spans.some(([start, end]) => start <= from && to <= end);
}

export const day = 86_400_000;
