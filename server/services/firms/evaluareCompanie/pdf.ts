/*
 * Draws the valuation as a PDF in Romanian: a cover, eight chapters at most and an annex on
 * method. generateEvaluarePdf gathers the data, has it computed and hands both to one drawing
 * function per chapter. These write one after another into the same document, from the vertical
 * position where the last one stopped, so they have to run in sequence. Chapter numbers are not
 * counted while drawing but looked up in a list, which lets the text refer to a chapter further
 * on. When no value can be computed, the cover is followed by the reason alone.
 */
import type PDFDocument from 'pdfkit';
import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import { counted } from '../../../../contract/counts.ts';
import {
  drawBars,
  drawIndicators,
  drawList,
  drawStatBoxes,
  drawTable,
  drawTitleBand,
  ensureSpace,
  fmtPct,
  heightOf,
  newPage,
  openPdf,
  paragraph,
  type Pdf,
  pdfPalette,
  pdfTints,
  roundRect,
  section,
  subtitle,
  type TableColumn,
  type TextStyle,
} from '../../../base/documents/pdf.ts';
import { romanianDate, withShownDays } from '../../../utils/clock.ts';
import { fmtNum, fmtWhole } from '../../../utils/money.ts';
import { writtenPeriod } from '../../exports/period.ts';
import { computeEvaluare, DEPENDENTA_CLIENT, type Evaluare } from './computing.ts';
import { gatherEvaluareData, type EvaluareData } from './gathering.ts';

/** The indicative valuation of the company behind an import, chapter by chapter; its cover says what it is not. */
export async function generateEvaluarePdf(importId: number): Promise<InstanceType<typeof PDFDocument>> {
  const data = await gatherEvaluareData(importId);
  // Apart from the gathering above, all figures come from this one call; the chapters below format
  // them and do not value anything again.
  const result = computeEvaluare(data);
  const pdf = await openPdf({
    title: `Evaluare orientativă — ${data.imp.company_name ?? ''}`,
    author: 'Delmaro',
    footer: {
      // Called with a page number, so the disclaimer stands in the footer beside it; the two
      // shares, 0.85 and 0.15, fill the line.
      cells: (page) => [
        { text: shortDisclaimer, share: 0.85 },
        { text: `pag. ${page}`, align: 'right', share: 0.15 },
      ],
      style: { face: 'Italic', size: 6.3, colour: pdfPalette.gray500 },
    },
  });
  // The cover is drawn in both cases, but it may point to the annex only if the annex will follow.
  drawCover(pdf, data, result.posibil);
  if (!result.posibil) {
    section(pdf, 'Evaluarea nu a putut fi calculată');
    text(pdf, result.motiv);
    // The advice to load another file or to wait for the next statements fits a company without
    // usable ones; if reading failed, the reason already says so and the advice would mislead.
    if (!data.bilanturiNecitite) text(pdf, whatToDo);
    // The document is handed back without being ended, here as below; whoever receives it has to
    // read it and end it.
    return pdf.doc;
  }
  // The calls follow the order of the list of chapters, from which the numbers come: moving a call
  // without moving its title would print numbers out of order. The asynchronous ones are awaited
  // because the next chapter starts where the last one left the page.
  drawSummary(pdf, data, result);
  await drawHistory(pdf, data);
  drawSector(pdf, data, result);
  await drawProfit(pdf, data, result);
  await drawMethods(pdf, data, result);
  await drawRisks(pdf, data);
  await drawReconciliation(pdf, data, result);
  await drawAdvice(pdf, data);
  drawAnnex(pdf, data);
  return pdf.doc;
}

/**
 * The order decides the printed numbers. Titles are also the keys by which a chapter is found, so
 * the one about the sector must read the same here and in numberOf.
 */
const chapters = [
  'Sinteza evaluării',
  'Compania în cifre',
  'Poziția în sector',
  'Normalizarea profitului',
  'Metodele de evaluare',
  'Factorii de risc care ajustează valoarea',
  'Reconcilierea metodelor',
  'Ce ar crește valoarea companiei',
] as const;
/**
 * Taken from the list, so that a mistyped title does not compile instead of being printed with
 * number 0.
 */
type Chapter = (typeof chapters)[number];

