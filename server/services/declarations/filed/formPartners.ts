import { countyIn } from '../../../../contract/d394Form.ts';
import type { Books, InvoiceKind } from '../../books/index.ts';
import { partnerTexts } from '../../books/partners.ts';
import { partnersOf, unknownPartner, type FiledCode } from '../booked/bookedPartners.ts';

/** A partner as a D394 names him. */
export interface FormPartner {
  /** The same for all his records. */
  id: string;
  name: string;
  filed: FiledCode | null;
  isRomanian: boolean;
  isFromUnion: boolean;
  /** Where he lives, as far as his address tells: a country, and the number of a county. */
  taraP?: string;
  judP?: string;
}

/** By the code by which the import names him. */
export async function formPartnersOf(
  books: Books,
  kind: InvoiceKind,
): Promise<(partner: string) => FormPartner> {
  const partnerOf = await partnersOf(books, kind);
  const [people, nobody] =
    kind === 'sales'
      ? (['customers', 'Client neidentificat'] as const)
      : (['suppliers', 'Furnizor neidentificat'] as const);
  const regions = await partnerTexts(books.importId, people, 'address_region');
  const known = new Map<string, FormPartner>();
  return (partner) => {
    let found = known.get(partner);
    if (!found) {
      const { partener, country, filedCode, isRomanian, isFromUnion } = partnerOf(partner);
      const [filed, isHere] = [filedCode(), isRomanian()];
      const name = partener === unknownPartner ? nobody : partener;
      const county = isHere ? countyIn(regions.get(partner)) : undefined;
      found = {
        id: filed?.code ?? name,
        name,
        filed,
        isRomanian: isHere,
        isFromUnion: isFromUnion(),
        taraP: isoCountry(country || (county ? 'RO' : '')),
        judP: county?.judP,
      };
      known.set(partner, found);
    }
    return found;
  };
}

/** A country as ISO 3166 has it, where Greece is GR; undefined for whatever else is written. */
export function isoCountry(country: string): string | undefined {
  const letters = country.trim().toUpperCase();
  const code = { EL: 'GR', XI: 'GB', UK: 'GB' }[letters] ?? letters;
  return /^[A-Z]{2}$/.test(code) && regionNames.of(code) !== undefined ? code : undefined;
}

const regionNames = new Intl.DisplayNames('ro', { type: 'region', fallback: 'none' });
