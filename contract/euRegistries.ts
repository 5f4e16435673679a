export type EuRegistryProvider = 'FR' | 'GB' | 'GLEIF';

export interface EuRegistryCountry {
  code: string;
  /** In Romanian. */
  name: string;
  provider: EuRegistryProvider;
}

/** At most ten companies, in the source's order. */
export interface EuRegistryAnswer {
  provider: EuRegistryProvider;
  country: string;
  /** Whether the source knows who leads a company. */
  hasOfficers: boolean;
  results: EuCompany[];
}

export interface EuCompany {
  name: string;
  /** Its number in the national register. */
  regId: string | null;
  lei: string | null;
  country: string;
  /** As the source words it. */
  status: string | null;
  legalForm: string | null;
  activity: string | null;
  address: string | null;
  officers: EuOfficer[];
  /** Its page on the source's public site. */
  sourceUrl: string | null;
}

export interface EuOfficer {
  name: string;
  role: string | null;
  birthYear?: string | number | null;
  /** The surname is cut to its first letter. */
  masked?: true;
}
