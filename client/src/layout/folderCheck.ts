import { watch } from 'vue';
import type { WatchScanSummary } from '../../../contract/watchedFolder.ts';
import { apiClient } from '../api/client.ts';
import { scanUnasked, unaskedScan } from '../parts/folderScan.ts';
import { authStore } from '../stores/auth.ts';
import { countRo } from '../ui/index.ts';

interface FolderCheck {
  skipped?: boolean;
  processedCount?: number;
  pendingCount?: number;
  errorCount?: number;
}

const firstAfter = 8_000;
const every = 300_000;

/** The desktop application looks for new files in the watched folder for as long as it is open. */
export function watchFolder(): void {
  if ('Notification' in globalThis && Notification.permission === 'default') {
    Notification.requestPermission().catch(() => undefined);
  }
  const auth = authStore();
  const check = () => auth.isAuthenticated && !auth.isAdmin && scanUnasked(apiClient.runWatchedFolder);
  setTimeout(check, firstAfter);
  setInterval(check, every);
  watch(unaskedScan, (scan) => scan && notify(scan));
}

let latestErrors = '[]';

function notify({ errors, ...run }: WatchScanSummary): void {
  // A file that cannot be opened is tried, and fails, at every run.
  const errorsNow = JSON.stringify(errors);
  const isNews = run.processedCount > 0 || errorsNow !== latestErrors;
  latestErrors = errorsNow;
  const text = isNews && folderCheckText(run);
  if (text && 'Notification' in globalThis && Notification.permission === 'granted') {
    new Notification('Corvanta — verificare automată', { body: text });
  }
}

/** What to tell of a run; nothing when it changed nothing. */
export function folderCheckText(run: FolderCheck): string {
  const { skipped, processedCount = 0, pendingCount = 0, errorCount = 0 } = run;
  if (skipped || processedCount + errorCount === 0) return '';
  return [
    countRo(processedCount, 'declarație verificată', 'declarații verificate'),
    pendingCount && `${pendingCount} în așteptare`,
    errorCount && countRo(errorCount, 'eroare', 'erori'),
  ]
    .filter(Boolean)
    .join(', ');
}
