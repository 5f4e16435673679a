/*
 * Draws documents with the kit and checks which texts landed on which page, and at what
 * coordinates. Where a test reads texts back, it calls `watchPdfs` before `openPdf`, because
 * opening already draws the footer of the first page and the expectations count those footer
 * texts. Many tests then set `pdf.doc.y` by hand to put a block just above the end of the content,
 * where page breaks are decided. `outside` is the shared check that no text has left the area
 * meant for it. The large gallery test also writes its document to disk, and the last two tests
 * check plain text formatting without a document.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { Resvg } from '@resvg/resvg-js';
import { afterEach, expect, test, vi } from 'vitest';
import { type DrawnText, watchPdfs } from '../../../test/setup/drawnTexts.ts';
import * as kit from './pdf.ts';
import { bytesOf } from './wholeFile.ts';

const { pdfPalette: colours } = kit;

/**
 * The circle is centred on the corner of the drawing, so only a part of it shows; what the tests
 * rely on is the size, 400 by 600.
 */
const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="400" height="600"><circle r="300" /></svg>';
const picture = new Resvg(drawing).render().asPng();
/**
 * At half scale the 600 pixels of height become 300 points, the height that the picture test
 * counts on.
 */
const look = { scale: 0.5, frame: colours.gray400, caption: { size: 8, colour: colours.gray500 } };

// Runs after failed tests too, so a spy such as the one on `widthOfString` cannot leak into the
// next test.
afterEach(() => vi.restoreAllMocks());

test('a table goes on over pages: whole rows, its head again, amounts under each other', async () => {
  const drawn = watchPdfs();
  const pdf = await kit.openPdf({ title: 'Jurnal', footer: 'Alfa', landscape: true });
  // Too low for the head and a row.
  pdf.doc.y = pdf.end - 30;
  // The second column gets from 0 to 39 words, so empty cells and rows of very different heights
  // meet the page breaks. Its width is left open, while the other two are fixed.
  await kit.drawTable(pdf, {
    columns: [
      { header: 'Cont', width: 60 },
      { header: 'Denumire', wrap: true },
      { header: 'Sumă', width: 80, align: 'right' },
    ],
    rows: Array.from({ length: 120 }, (_none, row) => [
      `401.${row}`,
      'Furnizor '.repeat(row % 40),
      row % 2 ? '11.111,11' : '88.888,88',
    ]),
    totals: ['TOTAL', '', '6.000.000,00'],
  });

  const pages = drawn.pages();
  expect(pages.length).toBeGreaterThan(4);
  // The first page keeps nothing but its footer: a head without a row below it must not be drawn
  // there.
  expect(pages[0]).toEqual(['Alfa', 'Corvanta', 'Pagina 1']);
  // `entries` counts from 0 again after the slice, so index 0 is the second page and its number is
  // index + 2.
  for (const [index, texts] of pages.slice(1).entries()) {
    expect(texts.slice(0, 6)).toEqual([
      'Alfa',
      'Corvanta',
      `Pagina ${index + 2}`,
      'Cont',
      'Denumire',
      'Sumă',
    ]);
    // Footer and head make six texts, so more than seven means that something of the rows follows
    // the head on each of these pages.
    expect(texts.length).toBeGreaterThan(7);
  }
  // One account for each row, in order: a row that was lost, drawn twice or moved would break the
  // equality.
  const accounts = drawn.texts.filter(({ text }) => text.startsWith('401.'));
  expect(accounts.map(({ text }) => text)).toEqual(Array.from({ length: 120 }, (_none, row) => `401.${row}`));
  // The comma of every amount stands in one line.
  const amounts = drawn.texts.filter(({ text }) => /^\d.*,\d\d$/.test(text));
  // 120 rows and the total.
  expect(amounts).toHaveLength(121);
  // All right edges agree once rounded to two decimals, which hides floating point noise.
  expect(new Set(amounts.map(({ right }) => right.toFixed(2))).size).toBe(1);
  // Amounts of ones and amounts of eights have equally many signs and must start at the same x, so
  // digits have to take equal widths. The longer total accounts for the second start.
  expect(new Set(amounts.map(({ x }) => x.toFixed(2))).size).toBe(2);
});

