/*
 * Answers the analyses that are worked out from one import, such as ratios, a timeline or a risk
 * score. Each route pairs an analysis with the tag under which its failures are reported, and
 * analysed puts the same three layers around it. The timeline alone passes through compression
 * first, at the fastest level.
 */
import compression from 'compression';
import type { FigureAnalysisRoutes } from '../../../contract/analyses/figures.ts';
import type { FindingAnalysisRoutes } from '../../../contract/analyses/findings.ts';
import { auditProbability } from '../../services/analyses/auditProbability.ts';
import { auditSimulation } from '../../services/analyses/auditSimulation.ts';
import { breakEven } from '../../services/analyses/breakEven.ts';
import { dailyHeatmap } from '../../services/analyses/heatmap.ts';
import { narrativeReport } from '../../services/analyses/narrative.ts';
import { optimisationIdeas } from '../../services/analyses/optimisation.ts';
import { financialRatios } from '../../services/analyses/ratios.ts';
import { calculateRiskScore } from '../../services/analyses/riskScore.ts';
import { auditTimeline } from '../../services/analyses/timeline.ts';
import { failingAs } from '../frame/failures.ts';
import { ofImport } from '../frame/ownership.ts';
import { analysis } from '../frame/places.ts';
import { routesOf } from '../frame/routes.ts';

/** What the findings and the figures of one import lead to. */
export const importAnalysesRoutes = routesOf<FindingAnalysisRoutes & FigureAnalysisRoutes>({
  'GET /imports/:id/risk-score': analysed('Risk score error', calculateRiskScore),
  'GET /imports/:id/audit-simulation': analysed('Audit simulation error', auditSimulation),
  'GET /imports/:id/timeline': [compression({ level: 1 }), analysed('Timeline error', auditTimeline)],
  'GET /imports/:id/ratiouri': analysed('Ratios error', financialRatios),
  'GET /imports/:id/break-even': analysed('Break-even error', breakEven),
  'GET /imports/:id/predictie-anaf': analysed('Audit probability error', auditProbability),
  'GET /imports/:id/heatmap': analysed('Heatmap error', dailyHeatmap),
  'GET /imports/:id/optimizare-fiscala': analysed('Optimisation error', optimisationIdeas),
  'GET /imports/:id/raport-narativ': analysed('Narrative report error', narrativeReport),
});

/**
 * The order of the layers counts: failingAs stands outside, so it also covers what ofImport
 * throws, and analysis is entered only from within ofImport, so a request for an import that is
 * refused there takes no place among the analyses.
 */
function analysed<Reply>(tag: string, analyse: (importId: number) => Promise<Reply>) {
  return failingAs(
    tag,
    ofImport((importId) => analysis(() => analyse(importId))),
  );
}
