import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import type { Books, InvoiceKind } from '../books/index.ts';
import { isFromUnion } from './d390Generator.ts';

/** How an import names and numbers its partners, for whoever looks for them in a declaration. */
export async function partnersOf(books: Books, kind: InvoiceKind) {
  const partners = kind === 'sales' ? books.customers : books.suppliers;
  const [names, countries] = await Promise.all([partners.names(), partners.countries()]);
  const [vatNumbers, codes] = await Promise.all([partners.vatNumbers(), partners.codes()]);
  return (partner: string) => {
    const written = [codes.get(partner), vatNumbers.get(partner), partner].flatMap((code) => code ?? []);
    const cif = withoutKind(vatNumbers.get(partner) ?? written[0] ?? '');
    const country = countries.get(partner) ?? '';
    return {
      cif,
      /** His codes as the import writes them, and his country as written. */
      written,
      country,
      partener: decodeXmlReferences(names.get(partner) ?? partner) || unknownPartner,
      isFromUnion: () => isFromUnion(country || cif.slice(0, 2)),
      /** One without a country counts as Romanian. */
      isRomanian: () => /^\s*(RO)?\s*$/i.test(country),
      /** Whether one of his codes is among these, as `normCif` has them. */
      isNamedIn: (codes: ReadonlySet<string>) =>
        written.some((code) => codes.has(normCif(withoutKind(code)))),
    };
  };
}

/** "01" and the like before a country's letters or a personal code say what kind of partner it is. */
function withoutKind(code: string): string {
  return code.trim().replace(/^\d+(?=[a-z]{2})|^\d\d(?=[1-8]\d{12}$)/i, '');
}

export const unknownPartner = '(necunoscut)';

/** For joining both sides: digits without leading zeros. Zeros alone stay. */
export function normCif(cif: string | null | undefined): string {
  return (cif ?? '').replace(/\D/g, '').replace(/^0+(?=.*[1-9])/, '');
}
