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
  /** `FailedDownloads`; null when the last synchronisation left none. */
  failed_downloads: string | null;
}

/** Invoices that the tax authority lists and has not handed out yet. */
export interface FailedDownloads {
  /** When the first of them was created: from there on the next synchronisation lists again. */
  from: number;
  /** Since when each is asked for in vain, by its message's id. */
  since: Record<string, number>;
}

/** The spans in their order; none for a company that was never synchronised. */
export function spansOf(firm: Omit<CoverageOfFirm, 'failed_downloads'>): Span[] {
  if (firm.covered) return JSON.parse(firm.covered) as Span[];
  const last = firm.last_sync_ms ?? 0;
  // Older versions kept no spans; they missed only downloads that failed.
  return last > 0 ? [[(firm.first_sync_ms || last) - 60 * day, last]] : [];
}

export function failedDownloadsOf(firm: Pick<CoverageOfFirm, 'failed_downloads'>): FailedDownloads | null {
  return firm.failed_downloads ? (JSON.parse(firm.failed_downloads) as FailedDownloads) : null;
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

/** The first moment between the two that no span holds; the later one when there is none. */
export function firstGap(spans: Span[], from: number, to: number): number {
  let gap = from;
  for (const [start, end] of spans) if (start <= gap && end > gap) gap = end;
  return Math.min(gap, to);
}

export const day = 86_400_000;
