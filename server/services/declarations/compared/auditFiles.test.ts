/*
 * Checks which audit files fit a declaration, and in which order, over one table of files that
 * differ in months, company, kind or content. The same choice is then made from no more than the
 * start of a generated file.
 */
import { expect, it } from 'vitest';
import { auditFile } from '../../../../test/fixtures/auditFile.ts';
import { readDeclarationHead } from '../../../../contract/declarationHead.ts';
import { auditFilesFor, unreadAuditFile } from './auditFiles.ts';

const cui = 'RO12345674';
const months = (first: number, last = first) => ({
  period_start: first,
  period_start_year: 2025,
  period_end: last,
  period_end_year: 2025,
});
const books = {
  cui,
  header_comment: 'L',
  segment_index: 1,
  total_segments: 1,
  tax_accounting_basis: 'A',
  missing_sections: '',
  total_journal_entries: 9,
};
/**
 * Number 3 writes the company code with zeros and no prefix, yet has to match. Numbers 10 and 9
 * stand out of order, so the expected order comes from sorting and not from the table.
 */
const files = [
  { id: 1, ...books, ...months(10, 12), header_comment: 'T' },
  { id: 2, ...books, ...months(12) },
  { id: 3, ...books, ...months(12), cui: '0012345674' },
  { id: 4, ...books, ...months(12), header_comment: 'C' },
  { id: 5, ...books, ...months(1, 12), header_comment: 'A' },
  { id: 6, ...books, ...months(12), cui: '57120345' },
  { id: 7, ...books, ...months(12), tax_accounting_basis: 'BANK' },
  { id: 8, ...books, ...months(12), missing_sections: 'SourceDocuments' },
  { id: 10, ...books, ...months(12), total_segments: 2 },
  { id: 9, ...books, ...months(9), header_comment: 'NL', total_journal_entries: 0 },
];

// Files of one month span 0 further months and go by falling id; number 1 spans 2 (12 - 10) and
// follows them.
it.each([
  ['a month: its own books, the newest first, then the quarter', { tip: 'D394', luna: 12 }, [3, 2, 1]],
  ['a return of VAT needs the journal alone', { tip: 'D300', luna: 12 }, [8, 3, 2, 1]],
  ['a quarter', { tip: 'D394', luna: 12, tip_D394: 'T' }, [1]],
  ['two months of it, after purchases from the Union', { tip: 'D394', luna: 11, tip_D394: 'T' }, [1]],
  ['a non-resident has invoices', { tip: 'D394', luna: 9 }, [9]],
  ['but no journal', { tip: 'D300', luna: 9 }, []],
  ['a month in the middle of a quarter', { tip: 'D390', luna: 11 }, [1]],
  ['a D390 that names its year alone', { tip: 'D390', luna: null }, [9, 3, 2, 1]],
])('%s', (_name, declaration, ids) => {
  const found = auditFilesFor({ cui: '12345674', an: 2025, ...declaration }, files);
  expect(found.map(({ id }) => id)).toEqual(ids);
});

it('knows the kind of a file from its first page', () => {
  const found = [{}, { header_comment: 'A' }, { total_segments: 2 }].map((header) => {
    const file = auditFile(header);
    const head = readDeclarationHead(file.xml().slice(0, 5000));
    return auditFilesFor({ tip: 'D394', cui: file.header.cui, luna: 3, an: 2025 }, [unreadAuditFile(head)])
      .length;
  });
  // The leading 1 proves that company and month fit, so each 0 comes from the one header field
  // changed.
  expect(found).toEqual([1, 0, 0]);
});
