/*
 * Writes a Markdown summary of an import for the assistant, drawn from its record, its chart of
 * accounts and the results of its checks. The figures are added up over the segments of the file
 * that are there. What is unfinished or absent is said in words, so that a zero is not taken for a
 * fact. Each part is a heading with points, and one without points drops out.
 */
import { holds, lackOf } from '../../../contract/fileContents.ts';
import { wasCutOff, type ImportRow } from '../../../contract/imports.ts';
import { groupedBy } from '../../utils/lists.ts';
import { round2, sumOf } from '../../utils/money.ts';
import { firstFindings } from '../analyses/findings.ts';
import { chartOfPeriod, isChecked, periodOfImport, type Account } from '../books/index.ts';
import { findImport } from '../books/record.ts';
import { countedKinds, resultsAmong } from '../corelatii/resultCounts.ts';
import { standingOf, vatOf } from './mcp/figures.ts';

/**
 * An import in a few lines of Markdown, with the other segments of its file; empty when there is none. About its VAT
 * and how the firm stands it says what AI clients are told.
 */
export async function gatherImportContext(importId: number): Promise<string> {
  const file = await findImport(importId);
  if (!file) return '';
  // Stops before any figure is read: a half-read file would give sums that look complete.
  if (file.status === 'processing' || wasCutOff(file)) {
    const state = wasCutOff(file) ? 'nu a fost citit până la capăt' : 'este încă citit';
    return `Fișierul SAF-T al firmei ${file.company_name ?? 'alese'} ${state}: cifrele și erorile lui nu se știu.`;
  }
  const period = await periodOfImport(file);
  const { imports } = period;
  const accounts = await chartOfPeriod(period);
  const written =
    file.perioada ||
    `${file.period_start}/${file.period_start_year} - ${file.period_end}/${file.period_end_year}`;
  // A file with no number of segments counts as a single one.
  const missing = (file.total_segments ?? 1) - imports.length;
  // When set, its reason is told and the sections on results and VAT are left out, their queries
  // included.
  const lack = lackOf(file, 'ledger');
  // One unchecked segment is enough to withhold the number of errors, as the sum would be too low.
  const wereChecked = imports.every(isChecked);
  // Segments with null are dropped but a 0 is kept: "no errors" is written only where a comparison
  // gave a number, otherwise the line is missing.
  const compared = imports.flatMap(({ comparison_errors: errors }) => errors ?? []);
  const parts = [
    section('Fișier SAF-T analizat', [
      `**Firmă:** ${file.company_name ?? 'Necunoscută'} (CUI: ${file.cui ?? '-'})`,
      `**Perioadă:** ${written}`,
      ...(missing > 0 ? [`**Atenție:** ${segmentsMissing(missing)}`] : []),
      // Its zeros mean nothing.
      ...(lack ? [`**Atenție:** ${lack}`] : []),
    ]),
    section('Statistici generale', [
      `Conturi: ${accounts.length}`,
      `Înregistrări jurnal: ${sumOf(imports, 'total_journal_entries')}`,
      `Facturi: ${sumOf(imports, 'total_invoices')}`,
      `Plăți: ${sumOf(imports, 'total_payments')}`,
      `Erori detectate: ${wereChecked ? sumOf(imports, 'errors_count') : 'nu se știe, verificările sunt încă în curs'}`,
      ...(compared.length === 0
        ? []
        : [
            `Erori față de declarațiile depuse (D300, D390, D394): ${compared.reduce((sum, one) => sum + one, 0)}`,
          ]),
    ]),
    ...(lack
      ? []
      : [
          section('Rezultat, bani, creanțe și datorii (RON)', told(await standingOf(period))),
          section('TVA (RON)', told(await vatOf(period))),
        ]),
    section('Rezultate verificări pe categorii', await categories(imports)),
    section('Erori principale', await mainErrors(imports)),
    section('Balanță pe clase de conturi (solduri finale)', holds(file, 'balances') ? classes(accounts) : []),
  ];
  // Empty sections are removed first, or they would leave gaps of blank lines.
  return parts.filter(Boolean).join('\n\n');
}

const segmentsMissing = (count: number) =>
  `fișierul este în segmente, din care ${count === 1 ? 'unul nu a fost încărcat' : `${count} nu au fost încărcate`}; cifrele nu îl cuprind întreg.`;

/** As AI clients get it: figures under their names. */
const told = (answer: object) =>
  Object.entries(answer).map(
    ([name, value]) => `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`,
  );

/**
 * Gives empty text without points, so callers can pass what they have without checking it.
 */
function section(heading: string, points: string[]): string {
  return points.length === 0 ? '' : [`## ${heading}`, ...points.map((point) => `- ${point}`)].join('\n');
}

async function categories(imports: ImportRow[]): Promise<string[]> {
  const counted = await Promise.all(imports.map(({ id }) => countedKinds(id)));
  // A category found in several segments becomes one line with its counts added.
  const kinds = groupedBy(counted.flat(), ({ categorie }) => categorie);
  return [...kinds]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([category, those]) => {
      const ok = resultsAmong(those, ({ status }) => status === 'ok');
      const errors = resultsAmong(those, ({ status }) => status === 'eroare');
      const all = resultsAmong(those, () => true);
      // Warnings are what remains: of 10 results with 6 ok and 1 error, 3.
      return `**${category}**: ${errors} erori, ${all - ok - errors} avertismente, ${ok} ok`;
    });
}

/** Warnings only where there are too few errors. */
async function mainErrors(imports: ImportRow[]): Promise<string[]> {
  const found = [];
  // Status is the outer loop, so the errors of all segments come before any warning. The limit
  // shrinks as findings gather: after 5 errors there is room for 3 warnings.
  for (const status of ['eroare', 'avertisment'] as const) {
    for (const { id } of imports)
      found.push(...(await firstFindings(id, { status, most: 8 - found.length })));
  }
  return found.map(({ cod_regula, regula, diferenta }) => {
    // Left out when the difference is null or 0.
    const difference = diferenta ? ` (diferență: ${round2(diferenta)} RON)` : '';
    return `${cod_regula ? `[${cod_regula}] ` : ''}${regula}${difference}`;
  });
}

function classes(accounts: Account[]): string[] {
  // The class is the first digit of the account.
  return [...groupedBy(accounts, ({ account_id }) => account_id.charAt(0))]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([digit, those]) => {
      // The sides are added apart and not set off: 40 debit on one account and 100 credit on
      // another give SD 40 / SC 100, not 60. Rounding comes after the sum.
      const sum = (side: 'sfd' | 'sfc') => round2(those.reduce((total, one) => total + one[side], 0));
      return `Clasa ${digit}: SD ${sum('sfd')} RON / SC ${sum('sfc')} RON`;
    });
}
