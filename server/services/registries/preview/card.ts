/*
 * Turns the facts about one company into a 1200 × 630 PNG. The card first becomes an SVG string
 * with fixed coordinates, then resvg renders that string. SVG does not wrap or shorten text by
 * itself, so each piece of varying length is measured with pdfkit beforehand, using the same font
 * files the renderer gets. The measuring document and the logo are shared by all calls in the
 * process.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import PDFDocument from 'pdfkit';
import { getFontPaths } from '../../../base/documents/fontPaths.ts';
import { folders } from '../../../config/folders.ts';
import { settings } from '../../../config/settings.ts';
import { withShownDays } from '../../../utils/clock.ts';
import { escHtml } from '../../../utils/html.ts';

export interface CompanyCard {
  /** Null on the card of whoever is unknown. */
  cui: string | null;
  /**
   * May be of any length: it wraps to three lines at most, and the rest is cut.
   */
  denumire: string;
  /**
   * Only the words on the badge; its colour comes from `inOrder`. Null or empty shows "Stare
   * necunoscută".
   */
  stare: string | null;
  /** Whether the state is a good or a bad one; null where nobody can say. */
  inOrder: boolean | null;
  sediu: string | null;
  /**
   * 'ONRC' is printed as "ONRC + ANAF", 'ANAF' as ANAF alone.
   */
  sursa: 'ONRC' | 'ANAF';
}

/**
 * The margins, which leave 1080 points for text. The SVG below repeats 60 and 1140 as plain
 * numbers, so both have to change together.
 */
const [left, right] = [60, 1140];

/** A picture of 1200 × 630 points for links to a company's page, as PNG; drawn beside the event loop. */
export async function drawCard(card: CompanyCard): Promise<Buffer> {
  const { normal, bold } = getFontPaths();
  // The library has the process report about itself as it loads, which would ask by what name each caller's address is
  // known, while everybody waits.
  Object.assign(process.report, { excludeNetwork: true });
  // Only public servers draw these.
  const { renderAsync } = await import('@resvg/resvg-js');
  // Only the rendering leaves the event loop; `buildSvg` with all its measuring runs on it first.
  // With system fonts off, the text is drawn in the two files that `widthOf` measures, so the
  // computed line breaks hold.
  const picture = await renderAsync(buildSvg(card, await logo()), {
    font: { fontFiles: [normal, bold], loadSystemFonts: false, defaultFontFamily: 'Arimo' },
  });
  return picture.asPng();
}

