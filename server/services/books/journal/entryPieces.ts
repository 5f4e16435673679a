import { round2 } from '../../../utils/money.ts';
import { isDoubleEntry, type JournalLine } from '../figures.ts';

/** What a file holds as one entry: perhaps only a piece of it. */
export interface Piece {
  /** Those that come later in the file have a higher one. */
  place: number;
  journal: string | null;
  /** The id that the file gives it. */
  name: string;
  date: string | null;
  description: string;
  /** The codes of those whom it names itself, and of those on its lines: a supplier and a customer for each. */
  partners: string[];
  partnersOfLines: string[];
  lines: JournalLine[];
}

/**
 * Some programs write a long entry in several pieces, or each of its lines by itself. What has one id, journal and day and is
 * uneven by itself, but even together, is one entry. So is what is posted in pairs, each of them even, where they follow each
 * other in pieces or under one description, and their id is an entry's. Other programs give one to all notes of a day, of a bank
 * statement or of a partner: there one description makes the pairs an entry. Where none is in pieces they stay apart.
 */
export class EntryPieces<One extends Piece> {
  private readonly waiting = new Map<string, { pieces: One[]; net: number }>();
  private lines = 0;
  /** What came out even last, each by itself: what follows may go on with it. */
  private latest: One[][] = [];
  private latestLines = 0;
  /** The first waits for a sign that it is one entry, the others for their turn: they keep the order of the file. */
  private readonly held = new Set<Run<One>>();
  private heldLines = 0;
  private readonly signs = new EntrySigns();
  private readonly found: (pieces: One[]) => void;

  /** `found` hears of each entry once it is whole. */
  constructor(found: (pieces: One[]) => void) {
    this.found = found;
  }

  add(piece: One): void {
    const net = netOf(piece.lines);
    if (isEven(net)) {
      this.goOn([piece]);
      return;
    }
    const key = keyOf(piece);
    const known = this.waiting.get(key) ?? { pieces: [], net: 0 };
    known.pieces.push(piece);
    known.net += net;
    this.lines += sizeOf(piece);
    if (isEven(known.net)) {
      this.forget(key, known.pieces);
      this.goOn(known.pieces);
      return;
    }
    this.waiting.set(key, known);
    if (this.lines <= mostLines) return;
    // The pieces of an entry stand near each other. Many go at once: each search passes all that are gone.
    for (const [oldest, { pieces }] of this.waiting) {
      if (this.lines <= 0.9 * mostLines) break;
      this.giveUp(oldest, pieces);
    }
  }

  /** Nothing more comes: what is still uneven is an entry by itself. */
  end(): void {
    this.endLatest();
    this.handOn(0);
    for (const [key, { pieces }] of this.waiting) this.giveUp(key, pieces);
  }

  /** The last entry may have come out even before its end. */
  private goOn(pieces: One[]): void {
    this.signs.learnFrom(pieces);
    const [before, next] = [this.latest[0]?.[0], pieces[0]];
    const areCutUp = pieces.length > 1 && (this.latest.at(-1)?.length ?? 0) > 1;
    const goesOn =
      before?.name &&
      next &&
      keyOf(before) === keyOf(next) &&
      (areCutUp || aboutOf(before) === aboutOf(next)) &&
      (this.latestLines <= mostHeld ||
        (this.latestLines <= mostLines && hasOwnId(pieces) && this.signs.nameEntries(pieces)));
    if (!goesOn) this.endLatest();
    this.latest.push(pieces);
    for (const piece of pieces) this.latestLines += sizeOf(piece);
    this.handOn(mostHeld - this.latestLines);
  }

  private endLatest(): void {
    const [parts, lines] = [this.latest, this.latestLines];
    this.latest = [];
    this.latestLines = 0;
    if (parts.length === 0) return;
    const whole = isCutUp(parts) ? inOrder(parts) : undefined;
    const isNamed = whole !== undefined && hasOwnId(whole);
    const readsAsOne = isNamed && !this.signs.nameEntries(whole) && readAsOne(parts);
    this.held.add({ parts, lines, whole, isNamed, readsAsOne });
    this.heldLines += lines;
  }

