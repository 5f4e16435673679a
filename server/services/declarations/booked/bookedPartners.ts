import {
  cleanCui,
  extractCnp,
  extractValidRoCui,
  normCif,
  numberOfCode,
  unionCountries,
} from '../../../../contract/companyCodes.ts';
import { isRomanian, type Books, type InvoiceKind, type PartnerIdentity } from '../../books/index.ts';

/** How an import names and numbers its partners, for whoever looks for them in a declaration. */
export async function partnersOf(books: Books, kind: InvoiceKind) {
  const identityOf = await books[kind === 'sales' ? 'customers' : 'suppliers'].identities();
  return (partner: string) => {
    const identity = identityOf(partner);
    const { written, country, number, name } = identity;
    const codeIn = (one: string) => normCif(numberOfCode(one));
    return {
      cif: isRomanian(identity) ? number : country + number,
      country,
      partener: name || partner || unknownPartner,
      isFromUnion: () => isFromUnion(country),
      isRomanian: () => isRomanian(identity),
      /** Each of his codes once, as `normCif` has them. */
      codes: () => [...new Set(written.map(codeIn))],
      /** Whether one of them is among these. */
      isNamedIn: (codes: ReadonlySet<string>) => written.some((one) => codes.has(codeIn(one))),
      filedCode: () => filedCode(identity, kind),
    };
  };
}

/** Tells the codes of Romanian companies among them; "" of all others. */
export async function companyCodes(books: Books, kind: InvoiceKind): Promise<(partner: string) => string> {
  const partnerOf = await partnersOf(books, kind);
  // Whoever asks line by line asks for the same ones.
  const known = new Map<string, string>();
  return (partner) => {
    let code = known.get(partner);
    if (code === undefined) {
      const filed = partnerOf(partner).filedCode();
      known.set(partner, (code = filed?.of === 'company' ? filed.code : ''));
    }
    return code;
  };
}

export const unknownPartner = '(necunoscut)';

/** Trade with the other member states, by the country as `countryCode` has it. */
export function isFromUnion(country: string): boolean {
  return country !== 'RO' && unionCountries.includes(country);
}

/** By what a partner is known outside the import. */
export interface FiledCode {
  /** Of a Romanian company, of a person, or of a firm abroad. */
  of: 'company' | 'person' | 'abroad';
  code: string;
}

/**
 * The first of a partner's codes that can be a company's or a person's; null where there is none: programs number such
 * partners by themselves, and those numbers are nobody's outside.
 */
function filedCode(identity: PartnerIdentity, kind: InvoiceKind): FiledCode | null {
  const written = identity.written.map((code) => code.toUpperCase().replace(/[\s.-]/g, ''));
  const isMarked = written.some((code) => /^0[3-9]/.test(code));
  // Firms from abroad may be registered here, but then a code must say so.
  const isForeign = !isRomanian(identity) || written.some((code) => /^0[12][A-Z]{2}/.test(code));
  const company = written
    .filter((code) => !isMarked && (!isForeign || /^(00|(0[12])?RO)\d/.test(code)))
    .find((code) => extractValidRoCui(code));
  if (company) return { of: 'company', code: cleanCui(extractValidRoCui(company)) };
  const person = written.find((code) => extractCnp(code));
  if (person) return { of: 'person', code: extractCnp(person) ?? '' };
  // Behind 05 and 06 stand persons from abroad: whoever sells to them numbers them by himself.
  const isGuest = kind === 'sales' && written.some((code) => /^0[56]/.test(code));
  if (isGuest || isRomanian(identity)) return null;
  const abroad = written.map(numberAbroad(identity.country)).find(Boolean);
  return abroad ? { of: 'abroad', code: abroad } : null;
}

/** A code from abroad without the kind of partner and the country before it; the Swiss are part of theirs. */
const numberAbroad = (country: string) => (code: string) => {
  const bare = code.replace(/^\d{1,2}(?=[A-Z])/, '');
  const letters = [country, country === 'EL' ? 'GR' : country].find((one) => bare.startsWith(one));
  const number = letters && bare.slice(letters.length);
  if (number && /\d/.test(number)) return (country === 'CH' ? bare : number).slice(0, 50);
  return /^(?!0[3-9])\d{8,13}$/.test(code) ? code : null;
};