test.each([false, true])(
  'the last sheet holds more than a closing note; laid across: %s',
  async (landscape) => {
    const drawn = watchPdfs();
    const pdf = await kit.openPdf({ title: 'Declarație', footer: 'Alfa', landscape });
    const note = 'Acest document este orientativ. '.repeat(6);
    // Two positions, one for each way out in `closingNote`. With 22 points left the note and the
    // 14 points it wants before it do not fit, yet there is still room right above the footer.
    // From 2 points past the end that room is gone too, and the note goes below the footer.
    for (const used of [pdf.end - 22, pdf.end + 2]) {
      // Needed in each round, since `closingNote` leaves `doc.y` at the end of the content.
      pdf.doc.y = used;
      kit.closingNote(pdf, note);
    }
    expect(drawn.pages()).toHaveLength(1);
    const notes = drawn.texts.filter(({ text }) => text.includes('orientativ'));
    const [beside, below] = [notes.at(0), notes.at(-1)];
    // The first line of the first note and the last line of the second are compared. A text that
    // was not found counts as y 0, so a missing second note fails here.
    expect([beside?.y, below?.y].map((y = 0) => y > pdf.end)).toEqual([false, true]);
    const footer = drawn.texts.find(({ text }) => text === 'Alfa');
    // More than 8 points lower than the footer's own text, so that the two do not overlap.
    expect(below?.y).toBeGreaterThan((footer?.y ?? 0) + 8);
  },
);

test('one bar alone compares with nothing, nor do hundreds; several on a page of their own have their title', async () => {
  const drawn = watchPdfs();
  const pdf = await kit.openPdf({ title: 'Raport', footer: 'Alfa' });
  // Too little room for a title with bars, which is why the drawn chart is looked for on the
  // second page.
  pdf.doc.y = pdf.end - 20;
  const bars = ['411', '401'].map((label) => ({ label, value: 1, text: '1,00' }));
  kit.drawBars(pdf, bars.slice(1), undefined, 60, 'Conturi');
  // 101 copies of the pair, flattened into 202 bars.
  kit.drawBars(pdf, Array(101).fill(bars).flat(), undefined, 60, 'Conturi');
  // Both calls above contain the label 401, so its absence shows that neither drew its bars.
  expect(drawn.texts.map(({ text }) => text)).not.toContain('401');
  kit.drawBars(pdf, bars, undefined, 60, 'Conturi');
  expect(drawn.pages()[1]).toEqual(expect.arrayContaining(['Conturi', '411', '401']));
});

test('a text taller than a page is divided and loses no word', async () => {
  const drawn = watchPdfs();
  const pdf = await kit.openPdf({ title: 'Detalii', footer: 'Alfa' });
  // Numbered words make each one unique, so a word lost, doubled or out of order at a page break
  // shows up in the comparison.
  const words = Array.from({ length: 4000 }, (_none, index) => `cuvântul${index}`).join(' ');
  // 204 signs without a space: it can only be divided inside the word.
  const account = `RO49${'0123456789'.repeat(20)}`;
  await kit.drawTable(pdf, { columns: [{ header: 'Detalii', wrap: true }], rows: [[words], [account]] });
  kit.paragraph(pdf, words, { size: 12 });

  const texts = drawn.texts.filter(({ text }) => text.startsWith('cuvântul')).map(({ text }) => text);
  // The words appear twice, once from the table and once from the paragraph. Lines are joined with
  // a space because they break between words.
  expect(texts.join(' ')).toBe(`${words} ${words}`);
  // The pieces of the account are joined without a space. The pattern takes runs of at least 20
  // signs, which keeps page numbers out.
  expect(
    drawn.texts
      .filter(({ text }) => /^[RO\d]{20,}$/.test(text))
      .map(({ text }) => text)
      .join(''),
  ).toBe(account);
  expect(outside(pdf, drawn.texts)).toEqual([]);
});

test('signs are drawn, pictures that the face lacks leave no box, names are cut and amounts never', async () => {
  const drawn = watchPdfs();
  const pdf = await kit.openPdf({ title: 'Semne', footer: 'Alfa' });
  kit.paragraph(pdf, '⚠️ Avert. ❌ ✅ ✓ ✗ ℹ 💰 Economii');
  kit.write(pdf, 'Societatea Comercială Țesătura', 40, 100, { width: 60 });
  kit.write(pdf, '123.456.789.012,34', 40, 120, { width: 40, align: 'right' });
  // The first three texts are the footer. In the paragraph the money bag disappears together with
  // one of its spaces, so no double gap remains, and ⚠ loses its invisible variation selector.
  expect(drawn.texts.slice(3).map(({ text }) => text)).toEqual([
    '⚠ Avert. ❌ ✅ ✓ ✗ ℹ Economii',
    expect.stringMatching(/^Societatea.*…$/),
    '123.456.789.012,34',
  ]);
});

