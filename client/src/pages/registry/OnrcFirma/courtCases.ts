import type { DosarRecord } from '../../../../../contract/courts.ts';

/** The same number can stand at two courts. */
export function courtCaseKey({ numar, institutie }: Pick<DosarRecord, 'numar' | 'institutie'>): string {
  return `${numar}|${institutie}`;
}

/** With the cedillas of the courts' own site. */
const supremeCourt = 'Înalta Curte de Casa\u0163ie \u015Fi Justi\u0163ie';

export function followRequest(dosar: DosarRecord, nume: string) {
  const { numar, institutie } = dosar;
  return { numar, institutie, sursa: institutie === supremeCourt ? 'iccj' : 'portal', nume, dosar };
}

/** Whether a party bears the name that was searched; courts write names in many ways. */
export function isNamed(party: string, query: string): boolean {
  const wanted = normalizeNameForMatch(query);
  return wanted.length >= 3 && normalizeNameForMatch(party).includes(wanted);
}

function normalizeNameForMatch(name: string): string {
  return name
    .normalize('NFD')
    .toLowerCase()
    .replace(/[^a-z\d]/g, '');
}
