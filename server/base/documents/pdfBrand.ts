import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type PDFDocument from 'pdfkit';
import { folders } from '../../config/folders.ts';
import { messageOf } from '../../utils/errors.ts';

/** Width to height of the logo. */
export const RAPORT_LOGO = 1140 / 332;

/**
 * Draws the logo with its top-left corner at (x, y), `latime` points wide, and answers its height:
 * 0 when there is no logo to draw, because a report without one is better than none. `white` is for blue
 * bands, every other variant for white pages. The text cursor stays where it was.
 */
export function logoPdf(
  doc: InstanceType<typeof PDFDocument>,
  varianta: string,
  x: number,
  y: number,
  latime: number,
): number {
  const file = join(folders.templates, 'brand', varianta === 'white' ? 'logo-white.png' : 'logo-onlight.png');
  if (!existsSync(file)) return 0;
  const cursor = { x: doc.x, y: doc.y };
  try {
    takeApartOnce(doc, file);
    doc.image(file, x, y, { width: latime });
    return latime / RAPORT_LOGO;
  } catch (error) {
    console.error('[PDF] Logo indisponibil:', messageOf(error));
    return 0;
  } finally {
    Object.assign(doc, cursor);
  }
}

/** A picture through which shines what lies below, as the library has it; its types don't name that. */
interface Picture {
  splitAlphaChannel?: () => void;
  imgData?: Uint8Array;
  alphaChannel?: Uint8Array;
}

/** The library takes a picture apart for each document, which costs as much as drawing a page or two. */
function takeApartOnce(doc: InstanceType<typeof PDFDocument>, file: string): void {
  const picture = (doc as unknown as { openImage: (file: string) => Picture }).openImage(file);
  const takeApart = picture.splitAlphaChannel;
  if (!takeApart) return;
  picture.splitAlphaChannel = () => {
    if (!takenApart.has(file)) {
      takeApart.call(picture);
      const { imgData, alphaChannel } = picture;
      takenApart.set(file, { imgData, alphaChannel });
    }
    Object.assign(picture, takenApart.get(file));
  };
}

const takenApart = new Map<string, Picture>();
