/*
 * Checks what `sniffDeclarationFile` makes of files built in memory: XML of each declaration type,
 * the ways an audit file states its period, text encodings, and PDF forms with readable or
 * compressed XML. The fixtures supply whole documents, which the cases alter only where it
 * matters.
 */
import { describe, expect, it } from 'vitest';
import { auditFile, companyCode } from '../../../../../test/fixtures/auditFile.ts';
import { d300, d390, d394, pdfForm } from '../../../../../test/fixtures/declarations.ts';
import { sniffDeclarationFile } from './detection.ts';

const sniff = (name: string, ...content: BlobPart[]) => sniffDeclarationFile(new File(content, name));
const cif = companyCode(1_234_567);
const march = { cif, luna: 3, an: 2025 };
/**
 * Starts in January, yet the expected month is 3: a quarter goes by the month it ends in.
 */
const quarter = auditFile({ start_date: '2025-01-01', company_name: 'Pâine & Sare SRL' }).xml();
const saft = (inside: string) => `<AuditFile><Header>${inside}</Header></AuditFile>`;

describe('what a chosen file says of itself', () => {
  it.each([
    ['d406.xml', quarter, { ...march, tip: 'SAF-T', denumire: 'Pâine & Sare SRL' }],
    ['x.xml', d300({ cui: `RO${cif}` }), { ...march, tip: 'D300', denumire: 'Exemplu & Fiii SRL' }],
    ['x.xml', d394({ cui: `00${cif}`, luna: 11 }), { tip: 'D394', cif, luna: 11 }],
    [
      'x.xml',
      d390({ root: { cui: undefined, cui_piF: cif, an: undefined, an_r: 2024 } }),
      { tip: 'D390', cif, an: 2024 },
    ],
    ['x.xml', '<d:decont luna="3"/>', { tip: 'D300', luna: 3, an: 0 }],
    ['x.xml', '<!-- <decont/> --><declaratie394 an="2025"><decont/></declaratie394>', { tip: 'D394' }],
    ['x.xml', '<root xmlns:n="mfp:anaf:dgti:d406:declaratie:v1"/>', { tip: 'SAF-T' }],
    ['D300.xml', '<factura/>', { tip: '', cif: '', denumire: '' }],
  ])('%s %#', async (name, content, expected) => {
    // Only the fields named in a case are compared. The cases show that prefixes and leading zeros
    // leave the company code, that a commented or nested `decont` does not decide the type, and
    // that the name of an XML file counts for nothing.
    expect(await sniff(name, content)).toMatchObject(expected);
  });

  // The last month of the period counts: April to June gives 6. With the end missing the start
  // month 4 stands in, while a start date alone gives the year and leaves the month 0.
  it.each([
    ['<SelectionStartDate>2025-02-01</SelectionStartDate>', { luna: 0, an: 2025 }],
    [
      '<PeriodStart>4</PeriodStart><PeriodStartYear>2025</PeriodStartYear><PeriodEnd>6</PeriodEnd><PeriodEndYear>2025</PeriodEndYear>',
      { luna: 6, an: 2025 },
    ],
    ['<PeriodStart>4</PeriodStart><PeriodStartYear>2025</PeriodStartYear>', { luna: 4, an: 2025 }],
  ])('the period of an audit file %#', async (header, expected) => {
    expect(await sniff('x.xml', saft(header))).toMatchObject(expected);
  });

  it('reads both orders of UTF-16 by their mark, and no more than the head of a file', async () => {
    const little = Buffer.from(`\ufeff${quarter}`, 'utf16le');
    expect(await sniff('x.xml', little)).toMatchObject({ tip: 'SAF-T', denumire: 'Pâine & Sare SRL' });
    // `swap16` works in place, so it is given a copy.
    expect(await sniff('x.xml', Buffer.from(little).swap16())).toMatchObject({ tip: 'SAF-T', cif });
    // The blanks fill the 65,536 bytes that are read, so the audit file after them goes unseen.
    expect(await sniff('x.xml', ' '.repeat(65_536), quarter)).toMatchObject({ tip: '' });
  });

  // Numbers count only when no letter or digit adjoins them: the underscore in '394_semnat' is
  // fine, but the 394 inside '13945' is not a match.
  it.each([
    ['Decont_martie.pdf', 'D300'],
    ['ACME-saft-2025.PDF', 'SAF-T'],
    ['formular_d390.pdf', 'D390'],
    ['394_semnat.pdf', 'D394'],
    ['factura_13945.pdf', ''],
  ])('goes by the name of a form whose XML is compressed: %s', async (name, tip) => {
    // Compared in full, since a name may yield the type and nothing else.
    expect(await sniff(name, pdfForm('<x/>'))).toEqual({ tip, cif: '', luna: 0, an: 0, denumire: '' });
  });

  it('reads a form whose XML is not compressed', async () => {
    const form = pdfForm({ content: d394(), packed: 'stored' });
    // The name says nothing here, so the type can only come from the XML inside.
    expect(await sniff('document.pdf', form)).toMatchObject({ ...march, tip: 'D394' });
  });
});
