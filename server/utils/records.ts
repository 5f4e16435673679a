/** A value from outside as a record of fields; null when it is none. */
export function asRecord(value: unknown): Record<string, unknown> | null {
  const isRecord = typeof value === 'object' && value !== null && !Array.isArray(value);
  return isRecord ? (value as Record<string, unknown>) : null;
}

/** As `asRecord`, with no fields for a value that is no record. */
export function recordOf(value: unknown): Record<string, unknown> {
  return asRecord(value) ?? {};
}

/** A field that must be text; whatever is none counts as missing. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
