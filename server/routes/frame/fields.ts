import type { Request } from 'express';
import { recordOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';

/** The fields of a JSON body; none when the request has no body. */
export function fieldsOf(request: Request): Record<string, unknown> {
  return recordOf(request.body);
}

/** A free text for a column of limited length, which MySQL would refuse and SQLite would keep. */
export function limitedText(value: unknown, label: string, limit: number): string {
  const text = typeof value === 'string' || typeof value === 'number' ? String(value) : '';
  if (text.length > limit) {
    throw new Refusal(400, `Câmpul „${label}” poate avea cel mult ${limit} de caractere`);
  }
  return text;
}
