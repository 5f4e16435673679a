/*
 * Compares what a D300, D394 or D390 declares with what an imported SAF-T file shows, and gives
 * back check rows with a summary. XML text, an uploaded declaration and a stored D300 each have
 * their own entry, and they meet in one comparison for each type. A D394 or D390 is read once as a
 * stream that fills running sums and a packed copy, so its operations need not be in memory
 * together. Only when that reading has ended is the import looked up and its side worked out. Both
 * reading and comparing run inside orFailure, which turns most errors into a result with one
 * informative row.
 */
import type { ComparisonCheck, DeclarationComparisonResult } from '../../../../contract/comparisons.ts';
import { readDeclarationHead } from '../../../../contract/declarationHead.ts';
import type { DeclarationImport } from '../../../../contract/declarations.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import type { CompanionType } from '../../../../contract/uploads.ts';
import { Replaced, unlessReplaced, withSources } from '../../../base/documents/source.ts';
import { vatRatesSince } from '../../../data/legalLimits.ts';
import { codeOf, messageOf, toldMessage } from '../../../utils/errors.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { leadingNumber } from '../../../utils/numbers.ts';
import { openBooks } from '../../books/index.ts';
import { findImport, madeOfImports } from '../../books/record.ts';
import { bookedTypes, domesticTrade, growingScope, type Scope } from '../booked/domesticTrade.ts';
import { isOnCashVat, ownRegistration } from '../booked/ownRegistration.ts';
import { monthsWithin } from '../coveredMonths.ts';
import { borneOut, generateD390FromSaft } from '../filed/d390Generator.ts';
import { readD300Xml, withKnownRows, type D300Record } from '../uploaded/d300Parser.ts';
import { d390 } from '../uploaded/d390Parser.ts';
import { d394 } from '../uploaded/d394Parser.ts';
import {
  filedBy,
  readDeclaration,
  type Attributes,
  type DeclarationForm,
} from '../uploaded/declarationParser.ts';
import { lackBeside } from './auditFiles.ts';
import { makeCheck, roundingOf, summaryOf } from './checkRows.ts';
import { correlateD300WithSaft } from './d300Correlation.ts';
import { packer, uploadedOperations, type DeclaredOperation, type Operations } from './declaredOperations.ts';
import { declaredSums } from './declaredSums.ts';

/** With what is stored and shown to nobody. */
export type Comparison = DeclarationComparisonResult & {
  /** Of a D394 or D390, packed. */
  operations?: Uint8Array[];
  /** Whether the tax authority has still to answer when the firm itself was registered. */
  isUnanswered?: boolean;
};

/**
 * Sets a declaration beside an import. What goes wrong comes back as a result of its own, which is stored and
 * shown like any other; whose files they are is the caller's business.
 */
export async function compareDeclarationWithSaft(
  xmlContent: XmlText,
  importId: number,
  declType?: string | null,
): Promise<Comparison> {
  // The text is taken through one generator, which headOf begins and joined continues. Both must
  // therefore get this same object.
  const pieces = piecesOf(xmlContent);
  try {
    const head = await headOf(pieces);
    const found = detectDeclarationType(head);
    // The caller's choice wins. An empty string counts as no choice, so the detected type is used
    // then too.
    const tip = declType || found;
    // Thrown outside orFailure: without a type there is no result to store, so the caller gets a
    // rejected promise here.
    if (!tip) throw new Error(unknownType);
    // The await is needed: without it the finally block would close the pieces while the
    // comparison is still reading them.
    return await orFailure(tip, () => {
      const compare = comparisons.get(tip);
      if (!compare) throw new Error(`Tip declarație nesuportat: ${tip}`);
      // Checked before anything beyond the head is read, so a D394 handed in as a D300 ends with a
      // message about its type and not with parsing errors.
      const other = otherType(tip, found);
      if (other) throw new Error(other);
      return compare(joined(head, pieces), importId);
    });
  } finally {
    // Closes the source also where the rest was never read, as after a type mismatch. After a
    // complete reading it does nothing.
    await pieces.return(undefined);
  }
}

/** Whole, or in pieces where it may be long. */
type XmlText = string | AsyncIterable<string>;

