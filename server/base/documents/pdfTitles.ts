import { ensureSpace, type Pdf } from './pdfPage.ts';

/* A title waits for what it heads: if that moves to the next page, it goes along. */

export interface Title {
  /** Left free above it, unless it begins a page. */
  gap: number;
  height: number;
  /** Draws it at the cursor. */
  draw: () => void;
}

const waiting = new WeakMap<Pdf, (Title & { top: number })[]>();

/** Keeps the room of a title at the cursor. */
export function keepTitle(pdf: Pdf, title: Title): void {
  const { doc } = pdf;
  // With a line or two below it.
  ensureSpace(pdf, title.gap + title.height + 30);
  if (doc.y > pdf.top) doc.y += title.gap;
  waiting.set(pdf, [...(waiting.get(pdf) ?? []), { ...title, top: doc.y }]);
  doc.y += title.height;
}

/** Whoever writes below them on the same page has them drawn first. */
export function drawTitles(pdf: Pdf): void {
  const titles = waiting.get(pdf);
  if (!titles) return;
  waiting.delete(pdf);
  const { y } = pdf.doc;
  for (const { top, draw } of titles) {
    pdf.doc.y = top;
    draw();
  }
  pdf.doc.y = y;
}

/** Turns the page; titles that nothing has followed stand on the new one, unless they had the old one to themselves. */
export function turnWithTitles(pdf: Pdf, turn: () => void): void {
  if (waiting.get(pdf)?.[0]?.top === pdf.top) drawTitles(pdf);
  const titles = waiting.get(pdf) ?? [];
  waiting.delete(pdf);
  turn();
  for (const title of titles) keepTitle(pdf, title);
}
