/*
 * Checks classifyDeclaration on real files: each content is written to the test folder under a
 * random name and classified under the name an uploader would have given. The tables cover the
 * type and the header fields; the tests after them cover encodings, PDF forms, very large files
 * and refusals.
 */
import { randomUUID } from 'node:crypto';
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { auditFile } from '../../../../test/fixtures/auditFile.ts';
import { d300, d390, d394, pdfForm } from '../../../../test/fixtures/declarations.ts';
import { testFolder } from '../../../../test/setup/environment.ts';
import { classifyDeclaration } from './declarationClassifier.ts';

const march = auditFile().xml();
/**
 * An audit file with nothing but selection criteria, so the period cases cannot draw on other
 * fields.
 */
const header = (criteria: string) =>
  `<AuditFile><Header><SelectionCriteria>${criteria}</SelectionCriteria></Header></AuditFile>`;
const month = (year: number, number: number) => ({ year, month: number });

describe('the type', () => {
  // Names count only as whole elements: comments, text and 'deconturi' do not. A known element may
  // sit inside an unknown one, and later elements of other forms change nothing. In the row with
  // 16,384 spaces, declaratie300 begins behind the part that is read, so the type is null.
  it.each([
    ['SAF-T', march],
    ['SAF-T', march.replace(/<(\/?)(?=[A-Z])/g, '<$1nsSAFT:')],
    ['SAF-T', '<x:raport xmlns:x="mfp:anaf:dgti:d406t:declaratie:v1"/>'],
    ['SAF-T', '<saft/>'],
    ['D300', d300()],
    ['D300', '<?xml version="1.0"?>\n<!-- declaratie394 --><Decont an="2025"/>'],
    ['D394', d394()],
    ['D394', d394().replace('<rezumat1', '<decont/><AuditFile/><rezumat1')],
    ['D390', d390()],
    ['D390', `<plic><declaratie390 an="2025"/></plic>`],
    [null, '<raport><text>decont de TVA, declaratie394</text><deconturi/></raport>'],
    [null, `<raport>${' '.repeat(16_384)}<declaratie300/></raport>`],
    [null, ''],
  ])('is %s', async (tip, xml) => {
    expect((await classify(xml)).tip).toBe(tip);
  });
});

describe('company, period and name', () => {
  // The prefix RO goes, leading zeros stay. The month is that of the period's end: January to
  // March gives 3. With only PeriodStart it is the start's 4, but with only SelectionStartDate it
  // is null.
  it.each([
    [
      d394({ cui: 'RO0012345674', luna: 7 }),
      { cui: '0012345674', luna: 7, an: 2025, denumire: 'Exemplu & Fiii SRL' },
    ],
    [
      d390({
        cui: undefined,
        an: undefined,
        root: { cui: undefined, cui_piF: '99', an: undefined, an_r: 2024 },
      }),
      { cui: '99', an: 2024 },
    ],
    [
      d300({ root: { den: undefined, den_decl: 'X SRL' } }),
      { denumire: 'X SRL', periodStart: null, periodEnd: null },
    ],
    [
      auditFile({ start_date: '2025-01-01', company_name: 'Exemplu & Fiii SRL' }).xml(),
      {
        cui: '12345674',
        luna: 3,
        an: 2025,
        periodStart: month(2025, 1),
        periodEnd: month(2025, 3),
        denumire: 'Exemplu & Fiii SRL',
      },
    ],
    [auditFile({ cui: 'RO 12345674' }).xml(), { cui: '12345674' }],
    [header('<SelectionStartDate>2025-04-01</SelectionStartDate>'), { luna: null, an: 2025, cui: null }],
    [
      header(
        '<PeriodStart>4</PeriodStart><PeriodStartYear>2025</PeriodStartYear><PeriodEnd>6</PeriodEnd><PeriodEndYear>2025</PeriodEndYear>',
      ),
      { luna: 6, an: 2025, periodStart: month(2025, 4), periodEnd: month(2025, 6) },
    ],
    [
      header('<PeriodStart>4</PeriodStart><PeriodStartYear>2025</PeriodStartYear>'),
      { luna: 4, an: 2025, periodEnd: null },
    ],
    ['<AuditFile><HeaderComment> L </HeaderComment></AuditFile>', { header_comment: 'L' }],
    [`<AuditFile><Header><HeaderComment>${' '.repeat(17_000)}`, { tip: 'SAF-T', header_comment: null }],
    ['<raport cui="5" an="2025"/>', { tip: null, cui: '5', an: 2025, luna: null, denumire: null }],
  ])('are read from the first page', async (xml, expected) => {
    // Compares only the fields a row names, so each row lists just what it is about.
    expect(await classify(xml)).toMatchObject(expected);
  });
});

it('reads every encoding, PDF forms, and the text as often as it is asked for', async () => {
  // Swapping the bytes turns the little-endian text and its byte order mark into big-endian.
  const utf16 = Buffer.from(`\ufeff${d394()}`, 'utf16le').swap16();
  // The mixed-case extensions must be recognised, and the name must come back as it was given.
  for (const [content, name] of [
    [utf16, 'd394.XML'],
    [pdfForm(utf16), 'd394.Pdf'],
  ] as const) {
    const classified = await classify(content, name);
    expect(classified).toMatchObject({ tip: 'D394', originalName: name });
    let text = '';
    // Classifying has already read the beginning; this pass must still deliver the text from its
    // first character, without the byte order mark.
    for await (const piece of classified.xmlContent) text += piece;
    expect(text).toBe(d394());
  }
});

it('reads no more than the beginning of a file, whatever its size', async () => {
  const path = saved(march);
  // Lengthens the file with zero bytes to 3 GB, more than one JavaScript string can hold, so
  // reading it whole would fail.
  truncateSync(path, 3_000_000_000);
  expect((await classifyDeclaration(path, 'd406.xml')).tip).toBe('SAF-T');
});

// The first is refused by its extension alone, the second because its content is no PDF.
it.each([
  ['tabel.csv', 'Format neacceptat: tabel.csv'],
  ['d394.pdf', 'Fișierul d394.pdf nu este un PDF valid'],
])('refuses %s', async (name, message) => {
  await expect(classify('text', name)).rejects.toThrow(message);
});

function classify(content: string | Uint8Array, name = 'fisier.xml') {
  return classifyDeclaration(saved(content), name);
}

/**
 * The path has no extension, so the format can only come from the name passed along.
 */
function saved(content: string | Uint8Array): string {
  const path = join(testFolder, randomUUID());
  writeFileSync(path, content);
  return path;
}