test('titles stand on the page of what they head', async () => {
  const drawn = watchPdfs();
  const pdf = await kit.openPdf({ title: 'Titluri', footer: 'Alfa' });
  kit.paragraph(pdf, 'Înainte');
  // 120 points would hold some of the titles, but not all of them with the start of the table, so
  // the whole group has to move on together.
  pdf.doc.y = pdf.end - 120;
  kit.heading(pdf, 'Capitol');
  kit.section(pdf, 'Secțiune', 'bar');
  kit.subtitle(pdf, 'Ce urmează');
  await kit.drawTable(pdf, { columns: [{ header: 'Detalii', wrap: true }], rows: [['cuvânt '.repeat(900)]] });
  kit.section(pdf, 'La sfârșit');
  // The last section has nothing after it. The document is ended before the check, so that a title
  // still held back gets drawn.
  pdf.doc.end();
  const titles = ['Capitol', 'Secțiune', 'Ce urmează', 'Detalii', 'La sfârșit'];
  // A list of exactly [2] also says that each title was drawn once, and that the table head was
  // not repeated on a third page.
  expect(titles.map((title) => drawn.find(title).map(({ page }) => page))).toEqual([[2], [2], [2], [2], [2]]);
  expect(outside(pdf, drawn.texts)).toEqual([]);
});

test('a picture shares its page with title and caption, wherever it begins', async () => {
  const drawn = watchPdfs();
  const pdf = await kit.openPdf({ title: 'Poze', footer: 'Alfa' });
  // Steps of 10.3 points try starts all the way down the page, not just those that fall on a
  // multiple of a line height.
  for (let start = pdf.top; start < pdf.end; start += 10.3) {
    kit.newPage(pdf);
    pdf.doc.y = start;
    kit.section(pdf, `Titlu ${start}`);
    kit.drawPicture(pdf, picture, `Poza ${start}`, look);
    const [[title], [caption]] = [drawn.find(`Titlu ${start}`), drawn.find(`Poza ${start}`)];
    // Two missing texts would be equal here, both undefined; the distance below catches that case,
    // as 0 is not above 240.
    expect(caption?.page).toBe(title?.page);
    // 300 points tall, or a little less.
    expect((caption?.y ?? 0) - (title?.y ?? 0)).toBeGreaterThan(240);
  }
  expect(outside(pdf, drawn.texts)).toEqual([]);
});

test('a long name leaves the footer its period', async () => {
  const drawn = watchPdfs();
  const name =
    'Societatea pentru Administrarea Parcurilor Industriale din Regiunea Nord-Vest și a Serviciilor';
  // Opening is enough, as it draws the footer.
  await kit.openPdf({ title: 'Subsol', footer: `${name} Conexe SRL — 01/2025 — 03/2025` });
  const [first, second] = drawn.texts;
  // The name is cut with an ellipsis while the period after it stays whole, and the two are drawn
  // as separate texts.
  expect(`${first?.text} ${second?.text}`).toMatch(/^Societatea pentru .*… — 01\/2025 — 03\/2025$/);
  // Name, period, Corvanta and the page number: one more than for a short footer.
  expect(drawn.texts).toHaveLength(4);
});

test('a word without end costs no more than the lines that it takes', async () => {
  const word = 'Șirîngust'.repeat(2000);
  const pdf = await kit.openPdf({ title: 'Detalii', footer: `${word} — 01/2025` });
  // Placed after opening, so the first footer is not counted; the one of `newPage` below is.
  const measured = vi.spyOn(pdf.doc, 'widthOfString');
  const lines = kit.linesOf(pdf, word, { width: 80 });
  expect(lines.length).toBeGreaterThan(500);
  expect(lines.join('')).toBe(word);
  kit.write(pdf, word, 0, 0, { width: 80 });
  kit.newPage(pdf);
  // Counts the signs handed over for measuring, not the calls, because the cost grows with the
  // length of each text.
  const signs = measured.mock.calls.reduce((sum, [text]) => sum + text.length, 0);
  // The word has 18,000 signs, so the limit is 1.8 million. Measuring the whole remainder once for
  // each of 500 lines would already take about 4.5 million.
  expect(signs).toBeLessThan(100 * word.length);
});