function chapter(pdf: Pdf, data: EvaluareData, title: Chapter): void {
  section(pdf, `${numberOf(title, data)}. ${title}`);
}

/** Of a firm whose sector is not known there is a chapter less. */
function numberOf(title: Chapter, { sector }: EvaluareData): number {
  // With a sector the risk chapter is 6th; without one the sector's title is filtered out first
  // and the same chapter becomes 5th.
  return chapters.filter((one) => sector || one !== 'Poziția în sector').indexOf(title) + 1;
}

const shortDisclaimer =
  'Analiză orientativă de valoare — NU constituie raport de evaluare a întreprinderii în sensul standardelor ANEVAR';

/**
 * The order matters: the cover takes the first four paragraphs when an annex follows, and the
 * fifth, which sends the reader to an authorised appraiser, is then left to the annex.
 */
const longDisclaimer = [
  'Prezentul document este o analiză orientativă a valorii companiei, generată automat pe baza datelor contabile încărcate de utilizator (SAF-T / D406), a situațiilor financiare publice și a unor repere statistice de piață.',
  'Documentul NU reprezintă un raport de evaluare a întreprinderii în sensul Standardelor de Evaluare a Bunurilor (SEV) adoptate de ANEVAR, nu a fost întocmit de un evaluator autorizat și nu exprimă o opinie profesională de evaluare.',
  'El nu poate fi utilizat în scopurile pentru care legislația sau standardele profesionale impun un raport de evaluare întocmit de un evaluator autorizat: vânzarea-cumpărarea de părți sociale sau acțiuni, garantarea împrumuturilor, raportarea financiară, majorările sau reducerile de capital, litigiile, insolvența ori scopurile fiscale.',
  'Valorile prezentate sunt estimări statistice cu caracter strict informativ; valoarea reală de tranzacționare a unei companii depinde de factori care nu pot fi surprinși automat (contracte, echipă, clientelă, active necontabilizate, condițiile negocierii) și poate diferi semnificativ.',
  'Pentru o opinie de evaluare, consultați un evaluator autorizat ANEVAR.',
];

const whatToDo =
  'Încărcați un SAF-T pentru o firmă cu bilanțuri anuale depuse, sau reveniți după publicarea următorului set de situații financiare.';

const body: TextStyle = { size: 8.2, colour: pdfPalette.gray800 };
const small: TextStyle = { size: 7.5, colour: pdfPalette.gray500 };

const text = (pdf: Pdf, words: string, style = body) => paragraph(pdf, words, { ...style, after: 5 });
const bullets = (pdf: Pdf, words: string[]) => drawList(pdf, words, { ...body, size: 8 });

/**
 * A figure that was not filed is shown as a dash, while a filed 0 stays a 0.
 */
const lei = (amount: number | null) => (amount === null ? '—' : fmtWhole(amount));
const range = (low: number, high: number) => `${fmtWhole(low)} – ${fmtWhole(high)}`;
const share = (percent: number | null) => (percent === null ? '—' : fmtPct(percent));
/**
 * Expects a value on the scale of 0 to 100, so a position from 0 to 1 has to be multiplied first:
 * 0.667 becomes 67/100.
 */
const ofHundred = (part: number) => `${Math.round(part)}/100`;

/** The first column holds words, the others figures. */
function columnsOf(...columns: [header: string, width: number][]): TableColumn[] {
  // Widths are shares of the table, and in each table of this report they add up to 1.
  return columns.map(([header, width], place) => ({
    header,
    width,
    wrap: true,
    align: place === 0 ? 'left' : 'right',
  }));
}

function drawCover(pdf: Pdf, { imp, baza }: EvaluareData, hasAnnex: boolean): void {
  // Names the latest year with turnover, which the multiples are applied to; later years without
  // turnover do not count here.
  const statements = baza ? ` și a bilanțurilor depuse până în ${baza.an}` : '';
  drawTitleBand(
    pdf,
    'Evaluare orientativă a companiei',
    `${imp.company_name || '—'}  ·  CUI ${cuiCanonic(imp.cui)}\n` +
      `Generat la ${withShownDays(romanianDate())} · pe baza SAF-T ${writtenPeriod(imp)}${statements}`,
  );
  // If there is no annex, this is the one place where the full disclaimer appears, so all five
  // paragraphs are printed.
  const words = hasAnnex
    ? [...longDisclaimer.slice(0, 4), 'Detalii complete în anexa de metodologie.']
    : longDisclaimer;
  drawDisclaimer(pdf, 'DOCUMENT ORIENTATIV — NU ESTE RAPORT DE EVALUARE ANEVAR', words.join(' '));
}

