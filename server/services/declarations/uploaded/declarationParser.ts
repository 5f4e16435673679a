import { stat } from 'node:fs/promises';
import { getDatabase, type Statements, type Value } from '../../../config/database.ts';
import { leadingNumber, leadingWholeNumber } from '../../../utils/numbers.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { readingFile, Refusal } from '../../../utils/refusal.ts';
import { slicesOf } from '../../../utils/lists.ts';
import { placesFor } from '../../../base/work/placesFor.ts';
import { deleteInSlices } from '../../../base/work/slicedDeletion.ts';
import { xmlEvents } from '../../../base/files/xmlTree.ts';
import { addFirmOfFile } from '../../firms/firms.ts';
import { isPdf, xmlPieces } from '../../../base/files/pdfXmlExtractor.ts';
import { atWorkOn } from './declarationsAtWork.ts';

/**
 * What a stored D394 and a stored D390 have in common: a header from the root's attributes and one row
 * per operation element. The row in `d394_imports` exists already, with its user and file name.
 */
export interface DeclarationForm {
  root: string;
  /** Where the root may be written in another way, too. */
  otherRoot?: string;
  operation: string;
  /** The header columns that differ. */
  header: (root: Attributes) => Record<string, Value>;
  row: (operation: Attributes) => OperationRow;
}

export type Attributes = Record<string, string>;

export interface OperationRow {
  tip: string;
  tip_partener: string;
  cota: number;
  cui_partener: string;
  den_partener: string;
  nr_fact: number;
  baza: number;
  tva: number;
  tip_document: string;
}

const operationColumns = [
  'tip',
  'tip_partener',
  'cota',
  'cui_partener',
  'den_partener',
  'nr_fact',
  'baza',
  'tva',
  'tip_document',
] as const satisfies (keyof OperationRow)[];

export interface DeclarationParseSummary {
  /** Distinct partner codes among the operations. */
  parteneri: number;
  operatiuni: number;
  /** As written in the file. */
  luna?: string;
  an?: string;
  /** Under which it is found again; another upload may replace it as soon as it stands. */
  filed: FiledDeclaration;
}

export interface FiledDeclaration {
  cui: string | null;
  luna: number | null;
  an: number | null;
}

/** What is written in the moment in which a declaration begins to stand: all of it or nothing. */
export type Alongside = (statements: Statements, filed: FiledDeclaration) => Promise<void>;

/** Stores the declaration whole, or fails and leaves its row as it was. */
export async function storeDeclaration(
  filePath: string,
  importId: number,
  form: DeclarationForm,
  alongside?: Alongside,
): Promise<DeclarationParseSummary> {
  return atWorkOn(importId, async () => {
    const { size } = await stat(filePath);
    const most = Math.max(alwaysRead, size / leastOfOperation);
    const store = () => readAndStore(filePath, importId, form, most, alongside);
    return size > (isPdf(filePath) ? largePdf : largeXml) ? largeOnes.use(store) : store();
  });
}

/** Of a large one all partners are in memory until they are counted: these are stored one after the other. */
const largeXml = 1_000_000;
/** Packed, so much holds about as many partners. */
const largePdf = 200_000;
const largeOnes = placesFor(1);

/** In bytes. Packed in a PDF, a real operation takes more: a few kilobytes of empty ones would become a million rows. */
const leastOfOperation = 4;
const alwaysRead = 10_000;

async function readAndStore(
  filePath: string,
  importId: number,
  form: DeclarationForm,
  most: number,
  alongside?: Alongside,
): Promise<DeclarationParseSummary> {
  const read: OperationRow[] = [];
  const partners = new Set<string>();
  let operatiuni = 0;
  const take = (operation: OperationRow) => {
    read.push(operation);
    operatiuni += 1;
    if (operatiuni > most) throw tooMany();
    if (operation.cui_partener !== '') partners.add(operation.cui_partener);
  };
  const store = async () => {
    await ownerOf(importId);
    await insertOperations(importId, read.splice(0));
  };
  const storeMany = async () => (read.length < operationsInOneGo ? turnOfEventLoop() : store());
  let root: Attributes;
  try {
    root = await readingFile(() => readDeclaration(xmlPieces(filePath), form, take, storeMany));
    await store();
  } catch (error) {
    await deleteOperations(importId);
    throw error;
  }
  const parteneri = partners.size;
  const { cui, an } = filedBy(root);
  const header = {
    cui: cui ?? null,
    company_name: root.den ?? null,
    luna: leadingWholeNumber(root.luna),
    an: leadingWholeNumber(an),
    total_plata_a: leadingNumber(root.totalPlata_A),
    ...form.header(root),
    total_parteneri: parteneri,
    status: 'imported',
  };

  const owner = await ownerOf(importId);
  const filed = { cui: header.cui, luna: header.luna, an: header.an };
  // Last, since it says that the operations are complete.
  const columns = Object.keys(header).map((column) => `${column} = ?`);
  await oneByOne.use(() =>
    getDatabase().runTransaction(async (statements) => {
      const { changes } = await statements.run(
        `UPDATE d394_imports SET ${columns.join(', ')} WHERE id = ? AND status <> 'deletion'`,
        [...Object.values(header), importId],
      );
      if (changes > 0) await alongside?.(statements, filed);
    }),
  );
  await addFirmOfFile(owner, cui ?? '', root.den ?? '');
  return { parteneri, operatiuni, luna: root.luna, an, filed };
}

