/** The periods of one company side by side, below /api. */
export interface PeriodRoutes {
  'GET /comparatie/firme': ComparedCompany[];
}

export interface ComparedCompany {
  /** In its canonical form, so that the firm keeps its address when a file begins to write "RO". */
  cui: string;
  /** That of the latest period; may be empty. */
  company_name: string;
}