  private handOn(most: number): void {
    for (const run of this.held) {
      const { parts, lines, whole, isNamed, readsAsOne } = run;
      // One that is even by itself may stand among others that are not.
      const isOne =
        whole && (whole[0] === parts.at(-1)?.[0] || (isNamed && this.signs.nameEntries(whole, readsAsOne)));
      if (whole && !isOne && this.heldLines <= most) break;
      this.held.delete(run);
      this.heldLines -= lines;
      const entries = whole && this.signs.describeEntries() ? byDescription(parts) : parts;
      for (const pieces of isOne ? [whole] : entries) this.found(pieces);
    }
  }

  /** One that is wrong keeps its id from coming out even: those after it that have the same are still whole. */
  private giveUp(key: string, pieces: One[]): void {
    this.forget(key, pieces);
    const nets = [0];
    for (const { lines } of pieces) nets.push(round2((nets.at(-1) ?? 0) + netOf(lines)));
    const next = new Map<number, number>();
    const ends = nets.map(() => 0);
    for (let place = nets.length - 1; place >= 0; place -= 1) {
      const net = nets[place] ?? 0;
      ends[place] = next.get(net) ?? place + 1;
      next.set(net, place);
    }
    for (let start = 0; start < pieces.length; start = ends[start] ?? pieces.length) {
      this.found(pieces.slice(start, ends[start]));
    }
  }

  private forget(key: string, pieces: One[]): void {
    this.waiting.delete(key);
    for (const piece of pieces) this.lines -= sizeOf(piece);
  }
}

/** What follows each other under one id: several entries, or one that came out even part by part. */
interface Run<One> {
  parts: One[][];
  lines: number;
  /** All parts, where they may be one entry. */
  whole?: One[];
  /** Whether their id may be that of an entry. */
  isNamed: boolean;
  /** Whether they tell of one thing: asked where their journal has given no sign. */
  readsAsOne: boolean;
}

/** What a file has shown so far of the ids and descriptions that it gives. */
class EntrySigns {
  /** By journal and day, the first. */
  private readonly ids = new Map<string, string>();
  /** Those in which some day has two ids: they are those of entries. */
  private readonly journals = new Set<string | null>();
  private hasTextsOfLines = false;
  private hasTextsOfEntries = false;
  private latest?: Piece;

  learnFrom(entry: Piece[]): void {
    const [first] = entry;
    if (!first) return;
    const { journal, name, date, description } = first;
    this.hasTextsOfLines ||= entry.some((piece) => piece.description !== description);
    this.hasTextsOfEntries ||= this.latest?.journal === journal && textOf([this.latest]) !== textOf([first]);
    this.latest = first;
    if (this.journals.has(journal) || !hasOwnId(entry)) return;
    const day = [journal, date?.slice(0, 10)].join('\0');
    const known = this.ids.get(day) ?? name;
    if (known !== name) this.journals.add(journal);
    else if (this.ids.size < mostLines) this.ids.set(day, name);
  }

  /**
   * A journal with one entry a day cannot show it. Others speak for it only where each line has a description of its own, or
   * these read as one entry: else descriptions tell the notes of a bank statement from the pairs of an entry.
   */
  nameEntries([first]: Piece[], readsAsOne = false): boolean {
    return (
      this.journals.has(first?.journal ?? null) ||
      (this.journals.size > 0 && (this.hasTextsOfLines || readsAsOne))
    );
  }

  /** Not where all have the same. */
  describeEntries(): boolean {
    return this.hasTextsOfEntries || this.journals.size > 0;
  }
}

/** Neither "0" nor the code of a partner is the id of an entry. */
const hasOwnId = (pieces: Piece[]) =>
  pieces.every(
    ({ name, partners, partnersOfLines }) =>
      !isNothing(name) && !partners.includes(name) && !partnersOfLines.includes(name),
  );