/** Of two uploads at once, the second must see what the first has stored. */
const oneByOne = placesFor(1);

/** Its user may delete a declaration while it is read. */
async function ownerOf(importId: number): Promise<number> {
  const row = await getDatabase().get<{ user_id: number }>(
    "SELECT user_id FROM d394_imports WHERE id = ? AND status <> 'deletion'",
    [importId],
  );
  if (!row) throw new Refusal(409, 'Declarația a fost ștearsă în timpul importului');
  return row.user_id;
}

/** Some programs write a D390's company and year under the names of other forms. */
export function filedBy(root: Attributes) {
  return { cui: (root.cui ?? root.cui_piF)?.slice(0, 20), an: root.an ?? root.an_r };
}

/**
 * The root's attributes of a declaration whose text comes in pieces, none of them longer than a name; `take` gets its
 * operations one by one, and the reading waits for `pause` every few pieces.
 */
export async function readDeclaration(
  text: AsyncIterable<string>,
  form: DeclarationForm,
  take: (operation: OperationRow) => void,
  pause = turnOfEventLoop,
): Promise<Attributes> {
  let root: Attributes | null = null;
  let operations = 0;
  let level = 0;
  let sinceTag = 0;
  const start = (name: string, attributes: Attributes) => {
    level += 1;
    sinceTag = 0;
    if (level === 1) {
      if (name !== form.root && name !== form.otherRoot) throw invalid(form);
      root = attributes;
    }
    if (level !== 2 || name !== form.operation) return;
    if (operations === mostOperations) throw tooMany();
    operations += 1;
    take(form.row(attributes));
  };
  const parser = xmlEvents(start, () => {
    level -= 1;
    sinceTag = 0;
  });
  let pieces = 0;
  for await (const piece of text) {
    sinceTag += piece.length;
    if (sinceTag > longestPause) throw invalid(form);
    parser.write(piece);
    pieces += 1;
    if (pieces % piecesInOneGo === 0) await pause();
  }
  parser.close();
  if (root === null || Object.keys(root).length === 0) throw invalid(form);
  return Object.fromEntries(Object.entries<string>(root).map(([name, text]) => [name, text.slice(0, 255)]));
}

const piecesInOneGo = 4;

/** More than a real declaration of the size of an upload holds; empty ones would fill the memory. */
const mostOperations = 1_000_000;
const tooMany = () => new Error('Declarația are prea multe operațiuni');

/**
 * All that a declaration says stands in its tags. The parser puts comments and the like between them together sign by
 * sign, which takes thirty times their size.
 */
const longestPause = 2_000_000;

function invalid({ root }: DeclarationForm): Error {
  return new Error(`Fișierul nu conține un element ${root} valid`);
}

/** A declaration may have hundreds of thousands, so others get their turn in between. */
async function insertOperations(importId: number, operations: OperationRow[]): Promise<void> {
  for (const slice of slicesOf(operations, operationsInOneGo)) {
    const rows = slice.map((operation) => [importId, ...operationColumns.map((column) => operation[column])]);
    await getDatabase().bulkInsert('d394_operatiuni', ['import_id', ...operationColumns], rows);
    await turnOfEventLoop();
  }
}

const operationsInOneGo = 5000;

/**
 * The one way to delete a stored D394 or D390. From its mark on it has gone for everybody; what a stop cuts
 * off is finished by the next start.
 */
export async function deleteDeclaration(importId: number): Promise<void> {
  const db = getDatabase();
  await markDeleted(db, importId);
  await deleteOperations(importId);
  for (const table of ['d394_verificari', 'd390_vies_istoric']) {
    await deleteInSlices(table, 'import_id', importId);
  }
  await db.run('DELETE FROM d394_imports WHERE id = ?', [importId]);
}

/** Without company and period no report takes it for a declaration of theirs. */
export async function markDeleted(statements: Statements, importId: number): Promise<void> {
  await statements.run(
    "UPDATE d394_imports SET status = 'deletion', cui = NULL, luna = NULL, an = NULL WHERE id = ?",
    [importId],
  );
}

export function deleteOperations(importId: number): Promise<void> {
  return deleteInSlices('d394_operatiuni', 'import_id', importId);
}
