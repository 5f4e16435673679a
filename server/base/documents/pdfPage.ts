import PDFDocument from 'pdfkit';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { getFontPaths } from './fontPaths.ts';
import { chooseFace } from './pdfFont.ts';
import { pdfPalette } from './pdfPalette.ts';
import { drawFooter, type Footer } from './pdfFooter.ts';
import { drawTitles, turnWithTitles } from './pdfTitles.ts';
import { stopIfUnwanted } from './wholeFile.ts';

/** A PDF under the pen. Lengths are in points, y grows downwards, `doc.y` is where the next block begins. */
export interface Pdf {
  doc: InstanceType<typeof PDFDocument>;
  left: number;
  /** Between the margins. */
  width: number;
  top: number;
  /** Where the content of a page ends; the footer lies below. */
  end: number;
  /** Between which heights its footer stands. */
  footer: { top: number; end: number };
  /** The number of the current page. */
  page: number;
}

export interface PdfOptions {
  title: string;
  author?: string;
  subject?: string;
  /** What screen readers speak; Romanian unless it is said. */
  language?: string;
  landscape?: boolean;
  margins?: { top?: number; bottom?: number; side?: number };
  /** Where the content of a page ends, measured from the top. */
  end?: number;
  /** The text on its left, or the whole of it. */
  footer: string | Footer;
  /** The first page has no footer, and the second is page 1. */
  cover?: boolean;
}

/**
 * An A4 document with the house's faces and a footer on every page. Finished pages leave at once, so a long
 * report costs no more memory than a short one; that is also why no page can know how many will follow.
 */
export async function openPdf(options: PdfOptions): Promise<Pdf> {
  const { landscape = false, margins = {} } = options;
  const side = margins.side ?? 40;
  const doc = new PDFDocument({
    size: 'A4',
    layout: landscape ? 'landscape' : 'portrait',
    margins: {
      top: margins.top ?? 40,
      bottom: margins.bottom ?? (landscape ? 60 : 82),
      left: side,
      right: side,
    },
    info: {
      Title: options.title,
      Author: options.author ?? 'Corvanta',
      ...(options.subject ? { Subject: options.subject } : {}),
    },
    lang: options.language ?? 'ro',
  });
  // Each page comes in the 16 kB in which it was packed, and thousands of them wait until the document is drawn.
  const push = doc.push.bind(doc);
  doc.push = (bytes: Uint8Array | null) => push(bytes && Buffer.from(bytes));
  const { normal, bold, italic } = getFontPaths();
  for (const [face, file] of Object.entries({ Bold: bold, Italic: italic, Normal: normal })) {
    chooseFace(doc, face, file);
    // The first measure prepares the face, which takes its time.
    doc.widthOfString('a');
    await turnOfEventLoop();
  }
  const end = options.end ?? (landscape ? 530 : 740);
  const pdf: Pdf = {
    doc,
    left: side,
    width: doc.page.width - 2 * side,
    top: margins.top ?? 40,
    end,
    footer: { top: end, end },
    page: options.cover ? 0 : 1,
  };
  if (!options.cover) drawFooter(pdf, options.footer);
  doc.on('pageAdded', () => {
    pdf.page += 1;
    drawFooter(pdf, options.footer);
  });
  const endAsItIs = doc.end.bind(doc);
  doc.end = () => {
    drawTitles(pdf);
    endAsItIs();
  };
  doc.fillColor(pdfPalette.gray900);
  return pdf;
}

export function newPage(pdf: Pdf): void {
  turnWithTitles(pdf, () => void pdf.doc.addPage());
}

/** Begins a new page unless this much is free on the current one. */
export function ensureSpace(pdf: Pdf, height: number): void {
  if (pdf.doc.y + height > pdf.end && pdf.doc.y > pdf.top) newPage(pdf);
}

/** Leaves some room before the next block. */
export function moveDown(pdf: Pdf, points: number): void {
  pdf.doc.y += points;
}

const lastPause = new WeakMap<Pdf, number>();

/** Long work calls this between its parts: every now and then it lets others have their turn. */
export async function pause(pdf: Pdf): Promise<void> {
  if (performance.now() - (lastPause.get(pdf) ?? 0) < 20) return;
  await turnOfEventLoop();
  stopIfUnwanted();
  lastPause.set(pdf, performance.now());
}
