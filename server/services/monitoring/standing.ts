import type { AnafEntry } from '../../../contract/anaf.ts';
import type { Flag, TaxFlags } from '../../../contract/monitoring.ts';
import { asLongRun } from '../../base/outside/outsideService.ts';
import { romanianDate } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { slicesOf } from '../../utils/lists.ts';
import { anafStareActiva, queryAnaf } from '../registries/anafApi.ts';
import { BATCH_SIZE } from '../registries/anafService.ts';

/* The one rule by which the tax authority's answers become flags and alerts of watched partners. */

export const unknownFlags: TaxFlags = {
  status_tva: null,
  status_activ: null,
  status_tva_incasare: null,
  status_split_tva: null,
  status_inactiv: null,
};

/** Without a registration state the partner's stored one stays. */
export function flagsOf(entry: AnafEntry, stored: Flag = null): TaxFlags {
  const flag = (value?: boolean) => (value === true ? 1 : 0);
  return {
    status_tva: flag(entry.inregistrare_scop_Tva?.scpTVA),
    status_activ: anafStareActiva(entry.date_generale?.stare_inregistrare) ?? stored,
    status_tva_incasare: flag(entry.inregistrare_RTVAI?.statusTvaIncasare),
    status_split_tva: flag(entry.inregistrare_SplitTVA?.statusSplitTVA),
    status_inactiv: flag(entry.stare_inactiv?.statusInactivi),
  };
}

/** Null when nothing is wrong, as far as anybody knows. */
export function buildAlerta(flags: TaxFlags, onrcAlerta: string | null = null): string | null {
  const alerts = [
    flags.status_activ === 0 && 'Firma NU este înregistrată / radiată',
    flags.status_inactiv === 1 && 'Contribuabil INACTIV fiscal',
    flags.status_tva === 0 && 'NU este plătitor de TVA',
    flags.status_tva_incasare === 1 && 'TVA la încasare',
    onrcAlerta,
  ];
  return alerts.filter(Boolean).join('; ') || null;
}

/** As the columns for names hold it. */
export function nameOf(entry: AnafEntry | undefined, otherwise: string | null): string | null {
  return (entry?.date_generale?.denumire || otherwise)?.slice(0, 255) ?? null;
}

/** What the tax authority says today of many companies. */
export interface Standings {
  entryOf: (cui: string) => AnafEntry | undefined;
  /** Of so many codes nobody could say anything; those that the tax authority doesn't know are not among them. */
  unanswered: number;
}

/** Asks about each code once. A call that fails is logged under the tag. */
export async function standingsOf(codes: readonly string[], tag: string): Promise<Standings> {
  const entries = new Map<number, AnafEntry>();
  let unanswered = 0;
  await asLongRun(async () => {
    for (const slice of slicesOf([...new Set(codes.map(Number))], BATCH_SIZE)) {
      try {
        const { found, _missing: missing = [] } = await queryAnaf(slice, romanianDate());
        for (const entry of found) entries.set(Number(entry.date_generale?.cui), entry);
        unanswered += missing.length;
      } catch (error) {
        console.error(`[${tag}]`, messageOf(error));
        unanswered += slice.length;
      }
    }
  });
  // By number: the service answers 12345 for 0012345.
  return { entryOf: (cui) => entries.get(Number(cui)), unanswered };
}
