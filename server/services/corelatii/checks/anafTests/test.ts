import { addResult, type Results } from '../../results.ts';

/** One of the consistency tests that the tax authority published for audit files. */
export interface Test {
  code: string;
  /** The authority's own number of the test, which is not always that of the code. */
  number: number;
  title: string;
  allClear: string;
  allClearTitle?: string;
}

export interface Finding {
  details: string;
  expected?: number;
  found?: number;
  /** The title of what is no error but worth a look. */
  warning?: string;
}

const category = 'Teste ANAF';

/** What a test gives: its findings in their order, or the all-clear. */
export function resultsOf(test: Test, findings: Finding[]): Results {
  const report = reportOf(test);
  findings.forEach(report.add);
  return report.results();
}

/** The same for findings that come one by one. */
export function reportOf({ code, number, title, allClear, allClearTitle = title }: Test) {
  const law = `SAF-T D406 – Test consistență ANAF nr. ${number}`;
  const results: Results = [];
  return {
    add({ details, expected, found, warning }: Finding): void {
      const status = warning ? 'avertisment' : 'eroare';
      addResult(results, category, warning ?? title, code, status, details, expected, found, law);
    },
    results(): Results {
      if (results.length === 0) addResult(results, category, allClearTitle, code, 'ok', allClear);
      return results;
    },
  };
}

/**
 * What amounts may differ by, in conditions and in code. Amounts are in bani and doubles carry noise, so
 * half a ban more decides.
 */
export const oneLeu = 1.005;
export const oneBan = 0.015;
