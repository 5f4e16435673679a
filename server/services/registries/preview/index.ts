import { isValidRoCui } from '../../../../contract/companyCodes.ts';
import { onrcStateText } from '../../../../contract/tradeRegister.ts';
import { singleRuns } from '../../../base/work/background.ts';
import { anafStareActiva } from '../anafApi.ts';
import { companyFacts } from '../companyFacts.ts';
import { drawCard, type CompanyCard } from './card.ts';

export interface Preview {
  png: Buffer;
  /** The company is known, so that the picture may be kept for an hour. */
  isKnown: boolean;
}

const CACHE_TTL_MS = 3_600_000;
const mostPictures = 1000;
/** The oldest first. */
const pictures = new Map<string, { png: Buffer; until: number }>();
const drawing = singleRuns<Preview>();

/** The preview picture of a company, drawn once an hour; one of nobody is not kept. */
export async function companyPreview(cui: string): Promise<Preview> {
  const kept = pictures.get(cui);
  if (kept && kept.until > Date.now()) return { png: kept.png, isKnown: true };
  return drawing.run(cui, async () => {
    const card = await fetchFirmaSummary(cui);
    const png = await drawCard(card ?? nobody(cui));
    if (card) keep(cui, png);
    return { png, isKnown: card !== null };
  });
}

function keep(cui: string, png: Buffer): void {
  pictures.delete(cui);
  pictures.set(cui, { png, until: Date.now() + CACHE_TTL_MS });
  const [oldest] = pictures.keys();
  if (pictures.size > mostPictures && oldest !== undefined) pictures.delete(oldest);
}

const nobody = (cui: string): CompanyCard => ({
  cui,
  denumire: 'Firmă necunoscută',
  stare: null,
  inOrder: null,
  sediu: null,
  sursa: 'ONRC',
});

async function fetchFirmaSummary(cui: string): Promise<CompanyCard | null> {
  // No company has such a code: nobody needs to be asked.
  if (!isValidRoCui(cui)) return null;
  const { anaf, onrc } = await companyFacts(cui, 'og/firma');
  if (onrc) {
    const { current, stari, has_negative_status, is_active } = onrc;
    const stare = onrcStateText(current.stare_denumire, stari, has_negative_status) || stari[0]?.denumire;
    return {
      cui,
      denumire: current.denumire || `Firmă ${cui}`,
      stare: stare || null,
      inOrder: has_negative_status ? false : is_active || goodState(stare, false),
      sediu: placeOf(current.adr_localitate, current.adr_judet),
      sursa: 'ONRC',
    };
  }
  if (!anaf) return null;
  const { date_generale: general, adresa_sediu_social: office, adresa_domiciliu_fiscal: domicile } = anaf;
  return {
    cui,
    denumire: general?.denumire || `Firmă ${cui}`,
    stare: general?.stare_inregistrare || null,
    inOrder: goodState(general?.stare_inregistrare, true),
    sediu:
      placeOf(office?.sdenumire_Localitate, office?.sdenumire_Judet) ??
      placeOf(domicile?.ddenumire_Localitate, domicile?.ddenumire_Judet),
    sursa: 'ANAF',
  };
}

/** A state without a bad word in it is a good one at the tax authority only. */
function goodState(state: string | null | undefined, otherwise: boolean): boolean | null {
  const active = anafStareActiva(state);
  if (active === 0) return false;
  return active === 1 && otherwise ? true : null;
}

function placeOf(...parts: (string | null | undefined)[]): string | null {
  return parts.filter(Boolean).join(', ') || null;
}
