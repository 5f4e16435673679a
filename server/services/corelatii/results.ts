import type { ResultStatus, ResultSubject, VerificationResult } from '../../../contract/results.ts';
import { MAX_UPLOAD_SIZE } from '../../config/uploadLimit.ts';
import { round2 } from '../../utils/money.ts';

export type { ResultStatus, ResultSubject, VerificationResult } from '../../../contract/results.ts';

/** The records of one run of the engine, in the order in which the families append them. */
export type Results = VerificationResult[];

/**
 * A file that is wrong throughout gives hundreds of thousands. One that is made for it gives billions, and
 * they would fill the memory that all users share.
 */
export function refuseTooMany(results: number): void {
  if (results > mostResults) {
    throw new Error('Fișierul are mai multe greșeli decât se pot păstra. Verificați cum a fost exportat.');
  }
}

const mostResults = MAX_UPLOAD_SIZE / 100;

/** The only way to a record; rules come here through `report`. */
export function addResult(
  results: Results,
  categorie: string,
  regula: string,
  codRegula: string | null,
  status: ResultStatus,
  detalii?: string | null,
  valAsteptata?: number | null,
  valGasita?: number | null,
  refLegala?: string | null,
  subject?: ResultSubject,
): void {
  const expected = amountOrNull(valAsteptata);
  const found = amountOrNull(valGasita);
  refuseTooMany(results.length);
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
  });
}

function amountOrNull(value: number | null | undefined): number | null {
  if (value === null || value === undefined) return null;
  const amount = Number(value);
  return Number.isFinite(amount) ? round2(amount) : null;
}
