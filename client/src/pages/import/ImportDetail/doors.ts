import type { RouteName } from '../../../router.ts';

/** The ways from an import to its analyses, in their order. */
export const doors: { label: string; sign: string; text: string; route: RouteName }[] = [
  { label: 'Simulare Control', sign: '🔍', text: 'Simulare control fiscal', route: 'SimulareControl' },
  {
    label: 'Comparare Declarații',
    sign: '📋',
    text: 'D300 / D390 / D394 vs SAF-T',
    route: 'ComparareDeclaratii',
  },
  { label: 'Timeline Audit', sign: '🕐', text: 'Cronologie tranzacții suspecte', route: 'TimelineAudit' },
  {
    label: 'Detector Facturi Suspecte',
    sign: '🔍',
    text: 'Analiză multi-semnal fraude',
    route: 'FacturiFictive',
  },
  { label: 'Flux Sankey', sign: '🔀', text: 'Vizualizare fluxuri financiare', route: 'SankeyFlow' },
  {
    label: 'Indicatori Financiari',
    sign: '📊',
    text: '9 indicatori cu semafor',
    route: 'RatiouriFinanciare',
  },
  { label: 'Break-Even', sign: '📐', text: 'Prag de rentabilitate', route: 'BreakEven' },
  { label: 'Predicție ANAF', sign: '🎯', text: 'Probabilitate control fiscal', route: 'PredictieAnaf' },
  { label: 'Heatmap Calendar', sign: '🗓️', text: 'Activitate zilnică tranzacții', route: 'HeatmapCalendar' },
  { label: 'Raport Narativ', sign: '📝', text: 'Raport automat complet', route: 'RaportNarativ' },
  {
    label: 'Optimizare Fiscală',
    sign: '💡',
    text: 'Idei personalizate de economisire',
    route: 'OptimizareFiscala',
  },
];
