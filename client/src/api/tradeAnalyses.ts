import type { EuTradeRoutes } from '../../../contract/analyses/euTrade.ts';
import type { ProductProgress, ProductQuery, ProductRoutes } from '../../../contract/analyses/products.ts';
import { given, noTimeout, requestsTo } from './requests.ts';

const { request, signedUrl } = requestsTo<ProductRoutes & EuTradeRoutes>();

type OfFirm = { cui: string };

/** What the invoices of all of a company's periods lead to. */
export const tradeAnalyses = {
  prepareProducts,
  getAnalizaProduse: (query: OfFirm & ProductQuery) =>
    request('GET /analiza-produse', { query: given(query), ...noTimeout }),
  getAnalizaProdusePdfUrl: (query: OfFirm & ProductQuery) =>
    signedUrl('GET /analiza-produse/pdf', { query: { ...given(query) } }),
  getStatisticaUe: (query: OfFirm & { trim: number; an: number }) => request('GET /statistica-ue', { query }),
  getStatisticaUePdfUrl: ({ cui, trimestru, an }: OfFirm & { trimestru: number; an: number }) =>
    signedUrl('GET /statistica-ue/pdf', { query: { cui, trim: String(trimestru), an: String(an) } }),
};

/**
 * Has the invoices read that the analysis still lacks, and tells how far that is, in percent. The browser opens a
 * broken stream again by itself; one that was refused says nothing, but the analysis, asked for next, will.
 */
function prepareProducts(
  cui: string,
  onProgress: (percent: number) => void,
  unwanted: AbortSignal,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const stream = new EventSource(signedUrl('GET /analiza-produse/progres', { query: { cui } }));
    const end = () => {
      stream.close();
      resolve();
    };
    stream.onmessage = (message: MessageEvent<string>) => {
      const { percent, done } = JSON.parse(message.data) as ProductProgress;
      onProgress(percent);
      if (done) end();
    };
    stream.onerror = () => {
      if (stream.readyState === EventSource.CLOSED) end();
    };
    unwanted.addEventListener('abort', () => {
      stream.close();
      reject(new Error('Nu mai este nevoie de analiză.'));
    });
  });
}
