import type { AnafEntry } from '../../../contract/anaf.ts';
import type { TaxFlags } from '../../../contract/monitoring.ts';
import { noteFailure } from '../../base/outside/outsideService.ts';
import { databaseTime, romanianDate } from '../../utils/clock.ts';
import { slicesOf } from '../../utils/lists.ts';
import { anafStareActiva, inBulk, queryAnaf } from '../registries/anafApi.ts';
import { BATCH_SIZE, canBeCode } from '../registries/anafService.ts';

/* The one rule by which the tax authority's answers become flags and alerts of watched partners. */

export const unknownFlags: TaxFlags = {
  status_tva: null,
  status_activ: null,
  activitate_suspendata: null,
  status_tva_incasare: null,
  status_split_tva: null,
  status_inactiv: null,
  cif_inexistent: null,
};

/** Of a code that no company has. */
export const noCompany: TaxFlags = { ...unknownFlags, cif_inexistent: 1 };

type Activity = Pick<TaxFlags, 'status_activ' | 'activitate_suspendata'>;

/** Without a registration state the partner's stored one stays. */
export function flagsOf(entry: AnafEntry, stored: Activity = unknownFlags): TaxFlags {
  const flag = (value?: boolean) => (value === true ? 1 : 0);
  const scpTVA = entry.inregistrare_scop_Tva?.scpTVA;
  return {
    // An answer without this block says nothing of it.
    status_tva: scpTVA === undefined ? null : flag(scpTVA),
    ...(activityOf(entry.date_generale?.stare_inregistrare) ?? {
      status_activ: stored.status_activ,
      activitate_suspendata: stored.activitate_suspendata,
    }),
    status_tva_incasare: flag(entry.inregistrare_RTVAI?.statusTvaIncasare),
    status_split_tva: flag(entry.inregistrare_SplitTVA?.statusSplitTVA),
    status_inactiv: flag(entry.stare_inactiv?.statusInactivi),
    cif_inexistent: 0,
  };
}

function activityOf(state: string | undefined): Activity | null {
  const status_activ = anafStareActiva(state);
  if (status_activ === null) return null;
  return { status_activ, activitate_suspendata: /SUSPEND/i.test(state ?? '') ? 1 : 0 };
}

/** Null when nothing is wrong, as far as anybody knows. */
export function buildAlerta(flags: TaxFlags, onrcAlerta: string | null = null): string | null {
  const alerts = [
    flags.cif_inexistent === 1 && 'CIF inexistent',
    flags.status_activ === 0 &&
      (flags.activitate_suspendata ? 'Activitate SUSPENDATĂ' : 'Firma NU este înregistrată / radiată'),
    flags.status_inactiv === 1 && 'Contribuabil INACTIV fiscal',
    flags.status_tva === 0 && 'NU este plătitor de TVA',
    flags.status_tva_incasare === 1 && 'TVA la încasare',
    onrcAlerta,
  ];
  return alerts.filter(Boolean).join('; ') || null;
}

/** As the columns for names hold it. */
export function nameOf(entry: AnafEntry | null | undefined, otherwise: string | null): string | null {
  return (entry?.date_generale?.denumire || otherwise)?.slice(0, 255) ?? null;
}

/** What the tax authority says today of many companies; while it is silent, what it last said. */
export interface Standings {
  /**
   * Null for a code that it doesn't know; nothing where it has not answered, and for a company that has been asked
   * about later than on the day of which the answer tells.
   */
  entryOf: (partner: { cui: string; last_check?: string | null }) => AnafEntry | null | undefined;
  /** The column that says of when this is, for companies of which it tells something. */
  checkOf: (cui: string) => { last_check?: string };
  /** About how many codes it has answered, if only that it doesn't know them. */
  answered: number;
  unanswered: number;
}

/** Asks about each code once. A call that fails is logged under the tag. */
export async function standingsOf(
  codes: readonly string[],
  tag: string,
  { forPage = false } = {},
): Promise<Standings> {
  const today = romanianDate();
  const entries = new Map<number, { entry: AnafEntry; day: string }>();
  const answered = new Set<number>();
  // By number: the service answers 12345 for 0012345. What one user has mistyped must not spoil the others' call.
  const asked = [...new Set(codes.map(Number))].filter(canBeCode);
  await inBulk(asked.length, forPage, async () => {
    for (const slice of slicesOf(asked, BATCH_SIZE)) {
      try {
        const { found, _source: mirror, _days: days = {}, _missing = [] } = await queryAnaf(slice, today);
        for (const entry of found) {
          const cui = Number(entry.date_generale?.cui);
          entries.set(cui, { entry, day: days[cui] ?? today });
        }
        const missing = new Set(_missing.map(Number));
        if (!mirror) for (const cui of slice) if (!missing.has(cui)) answered.add(cui);
      } catch (error) {
        noteFailure(`[${tag}]`, error);
      }
    }
  });
  const now = databaseTime();
  /** Also that a mistyped code is nobody's is known. */
  const isAnswered = (cui: string) => answered.has(Number(cui)) || !canBeCode(Number(cui));
  return {
    entryOf: ({ cui, last_check: before }) => {
      const known = entries.get(Number(cui));
      if (known) return known.day >= (before ?? '').slice(0, 10) ? known.entry : undefined;
      return isAnswered(cui) ? null : undefined;
    },
    checkOf(cui) {
      const known = entries.get(Number(cui));
      if (isAnswered(cui)) return { last_check: now };
      return known ? { last_check: `${known.day} 12:00:00` } : {};
    },
    answered: answered.size,
    unanswered: asked.length - answered.size,
  };
}
