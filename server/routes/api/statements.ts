import compression from 'compression';
import type { StatementRoutes } from '../../../contract/statements.ts';
import { generateBilant } from '../../services/statements/bilantGenerator.ts';
import { generateCashFlow } from '../../services/statements/cashFlowGenerator.ts';
import { failingAs } from '../frame/failures.ts';
import { ofImport } from '../frame/ownership.ts';
import { routesOf } from '../frame/routes.ts';

/** The financial statements of an import. */
export const statementsRoutes = routesOf<StatementRoutes>({
  'GET /imports/:id/bilant': [
    compression({ level: 1 }),
    failingAs(
      'Bilant Error',
      ofImport((importId) => generateBilant(importId)),
    ),
  ],
  'GET /imports/:id/cash-flow': failingAs(
    'CashFlow Error',
    ofImport((importId) => generateCashFlow(importId)),
  ),
});
