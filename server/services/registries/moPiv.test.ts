/*
 * Tests the gazette client against a peer that the hooks start and close, and its text parsing
 * against short samples. The first test goes the whole way, from listing a day's issues to cutting
 * the document into announcements, and needs the `pdftotext` program. The others take single
 * steps. Faults set on the shared `gazette` object are cleared before each test.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { afterAll, beforeAll, beforeEach, expect, it, test } from 'vitest';
import { cleanCui } from '../../../contract/companyCodes.ts';
import { startGazette } from '../../../test/peers/gazette.ts';
import type { PeerFault } from '../../../test/peers/peer.ts';
import { settings } from '../../config/settings.ts';
import {
  extractCuis,
  fetchPageImage,
  fetchPdf,
  listPiv,
  matchFirms,
  parseAnnouncements,
  pdfToPages,
  resolveDoc,
} from './moPiv.ts';

let gazette: Awaited<ReturnType<typeof startGazette>>;

beforeAll(async () => {
  gazette = await startGazette();
  settings.outside.mo = gazette.url;
  settings.outside.timeoutScale = 0.1;
});
// Changes the object in place, so a fault left by one test does not reach the next.
beforeEach(() => Object.assign(gazette, { fault: null, nextFaults: [], asked: [] }));
afterAll(() => gazette.close());

/**
 * Takes the first issue of the day and throws when there is none, so that a failing test names the
 * date.
 */
async function documentOf(date: string) {
  const [issue] = await listPiv(date);
  const document = issue && (await resolveDoc(issue.nr, issue.an));
  if (!document) throw new Error(`No issue on ${date}`);
  return document;
}

test('an issue is listed, fetched and cut into the announcements that it prints', async () => {
  expect(await listPiv('2026-12-27')).toEqual([]);
  expect(await listPiv('2026-12-29')).toEqual([{ nr: '4363', an: '2026' }]);
  const { doc, subfolder, numPages, pageUrl } = await documentOf('2026-12-29');
  expect(numPages).toBe(2);

  const announcements = parseAnnouncements(await pdfToPages(await fetchPdf(doc, subfolder, { pageUrl })));
  expect(announcements.map(({ page }) => page)).toEqual([1, 1, 1, 2, 2, 2]);
  const printed = gazette.issuesOf('2026-12-29')[0]?.pages.join('\n') ?? '';
  // The expected codes are read from the text that the peer prints, so the parser must find all of
  // them, in print order, across both pages.
  expect(announcements.flatMap(({ cuis }) => cuis)).toEqual(printed.match(/(?<=înregistrare )\d+/g));
  expect(announcements[0]).toMatchObject({ tipAct: 'Hotărâre', nrHotarare: '1', dataAct: '29.12.2026' });

  const [onePage = '', ...rest] = await pdfToPages(await fetchPdf(doc, subfolder, { page: 2 }));
  expect(onePage).toContain('DECIZIA NR. 15');
  // `pdftotext` ends each page with a form feed, so splitting there leaves an empty last element
  // even for a single page.
  expect(rest).toEqual(['']);
  const picture = await fetchPageImage(doc, subfolder, 1);
  mkdirSync('test/e2e/pictures', { recursive: true });
  writeFileSync('test/e2e/pictures/gazette-page.jpg', picture);
  // The two bytes with which a JPEG begins.
  expect(picture.subarray(0, 2)).toEqual(Buffer.of(0xff, 0xd8));
});

it.each<[PeerFault | null]>([['error page'], ['welcome page'], ['too many'], ['half'], ['silent'], [null]])(
  'takes nothing but a document for one (%s)',
  async (fault) => {
    // With null no fault is set, and the document 'none' must be refused all the same.
    gazette.fault = fault;
    await expect(fetchPdf('none', 'piv')).rejects.toThrow(/^Monitorul Oficial/);
    // `fetchPageImage` turns the outside error into a 404 refusal, while `fetchPdf` lets it
    // through with the service's name in front.
    await expect(fetchPageImage('none', 'piv', 1)).rejects.toMatchObject({
      status: 404,
      message: 'Imagine indisponibilă.',
    });
  },
);

test('an issue without a document is none yet', async () => {
  expect(await resolveDoc('1', '1999')).toBeNull();
});

// 'RO' and leading zeros are dropped, and a code named twice is listed once. The last row yields
// nothing: one digit is too short, eleven are too long, and the J number has no code label before
// it.
test.each([
  ['C.U.I. RO 0012345, cod fiscal 12345', ['12345']],
  ['cod unic de\n  înregistrare: 57120345; CIF - RO14', ['57120345', '14']],
  ['Cod de identificare fiscala 20.', ['20']],
  ['CUI 1, CUI 12345678901, J12/345/2016', []],
])('%j names %j', (text, codes) => {
  expect(extractCuis(text)).toEqual(codes);
});

test('codes are compared without what is written before them', () => {
  expect(['ro0012345', 'RO', '12 345'].map(cleanCui)).toEqual(['12345', '', '12345']);
  const [announcement] = parseAnnouncements(['Societatea ALFA - S.A. CUI 12345']);
  if (!announcement) throw new Error('No announcement');
  // 'RO' cleans to empty text and '123' is only the beginning of 12345, so neither may match. The
  // match keeps the firm's code as it was given.
  const firms = ['RO0012345', 'RO', '123'].map((cui) => ({ cui, company_name: 'Alfa' }));
  expect(matchFirms([announcement], firms)).toEqual([
    { ...announcement, cui: 'RO0012345', company_name: 'Alfa' },
  ]);
});

test('announcements are told apart by their headings', () => {
  // The first page must give no heading, since 'SOCIETATEA' in capitals does not match. The second
  // names both a notice and a decision, and the notice wins because it is tried first.
  const pages = [
    'SOCIETATEA NIMIC - S.R.L. nu este un titlu',
    'Societatea ALFA  -  BETA - S.R.L.\nNOTIFICARE privind HOTĂRÂREA   NR. 5 din 03.04.2025\n\n\n(123456/12.03.2026)',
    '\nSocietatea GAMA – S.A.\nACT ADIȚIONAL nr. 7/1.2.2025 la actul constitutiv',
    'care continuă. Societatea DELTA - P.F.A. anunță lichidarea la 5.6.2025.',
  ];
  const told = parseAnnouncements(pages).map((one) => [
    one.firma,
    one.forma,
    one.tipAct,
    one.nrHotarare,
    one.dataAct,
    one.ref,
    one.page,
  ]);
  expect(told).toEqual([
    ['ALFA  -  BETA', 'S.R.L.', 'Notificare ORC', '5', '03.04.2025', '123456/12.03.2026', 2],
    ['GAMA', 'S.A.', 'Act adițional', '7', '1.2.2025', null, 3],
    ['DELTA', 'P.F.A.', 'Anunț', null, '5.6.2025', null, 4],
  ]);
  // Runs of blanks and empty lines shrink in the excerpt, though `firma` above keeps its double
  // blanks.
  expect(parseAnnouncements(pages)[0]?.excerpt).toBe(
    'Societatea ALFA - BETA - S.R.L.\nNOTIFICARE privind HOTĂRÂREA NR. 5 din 03.04.2025\n(123456/12.03.2026)',
  );
  expect(parseAnnouncements(['Niciun titlu'])).toEqual([]);
});
