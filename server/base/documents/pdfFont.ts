import type PDFDocument from 'pdfkit';

interface Glyph {
  advanceWidth: number;
}

interface Run {
  glyphs: Glyph[];
  positions: { xAdvance: number; yAdvance: number; xOffset: number; yOffset: number; advanceWidth: number }[];
  advanceWidth: number;
}

/** The part of an embedded face that lays out one word. */
interface Face {
  scale: number;
  font: { glyphForCodePoint(codePoint: number): Glyph; hasGlyphForCodePoint(codePoint: number): boolean };
  layoutCached(word: string): Run;
  layoutCache: object;
}

/** Registers a face and chooses it. Its file is read for the first document only: it takes time and megabytes. */
export function chooseFace(doc: InstanceType<typeof PDFDocument>, name: string, file: string): void {
  // The library takes a face that has been read as well as a file; its types name only files.
  doc.registerFont(name, (facesRead.get(file) ?? file) as string).font(name);
  const { font } = faceOf(doc);
  if (font && !facesRead.has(file)) {
    facesRead.set(file, font);
    // A glyph copies as the sign that asked for it first: a hyphen must not become a soft one in later documents.
    for (let code = 0x20; code < 0x7f; code += 1) font.glyphForCodePoint(code);
  }
  alignDigits(doc);
}

const facesRead = new Map<string, Face['font']>();

/**
 * Gives every digit of the chosen face the same width. Two ones would otherwise stand closer than other digits,
 * and amounts under each other would not align. It also keeps the face from remembering every number of a report.
 */
function alignDigits(doc: InstanceType<typeof PDFDocument>): void {
  const face = faceOf(doc);
  const { font, layoutCached, scale } = face;
  if (!font || !layoutCached || !scale) return;

  const signs = new Map<string, { glyph: Glyph; position: Run['positions'][number] }>();
  const lookUp = (sign: string) => {
    const glyph = font.glyphForCodePoint(sign.codePointAt(0) ?? 0);
    const width = glyph.advanceWidth * scale;
    const found = {
      glyph,
      position: { xAdvance: width, yAdvance: 0, xOffset: 0, yOffset: 0, advanceWidth: width },
    };
    signs.set(sign, found);
    return found;
  };
  let askedFor = 0;
  face.layoutCached = (word) => {
    if (!/\d/.test(word)) {
      askedFor += word.length;
      if (askedFor > signsRemembered) {
        face.layoutCache = Object.create(null) as object;
        askedFor = 0;
      }
      return layoutCached.call(face, word);
    }
    const run: Run = { glyphs: [], positions: [], advanceWidth: 0 };
    for (const sign of word) {
      const { glyph, position } = signs.get(sign) ?? lookUp(sign);
      run.glyphs.push(glyph);
      run.positions.push(position);
      run.advanceWidth += position.xAdvance;
    }
    return run;
  };
}

/** A face never forgets a word by itself, and each of its signs takes a hundred bytes and more. */
const signsRemembered = 200_000;

/** Whether the chosen face can draw a sign; it would print an empty box instead. */
export function hasSign(doc: InstanceType<typeof PDFDocument>, sign: string): boolean {
  return faceOf(doc).font?.hasGlyphForCodePoint(sign.codePointAt(0) ?? 0) ?? false;
}

function faceOf(doc: InstanceType<typeof PDFDocument>): Partial<Face> {
  return '_font' in doc ? (doc._font as Partial<Face>) : {};
}
