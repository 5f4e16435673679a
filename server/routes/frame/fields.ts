import type { Request } from 'express';
import { typedCui } from '../../../contract/companyCodes.ts';
import { leadingWholeNumber } from '../../utils/numbers.ts';
import { recordOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';

/**
 * Values from a query, path or body, which can have any shape; what is not of the wanted one counts as
 * absent. A text without a limit is read with `textOf`, a page with `pageWanted`.
 */

/** The fields of a JSON body; none when the request has no body. */
export function fieldsOf(request: Pick<Request, 'body'>): Record<string, unknown> {
  return recordOf(request.body);
}

/** A free text for a column of limited length, which MySQL would refuse and SQLite would keep. */
export function limitedText(value: unknown, label: string, limit: number): string {
  const text = writtenText(value);
  if (text.length > limit) {
    throw new Refusal(400, `Câmpul „${label}” poate avea cel mult ${limit} de caractere`);
  }
  return text;
}

/** A whole number, or the one with which a text begins. */
export function wholeNumberOf(value: unknown): number | null {
  return leadingWholeNumber(writtenText(value));
}

/** The id of a row; a number beyond the column's, which MySQL would refuse, is none. */
export function idOf(value: unknown): number | null {
  const id = wholeNumberOf(value);
  return id !== null && id > 0 && id < 2 ** 31 ? id : null;
}

/** The code of a Romanian company, however it is written. */
export function companyCodeOf(written: string, refusal: string): string {
  const cui = typedCui(written);
  if (cui === null) throw new Refusal(400, refusal);
  return cui;
}

/** One of the listed texts. */
export function oneOf<Choice extends string>(value: unknown, choices: readonly Choice[]): Choice | null {
  return choices.find((choice) => choice === value) ?? null;
}

/** A text, or a number as text. */
export function writtenText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : '';
}
