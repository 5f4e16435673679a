import { holds, lackOf } from '../../../contract/fileContents.ts';
import { groupedBy } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import { firstFindings } from '../analyses/findings.ts';
import { openBooks } from '../books/index.ts';
import { findImport } from '../books/views/record.ts';
import { countedKinds, resultsAmong } from '../corelatii/resultCounts.ts';

/** An import in a few lines of Markdown; empty when there is none, or not all of it yet. */
export async function gatherImportContext(importId: number): Promise<string> {
  const file = await findImport(importId);
  if (!file || file.status === 'processing') return '';
  const period =
    file.perioada ||
    `${file.period_start}/${file.period_start_year} - ${file.period_end}/${file.period_end_year}`;
  const lack = lackOf(file, 'ledger');
  const parts = [
    section('Fișier SAF-T analizat', [
      `**Firmă:** ${file.company_name ?? 'Necunoscută'} (CUI: ${file.cui ?? '-'})`,
      `**Perioadă:** ${period}`,
      // Its zeros mean nothing.
      ...(lack ? [`**Atenție:** ${lack}`] : []),
    ]),
    section('Statistici generale', [
      `Conturi: ${file.total_accounts || 0}`,
      `Înregistrări jurnal: ${file.total_journal_entries || 0}`,
      `Facturi: ${file.total_invoices || 0}`,
      `Plăți: ${file.total_payments || 0}`,
      `Erori detectate: ${file.errors_count || 0}`,
      ...(file.comparison_errors === null
        ? []
        : [`Erori față de declarațiile depuse (D300, D390, D394): ${file.comparison_errors}`]),
    ]),
    section('Rezultate verificări pe categorii', await categories(importId)),
    section('Erori principale', await mainErrors(importId)),
    section(
      'Balanță pe clase de conturi (solduri finale)',
      holds(file, 'balances') ? await classes(importId) : [],
    ),
  ];
  return parts.filter(Boolean).join('\n\n');
}

function section(heading: string, points: string[]): string {
  return points.length === 0 ? '' : [`## ${heading}`, ...points.map((point) => `- ${point}`)].join('\n');
}

async function categories(importId: number): Promise<string[]> {
  const kinds = groupedBy(await countedKinds(importId), ({ categorie }) => categorie);
  return [...kinds]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([category, those]) => {
      const ok = resultsAmong(those, ({ status }) => status === 'ok');
      const errors = resultsAmong(those, ({ status }) => status === 'eroare');
      const all = resultsAmong(those, () => true);
      return `**${category}**: ${errors} erori, ${all - ok - errors} avertismente, ${ok} ok`;
    });
}

/** Warnings only where there are too few errors. */
async function mainErrors(importId: number): Promise<string[]> {
  const errors = await firstFindings(importId, { status: 'eroare', most: 8 });
  const most = 8 - errors.length;
  const warnings = most > 0 ? await firstFindings(importId, { status: 'avertisment', most }) : [];
  return [...errors, ...warnings].map(({ cod_regula, regula, diferenta }) => {
    const difference = diferenta ? ` (diferență: ${round2(diferenta)} RON)` : '';
    return `${cod_regula ? `[${cod_regula}] ` : ''}${regula}${difference}`;
  });
}

async function classes(importId: number): Promise<string[]> {
  const accounts = await openBooks(importId).chartOfAccounts();
  return [...groupedBy(accounts, ({ account_id }) => account_id.charAt(0))]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([digit, those]) => {
      const sum = (side: 'sfd' | 'sfc') => round2(those.reduce((total, one) => total + one[side], 0));
      return `Clasa ${digit}: SD ${sum('sfd')} RON / SC ${sum('sfc')} RON`;
    });
}
