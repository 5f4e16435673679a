/*
 * Plays the site of an official gazette, from the list of a day's issues to the pages of one as
 * PDF or JPEG. A client goes through four steps: the list for a date, the page of an issue with
 * its `fid`, the exchange of that `fid` for a document name, and the view of that document.
 * Listing fills the `documents` map that the exchange reads, so it has to come first. Texts are
 * computed anew from the date each time and drawn only when viewed.
 */
import { spawn } from 'node:child_process';
import { buffer } from 'node:stream/consumers';
import PDFDocument from 'pdfkit';
import { getFontPaths } from '../../server/base/documents/fontPaths.ts';
import { firms, registrationNumber, type Firm } from '../fixtures/firms.ts';
import { startPeer, type Answer, type Asked } from './peer.ts';

/** An issue of Part IV: the text of its pages. */
export interface GazetteIssue {
  nr: string;
  an: string;
  pages: string[];
}

/** An issue every working day, with a few firms in turn. */
export function dailyIssues(date: string): GazetteIssue[] {
  const day = new Date(date);
  // Sunday is 0 and Saturday 6, so the remainder is 0 on weekends only. An unreadable date, such
  // as an empty one, gives no issue either.
  if (Number.isNaN(day.getTime()) || day.getUTCDay() % 6 === 0) return [];
  const an = date.slice(0, 4);
  // The day of the year, from 1: 2026-03-09 is day 68, so its issue is number 4068. Both dates are
  // read as UTC, which keeps the difference in whole days.
  const ofYear = (day.getTime() - Date.parse(an)) / 86_400_000 + 1;
  // Each day moves on by six firms and wraps around at the end of the list.
  const today = [0, 1, 2, 3, 4, 5].map((place) => firms[(ofYear * 6 + place) % firms.length] as Firm);
  const texts = today.map((firm, place) => announcementOf(firm, place, date));
  return [
    {
      nr: String(4000 + ofYear),
      an,
      pages: [texts.slice(0, 3), texts.slice(3)].map((page) => page.join('\n\n')),
    },
  ];
}

/** As companies write them, one kind after the other. */
function announcementOf(firm: Firm, kind: number, date: string): string {
  const name = firm.name.replace(/ (SRL|SA|PFA)$/, '').toLocaleUpperCase('ro');
  // An ending other than SA or PFA, or none at all, counts as S.R.L.
  const form = { SA: 'S.A.', PFA: 'P.F.A.' }[firm.name.split(' ').at(-1) ?? ''] ?? 'S.R.L.';
  const day = date.split('-').reverse().join('.');
  const seat = `cu sediul în ${firm.at.localitate}, ${firm.at.strada} nr. ${firm.at.nr}, județul ${firm.at.judet}`;
  const number = registrationNumber(firm, firm);
  const known = `${seat}, număr de ordine în registrul comerțului ${number}, cod unic de înregistrare ${firm.code}`;
  const [lead = 'asociatului unic'] = firm.led;
  const decided = [
    `HOTĂRÂREA NR. ${kind + 1} din ${day}\n${lead}, în calitate de asociat al societății ${known}, a hotărât prelungirea mandatului administratorului pe o durată de patru ani.`,
    `NOTIFICARE\nOficiul registrului comerțului notifică, în conformitate cu prevederile legii, depunerea actului constitutiv actualizat al societății ${known}.`,
    `DECIZIA NR. ${kind + 10} din ${day}\nAsociatul unic al societății ${known}, a decis deschiderea unui punct de lucru.`,
  ][kind % 3];
  // `kind` picks one of three wordings by its remainder and also numbers the decisions: kind 5
  // takes the third wording, as "DECIZIA NR. 15".
  return `Societatea ${name} - ${form}\n\n${decided}\n(${firm.code.slice(-6)}/${day})`;
}

