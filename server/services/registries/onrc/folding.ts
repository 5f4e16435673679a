import { cleanCui, digitsOfCode } from '../../../../contract/companyCodes.ts';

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
  const digits = digitsOfCode(code);
  return /[1-9]/.test(digits) ? digits : '';
}

/** A code as it is written, and as the register has it when it was copied from a file that pads codes with zeros. */
export function withoutZeros(cui: string): [string, string] {
  return [cui, cleanCui(cui)];
}

/** What people write before the name of a company ("S.C.", "Societatea comercială"); the registers leave it out. */
export function withoutPrefix(name: string): string {
  return name.trim().replace(companyPrefix, '');
}

const companyPrefix =
  /^(?:s\.?\s*c\.?\s+|s\.?\s*c\.(?=[\p{L}\d]{2})|societatea(?:\s+comercial[aă])?\s+)(?=\S)/iu;

/** All that a firm of this name can be registered as: "Trans SRL" also as "TRANS S.R.L.", and "Trans" with any form. */
export function nameForms(name: string): string[] {
  const typed = withoutPrefix(name).replace(/\s+/g, ' ');
  const bare = withoutLegalForm(typed);
  const forms = ['SRL', 'S.R.L.', 'SRL-D', 'S.R.L.-D.', 'SA', 'S.A.', 'SNC', 'S.N.C.', 'PFA'];
  return [...new Set([typed, bare, ...forms.map((form) => `${bare} ${form}`)])];
}

export function withoutLegalForm(name: string): string {
  return name
    .trim()
    .replace(
      /\s+(s\.?\s?r\.?\s?l\.?(\s?-?\s?d\.?)?|s\.?\s?a\.?|s\.?\s?n\.?\s?c\.?|p\.?\s?f\.?\s?a\.?)$/i,
      '',
    );
}

/** A name as it is typed, without what differs from one writer to the next; `normNameSql` brings the names there. */
export function phraseOf(term: string): string {
  return normNameJs(withoutPrefix(term).replace(/["„”“«»,]/g, '')) || term.trim();
}

/** Names are registered with these as "SRL", as "S.R.L." and in full, so nobody is found by them. */
const legalForm = /^(srl|snc|scs|sca|pfa)$/i;

/** The words by which a name is looked for: the first ten of three letters or more, as the full-text indexes hold them. */
export function nameWords(term: string): string[] {
  return (
    withoutPrefix(term)
      // What the index reads as no letter can be an operator of the query, or break it.
      .split(/[^\p{L}\p{M}\p{N}_]+/u)
      .filter((word) => word.length >= 3 && !legalForm.test(word))
      .slice(0, 10)
  );
}

/** Each word as a required beginning; null when there is none. */
export function buildFulltextQuery(term: string): string | null {
  return requiredWords(nameWords(term));
}

export function requiredWords(words: string[]): string | null {
  return words.length === 0 ? null : words.map((word) => `+${word}*`).join(' ');
}
