import { createHash } from 'node:crypto';
import type { TaxFlags } from '../../../contract/monitoring.ts';
import type { Value } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { databaseTime } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { getFirmaByCui, NEGATIVE_STATE_CODES } from '../registries/onrcDb.ts';
import { buildAlerta } from './standing.ts';

/** What the trade register holds of a company, as far as it is watched. Texts are cut to their columns. */
export interface OnrcSnapshot {
  stare_cod: number | null;
  stare_denumire: string;
  cod_inmatriculare: string | null;
  sediu: string | null;
  admini_hash: string;
}

/** The columns of a watched partner that say so. What was known of a company that has left the register stays. */
export function registerColumns(now: OnrcSnapshot | null, flags: TaxFlags): Record<string, Value> {
  const onrc_last_check = databaseTime();
  if (!now) return { onrc_last_check };
  const onrc_alerta = isNegative(now.stare_cod) ? `Stare ONRC: ${now.stare_denumire}`.slice(0, 200) : null;
  return {
    onrc_stare_cod: now.stare_cod,
    onrc_cod_inmatriculare: now.cod_inmatriculare,
    onrc_sediu: now.sediu,
    onrc_admini_hash: now.admini_hash,
    onrc_alerta,
    onrc_last_check,
    alerta: buildAlerta(flags, onrc_alerta),
  };
}

/**
 * The same for partners that a user begins to watch: nobody is taken for sound until the register's next load. Where it
 * cannot be asked they are compared later, with those who were never compared.
 */
export function registerOfNew() {
  const cache = new Map<number, OnrcSnapshot | null | undefined>();
  let isThere = settings.onrc.configured;
  return async (cui: string, flags: TaxFlags): Promise<Record<string, Value>> => {
    const now = isThere ? await getOnrcSnapshot(cui, cache) : undefined;
    // One that is away is not waited for again and again.
    isThere = now !== undefined;
    return now === undefined ? {} : registerColumns(now, flags);
  };
}

/** Null when the register has no such company, nothing when it cannot be asked; each is asked about once in a run. */
export async function getOnrcSnapshot(
  cui: string,
  cache: Map<number, OnrcSnapshot | null | undefined>,
): Promise<OnrcSnapshot | null | undefined> {
  if (cache.has(Number(cui))) return cache.get(Number(cui));
  const snapshot = await readSnapshot(cui).catch((error: unknown) => {
    console.error(`[ONRC] ${cui}:`, messageOf(error));
    return undefined;
  });
  cache.set(Number(cui), snapshot);
  return snapshot;
}

async function readSnapshot(cui: string): Promise<OnrcSnapshot | null> {
  // The register writes codes without zeros before them.
  const firm = await getFirmaByCui(Number(cui));
  if (!firm) return null;
  const { cod_inmatriculare, adresa_completa } = firm.current;
  // A firm that trades on while insolvent is active by its headline.
  const negative = firm.stari.find(({ cod }) => isNegative(cod));
  const stare_cod = negative?.cod ?? firm.current.stare_cod;
  const stare_denumire = negative?.denumire ?? firm.current.stare_denumire;
  const names = firm.reprezentanti_legali
    .map(({ persoana_imputernicita: name }) => (name ?? '').trim().toLowerCase())
    .filter(Boolean)
    .sort();
  return {
    stare_cod: stare_cod ?? null,
    stare_denumire: stare_denumire || (stare_cod ? `cod ${stare_cod}` : '-'),
    cod_inmatriculare: cod_inmatriculare?.slice(0, 40) || null,
    sediu: adresa_completa.slice(0, 500) || null,
    admini_hash: createHash('md5').update(names.join('|')).digest('hex'),
  };
}

export function isNegative(state: number | null): boolean {
  return state !== null && NEGATIVE_STATE_CODES.includes(state);
}