/** The gazette's site. It shows documents only to those who come from its own pages. */
export async function startGazette(issuesOf = dailyIssues, port?: number) {
  const emonitor = '/ramo_customs/emonitor';
  const peer = await startPeer(
    {
      // Records each issue under number and year as it lists it: the first one of 2026-03-09 is
      // stored as "4068-2026" with the document "202603090".
      [`POST ${emonitor}/get_mo.php`]: ({ body }) => {
        const date = new URLSearchParams(body).get('today') ?? '';
        const links = gazette.issuesOf(date).map(({ nr, an }, place) => {
          gazette.documents.set(`${nr}-${an}`, `${date.replaceAll('-', '')}${place}`);
          return `<a href="/Monitorul-Oficial--PIV--${nr}--${an}.html">Nr. ${nr}/${an}</a>`;
        });
        // The site links an issue from its number and from its picture.
        return { text: `<div>${[...links, ...links].join('\n')}</div>` };
      },
      'GET /Monitorul-Oficial--PIV--:nr--:an.html': ({ params }) => ({
        text: `<html><script>var fid = '${params.nr}-${params.an}';</script></html>`,
      }),
      // An issue that was not listed before gets an empty object with status 200.
      [`POST ${emonitor}/gidf.php`]: ({ body }) => {
        const fid = new URLSearchParams(body).get('fid') ?? '';
        const d = gazette.documents.get(fid);
        return { json: d ? { t: `Partea a IV-a nr. ${fid}`, d, p: pagesOf(d).length, f: 'piv' } : {} };
      },
      [`GET ${emonitor}/showmo/services/view.php`]: view,
    },
    port,
  );
  const gazette = Object.assign(peer, {
    issuesOf,
    /** From number and year of the issues that were listed to their documents. */
    documents: new Map<string, string>(),
  });
  return gazette;

  /** A document is named by its day and its place among the issues of that day. */
  function pagesOf(doc: string): string[] {
    // Undoes the naming done by the list: "202603090" is split into 2026-03-09 and place 0.
    // `issuesOf` therefore has to give the same issues in the same order whenever it is asked for
    // a date.
    const date = doc.slice(0, 8).replace(/(\d{4})(\d\d)(\d\d)/, '$1-$2-$3');
    return gazette.issuesOf(date)[Number(doc.slice(8))]?.pages ?? [];
  }

  async function view({ query, headers }: Asked): Promise<Answer> {
    // The Referer has to begin with this server's own address, port included.
    if (!headers.referer?.startsWith(gazette.url)) return { status: 403, text: 'Acces interzis' };
    const page = Number(query.get('page'));
    // Pages count from 1; without a page number, or with 0, the whole document is kept.
    const pages = pagesOf(query.get('doc') ?? '').filter((_, index) => !page || index === page - 1);
    if (pages.length === 0) return { text: '<html>Documentul nu există</html>' };
    const pdf = await pdfOf(pages);
    return query.get('format') === 'pdf'
      ? { bytes: pdf, headers: { 'Content-Type': 'application/pdf' } }
      : { bytes: await pictureOf(pdf), headers: { 'Content-Type': 'image/jpeg' } };
  }
}

function pdfOf(pages: string[]): Promise<Buffer> {
  // The font comes from a file because PDFKit's built-in ones lack letters such as ș and ț. With
  // `autoFirstPage` on, a blank page would precede the first text. Each text should fit on one A4
  // page, since a longer one flows onto another and the page count given with the document no
  // longer matches.
  const pdf = new PDFDocument({ size: 'A4', font: getFontPaths().normal, autoFirstPage: false });
  for (const page of pages) pdf.addPage().fontSize(10).text(page);
  pdf.end();
  return buffer(pdf);
}

function pictureOf(pdf: Buffer): Promise<Buffer> {
  // Needs `pdftoppm` on the machine. The "-" makes it read the PDF from standard input, and
  // without an output name it writes the picture to standard output. `-singlefile` draws the first
  // page only, even when the PDF has more.
  const drawing = spawn('pdftoppm', ['-jpeg', '-r', '100', '-singlefile', '-']);
  drawing.stdin.end(pdf);
  return buffer(drawing.stdout);
}
