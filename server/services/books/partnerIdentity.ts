import {
  countryCode,
  countryOfCode,
  extractValidRoCui,
  numberOfCode,
} from '../../../contract/companyCodes.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { billingCountries } from './billingCountries.ts';
import { partnerTexts, type PartnerKind } from './partners.ts';

/** Who a partner is, as far as his record and the code by which documents name him tell. */
export interface PartnerIdentity {
  /** As shown; "" without one. */
  name: string;
  /** Two letters, Greece as EL; "" where nothing names one, as of partners at home. */
  country: string;
  /** His number there, without the kind of partner and the country's letters; "" without one. */
  number: string;
  /**
   * Two digits tell the kind of partner: 00 stands before a company's code, others before persons and foreigners. A person's
   * own code tells him, too.
   */
  isCompany: boolean;
  /** Marked by 00, or in files that name partners by codes of their own, known by a VAT number of this country. */
  isRomanianCompany: boolean;
  /** His codes as written: of his record, then the one by which documents name him. */
  written: string[];
}

/**
 * Programs leave partners without a balance out of their lists, so the code by which an invoice names them must do. The
 * letters of the VAT number tell the country, then those of that code, then the address, and that of his invoices last.
 */
export async function partnerIdentities(
  importId: number,
  kind: PartnerKind,
): Promise<(partner: string) => PartnerIdentity> {
  const texts = (column: Parameters<typeof partnerTexts>[2]) => partnerTexts(importId, kind, column);
  const [names, countries] = [await texts('name'), await texts('address_country')];
  const [vatNumbers, codes] = [await texts('tax_registration_number'), await texts('registration_number')];
  const billed = await billingCountries(importId);
  const known = new Map<string, PartnerIdentity>();
  return (partner) => {
    let identity = known.get(partner);
    if (!identity) {
      const [code, vatNumber] = [codes.get(partner), vatNumbers.get(partner)];
      const written = [code, vatNumber, partner].flatMap((one) => one || []);
      const isCompany = !/^0[1-9]/.test(code || partner) && !written.some(isPersonalCode);
      const [told = ''] = [vatNumber, code, partner].flatMap((one) => countryOfCode(one) ?? []);
      identity = {
        name: decodeXmlReferences(names.get(partner) ?? ''),
        // A firm of this country may want its invoices sent abroad.
        country:
          told ||
          countryCode(countries.get(partner) || (partner.startsWith('00') ? '' : billed.get(partner))),
        number: numberOfCode(vatNumber || code || partner),
        isCompany,
        isRomanianCompany: partner.startsWith('00') || (isCompany && extractValidRoCui(vatNumber) !== null),
        written,
      };
      known.set(partner, identity);
    }
    return identity;
  };
}

/** Whether a partner's code is a private person's, bare or behind the kind of partner as audit files write it. */
export function isPersonalCode(code: string): boolean {
  return /^(?:0[3-9])?[1-9]\d{12}$/.test(code);
}

/** One of whom nothing names a country is at home. */
export const isRomanian = ({ country }: Pick<PartnerIdentity, 'country'>) =>
  country === '' || country === 'RO';