/** The same for a D394 or D390 that its user has uploaded. */
export async function compareUploadedDeclaration(
  declaration: DeclarationImport,
  importId: number,
): Promise<Comparison> {
  const { cui, company_name, luna, an, tip_d394, total_plata_a } = declaration;
  // Takes the shape of the root attributes that the XML reader gives, all of them strings, with
  // missing values as empty ones. Both ways of reading can then share compareD394 and compareD390.
  const root = {
    cui: cui ?? '',
    den: company_name ?? '',
    luna: String(luna ?? ''),
    an: String(an ?? ''),
    tip_D394: tip_d394 ?? '',
    totalPlata_A: String(total_plata_a ?? ''),
  };
  // Everything that is not marked D390 is compared as a D394.
  const type = declaration.tip_declaratie === 'D390' ? 'D390' : 'D394';
  return compareOperations({ type, root, operations: uploadedOperations(declaration.id) }, importId);
}

/** The same for any D394 or D390 whose operations are known. */
export function compareOperations(
  { type, root, operations }: { type: 'D394' | 'D390'; root: Attributes; operations: Operations },
  importId: number,
): Promise<Comparison> {
  // The root is already known here, but it is given back only after the last operation, as
  // ReadInto promises. The comparisons rely on this order, since they use their sums as soon as it
  // resolves.
  const readInto: ReadInto = async (add) => {
    await operations(add);
    return root;
  };
  // This outer orFailure catches failures of the reading itself. Once the operations are read, the
  // inner one in compareD394 or compareD390 answers, with the declared data attached.
  return orFailure(type, () => (type === 'D390' ? compareD390 : compareD394)(readInto, importId));
}

/** The same for a D300, which is stored with its comparison. */
export function compareStoredReturn(record: D300Record, importId: number): Promise<Comparison> {
  return compareD300(withKnownRows(record), importId);
}

/** Gives the operations one by one, then the root's attributes. */
type ReadInto = (add: (operation: DeclaredOperation) => void) => Promise<Attributes>;

/** What to do about a declaration that is compared as one of another type; null where it is none. */
export function otherType(wanted: string, found: string | null): string | null {
  // A type that could not be detected is no contradiction, so the caller's choice stands and the
  // comparison goes on.
  if (!found || found === wanted) return null;
  return `Fișierul este ${found === 'SAF-T' ? 'un fișier' : 'o declarație'} ${found}, nu o declarație ${wanted}.`;
}

/**
 * What is known of the declaration stays with the failure: with a better audit file it is compared again. It has failed
 * as well where one of the two sides has gone meanwhile.
 */
async function orFailure(
  tip: string,
  compare: () => Promise<Comparison>,
  declared: Pick<Comparison, 'd300_data' | 'd394_data' | 'd390_data' | 'operations'> = {},
): Promise<Comparison> {
  try {
    // The result is spread last, so its own fields replace those known beforehand: a successful
    // D394 ends with the d394_data that also carries total_plata.
    return { ...declared, ...(await withSources(() => unlessReplaced(compare))) };
  } catch (error) {
    // Neither side is to blame: whoever asks again gets his comparison.
    if (codeOf(error) === 'ENOMEM') throw error;
    // A side replaced in the meantime is an expected outcome, so it is not logged, though it still
    // comes back as a failure.
    if (!(error instanceof Replaced)) console.error('[Declaration comparison]', error);
    const message = failureText(error);
    const row: ComparisonCheck = {
      verificare: 'Eroare internă',
      valoare_declaratie: null,
      valoare_saft: null,
      diferenta: null,
      status: 'info',
      detalii: message,
    };
    // The summary is made of an empty list: the row that carries the message is shown but not
    // counted as a check.
    return { tip, ...declared, error: message, comparatii: [row], summary: summaryOf([]) };
  }
}

/**
 * Recognises two wordings of a database error about a missing column and takes the rest of the
 * message as its name: "no such column: abc" gives "abc". Anything else gets the general wording.
 */
function failureText(error: unknown): string {
  const [, column] = /(?:unknown column|no such column:) (.*)/is.exec(messageOf(error)) ?? [];
  return column
    ? `Eroare structură bază de date — coloana inexistentă: ${column}. Reimportați fișierul SAF-T.`
    : `Eroare la comparare: ${toldMessage(error)}`;
}

