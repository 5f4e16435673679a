import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { round2 } from '../../../utils/money.ts';
import type { Books } from '../../books/index.ts';

/** As an account's code may be written: what else was typed with it is no part of it. */
export const accountPrefix = (typed: string): string => typed.replace(/[^A-Za-z0-9.]/g, '');

export interface OwedBalance {
  /** As the import names the partner. */
  partner: string;
  name: string;
  cui: string | null;
  balance: number;
}

/** What customers owe at the end of an import, or what is owed to suppliers, over all accounts of each; largest first. */
export async function owedByPartners(books: Books, tip: 'clienti' | 'furnizori'): Promise<OwedBalance[]> {
  const partners = tip === 'clienti' ? books.customers : books.suppliers;
  const sums = new Map<string, number>();
  for (const { partner_id, sfd, sfc } of (await partners.balances()).values()) {
    sums.set(partner_id, (sums.get(partner_id) ?? 0) + (tip === 'clienti' ? sfd : sfc));
  }
  const [names, vatNumbers, codes] = [
    await partners.names(),
    await partners.vatNumbers(),
    await partners.codes(),
  ];
  return [...sums]
    .map(([partner, sum]) => ({
      partner,
      name: decodeXmlReferences(names.get(partner) ?? partner),
      cui: vatNumbers.get(partner) ?? codes.get(partner) ?? null,
      balance: round2(sum),
    }))
    .filter(({ balance }) => balance > 0)
    .sort((a, b) => b.balance - a.balance);
}
