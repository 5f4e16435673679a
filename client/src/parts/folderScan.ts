import { shallowRef } from 'vue';
import type { WatchScanSummary, WatchSkipped } from '../../../contract/watchedFolder.ts';
import { authStore } from '../stores/auth.ts';

type Scan = () => Promise<{ data: WatchScanSummary | WatchSkipped }>;

/** What the latest scan of the watched folder has found that nobody awaited. */
export const unaskedScan = shallowRef<WatchScanSummary>();

/** A file that has stayed the same for this long is written to its end. */
const untilWritten = 15_000;
let next: ReturnType<typeof setTimeout> | undefined;

/** Where it finds files that are still being copied, the scan runs again by itself until there are none. */
export async function scanFolder(scan: Scan): Promise<WatchScanSummary | WatchSkipped> {
  const auth = authStore();
  const { token } = auth;
  const { data } = await scan();
  if ('skipped' in data) return data;
  clearTimeout(next);
  if (data.copying.length > 0) {
    next = setTimeout(() => auth.token === token && scanUnasked(scan), untilWritten);
  }
  return data;
}

export async function scanUnasked(scan: Scan): Promise<void> {
  try {
    const found = await scanFolder(scan);
    if (!('skipped' in found)) unaskedScan.value = found;
  } catch {
    // Nobody asked for this run; the next one comes by itself.
  }
}
