import type {
  CompanyResult,
  ListedDeclarationResult,
  ListedResult,
  ReportedCheck,
} from '../../../../contract/externalApi.ts';
import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import { getDatabase } from '../../../config/database.ts';
import { slices } from '../../books/slices.ts';
import { currentIds } from '../../corelatii/resultViews.ts';
import { findComparison, storedChecks } from '../../declarations/storedComparisons.ts';
import { findDeclaration } from '../../declarations/uploadedDeclarations.ts';
import type { Job } from './index.ts';

/**
 * The companies of a batch, each with all of its checks. They are read as they stand now: what was replaced or deleted
 * adds nothing.
 */
export function reportsOf({ user_id, rezultate }: Job, cui: string) {
  return rezultate
    .filter((company) => !cui || cuiCanonic(company.cui) === cuiCanonic(cui))
    .map((company) => {
      const { cui: code, denumire, perioada, status, verificari: sumar } = company;
      return [
        { cui: code, denumire, perioada, status, sumar },
        { verificari: checksOf(user_id, company) },
      ] as const;
    });
}

async function* checksOf(userId: number, { documente }: CompanyResult): AsyncGenerator<ReportedCheck[]> {
  const ofKind = (kind: string) =>
    Object.entries(documente).flatMap(([name, one]) => (name.split('_')[0] === kind ? [one] : []));
  for (const { import_id } of ofKind('saft')) {
    if (!import_id || !(await isOwnImport(import_id, userId))) continue;
    for await (const rows of resultsOfImport(import_id))
      yield rows.map((row) => ({ sursa: 'SAF-T', ...row }));
  }
  for (const kind of ['d394', 'd390']) {
    for (const { d394_import_id: id } of ofKind(kind)) {
      if (!id || !(await findDeclaration(id, userId))) continue;
      const rows = await resultsOfDeclaration(id);
      yield rows.map(({ categorie, cod_regula, regula, status, detalii, referinta_legala }) => ({
        sursa: kind.toUpperCase(),
        ...{ categorie, cod_regula, regula, status, detalii, referinta_legala },
      }));
    }
  }
  for (const kind of ['d300', 'd394', 'd390']) {
    for (const { comparison_id } of ofKind(kind)) {
      const comparison = comparison_id ? await findComparison(comparison_id, userId) : null;
      const sursa = `${kind.toUpperCase()} ↔ SAF-T`;
      if (comparison) yield storedChecks(comparison).map((check) => ({ sursa, ...check }));
    }
  }
}

async function isOwnImport(importId: number, userId: number): Promise<boolean> {
  return (
    (await getDatabase().get('SELECT id FROM imports WHERE id = ? AND user_id = ?', [importId, userId])) !==
    null
  );
}

/** In the order in which they were found. */
export async function* resultsOfImport(importId: number): AsyncGenerator<ListedResult[]> {
  const { condition, values } = await currentIds(importId);
  yield* slices<ListedResult>(importId, {
    select: `categorie, cod_regula, regula, status, detalii, valoare_asteptata, valoare_gasita, diferenta,
      referinta_legala`,
    from: 'verificari',
    where: condition,
    parameters: values,
  });
}

export async function resultsOfDeclaration(declarationId: number): Promise<ListedDeclarationResult[]> {
  return getDatabase().all<ListedDeclarationResult>(
    `SELECT categorie, cod_regula, regula, status, detalii, referinta_legala, cui_partener, den_partener, stare_anaf,
       total_baza, total_tva
     FROM d394_verificari WHERE import_id = ? ORDER BY id`,
    [declarationId],
  );
}
