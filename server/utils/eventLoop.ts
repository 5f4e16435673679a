/**
 * Lets waiting requests run. On SQLite an awaited statement never does, so long work calls this
 * after every slice, and never inside a transaction.
 */
export function turnOfEventLoop(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve));
}