export const unknownType = 'Nu s-a putut detecta tipul declarației. Tipuri suportate: D300, D390, D394.';

/**
 * Calls next() by hand, because leaving a for await loop early would close the generator, and the
 * rest of the declaration could no longer be read. A text shorter than the limit ends the loop
 * through done.
 */
async function headOf(pieces: AsyncGenerator<string>): Promise<string> {
  let head = '';
  while (head.length < headLength) {
    const { value, done } = await pieces.next();
    if (done) break;
    // Pieces are added whole, so the head may be longer than headLength. Nothing is lost, since
    // joined passes it on as it is.
    head += value;
  }
  return head;
}

/**
 * Puts the part already consumed for detection back in front, so that the parser sees the document
 * from its first character.
 */
async function* joined(head: string, rest: AsyncIterable<string>): AsyncGenerator<string> {
  yield head;
  yield* rest;
}

/**
 * Cuts the text itself as well, since callers may pass a whole document. An audit file gives null,
 * just as an unrecognised text does, because it is not a declaration to compare.
 */
export function detectDeclarationType(xmlContent: string): CompanionType | null {
  const { tip } = readDeclarationHead(xmlContent.slice(0, headLength));
  return tip === 'SAF-T' ? null : tip;
}

const headLength = 65_536;

const comparisons = new Map<
  string,
  (xmlContent: AsyncIterable<string>, importId: number) => Promise<Comparison>
>([
  ['D300', compareD300WithSaft],
  ['D394', compareD394WithSaft],
  ['D390', compareD390WithSaft],
]);

async function compareD300WithSaft(xmlContent: AsyncIterable<string>, importId: number) {
  return compareD300(await readD300Xml(xmlContent), importId);
}

/**
 * The record is handed to orFailure as already declared, so a missing or insufficient import still
 * leaves a result that holds the D300.
 */
async function compareD300(record: D300Record, importId: number) {
  return orFailure('D300', () => besideLedger(record, importId), { d300_data: record });
}

async function besideLedger(record: D300Record, importId: number) {
  const file = await comparedImport(importId, 'D300');
  const onCashVat = isOnCashVat(file.company_tax_type);
  const months = monthsWithin(file, 'D300', record);
  const compared = await correlateD300WithSaft(record, importId, { onCashVat, months });
  const { erori, avertismente } = compared.summary;
  // The firm's own registration is looked up only if there is an error or a warning it might
  // explain. With none, the && below stops and isUnanswered is false.
  const mayBeExplained = erori + avertismente > 0;
  return {
    tip: 'D300',
    d300_data: record,
    saft_cui: file.cui,
    saft_perioada: file.perioada,
    isUnanswered: mayBeExplained && (await ownRegistration(openBooks(importId), months)).isUnanswered,
    ...compared,
  };
}

/** Operations at other rates are not compared. */
export const comparedRates = vatRatesSince('2017')
  .filter((rate) => rate !== 5)
  .reverse();

function compareD394WithSaft(xmlContent: AsyncIterable<string>, importId: number) {
  return compareD394((add) => readDeclaration(xmlContent, d394, add), importId);
}

/**
 * Feeds three collectors in a single pass: the sums by type and rate, the scope for the import's
 * side, and the packed copy to be stored. Sums and scope are complete only after readInto
 * resolves.
 */
async function compareD394(readInto: ReadInto, importId: number) {
  // Operations of other types or rates add nothing to these sums, yet they still reach the scope
  // and the packed copy.
  const sums = declaredSums(['L', 'A', 'AI'], comparedRates);
  const { scope, add } = growingScope();
  const kept = packer();
  const root = await readInto((operation) => {
    sums.add(operation);
    add(operation);
    kept.add(operation);
  });
  const d394_data = { ...headerOf(root), tip_D394: root.tip_D394 };
  return orFailure('D394', () => besideDomesticTrade({ root, sums, scope }, importId), {
    d394_data,
    operations: kept.end(),
  });
}

interface DeclaredTrade {
  root: Attributes;
  sums: ReturnType<typeof declaredSums>;
  /**
   * The months are left out because they depend on the import, which is looked up only after the
   * declaration has been read.
   */
  scope: Omit<Scope, 'months'>;
}

