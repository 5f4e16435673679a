import type { BulkEntry } from '../../../../../contract/bulkCheck.ts';
import { countryOfCode, typedCui } from '../../../../../contract/companyCodes.ts';

/** The codes of a list, one a line; a date may follow after a comma, a semicolon or a tab. */
export function parseBulkEntries(text: string): BulkEntry[] {
  return entriesIn(text).map(({ cui, date }) => ({ cui, data: parseEntryDate(date) }));
}

/** Dates written otherwise, "31.12.2025", by which nobody is checked. */
export function unreadDates(text: string): string[] {
  return entriesIn(text).flatMap(({ date }) =>
    /^\d+\D\d+\D\d+$/.test(date) && !parseEntryDate(date) ? date : [],
  );
}

function entriesIn(text: string): { cui: string; date: string }[] {
  return text.split('\n').flatMap((line) => {
    const [code = '', date = ''] = line.trim().split(/[,;\t]/);
    // Of a code from abroad the answer says that it is none here.
    const cui = typedCui(code) ?? (countryOfCode(code) && code.trim());
    return cui === null ? [] : { cui, date: date.trim() };
  });
}

/** Null for what is no date: the company is then checked as of today. */
function parseEntryDate(text: string): string | null {
  if (/^\d{4}-\d\d-\d\d$/.test(text)) return text;
  const [, day, month, year] = /^(\d\d)[-/](\d\d)[-/](\d{4})$/.exec(text) ?? [];
  return year ? `${year}-${month}-${day}` : null;
}

/** The code that reads workbooks is fetched with the first one, and an update of the application takes it away. */
export class NoWorkbookReader extends Error {}

/** The list in a text or in the first two columns of a workbook; null for other files. */
export async function readBulkListFile(file: File): Promise<string | null> {
  const kind = file.name.split('.').at(-1)?.toLowerCase() ?? '';
  if (['txt', 'csv'].includes(kind)) return file.text();
  if (!['xlsx', 'xls'].includes(kind)) return null;
  const { read, utils } = await import('@e965/xlsx').catch(() => {
    throw new NoWorkbookReader();
  });
  const { Sheets, SheetNames } = read(await file.arrayBuffer(), { cellDates: true, UTC: true });
  const sheet = Sheets[SheetNames[0] ?? ''];
  const rows = sheet ? utils.sheet_to_json<unknown[]>(sheet, { header: 1, raw: true, UTC: true }) : [];
  return rows
    .map(([code, date]) => [cellText(code), cellText(date)])
    .filter(([code]) => code)
    .map((cells) => cells.filter(Boolean).join(','))
    .join('\n');
}

function cellText(cell: unknown): string {
  if (cell instanceof Date) return cell.toISOString().slice(0, 10);
  return typeof cell === 'string' || typeof cell === 'number' ? String(cell).trim() : '';
}
