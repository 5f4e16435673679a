import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import {
  coversMonths,
  declaredMonths,
  monthsOfFile,
  type DeclaredPeriod,
  type FilePeriod,
} from '../../../../contract/declaredMonths.ts';
import type { DeclarationHead } from '../../../../contract/declarationHead.ts';
import { kindOf, lackOf, type KnownFile } from '../../../../contract/fileContents.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { getDatabase } from '../../../config/database.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { isKept, isStored } from '../../books/record.ts';

/** Whose a declaration is, and of which months. */
export interface FiledDeclaration extends DeclaredPeriod {
  tip: string | null;
  cui: string | null;
}

/** The user's stored audit file beside which a declaration is set: the best of `auditFilesFor`. */
export async function auditFileFor(userId: number, declaration: FiledDeclaration): Promise<ImportRow | null> {
  const [best] = auditFilesFor(declaration, await filesOfCompany(userId, declaration));
  return best ? (withShownTexts([best], 'company_name')[0] ?? null) : null;
}

/** Where there is none: what the user's books of its months lack, if they are there or come together with it. */
export async function lackOfAuditFile(
  userId: number,
  declaration: FiledDeclaration,
  coming: readonly AuditFile[] = [],
): Promise<string | null> {
  const files: AuditFile[] = [...coming, ...(await filesOfCompany(userId, declaration))];
  const [books] = filesOfMonths(declaration, files).filter((file) => kindOf(file) === 'books');
  const lack = books ? lackBeside(declaration.tip, books) : null;
  return lack && `Compararea cu fișierul SAF-T (D406) nu se poate face. ${lack}`;
}

async function filesOfCompany(userId: number, { cui }: FiledDeclaration): Promise<ImportRow[]> {
  const code = cuiCanonic(cui);
  if (code === '') return [];
  return getDatabase().all<ImportRow>(
    `SELECT * FROM imports WHERE user_id = ? AND INSTR(cui, ?) > 0 AND ${isStored} AND ${isKept}`,
    [userId, code],
  );
}

/**
 * The audit files beside which a declaration can be set: those of its company that have all its months and hold what
 * it declares. The one with the fewest other months comes first, of several the newest.
 */
export function auditFilesFor<File extends AuditFile>(
  declaration: FiledDeclaration,
  files: readonly File[],
): File[] {
  return filesOfMonths(declaration, files).filter((file) => lackBeside(declaration.tip, file) === null);
}

function filesOfMonths<File extends AuditFile>(
  declaration: FiledDeclaration,
  files: readonly File[],
): File[] {
  const code = cuiCanonic(declaration.cui);
  if (code === '') return [];
  const length = (file: File) => {
    const months = monthsOfFile(file);
    return months ? months.last - months.first : 0;
  };
  return files
    .filter((file) => cuiCanonic(file.cui) === code && hasMonthsOf(file, declaration))
    .sort((one, other) => length(one) - length(other) || other.id - one.id);
}

/** The same of one that is not imported yet: its first page tells its kind and its months. */
export function unreadAuditFile(head: DeclarationHead): AuditFile {
  const { cui, header_comment, segment_index, total_segments, periodStart, periodEnd } = head;
  const end = periodEnd ?? periodStart;
  return {
    id: 0,
    cui,
    header_comment,
    segment_index,
    total_segments,
    tax_accounting_basis: null,
    missing_sections: null,
    total_journal_entries: 0,
    period_start: periodStart?.month ?? null,
    period_start_year: periodStart?.year ?? null,
    period_end: end?.month ?? null,
    period_end_year: end?.year ?? null,
  };
}

/** Why a file cannot be set beside a declaration of this type, whatever its company and months; null when it can. */
export function lackBeside(tip: string | null, file: KnownFile): string | null {
  return lackOf(file, tip === 'D300' ? 'whole ledger' : 'whole trade');
}

type AuditFile = KnownFile & FilePeriod & Pick<ImportRow, 'id' | 'cui'>;

/** A declaration of a quarter has more than a file of its last month. */
function hasMonthsOf(file: FilePeriod, declaration: FiledDeclaration): boolean {
  const months = monthsOfFile(file);
  const declared = declaredMonths(declaration.tip ?? 'D394', declaration, file);
  // A D390 may name its year alone.
  if (!declared && declaration.tip === 'D390') return file.period_end_year === Number(declaration.an);
  return Boolean(months && declared && coversMonths(months, declared));
}
