/*
 * Gives every file of a batch a result of the same shape and folds these results into one entry
 * per company. Failed files carry zero counts, so they pass through the same grouping and sums as
 * the others and show only in their document and the company's status.
 */
import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import type { BatchFile, CompanyResult, JobDocument } from '../../../../contract/externalApi.ts';
import type { ResultCounts } from '../../../../contract/results.ts';
import type { DeclarationType } from '../../../../contract/uploads.ts';
import { settings } from '../../../config/settings.ts';
import { groupedBy } from '../../../utils/lists.ts';

/** What one file came to; `place` is its own among those sent. */
export interface FileResult {
  place: number;
  tip: DeclarationType;
  cui: string;
  denumire: string | null;
  perioada: string | null;
  verificari: ResultCounts;
  document: JobDocument;
}

export function failedResult(
  { fisier, tip, cui, denumire, perioada, place }: BatchFile & { tip: DeclarationType; place: number },
  eroare: string,
): FileResult {
  return {
    place,
    tip,
    cui: cui ?? '',
    denumire,
    perioada,
    verificari: { total: 0, erori: 0, avertismente: 0, ok: 0 },
    document: { fisier, perioada, status: 'eroare', eroare },
  };
}

/** What the files of a batch came to, company by company. */
export function companyResults(jobId: string, results: FileResult[]): CompanyResult[] {
  // A file without a company code is grouped under its file name, so that unrelated ones do not
  // end up as one company.
  const companies = groupedBy(results, ({ cui, document }) => cuiCanonic(cui) || document.fisier);
  return [...companies.values()].map((files) => {
    const audits = files.filter(({ tip }) => tip === 'SAF-T');
    // An audit file speaks for the company if there is one, else the first declaration.
    const [first] = audits.length > 0 ? audits : files;
    const cui = cuiCanonic(first?.cui) || null;
    // All audit files count towards the period, each value once: 1/2025, 2/2025 and 2/2025 give
    // "1/2025, 2/2025". Without them only the first declaration's period is shown.
    const periods = audits.length > 0 ? audits.map(({ perioada }) => perioada) : [first?.perioada];
    const documente: CompanyResult['documente'] = {};
    for (const { tip, document } of files) documente[freeName(tip, documente)] = document;
    // The link names the company only if the batch has several and this one has a code. One failed
    // document is enough for `finalizat_cu_erori`.
    return {
      cui,
      denumire: first?.denumire ?? null,
      perioada: [...new Set(periods.filter(Boolean))].join(', ') || null,
      documente,
      verificari: addedUp(files.map(({ verificari }) => verificari)),
      detalii_la: `${apiBase()}/job/${jobId}/raport${companies.size > 1 && cui ? `?cui=${encodeURIComponent(cui)}` : ''}`,
      status: files.every(({ document }) => document.status === 'finalizat')
        ? 'finalizat'
        : 'finalizat_cu_erori',
    };
  });
}

function freeName(tip: DeclarationType, taken: object): string {
  const kind = tip === 'SAF-T' ? 'saft' : tip.toLowerCase();
  let name = kind;
  // With `d394` and `d394_2` taken, the next is `d394_3`. The report finds the kind before the
  // underscore, so it must stay in front.
  for (let number = 2; name in taken; number += 1) name = `${kind}_${number}`;
  return name;
}

export function addedUp(counts: ResultCounts[]): ResultCounts {
  // An empty list adds up to zeros.
  const sum = (key: keyof ResultCounts) => counts.reduce((total, one) => total + one[key], 0);
  return { total: sum('total'), erori: sum('erori'), avertismente: sum('avertismente'), ok: sum('ok') };
}

/** Base of the links in replies. */
export const apiBase = () => `${settings.publicBaseUrl || settings.webServiceUrl}/api/v1`;