/**
 * Draws a tinted box with a coloured bar on its left and the words on top. The box has to be drawn
 * before the words, or its fill would cover them, and so its height is measured beforehand.
 */
function drawDisclaimer(pdf: Pdf, title: string, words: string): void {
  const { doc, left, width } = pdf;
  // The same styles serve for measuring and for drawing; with different widths the lines would
  // break elsewhere and the text would not fit the box. The 28 are 16 of indent on the left and 12
  // left free on the right.
  const [head, rest]: [TextStyle, TextStyle] = [
    { face: 'Bold', size: 8.5, colour: pdfPalette.warning, width: width - 28 },
    { size: 7.2, colour: pdfPalette.gray700, width: width - 28 },
  ];
  // The 22 are 8 above the title, 4 between title and words, and 10 below them.
  const height = heightOf(pdf, title, head) + heightOf(pdf, words, rest) + 22;
  // Space is made before the position is read, since a move to a new page changes it.
  ensureSpace(pdf, height);
  const top = doc.y;
  roundRect(pdf, left, top, width, height, 4, pdfTints[pdfPalette.warning] ?? pdfPalette.gray100);
  doc.rect(left, top, 4, height).fill(pdfPalette.warning);
  doc.y = top + 8;
  paragraph(pdf, title, { ...head, indent: 16, after: 4 });
  paragraph(pdf, words, { ...rest, indent: 16 });
  // The next text is placed from the edge of the box and not from the last line written, which
  // leaves a gap of 12 below it.
  doc.y = top + height + 12;
}

function drawSummary(pdf: Pdf, data: EvaluareData, result: Evaluare): void {
  const { sector, cagr } = data;
  const { baza, minim, maxim, central, metode, marime, riscFactor, nota } = result;
  chapter(pdf, data, 'Sinteza evaluării');
  drawIndicators(pdf, [
    { label: 'VALOARE MINIMĂ (RON)', value: fmtWhole(minim), colour: pdfPalette.gray600 },
    { label: 'VALOARE CENTRALĂ (RON)', value: fmtWhole(central), colour: pdfPalette.primary },
    { label: 'VALOARE OPTIMISTĂ (RON)', value: fmtWhole(maxim), colour: pdfPalette.success },
  ]);
  const margin = sector ? `, cu o marjă netă de ${fmtPct(sector.marjaFirma)}` : '';
  // The joining words depend on what stands before: after a margin the growth is added with “și”,
  // and without a sector, where no margin is given, it opens the phrase with “, cu”.
  const growth = cagr === null ? '' : `${sector ? ' și' : ', cu'} o creștere medie anuală de ${fmtPct(cagr)}`;
  // The number of methods is put in words, three with the profit method and two without it,
  // because computeEvaluare leaves that method out when normalised profit is not positive.
  text(
    pdf,
    `Pe baza cifrei de afaceri de ${fmtWhole(baza.ca)} RON (bilanțul ${baza.an})${margin}${growth}, valoarea orientativă a companiei se situează în intervalul ${range(minim, maxim)} RON, cu o valoare centrală de ${fmtWhole(central)} RON. Intervalul rezultă din ${metode.length === 3 ? 'trei' : 'două'} metode independente, reconciliate prin medie ponderată, și încorporează discountul de mărime (−${marime.procent}%) și ajustarea de risc (factor ${fmtNum(riscFactor)}) descrise în capitolele următoare.`,
  );
  // The remarks collected during the computation are printed here, for instance that the profit
  // method was dropped or that the books and the filed equity differ.
  for (const note of nota) text(pdf, `Notă: ${note}`, small);
}

