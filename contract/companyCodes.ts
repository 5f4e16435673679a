/**
 * The forms of a company code (CUI). Each has its place; none is "the" normal form:
 * two codes name the same company when their canonical forms are equal.
 */

/** As an import stores it: padding zeros gone, a prefix "RO" kept. */
export function cleanCompanyCui(code: string): string {
  return withoutPadding(code.trim());
}

/** For comparing and for the user's firms: without "RO" and without padding zeros. */
export function cuiCanonic(code: string | null | undefined): string {
  return withoutPadding((code ?? '').replace(/^\s*RO/i, '').trim());
}

/** For telling a user's firms apart: however many zeros stand before a code, it is one firm's. */
export function firmCode(code: string | null | undefined): string {
  return cuiCanonic(code).replace(/^0+(?=\d)/, '');
}

/**
 * For comparing partners of any country: the letters of a foreign code stay, blanks, padding zeros, "RO" and
 * the kind of partner before a country ("01IE...") go.
 */
export function canon(code: string): string {
  return code
    .toUpperCase()
    .replace(/\s/g, '')
    .replace(/^\d{1,2}(?=[A-Z]{2}\d)/, '')
    .replace(/^RO(?=\d)/, '')
    .replace(/^0+(?=\d)/, '');
}

/** Some accounting programs pad codes with "00"; a single leading zero belongs to the code. */
function withoutPadding(code: string): string {
  return /^00\d/.test(code) ? code.replace(/^0+/, '') : code;
}

/** The member states, Greece as EL, and Northern Ireland, which trades goods as one. */
export const unionCountries: readonly string[] =
  'AT BE BG CY CZ DE DK EE EL ES FI FR HR HU IE IT LT LU LV MT NL PL PT RO SE SI SK XI'.split(' ');

/**
 * The country that a partner's code names: by the letters of a VAT number, or behind the kind of partner as audit files
 * write it ("01BG123456789", "02US98765"). Null where it names none: the letters of identity cards and firms are none.
 */
export function countryOfCode(code: string | null | undefined): string | null {
  const text = compact(code);
  const [, behindKind] = /^0\d([A-Z]{2})(?=[A-Z]*\d)/.exec(text) ?? [];
  if (behindKind) return countryCode(behindKind);
  if (/^RO\d{2,10}$/.test(text)) return 'RO';
  const [, letters = ''] = /^([A-Z]{2})[A-Z\d]{8,}$/.exec(text) ?? [];
  return unionCountries.includes(countryCode(letters)) && /\d{5}/.test(text) ? countryCode(letters) : null;
}

/** Two letters; Greece is EL for tax authorities. */
export function countryCode(country: string | null | undefined): string {
  const code = (country ?? '').trim().toUpperCase();
  return code === 'GR' ? 'EL' : code;
}

/** A partner's code without its kind and the letters of his country. */
export function numberOfCode(code: string | null | undefined): string {
  const text = compact(code);
  const bare = text.replace(/^0\d(?=[A-Z]{2})/, '');
  if (bare !== text || countryOfCode(text) !== null) return bare.slice(2);
  // Behind the kind stand a company's digits, or those of a person.
  return text.replace(/^00(?=\d)|^0[3-9](?=[1-9]\d{12}$)/, '');
}

/** A partner's code as people write it: digits at home, elsewhere behind the letters of the country. */
export function plainCode(code: string | null | undefined): string {
  const country = countryOfCode(code) ?? 'RO';
  return country === 'RO' ? numberOfCode(code) : country + numberOfCode(code);
}

const compact = (code: string | null | undefined) => (code ?? '').toUpperCase().replace(/[\s.-]/g, '');

/**
 * The code in a partner's identifier: digits without "RO" and padding; null for a foreign number or another length. Behind
 * 03 to 09 stand persons and numbers of a program's own, of which one in ten looks like a company's code.
 */
export function extractCui(raw: string | null | undefined): string | null {
  const [, digits = ''] = /^(?!0[3-9])(?:0\d(?=RO))?(?:RO)?(\d+)$/.exec(compact(raw)) ?? [];
  const code = withoutPadding(digits);
  return hasCodeLength(code) ? code : null;
}

