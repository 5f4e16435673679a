import { isValidRoCui } from '../../../../contract/companyCodes.ts';
import { problemOfState } from '../../../../contract/tradeRegister.ts';
import { placesFor } from '../../../base/work/placesFor.ts';
import { singleRuns } from '../../../base/work/singleRuns.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { anafStareActiva } from '../anafApi.ts';
import { companyFacts } from '../companyFacts.ts';
import { drawCard, type CompanyCard } from './card.ts';

export interface Preview {
  png: Buffer;
  /** An hour for a company that is known; none while a register is away that would say more. */
  keptSeconds: number;
}

const [anHour, fiveMinutes] = [3600, 300];

const CACHE_TTL_MS = anHour * 1000;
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
  if (kept && kept.until > Date.now()) return { png: kept.png, keptSeconds: anHour };
  // No company has such a code: nobody needs to be asked.
  if (!isValidRoCui(cui)) return { png: await nobodysPicture(), keptSeconds: fiveMinutes };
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
  const { card, isWhole } = await fetchFirmaSummary(cui);
  if (!card) return { png: await nobodysPicture(), keptSeconds: isWhole ? fiveMinutes : 0 };
  const png = await drawCard(card);
  if (!isWhole) return { png, keptSeconds: 0 };
  keep(cui, png);
  return { png, keptSeconds: anHour };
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

/** Not whole while the trade register is away: the tax authority calls an insolvent company registered, too. */
async function fetchFirmaSummary(cui: string): Promise<{ card: CompanyCard | null; isWhole: boolean }> {
  const { anaf, onrc, silent } = await companyFacts(cui, 'og/firma');
  const isWhole = !silent.includes('ONRC');
  if (onrc) {
    const { current } = onrc;
    const problem = problemOfState(onrc);
    const card: CompanyCard = {
      cui,
      denumire: current.denumire || `Firmă ${cui}`,
      stare: current.stare,
      inOrder: problem === 'idle' ? null : problem === null,
      sediu: placeOf(current.adr_localitate, current.adr_judet),
      sursa: 'ONRC',
    };
    return { card, isWhole };
  }
  if (!anaf) return { card: null, isWhole: silent.length === 0 };
  const { date_generale: general, adresa_sediu_social: office, adresa_domiciliu_fiscal: domicile } = anaf;
  const active = anafStareActiva(general?.stare_inregistrare);
  const card: CompanyCard = {
    cui,
    denumire: general?.denumire || `Firmă ${cui}`,
    stare: general?.stare_inregistrare || null,
    inOrder: active === 0 ? false : active === 1 && isWhole ? true : null,
    sediu:
      placeOf(office?.sdenumire_Localitate, office?.sdenumire_Judet) ??
      placeOf(domicile?.ddenumire_Localitate, domicile?.ddenumire_Judet),
    sursa: 'ANAF',
  };
  return { card, isWhole };
}

function placeOf(...parts: (string | null | undefined)[]): string | null {
  return parts.filter(Boolean).join(', ') || null;
}
