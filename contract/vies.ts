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
