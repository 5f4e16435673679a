import {
  isPractitioner,
  type OnrcRepFirmRow,
  type OnrcReprezentantLegal,
} from '../../../../../contract/tradeRegister.ts';

/* The other firms to which a firm is tied by those who represent it. */

export interface RepresentativeLookup {
  loading: boolean;
  error: string;
  results: OnrcRepFirmRow[];
  /** There are more: a liquidator represents hundreds. */
  isCut?: boolean;
}

export type Lookups = Record<string, RepresentativeLookup>;

/** Who has the same name, birth date and birth place is one person. */
export function representativeKey(person: OnrcReprezentantLegal): string {
  return [person.persoana_imputernicita, person.data_nastere, person.localitate_nastere]
    .map((part) => part ?? '')
    .join('|');
}

/** Whether the person leads the firms, rather than winding them up. */
const leads = ({ calitate }: { calitate: string | null }) => !isPractitioner(calitate);

/** Each once, though somebody has two capacities in it. `own` are the registrations of the firm in view. */
export function otherFirms(rows: OnrcRepFirmRow[], own: string[]): OnrcRepFirmRow[] {
  const firms = new Map<string, OnrcRepFirmRow>();
  for (const row of rows) {
    const key = row.cui || row.cod_inmatriculare;
    if (!own.includes(row.cod_inmatriculare) && !firms.has(key)) firms.set(key, row);
  }
  return [...firms.values()];
}

export function networkSummary(people: OnrcReprezentantLegal[], lookups: Lookups) {
  const named = people
    .filter((person) => person.persoana_imputernicita && leads(person))
    .map((person) => ({
      name: person.persoana_imputernicita,
      lookup: lookups[representativeKey(person)],
    }));
  const linked = named
    .map(({ name, lookup }) => ({ name, firms: (lookup?.results ?? []).filter(leads) }))
    .filter(({ firms }) => firms.length > 0);
  const firms = new Map<string, OnrcRepFirmRow>();
  for (const firm of linked.flatMap((person) => person.firms)) {
    const key = firm.cod_inmatriculare || `cui-${firm.cui}`;
    if (!firms.has(key)) firms.set(key, firm);
  }
  return {
    totalFirme: firms.size,
    persoaneConectate: linked.length,
    risc: [...firms.values()].filter((firm) => firm.is_negative).length,
    topAdmini: linked
      .map((person) => ({ name: person.name, count: person.firms.length }))
      .sort((a, b) => b.count - a.count)
      .slice(0, 3),
    inProgress: named.some(({ lookup }) => !lookup || lookup.loading),
  };
}
