/*
 * Checks the manual from its texts to the finished PDF. The real chapters must read without faults
 * and use only characters that the fonts can draw; small sources then provoke the faults of
 * readChapter one by one. A made-up manual is drawn, and the texts recorded during drawing are
 * compared with the outline and links read back from the bytes. The last test loads a fresh copy
 * of the generator, because the promise shared by its callers lives in the module.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { PDFArray, PDFDict, PDFDocument, PDFHexString, PDFName, PDFRef, PDFString } from '@cantoo/pdf-lib';
import { Resvg } from '@resvg/resvg-js';
import { afterEach, expect, test, vi } from 'vitest';
import { watchPdfs } from '../../../test/setup/drawnTexts.ts';
import { testFolder } from '../../../test/setup/environment.ts';
import { openPdf } from '../../base/documents/pdf.ts';
import { hasSign } from '../../base/documents/pdfFont.ts';
import { bytesOf, withWholeFile } from '../../base/documents/wholeFile.ts';
import { folders } from '../../config/folders.ts';
import { readChapter, readChapters } from './manualChapters.ts';
import { generateManualPdf, manualPdf } from './manualPdfGenerator.ts';

afterEach(() => vi.restoreAllMocks());

const texts = join(folders.templates, 'manual');

test('the chapters say nothing that the document cannot show', async () => {
  const chapters = await readChapters();
  // Without this, an empty folder would pass the next check.
  expect(chapters.length).toBeGreaterThan(0);
  expect(chapters.flatMap(({ faults }) => faults)).toEqual([]);

  // Opened just to have fonts that hasSign can be asked about.
  const { doc } = await openPdf({ title: 'Semne', footer: '' });
  const missing = readdirSync(texts)
    .filter((name) => name.endsWith('.md'))
    .flatMap((name) =>
      readFileSync(join(texts, name), 'utf8')
        .split('\n')
        .flatMap((line, index) => {
          // Spreading splits by code point, so an emoji counts as one sign and not as two halves.
          // Variation selectors have no picture of their own and are passed over.
          const signs = [...line].filter(
            (sign) => !/\p{Variation_Selector}/u.test(sign) && !hasSign(doc, sign),
          );
          return signs.map((sign) => `${name}:${index + 1}: no face draws "${sign}", say it in words`);
        }),
    );
  expect(missing).toEqual([]);

  // To look at.
  mkdirSync('test/e2e/pictures', { recursive: true });
  writeFileSync('test/e2e/pictures/manual.pdf', await manualPdf());
});

const head = '# 2. Dashboard\n\n*Panoul principal*\n\n';

// The number before the colon is the expected line. The last case expects no fault: addresses, a
// lone star and Romanian quotes are ordinary words.
test.each([
  ['# 3. Dashboard\n\n*Alt număr*', ['1: the only title is "# 2. …"']],
  ['# 2. Dashboard\n\nFără descriere', ['1: has its description in *italics* below the title']],
  [`${head}## 3.1 Carduri`, ['5: sections are "## 2.1 Name"']],
  [
    `${head}Un text\ncu **bold**.\n\n<div>HTML</div>`,
    ['6: a text has no "strong"', '8: a manual has no "html"'],
  ],
  [`${head}- unu\n- doi\n  - doi bis`, ['6: an item is one text']],
  [`${head}![Meniul](2-lipsa.png)`, ['5: there is no picture "2-lipsa.png"']],
  [`${head}> [!TIP]\n> Text`, ['5: a tip is "> [!INFO]", WARNING, SUCCESS or DANGER, with its text below']],
  [
    `${head}| a | b | c |\n| --- | --- | --- |\n| 1 | \`2\` | 3 |`,
    ['5: a table has two columns', '7: a text has no "codespan"'],
  ],
  [`${head}Scrieți la ana@exemplu.ro sau pe www.exemplu.ro, cu 2 * 3 și „ș”.`, []],
])('%j', (source, faults) => {
  expect(readChapter(source, '2-dashboard.md').faults).toEqual(
    faults.map((fault) => `2-dashboard.md:${fault}`),
  );
});

test('pages, outline and links of a manual', async () => {
  const folder = mkdtempSync(join(testFolder, 'manual-'));
  // Far too tall to stand below the section and its first step: at the generator's scale of 0.4
  // the 1800 pixels come to 720.
  const picture =
    '<svg xmlns="http://www.w3.org/2000/svg" width="1600" height="1800"><rect width="9" height="9"/></svg>';
  writeFileSync(join(folder, '10-poza.png'), new Resvg(picture).render().asPng());
  // The numbers 2 and 10 would swap places if files were sorted by name. The long paragraph runs
  // over several pages and pushes chapter 10 beyond page 4.
  writeFileSync(join(folder, '2-dashboard.md'), `${head}## 2.1 Carduri\n\n${'Un rând lung. '.repeat(1500)}`);
  // The picture parts the two steps into two lists, so the second has to start at 2 by itself.
  writeFileSync(
    join(folder, '10-securitate.md'),
    `# 10. Securitate și Cont

*Contul meu*

${'- un punct\n'.repeat(20)}
## 10.1 Contul Meu

1. Deschideți pagina.

![Pagina](10-poza.png)

2. Apăsați „Salvează”.

> [!WARNING]
> ${'Păstrați secretul. '.repeat(60)}

[https://corvanta.ro/model.pdf](/model.pdf)
`,
  );
  // Has to watch before the drawing starts, or the texts would go unrecorded.
  const drawn = watchPdfs();
  const bytes = await buffer(bytesOf(await generateManualPdf(folder)));
  const pages = drawn.pages();

  expect(pages[0]?.slice(0, 2)).toEqual(['Manual de', 'Utilizare']);
  expect(pages[0]?.join()).not.toContain('Pagina');
  // The footer's cells are expected as the first two texts of a page, the page number second. The
  // sheet after the cover counts as page 1.
  const numbers = pages.slice(1).map((texts) => texts[1]);
  expect(numbers).toEqual(pages.slice(1).map((_texts, index) => `Pagina ${index + 1}`));
  // Text ends at 730 and the footer's rule stands at 770; nothing may be written in between.
  expect(drawn.texts.filter(({ page, y }) => page > 1 && y > 728 && y < 770)).toEqual([]);
  // The contents write number and title as separate texts, so "2. Dashboard" is first met at the
  // chapter itself. A text that was not drawn gives 0.
  const pageOf = (text: string) => drawn.texts.find((one) => one.text.startsWith(text))?.page ?? 0;
  expect(pageOf('2. Dashboard')).toBe(3);
  expect(pageOf('10. Securitate')).toBeGreaterThan(4);
  // The section and its first step fill the page; the picture takes its caption along, and the steps go on.
  expect(pageOf('10.1')).toBe(pageOf('10. Securitate'));
  // This is the footer's "Pagina 1" on the second sheet; the next line looks for the caption.
  expect(pageOf('Pagina')).toBe(2);
  expect(drawn.find('Pagina').map(({ page }) => page)).toEqual([pageOf('10.1') + 1]);
  // The last one, because the contents also write "2." for the chapter.
  expect(drawn.find('2.').at(-1)?.page).toBe(pageOf('10.1') + 1);

  const read = await PDFDocument.load(bytes);
  const titles: string[] = [];
  const places: number[] = [];
  walk(read.catalog.lookup(PDFName.of('Outlines'), PDFDict));
  expect(titles).toEqual([
    'Cuprins',
    '2. Dashboard',
    '2.1  Carduri',
    '10. Securitate și Cont',
    '10.1  Contul Meu',
  ]);
  expect(places).toEqual([2, 3, 3, pageOf('10. Securitate'), pageOf('10.1')]);

  const names = read.catalog.lookup(PDFName.of('Names'), PDFDict).lookup(PDFName.of('Dests'), PDFDict);
  // The array alternates names and places, so the place of a name stands one further on.
  const targets = names.lookup(PDFName.of('Names'), PDFArray);
  const leadsTo = linksOn(2).map((link) => {
    const name = link.lookup(PDFName.of('D'), PDFString).asString();
    const at = targets.asArray().findIndex((one) => one instanceof PDFString && one.asString() === name);
    return pageNumber(targets.lookup(at + 1, PDFArray));
  });
  expect(leadsTo).toEqual([pageOf('2. Dashboard'), pageOf('10. Securitate')]);
  // The link is the last block of the last chapter, so it is on the last page, and its
  // "/model.pdf" has got the base address.
  const [address] = linksOn(pages.length);
  expect(address?.lookup(PDFName.of('URI'), PDFString).asString()).toBe('http://localhost:3000/model.pdf');

  // Outline entries are chained: First leads to the children, Next to the sibling. Going down
  // before going on lists a chapter ahead of its sections.
  function walk(above: PDFDict): void {
    let entry = above.lookupMaybe(PDFName.of('First'), PDFDict);
    while (entry) {
      titles.push(entry.lookup(PDFName.of('Title'), PDFString, PDFHexString).decodeText());
      places.push(pageNumber(entry.lookup(PDFName.of('Dest'), PDFArray)));
      walk(entry);
      entry = entry.lookupMaybe(PDFName.of('Next'), PDFDict);
    }
  }
  // Counts from 1, and gives 0 for a place whose page is not in the document.
  function pageNumber(place: PDFArray): number {
    return read.getPages().findIndex(({ ref }) => ref === (place.get(0) as PDFRef)) + 1;
  }
  function linksOn(page: number): PDFDict[] {
    const annotations = read.getPage(page - 1).node.Annots();
    return (annotations?.asArray() ?? []).map((_one, index) =>
      (annotations?.lookup(index, PDFDict) as PDFDict).lookup(PDFName.of('A'), PDFDict),
    );
  }
});

test('it is drawn once for all who ask, whoever leaves; a failure is not kept', async () => {
  // The folders have to be imported after the reset too: the fresh generator uses that new object,
  // and changing the one imported above would not reach it.
  vi.resetModules();
  const fresh = await import('./manualPdfGenerator.ts');
  const { templates } = folders;
  const { folders: read } = await import('../../config/folders.ts');
  // Makes reading the folder fail. Once the right one is back, the calls below succeed only if the
  // failed promise was dropped.
  read.templates = '/nicăieri';
  await expect(fresh.manualPdf()).rejects.toThrow('ENOENT');
  read.templates = templates;

  const caller = new AbortController();
  const left = withWholeFile(fresh.manualPdf, ({ size }) => Promise.resolve(size), { gone: caller.signal });
  // Asked before the first caller leaves, so both wait for the same drawing.
  const stayed = fresh.manualPdf();
  caller.abort();
  await expect(left).rejects.toThrow();
  expect((await stayed).subarray(0, 5).toString()).toBe('%PDF-');
  // toBe compares identity: a second drawing would give another buffer.
  expect(await fresh.manualPdf()).toBe(await stayed);
});
