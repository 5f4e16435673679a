/*
 * Checks the accepted files of one batch one after the other and hands on each result as soon as
 * it is there. An audit file is imported, and its row joins a list shared by the whole run; a
 * declaration is read or stored, then compared with an audit file from that list or, for some
 * kinds, from the account. An error while a file is checked becomes a failed result for that file
 * alone, so the files after it still get their turn.
 */
import type { BatchFile, JobDocument } from '../../../../contract/externalApi.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import type { ResultCounts } from '../../../../contract/results.ts';
import type { CompanionType } from '../../../../contract/uploads.ts';
import { removeUploads } from '../../../base/files/heldUploads.ts';
import { importPlaces } from '../../../base/work/places.ts';
import { asCaller } from '../../../base/work/caller.ts';
import { isoTime } from '../../../utils/clock.ts';
import { messageOf, toldMessage } from '../../../utils/errors.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { auditFileFor, auditFilesFor, lackOfAuditFile } from '../../declarations/compared/auditFiles.ts';
import { readD300Xml } from '../../declarations/uploaded/d300Parser.ts';
import { compareDeclarationWithSaft } from '../../declarations/compared/declarationComparison.ts';
import { storeComparison } from '../../declarations/compared/storedComparisons.ts';
import { storeCompanion, verifyWithin, type Companion } from '../companions.ts';
import { importUploaded } from '../startedImports.ts';
import { createImport } from '../uploadPipeline.ts';
import { addedUp, failedResult, type FileResult } from './results.ts';
import { monthOf, type AcceptedFile } from './selection.ts';

/** Audit files go first, so that the declarations beside them find their books. */
export async function* checkBatch(
  userId: number,
  sent: BatchFile[],
  files: AcceptedFile[],
): AsyncGenerator<FileResult> {
  // Grows as imports succeed, and declarations look here first. An audit file that failed is
  // missing from it, so a D300 or D394 beside it falls back on what the account has stored.
  const imported: ImportRow[] = [];
  // Both filters keep the order within their group: D300, SAF-T, D394 becomes SAF-T, D300, D394.
  const inOrder = [
    ...files.filter(({ tip }) => tip === 'SAF-T'),
    ...files.filter(({ tip }) => tip !== 'SAF-T'),
  ];
  for (const file of inOrder) {
    // `place` counts among all files sent, refused ones too, so it indexes `sent` and not
    // `inOrder`.
    const summary = { ...(sent[file.place] as BatchFile), tip: file.tip, place: file.place };
    try {
      // The failed result only lends its shape and the fields known from the selection. An outcome
      // must bring its own document and counts, so the empty error and the zeros never get
      // through.
      yield {
        ...failedResult(summary, ''),
        ...(isDeclaration(file)
          ? await checkDeclaration(userId, file, imported)
          : await checkAuditFile(userId, file, imported)),
      };
    } catch (error) {
      // A refusal is an answer meant for the sender; only other errors go to the log.
      if (!(error instanceof Refusal)) console.error('[API upload/declaratii]', messageOf(error));
      yield failedResult(summary, toldMessage(error) || 'Eroare internă');
    } finally {
      // Runs when the consumer asks for the next result, so the upload is still there while this
      // one is being stored.
      await removeUploads([file]);
    }
  }
}

type Outcome = Pick<FileResult, 'document' | 'verificari'> & Partial<FileResult>;

async function checkAuditFile(userId: number, file: AcceptedFile, imported: ImportRow[]): Promise<Outcome> {
  const job = await createImport(userId, file.originalName, file.path, [], file);
  const { import: row, replaced, verificari } = await importUploaded(job, { withEInvoices: true });
  imported.push(row);
  // Name and period are set only where the row has them; a null would overwrite what the selection
  // read from the file.
  return {
    ...(row.company_name ? { denumire: row.company_name } : {}),
    ...(row.perioada ? { perioada: row.perioada } : {}),
    verificari,
    document: {
      fisier: file.originalName,
      // "3/2025 - 3/2025" is one month.
      perioada: row.perioada?.replace(/^(\S+) - \1$/, '$1') || monthOf(file),
      status: 'finalizat',
      import_id: row.id,
      declaratie_inlocuita: replaced,
    },
  };
}

type Declaration = AcceptedFile & Companion;
const isDeclaration = (file: AcceptedFile): file is Declaration => file.tip !== 'SAF-T';

/** Takes a place among the imports: a declaration may be as large as an audit file. */
function checkDeclaration(userId: number, file: Declaration, imported: ImportRow[]): Promise<Outcome> {
  const { tip, originalName: fisier } = file;
  const work = async (): Promise<Outcome> => {
    // The declaration's own part comes first: if it throws, no audit file is looked for.
    const own = tip === 'D300' ? await readD300(file) : await storeAndVerify(userId, file, tip);
    const saft = await auditFileOf(userId, file, imported);
    const { counts, ...compared } = saft
      ? await compare(userId, file, saft)
      : {
          counts: [],
          corelare_omisa:
            (await lackOfAuditFile(userId, file)) ??
            'Nu există un SAF-T pentru aceeași firmă și perioadă (în lot sau în cont).',
        };
    const document: JobDocument = {
      fisier,
      perioada: monthOf(file),
      status: 'finalizat',
      ...own.document,
      ...compared,
    };
    // A D300 has no checks but the comparison, so without one nothing was checked and it ends as
    // an error. A D394 or D390 keeps its own counts and stays finished, with the omission noted.
    if (tip === 'D300' && compared.corelare_omisa) {
      Object.assign(document, { status: 'eroare', eroare: compared.corelare_omisa });
    }
    return { verificari: addedUp([...own.counts, ...counts]), document };
  };
  return asCaller(userId, () => importPlaces.use(work));
}

interface Step {
  counts: ResultCounts[];
  document: Partial<JobDocument>;
}

/** It is stored with its comparison alone. */
async function readD300(file: Declaration): Promise<Step> {
  await readD300Xml(file.xmlContent);
  return { counts: [], document: {} };
}

async function storeAndVerify(userId: number, file: Declaration, tip: 'D394' | 'D390'): Promise<Step> {
  const id = await storeCompanion(file, tip, { userId, time: isoTime() });
  const counts = await verifyWithin(id);
  // The id of a D390 goes into `d394_import_id` as well.
  return { counts: [counts], document: { d394_import_id: id } };
}

/** The books beside which a declaration stands: of the same batch, else stored before. A D390 has none but the first. */
async function auditFileOf(
  userId: number,
  file: Declaration,
  imported: ImportRow[],
): Promise<ImportRow | null> {
  const [ofBatch] = auditFilesFor(file, imported);
  return ofBatch ?? (file.tip === 'D390' ? null : auditFileFor(userId, file));
}

async function compare(
  userId: number,
  file: Declaration,
  { id: importId }: ImportRow,
): Promise<{ counts: ResultCounts[] } & Partial<JobDocument>> {
  const type: CompanionType = file.tip;
  const result = await compareDeclarationWithSaft(file.xmlContent, importId, type);
  // A failed comparison does not throw: its cause, without the prefix, becomes the reason for the
  // omission, and what the declaration gave on its own stays.
  if (result.error) {
    const cause = result.error.replace(/^Eroare la comparare: /, '');
    return { counts: [], corelare_omisa: `Corelarea cu SAF-T a eșuat: ${cause}` };
  }
  const comparison_id = await storeComparison(
    { userId, importId, type, filename: file.originalName },
    result,
  );
  return { counts: [result.summary], comparison_id, saft_import_id: importId };
}
