/**
 * Lets waiting requests run. On SQLite an awaited statement never does, so long work calls this
 * after every slice, and never inside a transaction. An upload brings one piece per turn: it is given several.
 */
export async function turnOfEventLoop(): Promise<void> {
  for (let turn = 0; turn < 8; turn += 1) await new Promise((resolve) => setImmediate(resolve));
}
