/*
 * Draws the user manual as a PDF: a cover, the contents, then every chapter from a new page on.
 * generateManualPdf reads the chapters and hands one Pdf to the drawing functions in turn; after
 * the cover they begin at doc.y and leave it below what they drew, so the order of calls is the
 * order on the page. Contents and chapters are joined by named destinations, and sections hang
 * below their chapter in the outline. manualPdf keeps the promise of the finished bytes, so
 * callers share one drawing.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import {
  addToOutline,
  drawLink,
  drawList,
  drawPicture,
  drawTable,
  ensureSpace,
  heightOf,
  keepText,
  lineHeight,
  linesOf,
  moveDown,
  newPage,
  openPdf,
  type OutlineEntry,
  paragraph,
  pause,
  type Pdf,
  roundRect,
  type TextStyle,
  write,
} from '../../base/documents/pdf.ts';
import { logoPdf } from '../../base/documents/pdfBrand.ts';
import { withWholeFile } from '../../base/documents/wholeFile.ts';
import { runInBackground } from '../../base/work/background.ts';
import { appFolder } from '../../config/folders.ts';
import { givingWay } from '../../utils/eventLoop.ts';
import { type Block, type Chapter, readChapters, type TipKind } from './manualChapters.ts';

const published = 'Decembrie 2026';

const COLORS = {
  primary: '#1a56db',
  primaryDark: '#1e40af',
  primaryLight: '#dbeafe',
  accent: '#059669',
  accentLight: '#d1fae5',
  warning: '#d97706',
  warningLight: '#fef3c7',
  danger: '#dc2626',
  dangerLight: '#fee2e2',
  text: '#1f2937',
  textSecondary: '#6b7280',
  textLight: '#9ca3af',
  border: '#e5e7eb',
  bgLight: '#f9fafb',
  white: '#ffffff',
};

/**
 * Holds the promise rather than the bytes, so those who ask during the drawing join it instead of
 * starting another.
 */
let kept: Promise<Buffer> | undefined;

/** The manual as everybody gets it: drawn once, unless that fails. */
export function manualPdf(): Promise<Buffer> {
  // Through a file of its own: whoever asked first may leave, and the others still get it.
  kept ??= withWholeFile(
    () => generateManualPdf(),
    ({ read }) => buffer(read()),
    { isForAll: true },
  ).catch((error: unknown) => {
    // Those already waiting get the error, and the next call draws again.
    kept = undefined;
    throw error;
  });
  return kept;
}

/** For the start of a server, so that nobody waits for it. */
export function drawManualAhead(): void {
  // The result stays in kept, so later requests find it ready or join the drawing under way.
  runInBackground('Manual', () => givingWay(manualPdf));
}

/**
 * Without a folder, readChapters takes the manual among the templates.
 */
export async function generateManualPdf(folder?: string): Promise<Pdf['doc']> {
  const chapters = await readChapters(folder);
  const footer: TextStyle = { size: 8, colour: COLORS.textLight };
  // Text ends at 730 and the footer's rule stands at 770, which leaves 40 free between them.
  const pdf = await openPdf({
    title: 'Manual de Utilizare — Corvanta',
    author: 'Delmaro',
    subject: 'Manual utilizare aplicație verificare SAF-T și D394',
    margins: { top: 60, bottom: 70, side: 50 },
    end: 730,
    cover: true,
    footer: {
      rule: 770,
      gap: 8,
      style: footer,
      cells: (page) => [
        { text: 'Corvanta — Manual de Utilizare' },
        { text: `Pagina ${page}`, align: 'right' },
      ],
    },
  });
  drawCoverPage(pdf, await runningVersion());
  newPage(pdf);
  drawTableOfContents(pdf, chapters);
  for (const chapter of chapters) {
    // Comes before drawChapter, whose destination and outline entry belong to the page that is
    // current when they are made.
    newPage(pdf);
    await drawChapter(pdf, chapter);
  }
  return pdf.doc;
}

