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
import { routesOf } from '../frame/routes.ts';

/** What the findings and the figures of one import lead to. */
export const importAnalysesRoutes = routesOf<FindingAnalysisRoutes & FigureAnalysisRoutes>({
  'GET /imports/:id/risk-score': analysis('Risk score error', calculateRiskScore),
  'GET /imports/:id/audit-simulation': analysis('Audit simulation error', auditSimulation),
  'GET /imports/:id/timeline': [compression({ level: 1 }), analysis('Timeline error', auditTimeline)],
  'GET /imports/:id/ratiouri': analysis('Ratios error', financialRatios),
  'GET /imports/:id/break-even': analysis('Break-even error', breakEven),
  'GET /imports/:id/predictie-anaf': analysis('Audit probability error', auditProbability),
  'GET /imports/:id/heatmap': analysis('Heatmap error', dailyHeatmap),
  'GET /imports/:id/optimizare-fiscala': analysis('Optimisation error', optimisationIdeas),
  'GET /imports/:id/raport-narativ': analysis('Narrative report error', narrativeReport),
});

function analysis<Reply>(tag: string, analyse: (importId: number) => Promise<Reply>) {
  return failingAs(
    tag,
    ofImport((importId) => analyse(importId)),
  );
}
