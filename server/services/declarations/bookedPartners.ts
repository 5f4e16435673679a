import { normCif, numberOfCode } from '../../../contract/companyCodes.ts';
import { isRomanian, type Books, type InvoiceKind } from '../books/index.ts';
import { isFromUnion } from './d390Generator.ts';

/** How an import names and numbers its partners, for whoever looks for them in a declaration. */
export async function partnersOf(books: Books, kind: InvoiceKind) {
  const identityOf = await books[kind === 'sales' ? 'customers' : 'suppliers'].identities();
  return (partner: string) => {
    const identity = identityOf(partner);
    const { written, country, number, name } = identity;
    return {
      cif: isRomanian(identity) ? number : country + number,
      /** His codes as the import writes them. */
      written,
      country,
      partener: name || partner || unknownPartner,
      isFromUnion: () => isFromUnion(country),
      isRomanian: () => isRomanian(identity),
      /** Whether one of his codes is among these, as `normCif` has them. */
      isNamedIn: (codes: ReadonlySet<string>) =>
        written.some((code) => codes.has(normCif(numberOfCode(code)))),
    };
  };
}

export const unknownPartner = '(necunoscut)';