async function besideDomesticTrade({ root, sums, scope: named }: DeclaredTrade, importId: number) {
  const file = await comparedImport(importId, 'D394');
  const books = openBooks(importId);
  const header = { ...headerOf(root), tip_D394: root.tip_D394 };
  const scope = { ...named, months: monthsWithin(file, 'D394', header) };
  // Sales and purchases are both started here and awaited together, then flattened into one list,
  // which is filtered by type and rate below.
  const sides = [domesticTrade(books, 'sales', scope), domesticTrade(books, 'purchase', scope)];
  const booked = (await Promise.all(sides)).flat();

  const { isUnanswered } = await ownRegistration(books, scope.months);
  const onCashVat = isOnCashVat(file.company_tax_type);
  // Each entry becomes a pair of rows per rate, base and VAT. The names matter beyond display:
  // partnerBreakdown.ts recognises a row by its label, so a new wording needs a matching pattern
  // there.
  const kinds: [name: string, tips: string[]][] = [
    ['Livrări (L)', ['L']],
    ...(onCashVat ? purchasesTogether : purchasesApart),
  ];
  const comparatii: ComparisonCheck[] = [];
  for (const cota of comparedRates) {
    const ofRate = kinds.flatMap(([name, tips]) => {
      const declared = sums.of(tips, cota);
      const types = bookedTypes(tips, scope);
      const found = booked.filter((one) => types.includes(one.tip) && one.cota === cota);
      const [saftBase, saftVat] = [total(found, 'base'), total(found, 'vat')];
      // Leaves out a rate that neither side uses, judged by the bases alone. Declared 0 against
      // 0.40 booked gives no rows; declared 0 against 250 gives both.
      if (Math.abs(declared.baza) < 1 && Math.abs(saftBase) < 1) return [];
      const tolerance = roundingOf(declared.count);
      return [
        makeCheck(`${name} cota ${cota}% — Bază`, declared.baza, saftBase, tolerance),
        makeCheck(`${name} cota ${cota}% — TVA`, declared.tva, saftVat, tolerance),
      ];
    });
    comparatii.push(...ofRate);
    // Lets other work of the server run between two rates.
    await turnOfEventLoop();
  }
  return {
    tip: 'D394',
    d394_data: { ...header, total_plata: root.totalPlata_A },
    saft_cui: file.cui,
    saft_perioada: file.perioada,
    company_tax_type: file.company_tax_type || null,
    company_on_cash_vat: onCashVat,
    isUnanswered,
    comparatii,
    summary: summaryOf(comparatii),
  };
}

/** From a firm on cash VAT itself, either class of a purchase is right. */
const purchasesTogether: [string, string[]][] = [['Achiziții total (A + AI)', ['A', 'AI']]];
/**
 * For a firm that is not on cash VAT the two classes are compared separately, so a purchase
 * declared under the wrong one shows up in both rows.
 */
const purchasesApart: [string, string[]][] = [
  ['Achiziții (A, fără TVA la încasare)', ['A']],
  ['Achiziții (AI, cu TVA la încasare)', ['AI']],
];

function compareD390WithSaft(xmlContent: AsyncIterable<string>, importId: number) {
  return compareD390((add) => readDeclaration(xmlContent, comparedD390, add), importId);
}

const comparedD390: DeclarationForm = {
  ...d390,
  otherRoot: 'Declaratie390',
  // Types are trimmed and put in capitals so that they match the keys of the sums: " l " counts as
  // "L". The base falls back to the valoare attribute where baza gives zero or no number.
  row: (operation) => ({
    ...d390.row(operation),
    tip: (operation.tip ?? '').trim().toUpperCase(),
    baza: leadingNumber(operation.baza) || leadingNumber(operation.valoare),
  }),
};

/**
 * Gathers sums under the single rate 0, so an operation counts only if its rate rounds to 0.
 * Partners are counted along the way, since the operations are not kept in a list.
 */