test('others have their turn while a long report is drawn', async () => {
  const pdf = await kit.openPdf({ title: 'Jurnal', footer: 'Alfa' });
  let turns = 0;
  // The timer can only fire when the drawing gives control back to the event loop, so its count
  // shows how often that happened.
  const clock = setInterval(() => (turns += 1), 1);
  const started = performance.now();
  await kit.drawTable(pdf, {
    columns: [{ header: 'Cont' }, { header: 'Sumă', align: 'right' }],
    rows: Array.from({ length: 20_000 }, (_none, row) => [`401.${row}`, kit.fmt(row)]),
  });
  clearInterval(clock);
  // On average more than one turn for every 250 milliseconds: a table that takes 2 seconds needs
  // more than 8. The bound follows the time actually spent, so a slow machine does not change the
  // demand.
  expect(turns).toBeGreaterThan((performance.now() - started) / 250);
});

test('a page of everything, to look at: nothing leaves its page, none is empty', async () => {
  const drawn = watchPdfs();
  const footer = 'SC Țesătura Românească de Înaltă Calitate SRL — 01/2025 — 03/2025';
  const pdf = await kit.openPdf({ title: 'Galerie', footer });
  kit.drawCoverHead(pdf, 'RAPORT FINANCIAR', 'Analiză pentru administrator');
  kit.drawCompanyCard(pdf, 'SC Țesătura Românească de Înaltă Calitate SRL', [
    'CUI: RO12345678',
    'Perioada: 01/2025 — 03/2025   ·   Monedă: RON',
  ]);
  kit.drawIndicators(pdf, [
    { label: 'Cifra de afaceri', value: '1.234.567,89 RON', colour: colours.primary },
    { label: 'Profit net', value: '-120.000,11 RON', colour: colours.danger },
  ]);
  kit.drawIndicators(pdf, [
    { label: 'EBITDA', value: '345.000,00 RON', colour: colours.success },
    { label: 'Necesar de finanțare', value: 'Fără deficit', colour: colours.success },
  ]);
  kit.moveDown(pdf, 6);
  // Four boxes leave the least room. The amount in hundreds of millions shows that a value gets a
  // smaller size instead of being cut.
  kit.drawStatBoxes(pdf, [
    { label: 'Numerar disponibil', value: '111.111,11 RON', colour: colours.primary },
    { label: 'Clienți de încasat', value: '999.999.999,99 RON', colour: colours.success },
    { label: 'Furnizori de plată', value: '12.345,00 RON', colour: colours.warning },
    { label: 'Marjă de profit', value: '12.5%', colour: colours.success },
  ]);
  kit.section(pdf, 'Evoluția lunară');
  kit.subtitle(pdf, 'Venituri, cheltuieli și rezultat, în lei');
  // Includes a missing value and negative ones, so the line has a gap and the axis must reach
  // below zero.
  kit.drawChart(pdf, {
    labels: ['ian.', 'feb.', 'mar.', 'apr.', 'mai', 'iun.'],
    series: [
      { name: 'Venituri', colour: colours.primary, values: [120000, 90000, 160000, 175000, 60000, 188000] },
      { name: 'Cheltuieli', colour: colours.warning, values: [100000, 95000, 120000, 171000, 99000, 120000] },
      {
        name: 'Rezultat',
        colour: colours.success,
        kind: 'line',
        values: [20000, -5000, 40000, null, -39000, 68000],
      },
    ],
  });
  // A label too long for its place and a bar of value 0 are the edge cases here.
  kit.drawBars(pdf, [
    { label: '411 Clienți', value: 120000, text: '120.000,00' },
    { label: '4111.00001 Client cu nume foarte lung SRL', value: 1111, text: '1.111,11' },
    { label: '401 Furnizori', value: 0, text: '0,00' },
  ]);

  kit.newPage(pdf);
  kit.drawTitleBand(
    pdf,
    'Raport verificări SAF-T',
    'SC Alfa & Beta SRL  |  CUI: 12345678  |  Perioada: 01/2025 — 03/2025  |  Data import: 2025-04-25',
  );
  kit.drawCounters(pdf, [
    { label: 'Erori', value: '12', colour: colours.danger },
    { label: 'Avertismente', value: '7', colour: colours.warning },
    { label: 'Verificări OK', value: '131', colour: colours.success },
    { label: 'Total', value: '150', colour: colours.primary },
  ]);
  kit.section(pdf, 'Rezultat', 'bar');
  kit.drawNotice(pdf, '✓  Nicio problemă detectată. Toate verificările au trecut cu succes.');
  kit.drawNotice(
    pdf,
    '⚠️  O sursă nu a răspuns: rezultatele ei lipsesc din acest raport. 💰',
    colours.warning,
  );
  kit.section(pdf, 'TVA (3)', 'bar');
  // Every third row, beginning with the first, is an error and the others are warnings. The 42
  // rows with a second text under the message are meant to run over a page break.
  await kit.drawTable(pdf, {
    headHeight: 18,
    rowHeight: 18,
    padding: [4, 4],
    columns: [
      { header: 'Status', width: 50 },
      { header: 'Cod', width: 50 },
      { header: 'Regulă / Mesaj', wrap: true, style: { size: 7.5 } },
      { header: 'Așteptat', width: 70, align: 'right' },
      { header: 'Găsit', width: 70, align: 'right' },
      { header: 'Diferență', width: 70, align: 'right' },
    ],
    rows: Array.from(
      { length: 42 },
      (_none, index) =>
        [
          index % 3
            ? { text: '⚠️ Avert.', face: 'Bold', colour: colours.warning }
            : { text: '❌ Eroare', face: 'Bold', colour: colours.danger },
          'TVA-0' + index,
          {
            text: 'TVA colectată din facturi nu corespunde cu rulajul contului 4427 în perioada declarată',
            under: {
              text: 'Diferența provine din 3 facturi fără linie de TVA',
              face: 'Italic',
              size: 6.5,
              colour: colours.gray500,
            },
          },
          kit.fmt(1111.11 * index),
          kit.fmt(1000 * index),
          { text: kit.fmt(111.11 * index), face: 'Bold', colour: colours.danger },
        ] satisfies kit.TableCell[],
    ),
    totals: ['TOTAL', '', '', '1.111,11', '1.000,00', '111,11'],
  });
  // Rows with their own fill and style stand beside a plain array of cells.
  await kit.drawTable(pdf, {
    columns: [{ header: 'Poziție' }, { header: 'Sold', width: 100, align: 'right' }],
    rows: [
      { cells: ['A. ACTIVE IMOBILIZATE'], fill: colours.gray200, style: { face: 'Bold' } },
      ['Imobilizări corporale', kit.fmt(120_000)],
      { cells: ['TOTAL ACTIV', kit.fmt(120_000)], fill: colours.gray100, style: { face: 'Bold' } },
    ],
  });
  kit.section(pdf, '8.1 Scor Altman Z’');
  // The values fall into different zones: 3.4 lies between 2.9 and 4.5, 1.9 between 1.23 and 2.9,
  // and -2 is below zero, where the needle has to stay on its scale.
  kit.drawGauges(pdf, [
    {
      value: 3.4,
      text: '3,40',
      label: '2024 — zonă sigură',
      zones: [
        { to: 1.23, colour: colours.danger },
        { to: 2.9, colour: colours.warning },
        { to: 4.5, colour: colours.success },
      ],
    },
    {
      value: 1.9,
      text: '1,90',
      label: '2025 — zonă gri',
      zones: [
        { to: 1.23, colour: colours.danger },
        { to: 2.9, colour: colours.warning },
        { to: 4.5, colour: colours.success },
      ],
    },
    {
      value: -2,
      text: '-2,00',
      label: '2026 — pericol',
      zones: [
        { to: 1.23, colour: colours.danger },
        { to: 2.9, colour: colours.warning },
        { to: 4.5, colour: colours.success },
      ],
    },
  ]);
  kit.drawAdvice(pdf, {
    icon: '⚠',
    title: 'Pierdere netă',
    colour: colours.danger,
    body: 'Compania a înregistrat o pierdere de 120.000,11 RON. Analizați structura cheltuielilor și identificați reducerile posibile fără a afecta activitatea de bază; urmăriți lunar evoluția marjei.',
  });
  // With so short a body the box takes its minimum height of 42 points, unlike the one before.
  kit.drawAdvice(pdf, {
    icon: 'ℹ',
    title: 'Creanțe asupra statului',
    colour: colours.primary,
    body: 'Solicitați rambursarea.',
  });
  kit.heading(pdf, '1. Rezumat Executiv');
  kit.drawCards(pdf, [
    { label: 'Total verificări', value: '150', colour: colours.primary },
    { label: 'Erori', value: '12', colour: colours.danger },
    { label: 'Avertismente', value: '7', colour: colours.warning },
    { label: 'Rata conformitate', value: '87%', colour: colours.success },
  ]);
  kit.section(pdf, 'Referințe legislative', 'bar');
  await kit.drawList(
    pdf,
    [
      'Legea 227/2015, art. 291',
      'Ordinul președintelui Agenției Naționale de Administrare Fiscală nr. 1783/2021 privind natura informațiilor pe care contribuabilul/plătitorul trebuie să le declare prin fișierul standard de control fiscal',
    ],
    { size: 7, colour: colours.gray500 },
  );
  await kit.drawList(pdf, ['Balanța este echilibrată', 'Rulaje corelate'], {
    size: 7,
    sign: '✓',
    signColour: colours.success,
  });
  // Starting from 9 gives the numbers 9 and 10, so the wider second one has to fit into the same
  // 18 points.
  await kit.drawList(pdf, ['Alegeți fișierul', 'Apăsați „Importă”'], { from: 9, signWidth: 18 });
  kit.drawLink(pdf, 'https://corvanta.ro/model.pdf', { colour: colours.primary });
  kit.moveDown(pdf, 8);
  // The later `scale` replaces the one in `look`, which makes the picture 120 points tall.
  kit.drawPicture(pdf, picture, 'O poză', { ...look, scale: 0.2 });
  kit.closingNote(
    pdf,
    'Raport generat automat de Corvanta. Verificările nu înlocuiesc consultanța fiscală profesională.',
  );

  expect(outside(pdf, drawn.texts)).toEqual([]);
  // A page with only a footer of three texts fails here.
  for (const texts of drawn.pages()) expect(texts.length).toBeGreaterThan(3);
  const below = drawn.texts.filter(({ y }) => y > pdf.end + 8).map(({ text }) => text);
  // Joined first, since a footer may be drawn in several pieces; a name that was shortened would
  // not match.
  expect(below.join(' ')).toContain(footer);

  mkdirSync('test/e2e/pictures', { recursive: true });
  // Reached only when the checks above hold, because a failed `expect` throws; the file then keeps
  // the result of the last run that passed.
  writeFileSync('test/e2e/pictures/documents.pdf', await buffer(bytesOf(pdf.doc)));
});

