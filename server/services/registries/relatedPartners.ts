import { counted } from '../../../contract/counts.ts';
import { isPractitioner, type OnrcAdminMatch, type OnrcPersoana } from '../../../contract/tradeRegister.ts';
import { slicesOf } from '../../utils/lists.ts';
import { getPartnersSharingAdministrator, verifyCuiBatch } from './onrcDb.ts';

export interface RelatedPartners {
  matches: OnrcAdminMatch[];
  /** Whether the register knows anybody who leads the company itself: else nothing is known of its partners. */
  isKnown: boolean;
  /** The codes of partners of whom it knows nobody, so that they were not compared. */
  unverified: string[];
}

/** For checks, which must not call a partner unrelated of whom the register says nothing. */
export async function relatedPartners(self: string, partners: string[]): Promise<RelatedPartners> {
  const matches = await getPartnersSharingAdministrator(self, partners);
  const led = new Set<number>();
  for (const codes of slicesOf([self, ...partners], 500)) {
    for (const entry of await verifyCuiBatch(codes)) {
      if (entry.found && entry.reprezentanti.some(canBeCompared)) led.add(Number(entry.cui));
    }
  }
  return {
    matches,
    isKnown: led.has(Number(self)),
    unverified: partners.filter((code) => !led.has(Number(code))),
  };
}

const canBeCompared = ({ calitate, fara_data_nasterii: isNobody }: OnrcPersoana) =>
  !isNobody && !isPractitioner(calitate);

/** Public bodies, associations and new firms, mostly. */
export function unverifiedText(count: number): string {
  if (count === 0) return '';
  const whom = count === 1 ? 'el' : 'ei';
  return ` ${counted(count, 'partener neverificat', 'parteneri neverificați')}: registrul comerțului nu are administratori cu dată de naștere pentru ${whom}.`;
}
