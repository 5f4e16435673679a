/** The answer to one VAT number of the European Union. */
export interface VatCheck {
  countryCode: string;
  /** In Romanian. */
  countryName: string;
  vatNumber: string;
  /** Country and number joined. */
  fullVat: string;
  valid: boolean;
  /** ISO time of the check. */
  requestDate: string;
  /** Some member states disclose neither. */
  name: string | null;
  address: string | null;
}

/** What the service itself answers about a number; names that are not disclosed are "---". */
export interface ViesLookup {
  found: true;
  countryCode?: string;
  vatNumber?: string;
  valid: boolean;
  name?: string;
  address?: string;
  /** ISO time. */
  requestDate?: string;
}
