/*
 * Answers questions about a firm's products and EU trade, as JSON, as progress events or as PDFs.
 * Every handler takes the firm from the query and the user from the sign-in, and passes both to
 * the analyses, so two users who name the same firm are kept apart. The heavy work runs in limited
 * places, and `givingWay` wraps the analyses that are started here. A client can follow the
 * preparation of the product analysis first and then ask for the analysis itself.
 */
import compression from 'compression';
import type { Request } from 'express';
import type { EuTradeRoutes } from '../../../contract/analyses/euTrade.ts';
import type { ProductProgress, ProductQuery, ProductRoutes } from '../../../contract/analyses/products.ts';
import { againIfReplaced } from '../../base/documents/source.ts';
import { analysisPlaces, longAnalysisPlaces } from '../../base/work/places.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { computeStatisticaUe, generateEuTradePdf } from '../../services/analyses/euTrade.ts';
import { computeProductAnalysis, prepareProducts } from '../../services/analyses/products/index.ts';
import { generateProductPdf } from '../../services/analyses/products/pdf.ts';
import { messageOf } from '../../utils/errors.ts';
import { givingWay } from '../../utils/eventLoop.ts';
import { Refusal } from '../../utils/refusal.ts';
import { download } from '../frame/documents.ts';
import { eventStream } from '../frame/eventStream.ts';
import { failingAs } from '../frame/failures.ts';
import { writtenText } from '../frame/fields.ts';
import { analysis } from '../frame/places.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** What the invoices of all of a firm's periods lead to. */
export const tradeAnalysesRoutes = routesOf<ProductRoutes & EuTradeRoutes>({
  'GET /analiza-produse': [compression({ level: 1 }), failingAs('Analiza Produse Error', analyseProducts)],
  'GET /analiza-produse/progres': followPreparation,
  'GET /analiza-produse/pdf': failingAs('Analiza Produse PDF Error', printProducts),
  'GET /statistica-ue': failingAs('Statistica UE Error', (request) =>
    analysis(() => givingWay(() => againIfReplaced(() => euTradeOf(request)))),
  ),
  'GET /statistica-ue/pdf': failingAs('Statistica UE PDF Error', printEuTrade),
});

function analyseProducts(request: RequestTo<'GET /analiza-produse'>) {
  // Firm and months are read before a place is asked for, so a bad query is refused without
  // queueing.
  const { cui, userId } = firmOf(request);
  const query = queryOf(request);
  const analyse = () => computeProductAnalysis(userId, cui, query);
  // The order of nesting matters: `againIfReplaced` is innermost, so whatever it repeats stays
  // within the one place already held.
  return analysis(() => givingWay(() => againIfReplaced(analyse)));
}

/** A failure is told by the analysis itself, which is asked for next. */
function followPreparation(request: RequestTo<'GET /analiza-produse/progres'>) {
  // Runs before the stream is opened, so a missing firm still gets an ordinary 400 answer.
  const { cui, userId } = firmOf(request);
  return eventStream<ProductProgress>(async (send, left) => {
    // The last percentage sent. Only a higher whole number goes out: parts of 0.101, 0.109 and
    // 0.12 send 10, nothing and 12.
    let told = 0;
    const tell = (part: number) => {
      const percent = Math.floor(part * 100);
      if (percent > told) send({ percent: (told = percent) });
    };
    const prepare = () => givingWay(() => prepareProducts(userId, cui, tell, left));
    // The `left` signal goes both to the wait for a place and to the preparation itself. The error
    // is caught here, so the closing event below is still reached.
    await longAnalysisPlaces
      .use(prepare, { gone: left })
      .catch((error: unknown) => console.error('[Analiza Produse Error]', messageOf(error)));
    // Sent after success and failure alike. The preparation may already have reported 100, so
    // `done` and not the percentage marks the end.
    send({ percent: 100, done: true });
  });
}

function printProducts(request: RequestTo<'GET /analiza-produse/pdf'>) {
  const { cui, userId } = firmOf(request);
  // The search text and the limit are left out, so the document does not follow them. The months
  // are still checked.
  const { cont, from, to } = queryOf(request);
  return download(`Analiza-produse-${cui}.pdf`, () => generateProductPdf(userId, cui, { cont, from, to }), {
    inline: true,
    readsImport: true,
  });
}

async function printEuTrade(request: RequestTo<'GET /statistica-ue/pdf'>) {
  const read = () => givingWay(() => euTradeOf(request));
  // Computed before the download is set up, because the filename needs the quarter, the year and
  // the firm from the result.
  const statistics = await analysisPlaces.use(read);
  const { trimestru, an, cui } = statistics;
  // The document is drawn from the statistics already in hand, so `readsImport` is not set as it
  // is for the products.
  return download(`Statistica-UE-T${trimestru}-${an}-${cui}.pdf`, () => generateEuTradePdf(statistics), {
    inline: true,
  });
}

function euTradeOf(request: Request) {
  const { cui, userId } = firmOf(request);
  // Quarter and year go on as they were written in the query; they are not checked here.
  return computeStatisticaUe(userId, cui, request.query.trim, request.query.an);
}

function firmOf(request: Request): { cui: string; userId: number } {
  // Trimmed first, so a query of `cui=+`, which decodes to a space, counts as no firm.
  const cui = writtenText(request.query.cui).trim();
  if (cui === '') throw new Refusal(400, 'Selectați o firmă (CUI).');
  return { cui, userId: signedInUser(request).id };
}

/** One that cannot be read would leave all months in. */
function monthIn(written: unknown): string {
  const month = writtenText(written).trim();
  // An empty month is allowed and sets no bound. Otherwise four digits, a dash and 01 to 12 are
  // needed: '2025-10' passes, '2025-13' and '10/2025' are refused.
  if (month === '' || /^\d{4}-(0[1-9]|1[0-2])$/.test(month)) return month;
  throw new Refusal(400, `Luna „${month}” nu poate fi citită. Scrieți-o ca 2025-10.`);
}

function queryOf({ query }: Request): ProductQuery {
  // Everything stays text, even the limit; the months alone are checked for their form.
  const { cont, from, to, q, limit } = query;
  return {
    cont: writtenText(cont),
    from: monthIn(from),
    to: monthIn(to),
    q: writtenText(q),
    limit: writtenText(limit),
  };
}
