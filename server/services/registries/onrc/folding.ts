/**
 * Texts that are written in many ways, brought to one. The register's tables compare without regard to case and
 * marks (ș, ş and s alike), so what is compared in the database needs no folding but that of blanks and punctuation.
 */

const letters: Record<string, string> = { ă: 'a', â: 'a', î: 'i', ș: 's', ş: 's', ț: 't', ţ: 't' };

export function normRoJs(text: string | null | undefined): string {
  return (text ?? '').toLowerCase().replace(/[ăâîșşțţ]/g, (letter) => letters[letter] ?? letter);
}

export function normNameJs(text: string | null | undefined): string {
  return normRoJs(text).replace(/[\s\-_.]+/g, '');
}

/** The same of a column; its other half is the table's collation. */
export function normNameSql(column: string): string {
  return `REPLACE(REPLACE(REPLACE(REPLACE(${column}, ' ', ''), '-', ''), '_', ''), '.', '')`;
}

/** Middle initials stay: with and without them are two persons. */
export function normPersonName(text: string | null | undefined): string {
  return (text ?? '')
    .toUpperCase()
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[.,\-_/()\s]+/g, ' ')
    .trim();
}

/** The register adds a time of day to some birth dates of a person and not to others. */
export function dobDateOnly(text: string | null | undefined): string {
  return (text ?? '').trim().split(' ')[0] ?? '';
}

/** Digits alone, without "RO". Firms without a code carry "0", which is none. */
export function cuiDigits(code: string | number | null | undefined): string {
  const digits = String(code ?? '')
    .trim()
    .replace(/^RO/i, '')
    .replace(/\D/g, '');
  return /[1-9]/.test(digits) ? digits : '';
}

/**
 * Every word of three letters or more as a required beginning; null when there is none. The legal form is asked for
 * only when it stands alone: many firms are registered as "S.R.L.", which has no such word.
 */
export function buildFulltextQuery(term: string): string | null {
  const words = term
    // What the index reads as no letter can be an operator of the query, or break it.
    .split(/[^\p{L}\p{M}\p{N}_]+/u)
    .filter((word) => word.length >= 3);
  const names = words.filter((word) => !/^srl$/i.test(word));
  const asked = names.length > 0 ? names : words;
  return asked.length === 0 ? null : asked.map((word) => `+${word}*`).join(' ');
}

/** For LIKE: what stands for itself. */
export function literally(text: string): string {
  return text.replace(/[\\%_]/g, '\\$&');
}
