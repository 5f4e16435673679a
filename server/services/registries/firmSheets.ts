import type { AnafEntry, AnafLookup } from '../../../contract/anaf.ts';
import { romanianDate } from '../../../contract/calendar.ts';
import type { AnafState, RegisteredFirm, UnregisteredFirm } from '../../../contract/publicRegistries.ts';
import type { OnrcFirmaDetail } from '../../../contract/tradeRegister.ts';
import { messageOf } from '../../utils/errors.ts';
import { Refusal } from '../../utils/refusal.ts';
import { queryAnaf } from './anafApi.ts';
import { getFirmaByCui } from './onrcDb.ts';

/** The sheet of a firm as both registries see it, or as the tax authority alone does. */
export async function firmSheet(code: string): Promise<RegisteredFirm | UnregisteredFirm> {
  const firm = await getFirmaByCui(code);
  return firm ? enrichWithAnaf(firm) : unregisteredFirm(code);
}

/** Adds how the tax authority sees the firm today. While it is silent, the sheet goes out and says so. */
export async function enrichWithAnaf(firm: OnrcFirmaDetail): Promise<RegisteredFirm> {
  const cui = digitsOf(firm.current.cui);
  if (!cui) return firm;
  const verificat_la = romanianDate();
  try {
    const entry = await anafEntryOf(cui);
    return {
      ...firm,
      anaf: entry ? { found: true, ...entry, verificat_la } : { found: false, verificat_la },
    };
  } catch (error) {
    console.warn('[ONRC firma ANAF enrich failed]', messageOf(error));
    return { ...firm, anaf: { found: false, error: 'ANAF indisponibil', verificat_la } };
  }
}

/** What a lookup of one code replies. */
export async function lookUpAnaf(cui: string, date?: string): Promise<AnafLookup> {
  const entry = await anafEntryOf(cui, date);
  return entry ? { found: true, ...entry } : { found: false, cui };
}

/** What the tax authority, or its mirror, knows of a code: today, or on another day. */
export async function anafEntryOf(cui: string, date = romanianDate()): Promise<AnafEntry | null> {
  const { found } = await queryAnaf([cui], date);
  if (!found[0]) return null;
  const {
    date_generale,
    inregistrare_scop_Tva,
    inregistrare_RTVAI,
    stare_inactiv,
    inregistrare_SplitTVA,
    adresa_sediu_social,
    adresa_domiciliu_fiscal,
  } = found[0];
  return {
    date_generale,
    inregistrare_scop_Tva,
    inregistrare_RTVAI,
    stare_inactiv,
    inregistrare_SplitTVA,
    adresa_sediu_social,
    adresa_domiciliu_fiscal,
  };
}

async function unregisteredFirm(code: string): Promise<UnregisteredFirm> {
  const told = 'CUI negăsit nici în ONRC, nici în ANAF.';
  const cui = digitsOf(code);
  if (!/^\d{2,10}$/.test(cui)) throw new Refusal(404, told);
  let entry: AnafEntry | null;
  try {
    entry = await anafEntryOf(cui);
  } catch (error) {
    console.warn('[ONRC fallback ANAF]', messageOf(error));
    // Pages then don't say that the tax authority has no such company.
    throw new Refusal(404, told, { anaf_indisponibil: true });
  }
  if (!entry) throw new Refusal(404, told);
  const { inregistrare_SplitTVA: _unused, ...known } = entry;
  const anaf: AnafState = { found: true, ...known, verificat_la: romanianDate() };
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

function digitsOf(code: string | null): string {
  return (code ?? '').replace(/\D/g, '');
}