function drawCoverPage(pdf: Pdf, version: string): void {
  const { doc } = pdf;
  // The ground is painted first, because later drawing covers earlier; the cover's texts then
  // stand at fixed places.
  doc.rect(0, 0, doc.page.width, doc.page.height).fill(COLORS.primary);
  doc.circle(480, 80, 200).circle(100, 750, 150).fill(COLORS.primaryDark);
  const title: TextStyle = { face: 'Bold', size: 38, colour: COLORS.white };
  write(pdf, 'Manual de', 70, 200, title);
  write(pdf, 'Utilizare', 70, 245, title);
  logoPdf(doc, 'white', 70, 296, 170);
  const subtitle: TextStyle = { size: 12, colour: '#bdd4fe' };
  write(pdf, 'Platformă profesională de verificare și analiză', 70, 370, subtitle);
  // One line's height below 370, so the two lines stay together if the size changes.
  write(pdf, 'SAF-T (D.406), D394 și D390', 70, 370 + lineHeight(pdf, subtitle), subtitle);
  const edition: TextStyle = { size: 11, colour: '#93bbfd' };
  write(pdf, `Versiunea ${version}`, 70, 520, edition);
  write(pdf, published, 70, 538, edition);
  const rights = `© ${published.slice(-4)} Delmaro. Toate drepturile rezervate.`;
  write(pdf, rights, 70, 750, { size: 10, colour: '#7cb0ff' });
}

async function runningVersion(): Promise<string> {
  // Read at each drawing; if package.json cannot be read, the whole manual fails.
  const { version } = JSON.parse(await readFile(join(appFolder, 'package.json'), 'utf8')) as {
    version: string;
  };
  return version;
}

/** Each row leads to its chapter. */
function drawTableOfContents(pdf: Pdf, chapters: Chapter[]): void {
  const { doc, left, width } = pdf;
  addToOutline(pdf, 'Cuprins');
  drawLargeTitle(pdf, 'Cuprins', 80);
  moveDown(pdf, 13);
  const name: TextStyle = { face: 'Bold', size: 12 };
  for (const { number, title, description } of chapters) {
    // Everything in a row is placed from this top: the description 16 below it, the rule 34 below,
    // the next row 38 below. doc.y is set outright at the end, whatever the writing did to it.
    const top = doc.y;
    write(pdf, `${number}.`, left, top, { ...name, colour: COLORS.primary });
    write(pdf, title, left + 30, top, { ...name, colour: COLORS.text });
    write(pdf, description, left + 30, top + 16, {
      size: 9.5,
      colour: COLORS.textSecondary,
      width: width - 30,
    });
    // Saved and restored so that the thin line width does not stay for later drawing.
    doc.save().lineWidth(0.3);
    doc
      .moveTo(left + 30, top + 34)
      .lineTo(left + width, top + 34)
      .stroke(COLORS.border)
      .restore();
    // The destination need not exist yet: the link holds its name, and drawChapter adds the place
    // under the same name later.
    doc.goTo(left, top, width, 30, placeOf(number));
    doc.y = top + 38;
  }
}

/**
 * Used for the links and for their targets, so the two names cannot drift apart.
 */
const placeOf = (chapter: number) => `capitolul-${chapter}`;

async function drawChapter(pdf: Pdf, { number, title, blocks }: Chapter): Promise<void> {
  const name = `${number}. ${title}`;
  // The null stands for the zoom and leaves the reader's own unchanged; the cast gets it past the
  // type declarations.
  pdf.doc.addNamedDestination(placeOf(number), 'XYZ', 0, 0, null as never);
  const entry = addToOutline(pdf, name);
  drawLargeTitle(pdf, name, 120);
  // One after another, not at once: a block begins where the one before it ended.
  for (const block of blocks) {
    await drawBlock(pdf, block, entry);
    await pause(pdf);
  }
}

/** The title of a page, with a short bar below it. */
function drawLargeTitle(pdf: Pdf, title: string, bar: number): void {
  paragraph(pdf, title, { face: 'Bold', size: 22, colour: COLORS.primary, after: 7.5 });
  pdf.doc.rect(pdf.left, pdf.doc.y, bar, 3).fill(COLORS.primary);
  // Drawing the bar does not move doc.y, so the 25 counts from its top and leaves 22 below its
  // height of 3.
  moveDown(pdf, 25);
}

const body: TextStyle = { size: 10, colour: COLORS.text };

