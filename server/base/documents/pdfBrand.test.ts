/*
 * Checks the fonts and the logo that reports are printed with, against the real files on disk. The
 * logo tests draw into fresh documents and compare the answered height, the text cursor and the
 * picture data. Two of them spy on shared functions and one moves `folders.templates`, so the hook
 * after each test puts both back.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import zlib from 'node:zlib';
import { createFont } from 'fonteditor-core';
import PDFDocument from 'pdfkit';
import { afterEach, expect, test, vi } from 'vitest';
import { testFolder } from '../../../test/setup/environment.ts';
import { folders } from '../../config/folders.ts';
import { getFontPaths } from './fontPaths.ts';
import { logoPdf } from './pdfBrand.ts';

const { templates } = folders;

afterEach(() => {
  folders.templates = templates;
  vi.restoreAllMocks();
});

test('every face prints the letters and signs that reports use', () => {
  for (const file of Object.values(getFontPaths())) {
    // Compound glyphs are turned into simple ones, so an accented letter built from parts has
    // contours of its own to count.
    const { cmap, glyf } = createFont(readFileSync(file), { type: 'ttf', compound2simple: true }).get();
    const missing = [...'ăâîșțĂÂÎȘȚşţ✓✗⚠ℹ✅❌→≥–„”'].filter((sign) => {
      const glyph = cmap[sign.codePointAt(0) ?? 0];
      return glyph === undefined || !glyf[glyph]?.contours?.length;
    });
    expect(missing, file).toEqual([]);
  }
});

test('the logo leaves the text cursor where it was', () => {
  const doc = new PDFDocument({ margin: 50 });
  doc.text('Un rând').text('Încă unul');
  const cursor = { x: doc.x, y: doc.y };
  const image = vi.spyOn(doc, 'image');

  expect(logoPdf(doc, 'white', 50, 18, 100)).toBeCloseTo(29.12);
  // An unknown variant falls back to the picture for white pages; 100 / (1140 / 332) is about
  // 29.12.
  expect(logoPdf(doc, 'altceva', 50, 18, 100)).toBeCloseTo(29.12);
  expect(image.mock.calls.map(([file]) => String(file).split(/[\\/]/).at(-1))).toEqual([
    'logo-white.png',
    'logo-onlight.png',
  ]);
  expect({ x: doc.x, y: doc.y }).toEqual(cursor);
});

test('the logo is taken apart for the first document alone', () => {
  const takingApart = vi.spyOn(zlib, 'deflateSync');
  const drawn = [1, 2].map(() => {
    const doc = new PDFDocument({ compress: false });
    logoPdf(doc, 'light', 0, 0, 100);
    return { steps: takingApart.mock.calls.length, doc };
  });
  // An equal count means that the second drawing added no call.
  expect(drawn[1]?.steps).toBe(drawn[0]?.steps);
  const [first, second] = drawn.map(({ doc }) => {
    doc.end();
    return (doc.read() as Buffer).toString('latin1').match(/\/Subtype \/Image[^]*?endstream/g);
  });
  // One object is the picture, the other its transparency.
  expect(first).toHaveLength(2);
  expect(second).toEqual(first);
});

test('a report goes on without a logo that is missing or broken', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  const doc = new PDFDocument();
  const cursor = { x: doc.x, y: doc.y };

  folders.templates = join(testFolder, 'templates');
  // A file that does not exist answers 0 before anything is tried, so nothing is logged.
  expect(logoPdf(doc, 'light', 0, 0, 100)).toBe(0);
  expect(log).not.toHaveBeenCalled();

  mkdirSync(join(folders.templates, 'brand'), { recursive: true });
  // This file exists but cannot be opened as a picture, which leads through the catch branch.
  writeFileSync(join(folders.templates, 'brand', 'logo-onlight.png'), 'nu e o imagine');
  expect(logoPdf(doc, 'light', 0, 0, 100)).toBe(0);
  expect(log).toHaveBeenCalledExactlyOnceWith('[PDF] Logo indisponibil:', expect.any(String));
  expect({ x: doc.x, y: doc.y }).toEqual(cursor);
});