const isNothing = (code: string) => /^0*$/.test(code);

/** They name one partner. A day's notes may do so, too: there money moves time and again, or something is posted that no partner has. */
function readAsOne(parts: Piece[][]): boolean {
  const partners = new Set(
    parts
      .flat()
      .flatMap(partnersOwed)
      .filter((code) => !isNothing(code)),
  );
  if (partners.size !== 1 || describeNotes(parts)) return false;
  const accounts = parts.map((pieces) => pieces.flatMap(({ lines }) => lines.map(({ account }) => account)));
  const has = (kind: RegExp) => (those: string[]) => those.some((account) => kind.test(account));
  const [first = [], ...later] = accounts;
  // Differences of exchange belong to the payment before them.
  const movesAgain = has(/^5/)(first) && later.some((those) => has(/^5/)(those) && !has(/^[67]65/)(those));
  return !movesAgain && !accounts.some(has(ofOwnNotes));
}

/** The month's closing, depreciation and wages. */
const ofOwnNotes = /^(121|28|42|43|444)/;

/** Two descriptions that go over several parts each are those of two notes: a shop's invoices of a day may name one customer. */
function describeNotes(parts: Piece[][]): boolean {
  const texts = parts.map(textOf);
  return new Set(texts.filter((text, i) => text !== null && text === texts[i + 1])).size > 1;
}

/** Suppliers on 40 and customers on 41. */
const partnersOwed = ({ lines, partnersOfLines }: Piece) =>
  lines.flatMap(({ account }, i) =>
    /^4[01]/.test(account) ? (partnersOfLines[account.startsWith('40') ? 2 * i : 2 * i + 1] ?? []) : [],
  );

/** Those that follow each other with one description and the same partners are one entry. */
function byDescription<One extends Piece>(parts: One[][]): One[][] {
  const entries: One[][][] = [];
  let latest: string | null = null;
  for (const part of parts) {
    const text = textOf(part);
    if (text !== null && text === latest) entries.at(-1)?.push(part);
    else entries.push([part]);
    latest = text;
  }
  return entries.flatMap((entry) => (isCutUp(entry) ? [inOrder(entry)] : entry));
}

/** None where each piece has a description of its own. */
function textOf(pieces: Piece[]): string | null {
  const descriptions = new Set(pieces.map(({ description }) => description));
  // Some programs name partners on the lines alone.
  const partners = new Set(
    pieces.flatMap((piece) => (piece.partners.every(isNothing) ? piece.partnersOfLines : piece.partners)),
  );
  return descriptions.size > 1 ? null : [...descriptions, ...[...partners].sort()].join('\0');
}

const isCutUp = (parts: Piece[][]) => parts.length > 1 && parts.some(({ length }) => length > 1);

const inOrder = <One extends Piece>(parts: One[][]) =>
  parts.flat().sort((one, other) => one.place - other.place);

const aboutOf = ({ description, partners }: Piece) => [description, ...partners].join('\0');

const keyOf = ({ journal, name, date }: Piece) => [journal, name, date?.slice(0, 10)].join('\0');

/** Of a file whose entries are uneven throughout, no more are kept at hand. */
const mostLines = 100_000;

/** So many lines may wait for a sign that they are one entry. */
const mostHeld = 10_000;

/** One without lines takes its room, too. */
const sizeOf = ({ lines }: Piece) => Math.max(lines.length, 1);

const isEven = (net: number) => Math.abs(net) < 0.005;

/** Items off the balance sheet have no other side. */
function netOf(lines: JournalLine[]): number {
  let net = 0;
  for (const { debit, credit } of lines) net += debit - credit;
  if (isEven(net)) return 0;
  net = 0;
  for (const { account, debit, credit } of lines) if (isDoubleEntry(account)) net += debit - credit;
  return net;
}
