import { createHash } from 'node:crypto';
import type { MonitoredPartner, TaxFlags } from '../../../contract/monitoring.ts';
import {
  companyStates,
  onrcStateText,
  problemOfState,
  statesOfFirm,
  type OnrcState,
  type StateProblem,
} from '../../../contract/tradeRegister.ts';
import type { Value } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { databaseTime } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { getFirmaByCui } from '../registries/onrcDb.ts';
import { buildAlerta } from './standing.ts';

/** What the trade register holds of a company, as far as it is watched. Texts are cut to their columns. */
export interface OnrcSnapshot {
  /** Of the company itself; none where the register leaves its state out. */
  stari: OnrcState[];
  cod_inmatriculare: string | null;
  sediu: string | null;
  /** The names of those who represent it; none where the register leaves them out. */
  admini: string[];
}

type StoredState = Pick<MonitoredPartner, 'onrc_stare_cod' | 'onrc_alerta'>;

/**
 * The columns of a watched partner that say so. What was known of a company that has left the register stays, and so
 * do a state, a seat and representatives that it no longer names.
 */
export function registerColumns(
  now: OnrcSnapshot | null,
  partner: TaxFlags & Partial<StoredState>,
): Record<string, Value> {
  const onrc_last_check = databaseTime();
  if (!now) return { onrc_last_check };
  const { onrc_stare_cod = null, onrc_alerta = null } = partner;
  const codes = codesOf(now.stari);
  const state =
    codes[0] !== undefined
      ? {
          onrc_stare_cod: codes.find((code) => code === onrc_stare_cod) ?? codes[0],
          onrc_alerta: alertOf(now.stari),
        }
      : { onrc_stare_cod, onrc_alerta: storedTrouble({ onrc_stare_cod, onrc_alerta }) && onrc_alerta };
  return {
    ...state,
    onrc_cod_inmatriculare: now.cod_inmatriculare,
    ...(now.sediu && { onrc_sediu: now.sediu }),
    ...(now.admini.length > 0 && { onrc_admini_hash: hashOf(new Set(now.admini.map(wordsOf))) }),
    onrc_last_check,
    alerta: buildAlerta(partner, state.onrc_alerta),
  };
}

function alertOf(stari: OnrcState[]): string | null {
  return troubleOf(stari) && `Stare ONRC: ${onrcStateText(stari)}`.slice(0, 200);
}

/** What is wrong with a company for those who watch it: nothing where the register leaves its state out. */
export function troubleOf(stari: OnrcState[]): StateProblem | null {
  return companyStates(stari).length === 0 ? null : problemOfState({ stari });
}

/** The same of what is stored, which its own alert names. */
export function storedTrouble({ onrc_stare_cod: cod, onrc_alerta: denumire }: StoredState) {
  return cod === null || denumire === null ? null : troubleOf([{ cod, denumire }]);
}

/** The codes of the states that decide: one that trades on while insolvent is not stored as active. */
export function codesOf(stari: OnrcState[]): number[] {
  const problem = problemOfState({ stari });
  return stari.filter((state) => problemOfState({ stari: [state] }) === problem).map(({ cod }) => cod);
}

/** What is compared of names and addresses: their marks, capitals and points differ from one month to the next. */
export function wordsOf(text: string): string {
  return text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();
}

/**
 * Whether a stored hash says that the same people represent a company, or nothing. Earlier versions hashed the names as
 * they were written, with ş or with ș, and so an empty list, too.
 */
export function isHashOf(hash: string, admini: string[]): boolean {
  const written = admini.map((name) => name.toLowerCase());
  const withCedillas = written.map((name) => name.replaceAll('ș', 'ş').replaceAll('ț', 'ţ'));
  const withCommas = written.map((name) => name.replaceAll('ş', 'ș').replaceAll('ţ', 'ț'));
  return [new Set(admini.map(wordsOf)), written, withCedillas, withCommas, []].map(hashOf).includes(hash);
}

const hashOf = (names: Iterable<string>) =>
  createHash('md5')
    .update([...names].sort().join('|'))
    .digest('hex');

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
  return {
    stari: statesOfFirm(companyStates(firm.stari)),
    cod_inmatriculare: cod_inmatriculare?.slice(0, 40) || null,
    sediu: adresa_completa.slice(0, 500) || null,
    admini: firm.reprezentanti_legali
      .map(({ persoana_imputernicita: name }) => (name ?? '').trim())
      .filter(Boolean),
  };
}