async function drawBlock(pdf: Pdf, block: Block, chapter: OutlineEntry): Promise<void> {
  switch (block.kind) {
    case 'section':
      // The outline entry is made in a callback and not before the call: a heading that moves to
      // the next page would otherwise be entered on the page it left.
      return keepText(
        pdf,
        block.text,
        { face: 'Bold', size: 14, colour: COLORS.primaryDark },
        { gap: 10, after: 8, drawing: () => addToOutline(pdf, block.text, chapter) },
      );
    case 'subSection':
      return keepText(pdf, block.text, { face: 'Bold', size: 11, colour: COLORS.text }, { gap: 6, after: 4 });
    // A paragraph 45 high asks for 45 and stays whole; one 600 high asks for just 80 and may run
    // over the page's end. It has to be measured with the line gap it is drawn with.
    case 'paragraph':
      // Those of a few lines stay whole.
      ensureSpace(pdf, Math.min(80, heightOf(pdf, block.text, { ...body, lineGap: 2 })));
      return paragraph(pdf, block.text, { ...body, lineGap: 2, after: 5 });
    case 'bullets':
    case 'steps':
      // Steps begin at the number kept by the reader, so a list that a picture interrupts goes on
      // at 2 and not at 1.
      await drawList(pdf, block.items, {
        ...body,
        lineGap: 1,
        after: 2,
        ...(block.kind === 'steps'
          ? { from: block.from, signColour: COLORS.primary, indent: 8, signWidth: 18 }
          : { indent: 12, signWidth: 10 }),
      });
      return moveDown(pdf, 3.5);
    case 'tip':
      return drawTip(pdf, block.text, block.tip);
    case 'features':
      return drawFeatures(pdf, block);
    case 'picture':
      moveDown(pdf, 3);
      // The scale comes to 0.4, so a picture 1200 pixels wide is drawn 480 wide.
      drawPicture(pdf, await readFile(block.file), block.caption, {
        // They have 1.5 pixels for each of the screen's; this makes their words a little smaller than the text's.
        scale: 0.6 / 1.5,
        frame: COLORS.textLight,
        caption: { size: 8.5, colour: COLORS.textSecondary },
      });
      return moveDown(pdf, 10);
    case 'link':
      drawLink(pdf, block.address, { face: 'Bold', size: 10, colour: COLORS.primary, indent: 12 });
      return moveDown(pdf, 7);
  }
}

/**
 * The record type asks for an entry for each TipKind, so a kind added to the list does not compile
 * without its colours.
 */
const tips: Record<TipKind, { sign: string; bar: string; background: string }> = {
  info: { sign: 'ℹ', bar: COLORS.primary, background: COLORS.primaryLight },
  warning: { sign: '⚠', bar: COLORS.warning, background: COLORS.warningLight },
  success: { sign: '✅', bar: COLORS.accent, background: COLORS.accentLight },
  danger: { sign: '❌', bar: COLORS.danger, background: COLORS.dangerLight },
};

/** A box that moves whole to the next page; only one that is taller than a page goes on over it. */
function drawTip(pdf: Pdf, text: string, kind: TipKind): void {
  const { doc, left, width } = pdf;
  const { sign, bar, background } = tips[kind];
  // The text starts 14 from the box's left edge, which leaves 26 of these 40 on the right.
  const style: TextStyle = { size: 9.5, colour: COLORS.text, width: width - 40 };
  const whole = `${sign}  ${text}`;
  const height = lineHeight(pdf, style);
  // The 16 is the padding, 8 above the text and 8 below; the rest is what an empty page can hold.
  const room = pdf.end - pdf.top - 16;
  // Asks for no more than a full page, since a longer tip would not fit on the next one either.
  ensureSpace(pdf, Math.min(heightOf(pdf, whole, style), room) + 16);
  const lines = linesOf(pdf, whole, style);
  while (lines.length > 0) {
    const part = lines.splice(0, Math.floor((pdf.end - doc.y - 16) / height));
    const top = doc.y;
    // Box and bar come before the words, or they would cover them.
    roundRect(pdf, left, top, width, part.length * height + 16, 4, background);
    doc.rect(left, top, 3, part.length * height + 16).fill(bar);
    for (const [place, line] of part.entries()) {
      write(pdf, line, left + 14, top + 8 + place * height, style);
    }
    doc.y = top + part.length * height + 16;
    // Only while lines remain, so a tip that just fits leaves no empty page behind.
    if (lines.length > 0) newPage(pdf);
  }
  moveDown(pdf, 8);
}

async function drawFeatures(pdf: Pdf, { head, rows }: Extract<Block, { kind: 'features' }>): Promise<void> {
  // A head with fewer than two cells gives empty column titles.
  const [feature = '', description = ''] = head;
  // Row grounds alternate: place 0 is light, place 1 white, place 2 light again.
  await drawTable(pdf, {
    size: 9,
    headHeight: 20,
    headColour: COLORS.primary,
    rowHeight: 18,
    padding: [6, 5],
    repeatHead: false,
    columns: [
      { header: feature, width: 160, wrap: true, style: { face: 'Bold', colour: COLORS.text } },
      { header: description, wrap: true, style: { colour: COLORS.textSecondary } },
    ],
    rows: rows.map((cells, place) => ({ cells, fill: place % 2 ? COLORS.white : COLORS.bgLight })),
  });
}