async function drawHistory(pdf: Pdf, data: EvaluareData): Promise<void> {
  const { istoric } = data;
  chapter(pdf, data, 'Compania în cifre');
  subtitle(pdf, 'Istoricul situațiilor financiare depuse (sursa: Ministerul Finanțelor)');
  // The table keeps years that had assets but no turnover; their margin is a dash, as there is
  // nothing to divide by. A profit that was not filed counts as 0 in the margin but is shown as a
  // dash in its own column.
  await drawTable(pdf, {
    columns: columnsOf(
      ['An', 0.08],
      ['Cifra de afaceri', 0.2],
      ['Profit net', 0.18],
      ['Marjă', 0.1],
      ['Salariați', 0.1],
      ['Capitaluri', 0.17],
      ['Datorii', 0.17],
    ),
    rows: istoric.map((year) => [
      String(year.an),
      lei(year.cifra_afaceri),
      lei(year.profit_net),
      year.cifra_afaceri ? fmtPct(((year.profit_net ?? 0) / year.cifra_afaceri) * 100) : '—',
      lei(year.nr_salariati),
      lei(year.capitaluri),
      lei(year.datorii),
    ]),
  });
  // The bars leave out years without turnover, which the table above still lists.
  const sold = istoric.flatMap(({ an, cifra_afaceri: value }) => (value ? [{ an, value }] : []));
  const bars = sold.map(({ an, value }) => ({ label: String(an), value, text: fmtWhole(value) }));
  drawBars(pdf, bars, pdfPalette.primary, 60);
}

function drawSector(pdf: Pdf, data: EvaluareData, { pozitie }: Evaluare): void {
  const { sector } = data;
  // Leaves before the title is drawn, in step with numberOf, which does not count this chapter
  // when there is no sector.
  if (!sector) return;
  const { nivel, an, nrFirme, medianaCA, pctCA, pctMarja } = sector;
  chapter(pdf, data, 'Poziția în sector');
  subtitle(pdf, `Comparație cu toate firmele din ${nivel} care au depus bilanț pe ${an}`);
  // The percentile is missing where no margin could be compared; the box then shows a dash, and
  // the sentence below drops its part about profit.
  const place = (percentile: number | null) =>
    percentile === null ? '—' : `${Math.round(percentile)} / 100`;
  drawStatBoxes(pdf, [
    { label: 'FIRME COMPARABILE', value: fmtWhole(nrFirme), colour: pdfPalette.primary },
    { label: 'MEDIANA CA SECTOR (RON)', value: fmtWhole(medianaCA), colour: pdfPalette.gray600 },
    { label: 'PERCENTILA — MĂRIME', value: place(pctCA), colour: pdfPalette.teal },
    { label: 'PERCENTILA — MARJĂ', value: place(pctMarja), colour: pdfPalette.purple },
  ]);
  const profitable = pctMarja === null ? '' : ` și mai profitabilă decât ${fmtPct(pctMarja)} dintre ele`;
  // The first threshold reached from the top wins: 0.7 reads as the upper third, 0.5 as the middle
  // and 0.3 as the lowest. The fallback is there for the type, since a position is not below 0 and
  // the last entry starts at 0.
  const [, meaning] = places.find(([from]) => pozitie >= from) ?? lowest;
  text(
    pdf,
    `Compania este mai mare decât ${fmtPct(pctCA)} dintre firmele comparabile${profitable}. Poziția compozită (${ofHundred(pozitie * 100)}) o plasează ${meaning}.`,
  );
}

/**
 * Kept apart from the list so that the search above has a fallback that is known to exist.
 */
const lowest: [from: number, meaning: string] = [
  0,
  'sub mediana sectorului — impune un multiplu spre capătul de jos al intervalului',
];
/**
 * Has to stay sorted from the highest threshold down; with the lowest first, every position would
 * match it.
 */
const places = [
  [0.65, 'în treimea superioară a sectorului — justifică un multiplu spre capătul de sus al intervalului'],
  [0.4, 'în zona mediană a sectorului — justifică un multiplu de mijloc de interval'],
  lowest,
] as const;

