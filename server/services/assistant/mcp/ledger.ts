import { plainCode } from '../../../../contract/companyCodes.ts';
import { plainText } from '../../../../contract/searchText.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { round2 } from '../../../utils/money.ts';
import { openBooks, type FirmPeriod, type PartnerBalances } from '../../books/index.ts';
import { whereRead } from './imports.ts';

/** As an account's code may be written: what else was typed with it is no part of it. */
export const accountPrefix = (typed: string): string => typed.replace(/[^A-Za-z0-9.]/g, '');

/** The words of a firm's name; its legal form is written in many ways, or not at all. */
export const nameWords = (typed: string): string[] =>
  typed.split(/\s+/).filter((word) => !/^(sc|srl|srl-d|sa)?$/i.test(word.replaceAll('.', '')));

/** Tells of a name and code whether they are meant: "SC Brutaria Spicul" is "Brutăria Spicul SRL", "" is everybody. */
export function meantBy(typed: string): (firm: string) => boolean {
  const words = nameWords(typed).map((word) =>
    plainText(word)
      .replaceAll('.', '')
      .replace(/^ro(?=\d)/, ''),
  );
  if (words.length === 0) return () => true;
  return (firm) => {
    const known = plainText(firm).replaceAll('.', '');
    return words.every((word) => known.includes(word));
  };
}

export interface OwedBalance {
  /** As the import names the partner. */
  partner: string;
  name: string;
  cui: string | null;
  balance: number;
}

/** What customers owe at the end of a period, or what is owed to suppliers, over all accounts of each; largest first. */
export async function owedByPartners(
  period: FirmPeriod,
  tip: 'clienti' | 'furnizori',
): Promise<OwedBalance[]> {
  const partners = await partnersOf(period, tip);
  return partners.filter(({ balance }) => balance > 0).sort((a, b) => b.balance - a.balance);
}

async function partnersOf({ imports }: FirmPeriod, tip: 'clienti' | 'furnizori'): Promise<OwedBalance[]> {
  // Segments may repeat partners as they do accounts.
  const balances = new Map<string, PartnerBalances>();
  const [names, codes] = [new Map<string, string>(), new Map<string, string>()];
  for (const { id } of imports) {
    const partners = openBooks(id)[tip === 'clienti' ? 'customers' : 'suppliers'];
    addMissing(balances, await partners.balances());
    addMissing(names, await partners.names());
    addMissing(codes, await partners.vatNumbers());
    addMissing(codes, await partners.codes());
  }
  const sums = new Map<string, number>();
  for (const { partner_id, sfd, sfc } of balances.values()) {
    sums.set(partner_id, (sums.get(partner_id) ?? 0) + (tip === 'clienti' ? sfd : sfc));
  }
  return [...sums].map(([partner, sum]) => ({
    partner,
    name: decodeXmlReferences(names.get(partner) ?? partner),
    cui: plainCode(codes.get(partner) || partner) || null,
    balance: round2(sum),
  }));
}

/** Of somebody whom the file does not name nobody may say that he owes nothing. */
export async function nobodyOwes(
  period: FirmPeriod,
  tip: 'clienti' | 'furnizori',
  typed: string,
): Promise<string> {
  const [whom, balance] = tip === 'clienti' ? ['client', 'sold de încasat'] : ['furnizor', 'sold de plătit'];
  const read = whereRead([period]);
  if (!typed) return `Niciun ${whom} cu ${balance} în această declarație.${read}`;
  const isMeant = meantBy(typed);
  const isNamed = (await partnersOf(period, tip)).some(({ name, cui }) => isMeant(`${name} ${cui}`));
  return isNamed
    ? `Niciun ${whom} cu „${typed}” în nume sau în CUI nu are ${balance}.${read}`
    : `Declarația nu cuprinde niciun ${whom} cu „${typed}” în nume sau în CUI.${read}`;
}

function addMissing<Value>(known: Map<string, Value>, more: Map<string, Value>): void {
  for (const [key, value] of more) if (!known.has(key)) known.set(key, value);
}
