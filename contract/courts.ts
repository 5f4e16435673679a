import { romanianDate } from './calendar.ts';
import type { Done } from './replies.ts';

/** A court case as the courts tell it. Dates are their texts, mostly ISO; what they left out is null. */
export interface DosarRecord {
  numar: string | null;
  numarVechi: string | null;
  data: string | null;
  institutie: string | null;
  departament: string | null;
  categorie: string | null;
  stadiu: string | null;
  obiect: string | null;
  dataModificare: string | null;
  parti: DosarParte[];
  /** The latest first. */
  sedinte: DosarSedinta[];
  caiAtac: DosarCaleAtac[];
}

export interface DosarParte {
  nume: string;
  calitate: string | null;
}

export interface DosarSedinta {
  data: string | null;
  ora: string | null;
  complet: string | null;
  solutie: string | null;
  solutieSumar: string | null;
  dataPronuntare: string | null;
}

export interface DosarCaleAtac {
  tip: string | null;
  parte: string | null;
  data: string | null;
}

/** What was decided last, else the last hearing that was held; and the next one, of those that are set. */
export function hearingsOf(
  { sedinte }: Pick<DosarRecord, 'sedinte'>,
  today = romanianDate(),
): { last?: DosarSedinta; next?: DosarSedinta } {
  const isSet = (one: DosarSedinta) => !solutionOf(one) && (one.data ?? '').slice(0, 10) >= today;
  const held = sedinte.filter((one) => !isSet(one));
  return { last: held.find(solutionOf) ?? held[0], next: sedinte.findLast(isSet) };
}

const solutionOf = ({ solutie, solutieSumar }: DosarSedinta) => solutie || solutieSumar;

/** As people read it: the portal writes "CurteadeApelCLUJ" and "JudecatoriaSECTORUL1BUCURESTI". */
export function courtName(institutie: string | null | undefined): string {
  return (institutie ?? '')
    .replace(/(?<=[a-z\d])(?=[A-Z])|(?<=[A-Z])(?=\d)/g, ' ')
    .replace(/(?<=[a-z])de(?= Apel)/, ' de');
}

/** The cases in which a firm or a person is a party. */
export interface DosarSearch {
  /** What was searched. */
  query: string;
  /** All that match; `dosare` holds the first of them. */
  total: number;
  dosare: DosarRecord[];
  /** Courts that did not answer, or that nobody can ask: they may know more cases. */
  surse_fara_raspuns: string[];
}

/** A case whose changes are mailed to the user. */
export interface FollowedDosar {
  id: number;
  numar: string;
  institutie: string;
  sursa: 'portal' | 'iccj';
  /** The party by whose name it was found. */
  nume_cautat: string | null;
  /** Stage, latest solution and next hearing. */
  rezumat: string | null;
  last_check: string | null;
  created_at: string;
}

/** Below /api. */
export interface FollowedDosarRoutes {
  'GET /dosare-urmarite': FollowedDosar[];
  'POST /dosare-urmarite': Done & { id: number; alreadyFollowing?: true };
  /** Number and court stand in the query or in the body. */
  'DELETE /dosare-urmarite': Done;
}
