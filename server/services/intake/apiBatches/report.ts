/*
 * Turns the stored results of a batch back into full lists of checks, company by company. The job
 * keeps counts and ids, not the checks themselves, so the ids are looked up again and must still
 * belong to the job's user. Imports and declarations that no longer do are named in a warning and
 * skipped. The checks come from async generators in portions, so a caller need not hold them all
 * at once.
 */
import type {
  CompanyResult,
  ListedDeclarationResult,
  ListedResult,
  ReportedCheck,
} from '../../../../contract/externalApi.ts';
import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import { resultsAsFound } from '../../books/views/declaredRows.ts';
import { findImport } from '../../books/record.ts';
import { resultsInSlices } from '../../books/views/slices.ts';
import { wholeDetails } from '../../corelatii/resultGroups.ts';
import { currentIds } from '../../corelatii/resultViews.ts';
import { findComparison, storedChecks } from '../../declarations/compared/storedComparisons.ts';
import { findDeclaration } from '../../declarations/uploaded/uploadedDeclarations.ts';
import type { Job } from './index.ts';

/**
 * The companies of a batch, each with all of its checks. They are read as they stand now: what was replaced or deleted
 * adds nothing but its name.
 */
export async function reportsOf(job: Job, cui: string) {
  // An empty `cui` takes all companies; otherwise both codes are compared in their canonical form.
  const companies = (await resultsNow(job)).filter(
    (company) => !cui || cuiCanonic(company.cui) === cuiCanonic(cui),
  );
  return companies.map((company) => {
    // `documente` and `detalii_la` are taken out so that they do not reach the reply through
    // `head`. The counts go on as `sumar`, since the name `verificari` is needed for the checks.
    const { documente, detalii_la, verificari: sumar, avertisment: gone, ...head } = company;
    // Of these the list has nothing, as if nothing were wrong with them.
    const unchecked = Object.values(documente).flatMap(({ fisier, eroare }) =>
      eroare ? [`Neverificat: ${fisier} (${eroare})`] : [],
    );
    const avertisment = [...unchecked, gone].filter(Boolean).join(' ');
    // The first part is ready at once; `checksOf` only makes a generator, which reads nothing
    // until the caller iterates it.
    return [
      { ...head, ...(avertisment && { avertisment }), sumar },
      { verificari: checksOf(job.user_id, company) },
    ] as const;
  });
}

/** What the batch came to, and which of its files no longer stand for their month. */
export async function resultsNow({ user_id, rezultate }: Job): Promise<CompanyResult[]> {
  return Promise.all(
    rezultate.map(async (company) => {
      const gone: string[] = [];
      for (const { fisier, import_id, d394_import_id } of Object.values(company.documente)) {
        // A document with neither id, such as a D300 or a file that failed, is never counted as
        // gone.
        const isGone =
          (import_id && !(await isOwnImport(import_id, user_id))) ||
          (d394_import_id && !(await findDeclaration(d394_import_id, user_id)));
        if (isGone) gone.push(fisier);
      }
      if (gone.length === 0) return company;
      const avertisment = `Înlocuit sau șters de la trimiterea lotului: ${gone.join(', ')}. Verificările curente sunt ale importului mai nou al lunii.`;
      return { ...company, avertisment };
    }),
  );
}

async function* checksOf(
  userId: number,
  { documente, perioada: ofCompany }: CompanyResult,
): AsyncGenerator<ReportedCheck[]> {
  // Documents are named `d394`, `d394_2` and so on; the part before the underscore is the kind.
  // One without a period of its own takes that of the company.
  const ofKind = (kind: string) =>
    Object.entries(documente).flatMap(([name, one]) =>
      name.split('_')[0] === kind ? [{ ...one, perioada: one.perioada ?? ofCompany }] : [],
    );
  for (const { import_id, perioada } of ofKind('saft')) {
    // Asked again at the moment of reading: the import may have gone since the warning was put
    // together.
    if (!import_id || !(await isOwnImport(import_id, userId))) continue;
    for await (const rows of resultsOfImport(import_id))
      yield rows.map((row) => ({ sursa: 'SAF-T', perioada, ...row }));
  }
  // Both kinds keep their id in `d394_import_id`, so the document's name alone tells them apart.
  for (const kind of ['d394', 'd390']) {
    for (const { d394_import_id: id, perioada } of ofKind(kind)) {
      if (!id || !(await findDeclaration(id, userId))) continue;
      for await (const rows of resultsOfDeclaration(id)) {
        // The fields are picked one by one because the rows also carry partner columns and totals,
        // which this report leaves out.
        yield rows.map(({ categorie, cod_regula, regula, status, detalii, referinta_legala }) => ({
          sursa: kind.toUpperCase(),
          perioada,
          categorie,
          cod_regula,
          regula,
          status,
          detalii,
          referinta_legala,
        }));
      }
    }
  }
  // Comparisons come last and depend on their own id alone, so they are listed even where the
  // declaration's own checks were skipped.
  for (const kind of ['d300', 'd394', 'd390']) {
    for (const { comparison_id, perioada } of ofKind(kind)) {
      const comparison = comparison_id ? await findComparison(comparison_id, userId) : null;
      const sursa = `${kind.toUpperCase()} ↔ SAF-T`;
      if (comparison) yield storedChecks(comparison).map((check) => ({ sursa, perioada, ...check }));
    }
  }
}

async function isOwnImport(importId: number, userId: number): Promise<boolean> {
  // A missing import gives undefined, which equals no user id, so it counts as not owned.
  return (await findImport(importId))?.user_id === userId;
}

/** In the order in which they were found. */
export async function* resultsOfImport(importId: number): AsyncGenerator<ListedResult[]> {
  const { condition, values } = await currentIds(importId);
  const results = resultsInSlices<ListedResult>(importId, {
    select: `categorie, cod_regula, regula, status, detalii, valoare_asteptata, valoare_gasita, diferenta,
      referinta_legala`,
    from: 'verificari',
    where: condition,
    parameters: values,
  });
  for await (const rows of results) yield rows.map(inPlainText);
}

/** Programs show the details as they come. */
const inPlainText = <Row extends { detalii: string | null }>(row: Row): Row => ({
  ...row,
  detalii: row.detalii && wholeDetails(row.detalii),
});

export async function* resultsOfDeclaration(
  declarationId: number,
): AsyncGenerator<ListedDeclarationResult[]> {
  for await (const rows of resultsAsFound(declarationId, listedColumns)) yield rows.map(inPlainText);
}

/**
 * The `satisfies` clause ties each column to a field of the listed result, so a misspelt name
 * fails at compile time.
 */
const listedColumns = [
  'categorie',
  'cod_regula',
  'regula',
  'status',
  'detalii',
  'referinta_legala',
  'cui_partener',
  'den_partener',
  'stare_anaf',
  'total_baza',
  'total_tva',
] as const satisfies (keyof ListedDeclarationResult)[];