async function drawProfit(pdf: Pdf, data: EvaluareData, { baza, profitNormalizat }: Evaluare): Promise<void> {
  const { cipPerioada, cipAnualizat, luniSaft } = data;
  chapter(pdf, data, 'Normalizarea profitului');
  // With nothing to add back, normalised profit is the filed profit, so one sentence takes the
  // place of the table.
  if (cipAnualizat <= 0) {
    text(
      pdf,
      `Verificările automate nu au identificat cheltuieli semnificative de normalizat — evaluarea folosește profitul net declarat de ${fmtWhole(baza.profit)} RON (bilanțul ${baza.an}) ca profit normalizat.`,
    );
    return;
  }
  text(
    pdf,
    'Evaluarea IMM-urilor pornește de la profitul „normalizat" — cel pe care l-ar obține un cumpărător, după eliminarea cheltuielilor care nu țin de activitatea propriu-zisă. Verificările automate din SAF-T au identificat cheltuieli cu potențial de uz personal, care se adaugă înapoi la profit:',
  );
  // Shows both the amount found and the months it covers, so the reader can follow the step to a
  // year: 10,000 in one month becomes 120,000.
  const found = `${fmtWhole(cipPerioada)} RON în ${counted(luniSaft, 'lună', 'luni')}`;
  // The two rows add up to the total, which was worked out by computeEvaluare and is not summed
  // again here.
  await drawTable(pdf, {
    columns: columnsOf(['Element', 0.72], ['Valoare (RON)', 0.28]),
    rows: [
      [`Profit net declarat (bilanț ${baza.an})`, fmtWhole(baza.profit)],
      [`+ Cheltuieli cu potențial personal (alerta CIP-002, ${found}, anualizat)`, fmtWhole(cipAnualizat)],
    ],
    totals: ['PROFIT NORMALIZAT', fmtWhole(profitNormalizat)],
  });
  text(
    pdf,
    'Add-back-ul este o estimare statistică din tiparele de cheltuieli; înaintea unei tranzacții reale, lista se validează poziție cu poziție.',
    small,
  );
}

async function drawMethods(pdf: Pdf, data: EvaluareData, result: Evaluare): Promise<void> {
  const { baza, mult, marime, riscFactor, anc, ancSursa, evs, pe, profitNormalizat } = result;
  // Profit multiples are shown with one decimal; toFixed writes a point, which Romanian replaces
  // with a comma.
  const oneDecimal = (value: number) => value.toFixed(1).replace('.', ',');
  const { datoriiNete } = data;
  // Net debt below zero is money left over, so the sign is turned and the amount shown as added:
  // −1500 reads as “+ lichidități nete” of 1500. Exactly 0 is shown as net debt of 0.
  const debt =
    datoriiNete < 0
      ? ` + lichidități nete ${fmtWhole(-datoriiNete)}`
      : ` − datorii nete ${fmtWhole(datoriiNete)}`;
  // Asked for before the title is drawn, so that the title moves to the next page together with
  // its table.
  ensureSpace(pdf, methodsHeight);
  chapter(pdf, data, 'Metodele de evaluare');
  subtitle(
    pdf,
    `Multipli orientativi pentru sectorul „${mult.eticheta}" (${mult.implicit ? 'interval general' : `diviziunea CAEN ${mult.div}`}), ajustați cu discountul de mărime și factorul de risc`,
  );
  // The ranges are those of the sector before adjustment, while the applied multiple already
  // contains size and risk, so it may lie below its own range: the middle of 0.4 to 0.8 with an
  // adjustment of 0.6 is 0.36. The sentence under the table explains this.
  await drawTable(pdf, {
    columns: columnsOf(
      ['Metodă', 0.34],
      ['Bază de calcul', 0.26],
      ['Multiplu aplicat', 0.18],
      ['Valoare rezultată (RON)', 0.22],
    ),
    rows: [
      ['Activ net contabil (ANC)', `capitaluri proprii (${ancSursa})`, '—', fmtWhole(anc)],
      [
        `EV/Sales — interval ${mult.evs.map(fmtNum).join('–')}`,
        `CA ${fmtWhole(baza.ca)}${debt}`,
        fmtNum(evs.multiplu),
        fmtWhole(evs.val),
      ],
      ...(pe
        ? [
            [
              `P/E — interval ${mult.pe.map(oneDecimal).join('–')}`,
              `profit normalizat ${fmtWhole(profitNormalizat)}`,
              fmtNum(pe.multiplu),
              fmtWhole(pe.val),
            ],
          ]
        : []),
    ],
  });
  text(
    pdf,
    `Multiplii de mai sus includ deja: discountul de mărime de ${marime.procent}% (firmele cu cifra de afaceri de ${fmtWhole(baza.ca)} RON se tranzacționează sistematic sub multiplii companiilor mari, din cauza lichidității reduse și a dependenței de persoane-cheie) și factorul de risc de ${fmtNum(riscFactor)} (capitolul ${numberOf('Factorii de risc care ajustează valoarea', data)}). ${chosenPoint(data, result)}`,
  );
}

