/*
 * Reads the analyses of one import, each with a GET that needs nothing but the import's id and
 * keeps no result here. Since the addresses begin with `/imports/<id>`, the response interceptor
 * in `importRecord.ts` can recognise a refusal that came too early and give it a `passed` to wait
 * with.
 */
import type { FigureAnalysisRoutes } from '../../../contract/analyses/figures.ts';
import type { FindingAnalysisRoutes } from '../../../contract/analyses/findings.ts';
import { requestsTo, type Id } from './requests.ts';

const { request } = requestsTo<FindingAnalysisRoutes & FigureAnalysisRoutes>();

/** What the findings and the figures of one import lead to. */
export const importAnalyses = {
  getRiskScore: (id: Id) => request('GET /imports/:id/risk-score', { id }),
  getAuditSimulation: (id: Id) => request('GET /imports/:id/audit-simulation', { id }),
  getTimeline: (id: Id) => request('GET /imports/:id/timeline', { id }),
  getRatiouri: (id: Id) => request('GET /imports/:id/ratiouri', { id }),
  getBreakEven: (id: Id) => request('GET /imports/:id/break-even', { id }),
  getPredictieAnaf: (id: Id) => request('GET /imports/:id/predictie-anaf', { id }),
  getHeatmap: (id: Id) => request('GET /imports/:id/heatmap', { id }),
  getOptimizareFiscala: (id: Id) => request('GET /imports/:id/optimizare-fiscala', { id }),
  getRaportNarativ: (id: Id) => request('GET /imports/:id/raport-narativ', { id }),
};
