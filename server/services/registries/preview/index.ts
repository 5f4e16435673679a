import { isValidRoCui } from '../../../../contract/companyCodes.ts';
import { onrcStateText } from '../../../../contract/tradeRegister.ts';
import { placesFor, singleRuns } from '../../../base/work/background.ts';
import { Refusal } from '../../../utils/refusal.ts';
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

/** Drawing takes the threads that sign-ins and files need, so a flood of it is refused. */
const places = placesFor(2);
const mostAtOnce = 10;
let atOnce = 0;

/** The preview picture of a company, drawn once an hour; whoever is unknown has the same one. */
export async function companyPreview(cui: string): Promise<Preview> {
  const kept = pictures.get(cui);
  if (kept && kept.until > Date.now()) return { png: kept.png, isKnown: true };
  // No company has such a code: nobody needs to be asked.
  if (!isValidRoCui(cui)) return { png: await nobodysPicture(), isKnown: false };
  if (atOnce >= mostAtOnce && !drawing.isRunning(cui)) {
    throw new Refusal(503, 'Prea multe imagini cerute deodată. Încercați din nou în câteva secunde.');
  }
  return drawing.run(cui, async () => {
    atOnce += 1;
    try {
      return await places.use(() => draw(cui));
    } finally {
      atOnce -= 1;
    }
  });
}

async function draw(cui: string): Promise<Preview> {
  const card = await fetchFirmaSummary(cui);
  if (!card) return { png: await nobodysPicture(), isKnown: false };
  const png = await drawCard(card);
  keep(cui, png);
  return { png, isKnown: true };
}

function keep(cui: string, png: Buffer): void {
  pictures.delete(cui);
  pictures.set(cui, { png, until: Date.now() + CACHE_TTL_MS });
  const [oldest] = pictures.keys();
  if (pictures.size > mostPictures && oldest !== undefined) pictures.delete(oldest);
}

let drawnNobody: Promise<Buffer> | null = null;

function nobodysPicture(): Promise<Buffer> {
  drawnNobody ??= drawCard(nobody).catch((error: unknown) => {
    drawnNobody = null;
    throw error;
  });
  return drawnNobody;
}

const nobody: CompanyCard = {
  cui: null,
  denumire: 'Firmă necunoscută',
  stare: null,
  inOrder: null,
  sediu: null,
  sursa: 'ONRC',
};

async function fetchFirmaSummary(cui: string): Promise<CompanyCard | null> {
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