/** Without a sector the growth alone speaks, or nothing does. */
function chosenPoint({ sector, cagr }: EvaluareData, { pozitie }: Evaluare): string {
  const place = ofHundred(pozitie * 100);
  // A sector gives at least the size percentile, so the position then rests on more than growth;
  // the two answers below are for firms without one.
  if (sector) return `Punctul ales în interval reflectă poziția firmei în sector (${place}).`;
  return cagr === null
    ? 'Punctul ales este mijlocul intervalului.'
    : `Punctul ales în interval reflectă creșterea cifrei de afaceri (${place}).`;
}

async function drawRisks(pdf: Pdf, data: EvaluareData): Promise<void> {
  const { riskScore, concentrareMax, areAfiliati, parteneriRadiati, datoriiNete } = data;
  const client = share(concentrareMax);
  // Each entry is a sentence, or false where its condition does not hold, and the false ones are
  // filtered out at the end. The two about clients exclude each other: a share of 65% gives the
  // first, 45% the second, and 0 neither. The limit is the constant that the computation uses, so
  // the text mentions the discount exactly when it was applied.
  const risks = [
    riskScore !== null &&
      `Scorul de risc fiscal al firmei este ${riskScore}/100 (calculat din verificările SAF-T) — reflectat direct în factorul de ajustare a multiplilor.`,
    concentrareMax >= DEPENDENTA_CLIENT &&
      `Dependență comercială: cel mai mare client reprezintă ${client} din vânzări. Pierderea lui ar afecta major veniturile — discount suplimentar de 10% aplicat.`,
    concentrareMax > 0 &&
      concentrareMax < DEPENDENTA_CLIENT &&
      `Concentrare de clienți semnalată (${client} din vânzări la un singur client) — sub pragul la care se aplică discount, dar de urmărit.`,
    areAfiliati &&
      'Există tranzacții cu părți afiliate (administrator comun) — la o tranzacție reală, prețurile acestor operațiuni se analizează separat (prețuri de transfer).',
    parteneriRadiati > 0 &&
      `${counted(parteneriRadiati, 'partener', 'parteneri')} în stare radiată/dizolvată în perioada analizată — risc de creanțe nerecuperabile.`,
    datoriiNete > 0 &&
      `Datorii financiare nete de ${fmtWhole(datoriiNete)} RON (împrumuturi ${fmtWhole(data.datoriiFin)} − lichidități ${fmtWhole(data.lichiditati)}) — scăzute din valoarea de întreprindere la metoda EV/Sales.`,
  ].filter((risk) => risk !== false);
  chapter(pdf, data, 'Factorii de risc care ajustează valoarea');
  // Used when no condition above holds; there is then neither a score nor a large client, and the
  // risk factor is 1.
  const none =
    'Verificările automate nu au semnalat factori de risc majori — factorul de ajustare rămâne aproape neutru.';
  await bullets(pdf, risks.length > 0 ? risks : [none]);
}

/** A title and a row of two lines for each method: they are compared with each other, on one page. */
const methodsHeight = 170;

async function drawReconciliation(pdf: Pdf, data: EvaluareData, result: Evaluare): Promise<void> {
  const { metode, central, minim, maxim } = result;
  // Reserved for the same reason as in the chapter on methods, with the same height, as this table
  // also has a row for each method.
  ensureSpace(pdf, methodsHeight);
  chapter(pdf, data, 'Reconcilierea metodelor');
  // The row of net assets may show a negative amount while the total starts at 0, because the
  // computation limits the overall figures and not those of the methods.
  await drawTable(pdf, {
    columns: columnsOf(['Metodă', 0.38], ['Valoare (RON)', 0.2], ['Interval (RON)', 0.28], ['Pondere', 0.14]),
    rows: metode.map(({ nume, val, low, high, pondere }) => [
      nume,
      fmtWhole(val),
      range(low, high),
      fmtPct(pondere * 100),
    ]),
    totals: ['TOTAL — valoare centrală', fmtWhole(central), range(minim, maxim), '100%'],
  });
  text(
    pdf,
    'Ponderile favorizează metoda pe profit (cea mai apropiată de logica unui cumpărător) acolo unde profitul normalizat e pozitiv; activul net contabil rămâne ancora patrimonială — o companie nu ar trebui vândută sub el fără un motiv întemeiat. Intervalul afișat acoperă capetele intervalelor de multipli, cu toate ajustările aplicate.',
  );
}

