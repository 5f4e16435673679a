/** An announcement of Part IV of the Official Gazette, where companies publish their decisions. */
export interface MoPublication {
  nr_mo: string;
  an: string;
  /** The day of the issue, "YYYY-MM-DD". */
  data_mo: string | null;
  /** Where the document lies: with the page they name its image. */
  doc: string | null;
  subfolder: string | null;
  page: number | null;
  tip_act: string | null;
  nr_hotarare: string | null;
  /** As written, "3.04.2025". */
  data_act: string | null;
  ref_publicare: string | null;
  excerpt: string | null;
}