export function buildSvg(
  { cui, denumire, stare, inOrder, sediu, sursa }: CompanyCard,
  logoPng: string,
): string {
  // Null has to be tested first: it is falsy and would otherwise come out red like a bad state.
  const colour = inOrder === null ? '#F59E0B' : inOrder ? '#22C55E' : '#EF4444';
  const title = wrapLines(written(denumire), 3, { size: 56, bold: true });
  // The top of the seat line follows the title: one line gives 230 + 64 + 8 = 302, three give 430,
  // which still ends above the badge at 510.
  const seat = 230 + 64 * title.length + 8;
  // Capitals are wider, so the text is put in upper case before it is measured. The 40 points held
  // back are the badge's padding, so the widest badge ends exactly at the right margin.
  const state = cut(written(withShownDays(stare || 'Stare necunoscută')).toUpperCase(), right - left - 40, {
    size: 22,
    bold: true,
  });
  const badge = widthOf(state, { size: 22, bold: true }) + 40;
  const source = sursa === 'ANAF' ? 'Sursă: ANAF' : 'Sursă: ONRC + ANAF';
  const host = (settings.publicBaseUrl || settings.webServiceUrl).replace(/^https?:\/\//, '');
  // Seven horizontal lines, 80 points apart, from 80 to 560.
  const lines = Array.from({ length: 7 }, (_, i) => `M0 ${80 * (i + 1)}H1200`).join('');
  // Texts from the registries are escaped only here, after cutting, so that no entity is split and
  // the widths are those of the visible letters.
  return `<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="630" font-family="Arimo, Arial, sans-serif">
  <defs><linearGradient id="ground" x1="0" y1="0" x2="1" y2="1">
    <stop offset="0" stop-color="#0B1220"/><stop offset=".55" stop-color="#0F172A"/><stop offset="1" stop-color="#1E293B"/>
  </linearGradient></defs>
  <rect width="1200" height="630" fill="url(#ground)"/>
  <circle cx="1080" cy="100" r="220" fill="#22C55E" opacity=".1"/>
  <circle cx="100" cy="560" r="200" fill="#3B82F6" opacity=".1"/>
  <path d="${lines}" stroke="#3B82F6" opacity=".06"/>
  <image x="60" y="60" width="171.7" height="50" href="${logoPng}"/>
  <rect x="249.7" y="69" width="1.5" height="32" fill="#334155"/>
  <text x="265.7" y="90" font-size="15" fill="#94A3B8">${source} · date oficiale</text>
  ${cui ? codeBadge(cui) : ''}
  ${title.map((line, i) => `<text x="60" y="${230 + 64 * i}" font-size="56" font-weight="700" fill="#F8FAFC">${escHtml(line)}</text>`).join('\n  ')}
  ${sediu ? seatMark(sediu, seat) : ''}
  <rect x="60" y="510" width="${badge}" height="50" rx="25" fill="${colour}" fill-opacity=".18" stroke="${colour}" stroke-width="2"/>
  <text x="${60 + badge / 2}" y="543" font-size="22" font-weight="700" text-anchor="middle" fill="${colour}">${escHtml(state)}</text>
  <rect y="580" width="1200" height="50" fill="#0B1220" opacity=".6"/>
  <g fill="none" stroke="#22C55E" stroke-width="2" stroke-linecap="round"><circle cx="67" cy="605" r="6"/><path d="M71 609l5 5"/></g>
  <text x="86" y="612" font-size="18" fill="#94A3B8">Căutare gratuită · ONRC + ANAF · bilanțuri · Altman Z' · pre-insolvență</text>
  <text x="1140" y="612" font-size="18" font-weight="700" text-anchor="end" fill="#22C55E">${escHtml(host)}/cautare-firma</text>
</svg>`;
}

/**
 * The box ends at the right margin, 840 + 300 = 1140. The number is not measured; it has 220
 * points from x = 920.
 */
function codeBadge(cui: string): string {
  return `<rect x="840" y="60" width="300" height="60" rx="12" fill="#1E293B" stroke="#334155" stroke-width="1.5"/>
  <text x="860" y="98" font-size="20" font-weight="700" fill="#94A3B8">CUI</text>
  <text x="920" y="100" font-size="26" font-weight="700" fill="#F8FAFC">${escHtml(cui)}</text>`;
}

/**
 * `y` is the top of the pin; the baseline of the text lies 24 points below it.
 */
function seatMark(seat: string, y: number): string {
  return `<path transform="translate(60 ${y})" fill="#22C55E" opacity=".85" fill-rule="evenodd" d="M10 0a10 10 0 0 1 10 10c0 7-10 18-10 18S0 17 0 10A10 10 0 0 1 10 0zm0 6a4 4 0 1 0 0 8 4 4 0 0 0 0-8z"/>
  <text x="96" y="${y + 24}" font-size="22" fill="#94A3B8">${escHtml(cut(written(seat), right - 96, { size: 22 }))}</text>`;
}

/** Registries still write ş and ţ with a cedilla. */
function written(text: string): string {
  return text.replace(/[şţŞŢ]/g, (letter) => ({ ş: 'ș', ţ: 'ț', Ş: 'Ș', Ţ: 'Ț' })[letter] ?? letter);
}

/**
 * Has to match the font-size and font-weight written in the SVG, or the measured width is not the
 * drawn one.
 */
interface Face {
  size: number;
  bold?: boolean;
}

/** As many words to a line as fit; what is left over after the last ends in "…". */
export function wrapLines(text: string, most: number, face: Face): string[] {
  const room = right - left;
  const lines: string[] = [];
  // An empty text splits into one empty word and so still gives one blank line, never an empty
  // list.
  let words = text.trim().split(/\s+/);
  // Fills every line but the last, which takes all remaining words and is cut below.
  while (words.length > 0 && lines.length < most - 1) {
    let count = words.length;
    // Drops words from the end until the line fits, but keeps at least one, so each round uses
    // something up.
    while (count > 1 && widthOf(words.slice(0, count).join(' '), face) > room) count -= 1;
    const line = words.slice(0, count).join(' ');
    const fitting = fittingPart(line, room, face);
    lines.push(fitting);
    // A word that is wider than the picture goes on in the next line.
    words = [...(fitting === line ? [] : [line.slice(fitting.length)]), ...words.slice(count)];
  }
  if (words.length > 0) lines.push(cut(words.join(' '), room, face));
  return lines;
}

/**
 * The width of "…" is set aside before the text is shortened, so the result with it still fits. A
 * text that fits is returned as it is.
 */
function cut(text: string, room: number, face: Face): string {
  if (widthOf(text, face) <= room) return text;
  return `${fittingPart(text, room - widthOf('…', face), face).trimEnd()}…`;
}

function fittingPart(text: string, room: number, face: Face): string {
  // Splitting by code points keeps surrogate pairs together. Each dropped letter costs another
  // measurement, so the cap of 300 bounds the work for very long texts. One letter stays even
  // where it is too wide, which lets `wrapLines` move on.
  const letters = [...text].slice(0, 300);
  while (letters.length > 1 && widthOf(letters.join(''), face) > room) letters.pop();
  return letters.join('');
}

/** The reports' own face, measured by the kit that draws them. */
function widthOf(text: string, { size, bold }: Face): number {
  const fonts = getFontPaths();
  return measure
    .font(bold ? fonts.bold : fonts.normal)
    .fontSize(size)
    .widthOfString(text);
}

/**
 * Has no pages and is never written out. Every measurement sets font and size anew, so nothing
 * carries over from the last one.
 */
const measure = new PDFDocument({ autoFirstPage: false });

let logoText: Promise<string> | undefined;

function logo(): Promise<string> {
  // The promise itself is kept, so simultaneous callers share one read. A failed read is turned
  // into a fulfilled promise: the card is drawn all the same, and the file is not read again in
  // this process.
  logoText ??= readFile(join(folders.templates, 'brand', 'logo-ondark-og.png')).then(
    (png) => `data:image/png;base64,${png.toString('base64')}`,
    () => '',
  );
  return logoText;
}