async function drawAdvice(pdf: Pdf, data: EvaluareData): Promise<void> {
  const { cipAnualizat, concentrareMax, riskScore, datoriiNete } = data;
  // Pairs of a condition and its advice, printed in this order. The last one applies without
  // condition, so the list is not empty even for a firm with nothing to improve. The score is
  // mentioned above 30, where the risk factor falls below 1.05 − 0.15 = 0.9.
  const advice: [applies: boolean, text: string][] = [
    [
      cipAnualizat > 0,
      'Curățarea cheltuielilor cu potențial personal din contabilitate: fiecare leu mutat înapoi în profit valorează de câteva ori mai mult la vânzare (prin multiplul P/E).',
    ],
    [
      concentrareMax >= DEPENDENTA_CLIENT,
      'Diversificarea portofoliului de clienți — reducerea dependenței sub 50% ar elimina discountul de concentrare.',
    ],
    [
      (riskScore ?? 0) > 30,
      'Reducerea scorului de risc fiscal (corectarea erorilor semnalate de verificările SAF-T) îmbunătățește direct factorul de ajustare al multiplilor.',
    ],
    [
      datoriiNete > 0,
      'Reducerea datoriilor financiare nete se transferă integral în valoarea capitalurilor.',
    ],
    [
      true,
      'Un istoric de 2–3 ani de creștere constantă și marje stabile mută firma în percentile superioare și, implicit, multiplul spre capătul de sus al intervalului.',
    ],
  ];
  chapter(pdf, data, 'Ce ar crește valoarea companiei');
  await bullets(
    pdf,
    advice.filter(([applies]) => applies).map(([, words]) => words),
  );
}

function drawAnnex(pdf: Pdf, { sector }: EvaluareData): void {
  newPage(pdf);
  section(pdf, 'Anexă — metodologie și limitări');
  // Other firms are named as a source only if the company was compared with them.
  const others = sector ? ` și pentru toate firmele comparabile din ${sector.nivel}` : '';
  // The formulas are written out by hand and describe what computeEvaluare does: a change to the
  // multiple, the net debt or the normalised profit there has to be repeated in these words.
  for (const words of [
    `Surse de date: contabilitatea firmei din fișierul SAF-T (D406) încărcat; situațiile financiare anuale publice (Ministerul Finanțelor) pentru firmă${others}; rezultatele verificărilor automate Corvanta (normalizări și factori de risc). Multiplii de evaluare sunt repere orientative pentru companii mici și mijlocii europene, pe diviziuni CAEN, întreținute de Corvanta; ei nu provin dintr-o bază de tranzacții licențiată.`,
    'Formule: EV/Sales — valoarea de întreprindere = cifra de afaceri anuală × multiplu; valoarea capitalurilor = valoarea de întreprindere − datorii financiare nete. P/E — valoarea capitalurilor = profit normalizat × multiplu. Multiplul aplicat = capătul de jos al intervalului sectorial + poziția firmei în sector × lățimea intervalului, totul înmulțit cu discountul de mărime și factorul de risc. Profit normalizat = profit net declarat + cheltuieli cu potențial personal identificate automat, anualizate.',
    'Limitări: datele publice au întârzierea depunerii bilanțurilor; normalizările sunt estimări statistice; multiplii orientativi nu înlocuiesc comparabilele de tranzacții; active necontabilizate (marcă, licențe, contracte), litigii sau evenimente ulterioare bilanțului nu sunt surprinse automat.',
  ]) {
    text(pdf, words);
  }
  // Gives all five paragraphs in full, including the one that the cover replaced with a pointer to
  // this annex.
  drawDisclaimer(pdf, 'Mențiuni legale', longDisclaimer.join(' '));
}
