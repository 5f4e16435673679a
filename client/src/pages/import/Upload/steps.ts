/*
 * Keeps the progress of an import run as a plain list of steps and turns it into text and figures.
 * firstSteps gives the starting list, and applyStep takes that list with each later step id and
 * returns the next one, so the caller has to keep what it returns. Nothing here is changed in
 * place or held between calls. Progress is read off the states alone, while newsText words the
 * counts that can serve as a step's detail.
 */
import { counted } from '../../../../../contract/counts.ts';
import type { StepNews } from '../../../../../contract/uploads.ts';
import type { Step } from '../../../ui/index.ts';

export interface UploadStep extends Step {
  id: string;
}

/** What the page tells of a run, in the order in which it is shown. */
const uploadSteps: [id: string, label: string][] = [
  ['upload_done', 'Încărcare fișiere'],
  ['parse_xml', 'Citire XML'],
  ['import_accounts', 'Import plan de conturi'],
  ['import_suppliers', 'Import furnizori'],
  ['import_customers', 'Import clienți'],
  ['import_tax', 'Import tabel taxe'],
  ['import_journal', 'Import note contabile'],
  ['import_purchase', 'Import facturi cumpărare'],
  ['import_sales', 'Import facturi vânzare'],
  ['import_payments', 'Import plăți'],
  ['verify_balance', 'Verificări balanță'],
  ['verify_journal', 'Verificări jurnal'],
  ['verify_correlation', 'Corelații balanță ↔ jurnal'],
  ['verify_tva', 'Verificări TVA'],
  ['verify_invoices', 'Verificări facturi'],
  ['verify_partners', 'Verificări furnizori / clienți'],
  ['verify_payments', 'Verificări plăți'],
  ['verify_legal', 'Verificări legislative'],
  ['verify_alerts', 'Alerte contabile & antifrauda'],
  ['verify_stocks', 'Corelații stocuri / cheltuieli'],
  ['verify_cash', 'Analiză solduri casă zilnice'],
  ['verify_vies', 'Interogare VIES furnizori UE'],
  ['verify_round', 'Analiză sume rotunde'],
  ['verify_concentration', 'Concentrare parteneri'],
  ['verify_partner_balances', 'Solduri parteneri'],
  ['verify_cash_limit', 'Plăți cash peste limită'],
  ['verify_deductibility', 'Deductibilitate limitată'],
  ['verify_personal', 'Cheltuieli interes personal'],
  ['verify_continuity', 'Continuitate solduri'],
  ['verify_anaf_tests', 'Teste consistență ANAF'],
  ['verify_weekend', 'Tranzacții weekend'],
  ['verify_anaf', 'Interogare ANAF furnizori'],
  ['save_results', 'Salvare rezultate'],
  ['decl_d300', 'Corelație D300 ↔ SAF-T'],
  ['decl_d390', 'Corelație D390 ↔ SAF-T'],
  ['decl_d394', 'Corelație D394 ↔ SAF-T'],
];

/** The steps of a run before its first news. */
export function firstSteps(): UploadStep[] {
  return uploadSteps.map(([id, label], i) => ({ id, label, state: i === 0 ? 'active' : 'pending' }));
}

/**
 * The steps after the server's next word. What it repeats of a step that is over changes nothing, nor
 * does a step that is not shown.
 */
export function applyStep(steps: UploadStep[], id: string, detail = ''): UploadStep[] {
  // An id that is not in the list gives -1, which lies before the active step, so the next line
  // returns the list as it was.
  const position = steps.findIndex((step) => step.id === id);
  // Returning the same array keeps late news from moving the run backwards. News of the active
  // step itself passes, since its position is equal, and replaces the detail.
  if (position < steps.findIndex(({ state }) => state === 'active')) return steps;
  return steps.map(({ id, label, state }, i) => {
    // Steps that were skipped count as done too: from the first step, news of import_accounts
    // (index 2) finishes indexes 0 and 1. The detail is dropped here.
    if (i < position) return { id, label, state: 'done' };
    return i > position ? { id, label, state } : { id, label, state: 'active', detail };
  });
}

/** What stands beside the step's name. */
export function newsText(news: StepNews = {}): string {
  const { place, transactions, invoices, lines, asked, partners, latest } = news;
  // A place in the queue hides all other news. The tests are against undefined, so that a 0 still
  // counts as news.
  if (place !== undefined) return `În așteptare, locul ${place} la rând.`;
  if (asked !== undefined && partners !== undefined) {
    // Needs both numbers; with one of them missing the text falls through to the counts below.
    return `${asked} din ${counted(partners, 'partener', 'parteneri')}${latest ? `: ${latest}` : ''}`;
  }
  return [
    transactions !== undefined && counted(transactions, 'tranzacție', 'tranzacții'),
    invoices !== undefined && counted(invoices, 'factură', 'facturi'),
    lines !== undefined && counted(lines, 'linie', 'linii'),
  ]
    .filter(Boolean)
    .join(', ');
}

export function percentOf(steps: UploadStep[]): number {
  // The list must not be empty, or 0 / 0 gives NaN. With 9 of 36 steps done this is 25; applyStep
  // leaves its last step active, so it reaches 35 of 36 at most, which is 97.
  return Math.round((100 * doneCount(steps)) / steps.length);
}

export function doneCount(steps: UploadStep[]): number {
  return steps.filter(({ state }) => state === 'done').length;
}
