/** The analytic balance of an account, as an accounting program prints it, beside the partners of an import. */
export interface BalanceComparisonRoutes {
  'POST /imports/:id/compare-balanta': BalanceComparison;
}

export interface BalanceComparison {
  /** Partners read from the user's list. */
  excelCount: number;
  /** Partners of the account in the import. */
  saftCount: number;
  differences: BalanceDifference[];
  /** SI opens the period, SF closes it. The account's own balances are null when the chart lacks it. */
  totals: {
    excelTotalSI: number;
    excelTotalSF: number;
    saftTotalSI: number;
    saftTotalSF: number;
    balSI: number | null;
    balSF: number | null;
  };
  analysis: ComparisonFinding[];
}

export interface BalanceDifference {
  cif: string;
  denumire: string;
  excel_si: number;
  saft_si: number;
  diff_si: number;
  excel_sf: number;
  saft_sf: number;
  diff_sf: number;
  /** On both sides with other balances, or on one side alone. */
  _type: 'diff' | 'only_excel' | 'only_saft';
}

export interface ComparisonFinding {
  type: 'ok' | 'warning' | 'info' | 'hint' | 'important' | 'summary';
  text: string;
}
