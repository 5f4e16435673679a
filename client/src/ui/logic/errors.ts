/** Why a request failed: the server's own words, else the failure's. */
export function apiErrorText(failure: unknown): string {
  const text = read(read(read(failure, 'response'), 'data'), 'error');
  if (typeof text === 'string' && text) return text;
  return failure instanceof Error ? failure.message : String(failure);
}

function read(value: unknown, key: string): unknown {
  return typeof value === 'object' && value !== null ? Reflect.get(value, key) : undefined;
}
