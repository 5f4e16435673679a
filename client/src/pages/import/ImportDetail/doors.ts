import type { Need } from '../../../../../contract/fileContents.ts';
import type { RouteName } from '../../../router.ts';

/** The ways from an import to its analyses, in their order. */
export const doors: { label: string; sign: string; text: string; route: RouteName; needs: Need }[] = [
  {
    label: 'Simulare Control',
    sign: '🔍',
    text: 'Simulare control fiscal',
    route: 'SimulareControl',
    needs: 'books',
  },
  {
    label: 'Comparare Declarații',
    sign: '📋',
    text: 'D300 / D390 / D394 vs SAF-T',
    route: 'ComparareDeclaratii',
    needs: 'whole trade',
  },
  {
    label: 'Timeline Audit',
    sign: '🕐',
    text: 'Cronologie tranzacții suspecte',
    route: 'TimelineAudit',
    needs: 'books',
  },
  {
    label: 'Detector Facturi Suspecte',
    sign: '🔍',
    text: 'Analiză multi-semnal fraude',
    route: 'FacturiFictive',
    needs: 'trade',
  },
  {
    label: 'Flux Sankey',
    sign: '🔀',
    text: 'Vizualizare fluxuri financiare',
    route: 'SankeyFlow',
    needs: 'ledger',
  },
  {
    label: 'Indicatori Financiari',
    sign: '📊',
    text: '9 indicatori cu semafor',
    route: 'RatiouriFinanciare',
    needs: 'ledger',
  },
  { label: 'Break-Even', sign: '📐', text: 'Prag de rentabilitate', route: 'BreakEven', needs: 'ledger' },
  {
    label: 'Predicție ANAF',
    sign: '🎯',
    text: 'Probabilitate control fiscal',
    route: 'PredictieAnaf',
    needs: 'ledger',
  },
  {
    label: 'Heatmap Calendar',
    sign: '🗓️',
    text: 'Activitate zilnică tranzacții',
    route: 'HeatmapCalendar',
    needs: 'ledger',
  },
  {
    label: 'Raport Narativ',
    sign: '📝',
    text: 'Raport automat complet',
    route: 'RaportNarativ',
    needs: 'ledger',
  },
  {
    label: 'Optimizare Fiscală',
    sign: '💡',
    text: 'Idei personalizate de economisire',
    route: 'OptimizareFiscala',
    needs: 'ledger',
  },
];
