import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';

/** The name of a download: prefix, company and period, without the parts that are missing. */
export function buildFilename(prefix: string, row: NamedRow, extension: string): string {
  const parts = [prefix, safeName(row.company_name) || safeName(row.cui), formatPeriod(row)];
  return `${parts.filter((part) => part !== '').join('_')}.${extension}`;
}

/** What names a download: an import's or a declaration's row. */
export interface NamedRow {
  company_name?: string | null;
  cui?: string | null;
  period_start?: number | null;
  period_start_year?: number | null;
  period_end?: number | null;
  period_end_year?: number | null;
  luna?: number | null;
  an?: number | null;
}

/** "04_2025", "01_2025-03_2025", or nothing. */
export function formatPeriod(row: NamedRow): string {
  const { period_start, period_start_year, period_end, period_end_year, luna, an } = row;
  if (period_start && period_start_year && period_end && period_end_year) {
    const start = monthOfYear(period_start, period_start_year);
    const end = monthOfYear(period_end, period_end_year);
    return start === end ? start : `${start}-${end}`;
  }
  return luna && an ? monthOfYear(luna, an) : '';
}

/** A text fit for a file name: Romanian letters stay, others lose their accents. */
export function safeName(text: string | null | undefined): string {
  return decodeXmlReferences(text ?? '')
    .normalize('NFC')
    .replace(/[^\x20-\x7eăâîșțĂÂÎȘȚ]/g, (letter) => foreignLetters[letter] ?? letter.normalize('NFD'))
    .replace(/[^A-Za-z0-9ăâîșțĂÂÎȘȚ _-]/g, '')
    .replace(/ +/g, '_')
    .slice(0, 60);
}

/** Older programs write ș and ț with a cedilla; the others are no letter with a mark. */
const foreignLetters: Record<string, string> = {
  ş: 'ș',
  ţ: 'ț',
  Ş: 'Ș',
  Ţ: 'Ț',
  ß: 'ss',
  ł: 'l',
  Ł: 'L',
  ø: 'o',
  Ø: 'O',
  đ: 'd',
  Đ: 'D',
  æ: 'ae',
  Æ: 'AE',
  œ: 'oe',
  Œ: 'OE',
};

function monthOfYear(month: number, year: number): string {
  return `${String(month).padStart(2, '0')}_${year}`;
}
