import type { AnafEntry, AnafLookup } from '../../../contract/anaf.ts';
import { romanianDate } from '../../../contract/calendar.ts';
import { digitsOfCode, isValidRoCui, typedCui } from '../../../contract/companyCodes.ts';
import type { AnafState, RegisteredFirm, UnregisteredFirm } from '../../../contract/publicRegistries.ts';
import type { OnrcFirmaDetail } from '../../../contract/tradeRegister.ts';
import { noteFailure } from '../../base/outside/outsideService.ts';
import { databaseTime } from '../../utils/clock.ts';
import { Refusal } from '../../utils/refusal.ts';
import { anafStareActiva, queryAnaf } from './anafApi.ts';
import { getFirmaByCui } from './onrcDb.ts';

/** The sheet of a firm as both registries see it, or as the tax authority alone does. */
export async function firmSheet(code: string): Promise<RegisteredFirm | UnregisteredFirm> {
  const firm = await getFirmaByCui(code);
  return firm ? enrichWithAnaf(firm) : unregisteredFirm(code);
}

/**
 * Adds how the tax authority sees the firm today. While it is silent, the sheet says of which day that is known, or
 * that nothing is.
 */
export async function enrichWithAnaf(firm: OnrcFirmaDetail): Promise<RegisteredFirm> {
  const cui = digitsOfCode(firm.current.cui);
  if (!cui) return firm;
  const today = romanianDate();
  try {
    const { entry, lastKnown: verificat_la = today } = await askAnaf(cui);
    return {
      ...firm,
      anaf: entry ? { found: true, ...entry, verificat_la } : { found: false, verificat_la },
    };
  } catch (error) {
    noteFailure('[ONRC firma ANAF enrich failed]', error);
    return { ...firm, anaf: { found: false, error: 'ANAF indisponibil', verificat_la: today } };
  }
}

/** What a lookup of one code replies. */
export async function lookUpAnaf(cui: string, date?: string): Promise<AnafLookup> {
  const { entry, lastKnown } = await askAnaf(cui, date);
  const of = lastKnown ? { verificat_la: lastKnown } : {};
  return entry ? { found: true, ...entry, ...of } : { found: false, cui, ...of };
}

/**
 * What the tax authority knows of a code: today, or on another day. While it is silent its mirror answers, and
 * `lastKnown` is the day of which it tells; `at` is the same, or now, as the database keeps times.
 */
export async function askAnaf(
  cui: string,
  date = romanianDate(),
): Promise<{ entry: AnafEntry | null; lastKnown?: string; at: string }> {
  // No company has it: invented codes would only fill the queue.
  if (!isValidRoCui(cui)) return { entry: null, at: databaseTime() };
  const { found, _days: days = {} } = await queryAnaf([cui], date);
  const lastKnown = days[Number(cui)];
  // Noon is the same day by every clock.
  const at = lastKnown ? `${lastKnown} 12:00:00` : databaseTime();
  if (!found[0]) return { entry: null, lastKnown, at };
  const {
    date_generale,
    inregistrare_scop_Tva,
    inregistrare_RTVAI,
    stare_inactiv,
    inregistrare_SplitTVA,
    adresa_sediu_social,
    adresa_domiciliu_fiscal,
  } = found[0];
  const entry = {
    date_generale,
    inregistrare_scop_Tva,
    inregistrare_RTVAI,
    stare_inactiv,
    inregistrare_SplitTVA,
    adresa_sediu_social,
    adresa_domiciliu_fiscal,
    stare_activa: anafStareActiva(date_generale?.stare_inregistrare),
  };
  return { entry, lastKnown, at };
}

async function unregisteredFirm(code: string): Promise<UnregisteredFirm> {
  const told = 'CUI negăsit nici în ONRC, nici în ANAF.';
  const cui = typedCui(code);
  if (cui === null) throw new Refusal(404, told);
  let answer: Awaited<ReturnType<typeof askAnaf>>;
  try {
    answer = await askAnaf(cui);
  } catch (error) {
    noteFailure('[ONRC fallback ANAF]', error);
    // Pages then don't say that the tax authority has no such company.
    throw new Refusal(404, told, { anaf_indisponibil: true });
  }
  const { entry, lastKnown: verificat_la = romanianDate() } = answer;
  if (!entry) throw new Refusal(404, told);
  const { inregistrare_SplitTVA: _unused, ...known } = entry;
  const anaf: AnafState = { found: true, ...known, verificat_la };
  return {
    current: null,
    history: [],
    reprezentanti_legali: [],
    caen: [],
    sucursale: [],
    anaf_only: true,
    anaf,
  };
}
