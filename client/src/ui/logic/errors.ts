/** Why a request failed: the server's own words, else `otherwise`, else the failure's. */
export function apiErrorText(failure: unknown, otherwise?: string): string {
  const text = read(read(read(failure, 'response'), 'data'), 'error');
  if (typeof text === 'string' && text) return text;
  return otherwise ?? (failure instanceof Error ? failure.message : String(failure));
}

function read(value: unknown, key: string): unknown {
  return typeof value === 'object' && value !== null ? Reflect.get(value, key) : undefined;
}

/** A failure that passes by itself. */
export interface PassingFailure {
  /** Fulfilled once the same request is worth another try, or when nobody wants it any more. */
  passed: (isWanted: () => boolean) => Promise<void>;
}

export function isPassing(failure: unknown): failure is PassingFailure {
  return typeof read(failure, 'passed') === 'function';
}