/** Texts that reach into a margin or, the footer's apart, below the content. */
function outside(pdf: kit.Pdf, texts: DrawnText[]): string[] {
  return texts
    .filter(({ x, y, right }) => {
      const isFooter = y > pdf.end + 8;
      // A tenth of a point is allowed for rounding at the sides. With an end of 780, a text at 776
      // or 788 is reported, while one at 790 counts as footer.
      return x < pdf.left - 0.1 || right > pdf.left + pdf.width + 0.1 || (y > pdf.end - 5 && !isFooter);
    })
    .map(({ text }) => text);
}

// The sign depends on the rounded value: -0.04 becomes 0,0% without a minus, while -0.06 rounds to
// -0,1%. A null gives a dash.
test('a percentage that comes to nothing has no sign', () => {
  expect([-0.04, -0.06, 12.34, null].map(kit.fmtPct)).toEqual(['0,0%', '-0,1%', '12,3%', '-']);
});

// The ellipsis counts towards the limit. Two sentences take 37 signs and 39 with the ellipsis,
// which fits into 40, while the full text has 46. Where no sentence fits, whole words are kept: 14
// signs of 15. A text exactly as long as the limit stays as it is.
test.each([
  ['Prima propoziție. A doua e mai lungă. A treia.', 40, 'Prima propoziție. A doua e mai lungă. …'],
  ['unu doi trei patru cinci', 15, 'unu doi trei …'],
  ['Scurt.', 6, 'Scurt.'],
])('%s: %i signs', (text, most, expected) => {
  expect(kit.wholeSentences(text, most)).toBe(expected);
});
