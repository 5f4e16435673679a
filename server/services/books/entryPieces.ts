import { round2 } from '../../utils/money.ts';
import { isDoubleEntry, type JournalLine } from './figures.ts';

/** What a file holds as one entry: perhaps only a piece of it. */
export interface Piece {
  /** Those that come later in the file have a higher one. */
  place: number;
  journal: string | null;
  /** The id that the file gives it. */
  name: string;
  date: string | null;
  /** What else the file says of the entry: its description and partners. */
  about: string;
  lines: JournalLine[];
}

/**
 * Some programs write a long entry in several pieces, or each of its lines by itself. What has one id, journal and day and is
 * uneven by itself, but even together, is one entry. So is what is posted in pairs, each of them even, where they follow each
 * other in pieces or under one description, and what stands before and behind them has another id: there are programs that
 * give all entries the same one. Where none is in pieces they stay apart: others give one id to all notes of a day.
 */
export class EntryPieces<One extends Piece> {
  private readonly waiting = new Map<string, { pieces: One[]; net: number }>();
  private lines = 0;
  /** What came out even last, each by itself: what follows may go on with it. */
  private latest: One[][] = [];
  private latestLines = 0;
  /** The id of what came before. */
  private earlier = '';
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
    this.lines += piece.lines.length;
    if (isEven(known.net)) {
      this.forget(key, known.pieces);
      this.goOn(known.pieces);
      return;
    }
    this.waiting.set(key, known);
    // The pieces of an entry stand near each other.
    for (const [oldest, { pieces }] of this.waiting) {
      if (this.lines <= mostLines) break;
      this.giveUp(oldest, pieces);
    }
  }

  /** Nothing more comes: what is still uneven is an entry by itself. */
  end(): void {
    this.endLatest();
    for (const [key, { pieces }] of this.waiting) this.giveUp(key, pieces);
  }

  /** The last entry may have come out even before its end. */
  private goOn(pieces: One[]): void {
    const [before, next] = [this.latest[0]?.[0], pieces[0]];
    const isCutUp = pieces.length > 1 && (this.latest.at(-1)?.length ?? 0) > 1;
    const goesOn =
      before?.name &&
      before.name !== this.earlier &&
      next &&
      keyOf(before) === keyOf(next) &&
      (isCutUp || before.about === next.about) &&
      this.latestLines <= mostLines;
    if (!goesOn) this.endLatest(next?.name);
    this.latest.push(pieces);
    for (const { lines } of pieces) this.latestLines += lines.length;
  }

  private endLatest(next = ''): void {
    const name = this.latest[0]?.[0]?.name;
    if (name === undefined) return;
    // One that is even by itself may stand among others that are not.
    const whole = () => this.latest.flat().sort((one, other) => one.place - other.place);
    const isOne = name !== next && this.latest.some(({ length }) => length > 1);
    for (const pieces of isOne ? [whole()] : this.latest) this.found(pieces);
    this.earlier = name;
    this.latest = [];
    this.latestLines = 0;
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
    for (const { lines } of pieces) this.lines -= lines.length;
  }
}

const keyOf = ({ journal, name, date }: Piece) => [journal, name, date?.slice(0, 10)].join('\0');

/** Of a file whose entries are uneven throughout, no more are kept at hand. */
const mostLines = 100_000;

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
