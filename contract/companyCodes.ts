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

/** Some accounting programs pad codes with "00"; a single leading zero belongs to the code. */
function withoutPadding(code: string): string {
  return /^00\d/.test(code) ? code.replace(/^0+/, '') : code;
}
