/** What the company behind an import may be worth: an indication, not an appraiser's report. */
export { computeEvaluare, type Evaluare, type EvaluareRezultat } from './computing.ts';
export { gatherEvaluareData, type EvaluareData } from './gathering.ts';
export { generateEvaluarePdf } from './pdf.ts';
