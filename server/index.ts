import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import type { Express } from 'express';
import { closeDatabase } from './config/database.ts';
import { folders } from './config/folders.ts';
import { settings } from './config/settings.ts';
import { answerError, createHost, offerTo } from './host.ts';
import { answerOperators, lockForServer } from './jobs/byHand.ts';
import { initCronJobs, keepInvoicesCurrent } from './jobs/index.ts';
import { arrival, letOthersGiveWay } from './middleware/arrival.ts';
import { migrate } from './migrate/index.ts';
import { mounts } from './routes/mounts.ts';
import { storeMissingSums } from './services/books/documents/documentSums.ts';
import { storeMissingTotals } from './services/books/journal/journalTotals.ts';
import { finishAccountDeletions } from './services/intake/accountDeletion.ts';
import { removeUnfinishedDocuments } from './base/documents/wholeFile.ts';
import { runInBackground } from './base/work/background.ts';
import { endInterruptedRuns } from './base/work/scheduler.ts';
import { renewComparisons } from './services/declarations/compared/storedComparisons.ts';
import { endInterruptedJobs } from './services/intake/apiBatches/index.ts';
import { recoverInterruptedImports } from './services/intake/interruptedImports.ts';
import { drawManualAhead } from './services/support/manualPdfGenerator.ts';
import { serveSites } from './sites.ts';
import { messageOf } from './utils/errors.ts';
import { isMainProgram } from './utils/mainProgram.ts';

const app = createHost();
createFolders();

for (const signal of ['SIGINT', 'SIGTERM']) {
  process.on(signal, () => {
    // MySQL closes only after the statements that are still running, and nobody waits for those.
    void Promise.race([closeDatabase(), delay(1000)]).finally(() => process.exit(0));
  });
}
// A rejection that nobody awaits must not end the process with every running upload.
process.on('unhandledRejection', (error) => console.error('[Error]', messageOf(error)));

/** Fulfilled once the server listens. */
export async function startServer(): Promise<{ app: Express; PORT: string | number }> {
  warnOfWeakSecret();
  await requireFreePort();
  await lockForServer(endWith);
  removeUnfinishedDocuments();
  await migrate();
  await recoverInterruptedImports();
  await endInterruptedJobs();
  await endInterruptedRuns();
  runInBackground('Delete account', finishAccountDeletions);
  runInBackground('Rulaje', storeMissingTotals);
  runInBackground('Documente', storeMissingSums);
  runInBackground('Comparații', renewComparisons);
  await mountRouters();
  if (settings.desktop) keepInvoicesCurrent();
  else initCronJobs();
  answerOperators();
  app.use(letOthersGiveWay);
  await serveSites(app);
  app.use(answerError);

  // Headers have a time of their own, and so have bodies (`limitArrival`).
  const server = createServer(
    {
      headersTimeout: arrival.limit,
      connectionsCheckingInterval: arrival.limit / 6,
      // After the usual 5 s a program that was busy meanwhile would send its next call into a closed connection.
      keepAliveTimeout: 65_000,
    },
    app,
  );
  // The default of 300 s cuts slow uploads.
  server.requestTimeout = 0;
  await listen(server);
  const address = server.address() as AddressInfo | null;
  const PORT = settings.port === '0' && address ? address.port : settings.port;
  console.log(`Corvanta ascultă la http://localhost:${PORT}`);
  return { app, PORT };
}

if (isMainProgram(import.meta.filename)) {
  startServer().then(drawManualAhead, endWith);
}

function endWith(error: unknown): void {
  console.error('[Error]', messageOf(error));
  process.exit(1);
}

/** Whoever guesses the secret signs in as anybody. Changed alone, it would take the stored secrets with it. */
function warnOfWeakSecret(): void {
  const { jwtSecret, keysOfJwtSecret } = settings;
  if (!jwtSecret) {
    console.warn('[Auth] JWT_SECRET is missing: nobody can sign in. Set it to 32 random characters or more.');
  } else if (jwtSecret.length < 32) {
    const keep =
      keysOfJwtSecret.length > 0
        ? `First keep its value as ${keysOfJwtSecret.join(' and ')}, then`
        : 'Please';
    console.warn(
      `[Auth] JWT_SECRET is short enough to be guessed. ${keep} choose one of 32 random characters or more.`,
    );
  }
}

function createFolders(): void {
  if (settings.desktop) {
    if (settings.uploadsDirNamed) mkdirSync(settings.uploadsDirNamed, { recursive: true });
    return;
  }
  mkdirSync(folders.database, { recursive: true });
  mkdirSync(folders.uploads, { recursive: true });
}

async function mountRouters(): Promise<void> {
  for (const mount of mounts) {
    if (mount.webOnly && settings.desktop) continue;
    offerTo(await mount.router(), app, mount);
  }
}

/** Otherwise a server started by mistake would hear of it only after the schema. */
async function requireFreePort(): Promise<void> {
  // The system takes any other text for the name of a pipe.
  if (!/^\d{1,5}$/.test(settings.port))
    throw new Error(`PORT trebuie să fie un număr, nu „${settings.port}”.`);
  const probe = createServer();
  await listen(probe);
  probe.close();
  await once(probe, 'close');
}

async function listen(server: Server): Promise<void> {
  if (settings.desktop) server.listen(Number(settings.port), '127.0.0.1');
  else server.listen(settings.port);
  await once(server, 'listening');
}