async function compareD390(readInto: ReadInto, importId: number) {
  const sums = declaredSums([...acquisitions, ...supplies], [0]);
  const codes = new Set<string>();
  let nameless = 0;
  const kept = packer();
  const root = await readInto((operation) => {
    sums.add(operation);
    kept.add(operation);
    if (operation.cui_partener === '') nameless += 1;
    else codes.add(operation.cui_partener);
  });
  // Each code counts once, however many operations it has, and each operation without a code
  // counts by itself. Two operations of one code and two without any make 1 + 2 = 3 partners.
  const declared = { root, sums, partners: codes.size + nameless };
  return orFailure('D390', () => besideUnionTrade(declared, importId), {
    d390_data: headerOf(root),
    operations: kept.end(),
  });
}

const acquisitions = ['A', 'S', 'R'];
const supplies = ['L', 'P', 'T'];

interface DeclaredUnionTrade {
  root: Attributes;
  sums: ReturnType<typeof declaredSums>;
  /** Suppliers may be declared without a code: each is a row of his own. */
  partners: number;
}

async function besideUnionTrade({ root, sums, partners }: DeclaredUnionTrade, importId: number) {
  const file = await comparedImport(importId, 'D390');
  const derived = await generateD390FromSaft(importId, headerOf(root));
  const { bazaA, bazaS, bazaL, bazaP } = derived.rezumat;
  const declared = (tips: string[]) => sums.of(tips, 0).baza;
  // For triangular supplies the import offers only possible ones. The declared T amount is set
  // against their total, and what borneOut gives is added to the import's deliveries.
  const triangular = borneOut(declared(['T']), total(derived.posibilT, 'baza'));
  const sides: [name: string, declared: number, ofImport: number][] = [
    ['Achiziții intracomunitare', declared(acquisitions), bazaA + bazaS],
    ['Livrări intracomunitare', declared(supplies), bazaL + bazaP + triangular],
  ];
  // Counts partners by the same rule as the declared side: an operation without a code stands
  // under its own position in the list, and so as a separate partner.
  const ofImport = new Set(derived.operations.map(({ codO }, row) => codO || row)).size;
  // A side of trade that is exactly zero in both sources gets no row. The partner row is always
  // there, and its status is forced to info, so a different number of partners is not reported as
  // an error.
  const comparatii: ComparisonCheck[] = [
    ...sides
      .filter(([, ofDeclaration, ofImport]) => ofDeclaration !== 0 || ofImport !== 0)
      .map(([name, ...amounts]) => makeCheck(`${name} — D390 vs SAF-T`, ...amounts)),
    { ...makeCheck('Parteneri UE declarați în D390', partners, ofImport), status: 'info' },
  ];
  return {
    tip: 'D390',
    d390_data: headerOf(root),
    saft_cui: file.cui,
    saft_perioada: file.perioada,
    comparatii,
    summary: summaryOf(comparatii),
  };
}

/**
 * Every comparison gets its import here, before it does any work on the books. A missing import,
 * or one that lacks what this type needs, is thrown as a message, which orFailure turns into the
 * failure row.
 */
async function comparedImport(importId: number, tip: CompanionType): Promise<ImportRow> {
  madeOfImports([importId]);
  const file = await findImport(importId);
  if (!file) throw new Error('Import SAF-T negăsit');
  const lack = lackBeside(tip, file);
  if (lack) throw new Error(lack);
  return file;
}

/** By which the uploaded declaration is found again. */
function headerOf(root: Attributes) {
  const { cui, an } = filedBy(root);
  return { cui, den: root.den, luna: root.luna, an };
}

/**
 * Gives 0 for an empty list, so a type or rate without bookings compares as zero.
 */
function total<Key extends string>(rows: readonly Record<Key, number>[], key: Key): number {
  return rows.reduce((sum, row) => sum + row[key], 0);
}

/**
 * A string is cut into slices, while a stream passes through as it comes. 70,000 characters give
 * pieces of 32,768, 32,768 and 4,464; an empty string gives none.
 */
async function* piecesOf(text: XmlText): AsyncGenerator<string> {
  if (typeof text !== 'string') return yield* text;
  for (let start = 0; start < text.length; start += pieceLength) yield text.slice(start, start + pieceLength);
}

/**
 * Half of headLength, so two full pieces are enough for the head of a long string.
 */
const pieceLength = 32_768;