/** Whether a partner's identifier is a firm's own: files write "RO", "0" or "00" before it, or "00RO". */
export function isSameFirm(partner: string | null | undefined, firm: string | null | undefined): boolean {
  const codeOf = (written: string | null | undefined) => firmCode(extractCui(written) ?? written);
  return codeOf(partner) !== '' && codeOf(partner) === codeOf(firm);
}

/** The digits of a Romanian company's code, however people write it ("CUI: RO 12.345"); none of another country's number. */
export function digitsOfCode(code: string | number | null | undefined): string {
  const text = String(code ?? '');
  return isForeign(text) ? '' : text.replace(/\D/g, '');
}

/** The code that somebody typed or sent, without padding; null for another country's number or another length. */
export function typedCui(text: string | null | undefined): string | null {
  const code = withoutPadding(digitsOfCode(text));
  return hasCodeLength(code) ? code : null;
}

/** As registers and the gazette number companies: digits that begin with no zero; empty where there are none. */
export function cleanCui(code: string | number | null | undefined): string {
  return digitsOfCode(code).replace(/^0+/, '');
}

/**
 * For finding the partners of a declaration in the books, when either may leave out the letters of a country: all digits
 * but leading zeros. Zeros alone stay. Only for joining: what it returns is nobody's code.
 */
export function normCif(cif: string | null | undefined): string {
  const digits = (cif ?? '').replace(/\D/g, '');
  return digits.replace(/^0+/, '') || digits;
}

/** As the comparison with the books shows a partner's code; those that programs give to partners without one are none. */
export function dispCif(cif: string): string {
  const code = cif.trim();
  if (/^[a-z]\d/i.test(code) || code.replace(/\D/g, '').length < 2) return '';
  const [, country = '', digits] = /^([a-z]{2})?\s*0*(\d+)/i.exec(code) ?? [];
  if (digits) return country.toUpperCase() + digits;
  return countryOfCode(code) === null ? code.replace(/\D/g, '') : plainCode(code);
}

/** Up to four letters stand before the digits of a foreign VAT number ("ATU33182073", "FRXX999999999"). */
function isForeign(code: string): boolean {
  return /^(?:0\d)?(?!RO|CUI|CIF|CF|COD)[A-Z]{2,4}\d/.test(compact(code));
}

/** Whether the last digit is the check digit of those before it. */
export function isValidRoCui(cui: string | null | undefined): boolean {
  const digits = digitsOfCode(cui);
  // Zeros alone satisfy the rule and stand for nobody.
  if (!hasCodeLength(digits) || Number(digits) === 0) return false;
  const body = digits.slice(0, -1).padStart(9, '0');
  const sum = checkWeights.reduce((total, weight, place) => total + weight * Number(body[place]), 0);
  return ((sum * 10) % 11) % 10 === Number(digits.at(-1));
}

/** A code to ask outside registers about: private persons and cash customers have internal ones, which are none. */
export function extractValidRoCui(raw: string | null | undefined): string | null {
  const cui = extractCui(raw);
  return isValidRoCui(cui) ? cui : null;
}

const checkWeights = [7, 5, 3, 2, 1, 7, 5, 3, 2];

/** The personal code in a partner's identifier, whatever kind of partner stands before it; null where it is nobody's. */
export function extractCnp(raw: string | null | undefined): string | null {
  const [, code = '', month, day] = /^(?:0[03-9])?([1-9]\d\d(\d\d)(\d\d)\d{6})$/.exec(compact(raw)) ?? [];
  // Those of foreigners who live here, which begin with 9, hold no day of birth.
  const isBorn = code.startsWith('9') || isDay(Number(month), Number(day));
  const sum = personalWeights.reduce((total, weight, place) => total + weight * Number(code[place]), 0);
  const check = sum % 11 === 10 ? 1 : sum % 11;
  return code && isBorn && check === Number(code[12]) ? code : null;
}

const personalWeights = [2, 7, 9, 1, 4, 6, 3, 5, 8, 2, 7, 9];

function isDay(month: number, day: number): boolean {
  return month >= 1 && month <= 12 && day >= 1 && day <= new Date(Date.UTC(2024, month, 0)).getUTCDate();
}

function hasCodeLength(digits: string): boolean {
  return digits.length >= 2 && digits.length <= 10;
}
