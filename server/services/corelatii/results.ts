import { deflateRawSync, inflateRawSync } from 'node:zlib';
import type {
  ResultFacts,
  ResultStatus,
  ResultSubject,
  VerificationResult,
} from '../../../contract/results.ts';
import { MAX_UPLOAD_SIZE } from '../../config/uploadLimit.ts';
import { round2 } from '../../utils/money.ts';

export type {
  ResultFacts,
  ResultStatus,
  ResultSubject,
  VerificationResult,
} from '../../../contract/results.ts';

/** What takes records: those of a run, or a plain list. */
export interface ResultSink {
  push(result: VerificationResult): unknown;
  readonly length: number;
  /** Of all their titles and details. */
  readonly letters?: number;
}

/**
 * The records of one run of the engine, in the order in which the families append them. A file that is wrong
 * throughout gives hundreds of thousands, whose texts are nearly alike: all but the latest are kept packed.
 */
export class Results implements ResultSink {
  private readonly counts = new Map<ResultStatus, number>();
  private packed: Buffer[] = [];
  private latest: VerificationResult[] = [];
  private lettersOfLatest = 0;
  length = 0;
  letters = 0;

  push(result: VerificationResult): void {
    const letters = result.regula.length + (result.detalii?.length ?? 0);
    this.latest.push(result);
    this.lettersOfLatest += letters;
    this.letters += letters;
    this.add(result.status, 1);
    if (this.latest.length === packLength || this.lettersOfLatest > packLetters) this.pack();
  }

  /** Takes over all records of the others. */
  append(others: Results): void {
    this.pack();
    this.packed.push(...others.packed);
    this.latest = others.latest;
    this.lettersOfLatest = others.lettersOfLatest;
    this.letters += others.letters;
    for (const [status, count] of others.counts) this.add(status, count);
  }

  count(status: ResultStatus): number {
    return this.counts.get(status) ?? 0;
  }

  /** All records, some at a time. */
  *parts(): Generator<VerificationResult[]> {
    for (const pack of this.packed) yield JSON.parse(inflateRawSync(pack).toString()) as VerificationResult[];
    yield this.latest;
  }

  *[Symbol.iterator](): Generator<VerificationResult> {
    for (const part of this.parts()) yield* part;
  }

  private add(status: ResultStatus, count: number): void {
    this.length += count;
    this.counts.set(status, this.count(status) + count);
  }

  private pack(): void {
    if (this.latest.length > 0) this.packed.push(deflateRawSync(JSON.stringify(this.latest), { level: 1 }));
    this.latest = [];
    this.lettersOfLatest = 0;
  }
}

const packLength = 1000;
/** Details may list all accounts of a file. */
const packLetters = 10_000_000;

/**
 * A file that is wrong throughout gives hundreds of thousands. One that is made for it gives billions, and
 * they would fill the memory that all users share.
 */
export function refuseTooMany({ length, letters = 0 }: Pick<ResultSink, 'length' | 'letters'>): void {
  if (length > mostResults || letters > mostLetters) {
    throw new Error('Fișierul are mai multe greșeli decât se pot păstra. Verificați cum a fost exportat.');
  }
}

const mostResults = MAX_UPLOAD_SIZE / 100;
const mostLetters = MAX_UPLOAD_SIZE * 5;

/** The only way to a record; rules come here through `report`. */
export function addResult(
  results: ResultSink,
  categorie: string,
  regula: string,
  codRegula: string | null,
  status: ResultStatus,
  detalii?: string | null,
  valAsteptata?: number | null,
  valGasita?: number | null,
  refLegala?: string | null,
  subject?: ResultSubject,
  facts?: ResultFacts,
): void {
  const expected = amountOrNull(valAsteptata);
  const found = amountOrNull(valGasita);
  refuseTooMany(results);
  results.push({
    categorie,
    regula,
    cod_regula: codRegula || null,
    status,
    detalii: detalii || null,
    valoare_asteptata: expected,
    valoare_gasita: found,
    diferenta: expected === null || found === null ? null : round2(Math.abs(expected - found)),
    referinta_legala: refLegala || null,
    subject,
    ...(facts && { facts }),
  });
}

function amountOrNull(value: number | null | undefined): number | null {
  if (value === null || value === undefined) return null;
  const amount = Number(value);
  return Number.isFinite(amount) ? round2(amount) : null;
}
