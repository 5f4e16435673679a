/*
 * Opens the pages of a large import one request at a time and records the slowest answers,
 * together with how long the server was held up meanwhile. Views and archive are measured first,
 * then declarations are uploaded and compared with the import, and the analyses follow. The
 * uploaded D394 is needed again at the end, where its import is correlated with the large one.
 * Apart from the two stretches under `longestHoldDuring`, only the time of the reader himself is
 * taken.
 */
import { d300, d390, d394 } from '../test/fixtures/declarations.ts';
import type { Application } from './application.ts';
import { measureAnalyses, type AnalysisFigures } from './analyses.ts';
import { busyAccount, companyCode } from './largeImport.ts';

/** The views that must answer within 300 ms however large the import is. */
const views = [
  'conturi?withBalance=true',
  'summary',
  ...['jurnal-lines?page=1', 'jurnal-lines?page=5000', 'jurnal-lines?page=10000'],
  ...['facturi?page=1', 'facturi?page=2000'],
  ...['plati/incasari?page=1', 'plati/plati?page=720', 'plata/17'],
  ...['bilant', 'cash-flow', 'sankey'],
];
/** So must the archive of e-invoices. */
const archive = [
  'efactura/status',
  `efactura/invoices?cif=${companyCode}&directie=emisa&page=400`,
  'efactura/invoices?search=partenerul+7',
];

/** These may take longer the first time, but hold nobody up. */
const others = [
  ...['jurnal-lines?search=notei%2049999', 'jurnal-lines?search=linia', 'facturi?search=firma%20f%2012'],
  ...[
    'transactions-by-date/2025-03-15',
    `fisa-cont/${busyAccount}?page=1&limit=500`,
    `fisa-cont/${busyAccount}`,
  ],
  ...['furnizori/F1/detalii', 'clienti/C2/detalii', 'payment-details/F1', 'tax-breakdown'],
  ...['furnizori', 'clienti', 'furnizori-raport', 'clienti-raport', 'plati', 'jurnal'],
  'verificari?compact=true&limit=20000',
];

/**
 * Apart from the holds and the inherited figures, each is the longest single request of its group
 * and not an average.
 */
export interface ViewFigures extends AnalysisFigures {
  views: number;
  /**
   * Covers the slower pages in `others` too, although their own times are not reported.
   */
  viewHold: number;
  partnerReport: number;
  correlation: number;
  comparison: number;
  analysisHold: number;
}

/** What one reader of a large import waits for, in milliseconds, and how long others have to wait for him. */
export async function measureViews(application: Application, importId: number): Promise<ViewFigures> {
  // Taken off its object, so `call` has to work without `this`.
  const { call } = application;
  const slowest = async (paths: string[], times = 5) => {
    let longest = 0;
    for (const path of paths) {
      for (let request = 0; request < times; request += 1) {
        const start = performance.now();
        // The body is read to its end, so the time includes the transfer and not just the headers.
        await (await call(0, path)).arrayBuffer();
        longest = Math.max(longest, performance.now() - start);
      }
    }
    return longest;
  };
  const ofImport = (paths: string[]) => paths.map((path) => `imports/${importId}/${path}`);

  let slowestView = 0;
  const viewHold = await application.longestHoldDuring(async () => {
    // Five requests for each path, of which the slowest counts, so the first visit is included.
    slowestView = await slowest([...archive, ...ofImport(views)]);
    await slowest(ofImport(others), 1);
  });
  const upload = async (path: string, fields: Record<string, string | Blob>) => {
    const body = new FormData();
    for (const [name, value] of Object.entries(fields)) {
      // `FormData` takes a file name only with a Blob, so text fields are set without one.
      if (typeof value === 'string') body.set(name, value);
      else body.set(name, value, 'declaratie.xml');
    }
    return (await call(0, path, { method: 'POST', body })).json() as Promise<unknown>;
  };
  const file = (declaration: string) => new Blob([declaration]);
  const declared = (await upload('d394/upload', { saftFile: file(d394()) })) as { import: { id: number } };

  let comparison = 0;
  for (const declaration of [d300({ luna: 9 }), d394(), d390()]) {
    // Each declaration is compared once, so there is no earlier, faster run to hide behind.
    const start = performance.now();
    await upload('declaratii/compare', { importId: String(importId), declarationFile: file(declaration) });
    comparison = Math.max(comparison, performance.now() - start);
  }
  // Zeros only until the callback below has run, since `longestHoldDuring` hands back the hold and
  // not the result of the work.
  let analyses: AnalysisFigures = { figureAnalyses: 0, findingAnalyses: 0 };
  const analysisHold = await application.longestHoldDuring(async () => {
    analyses = await measureAnalyses((path) => call(0, `imports/${importId}/${path}`));
  });
  // The last two groups are requested while this object is built, one after the other and outside
  // both holds. The partner reports were already opened once among `others`, so these are times of
  // later visits.
  return {
    views: slowestView,
    viewHold,
    partnerReport: await slowest(ofImport(['furnizori-raport', 'clienti-raport'])),
    correlation: await slowest([`correlatie/${declared.import.id}/${importId}`]),
    comparison,
    ...analyses,
    analysisHold,
  };
}
