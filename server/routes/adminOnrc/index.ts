/*
 * Serves the administrators' requests about the trade register's monthly files, their import, and
 * the mirror of the tax authority. Handlers turn the request's fields into checked values, throw a
 * `Refusal` for bad ones and leave the work to the services. An upload is first written to disk by
 * multer, then given its final name by `storeUpload`. What takes long runs in the background, and
 * its outcome goes to the log.
 */
import { Router, type Request } from 'express';
import multer from 'multer';
import type { AnafMirrorSettings, TradeRegisterAdminRoutes } from '../../../contract/tradeRegisterAdmin.ts';
import { runInBackground } from '../../base/work/background.ts';
import { settings } from '../../config/settings.ts';
import { requireAdmin } from '../../middleware/adminCheck.ts';
import { checkNewRegister, checkOnrcPartnerEvents } from '../../services/monitoring/onrcEvents.ts';
import {
  getSyncSettings,
  getSyncStats,
  runNightlySync,
  setSyncSettings,
} from '../../services/registries/anafCache/index.ts';
import {
  EXPECTED_FILES,
  importState,
  keepFile,
  listFiles,
  removeFile,
  startImport,
  storedName,
  validDataExport,
} from '../../services/registries/onrc/loads.ts';
import { recordOf, textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, wholeNumberOf } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';
import { RefusedFile, textFields, uploadStage, withoutTimeout, withUploads } from '../frame/uploads.ts';
import { uploadStorage } from '../frame/uploadStorage.ts';

/** A file of the data set is kept where it will stay, under a name of its own until it is whole. */
const receiveFile = multer({
  storage: uploadStorage(settings.onrc.dataBase),
  limits: { ...textFields, fileSize: 1024 ** 3, files: 1 },
  defParamCharset: 'utf8',
  // Called before the content of a file is stored, so a refused one is never written. The ending
  // is tested on the stored name, which lets `C:\date\N_CAEN.CSV` pass.
  fileFilter: (request, file, done) => {
    if (!validDataExport(uploadLabel(request))) {
      done(new RefusedFile('dataExport invalid (format așteptat: YYYY.MM)'));
    } else if (!storedName(file.originalname).endsWith('.csv')) {
      done(new RefusedFile('Doar fișiere .csv sunt acceptate.'));
    } else done(null, true);
  },
});

/** For administrators: the monthly load of the trade register, and the mirror of the tax authority. */
export const adminOnrcRouter = Router();
// Express runs handlers in the order they are added, so this has to stand before the routes; after
// them it would guard nothing.
adminOnrcRouter.use(requireAdmin);
adminOnrcRouter.use(
  routesOf<TradeRegisterAdminRoutes>({
    'GET /files': async ({ query }: RequestTo<'GET /files'>) => ({
      ok: true,
      files: await listFiles(labelOf(query.dataExport)),
      expected: EXPECTED_FILES,
    }),
    'POST /upload': [
      withoutTimeout,
      uploadStage(receiveFile.single('file'), 'file', 1, {
        tooLarge: 'Fișier prea mare (max 1 GB).',
        failed: 'Eroare la upload.',
      }),
      storeUpload,
    ],
    'DELETE /files': deleteFile,
    'POST /import': async (request: RequestTo<'POST /import'>) => ({
      ok: true,
      ...(await startImport(labelOf(fieldsOf(request).dataExport))),
    }),
    'GET /import/:id': async ({ params }: RequestTo<'GET /import/:id'>) => ({
      ok: true,
      ...(await importState(params.id, checkPartners)),
    }),
    'POST /run-partner-check': failingAs('ONRC partner-check', async () => ({
      ok: true,
      ...(await checkOnrcPartnerEvents()),
    })),
    'GET /anaf/stats': failingAs('Admin ANAF', async () => ({ ok: true, ...(await getSyncStats()) })),
    'GET /anaf/settings': failingAs('Admin ANAF', async () => ({
      ok: true,
      scheduled: settings.anafSync.scheduled,
      ...(await getSyncSettings()),
    })),
    'PUT /anaf/settings': failingAs('Admin ANAF', changeSchedule),
    'POST /anaf/sync': startSync,
  }),
);

/** The register changes with a load and with nothing else. */
function checkPartners(): void {
  // The request for the state does not wait for this. `checkNewRegister` gives null when the
  // present register has already been compared, and the log then says `null`.
  runInBackground('ONRC', async () => {
    console.log('[ONRC] Partner check post-import:', JSON.stringify(await checkNewRegister()));
  });
}

/**
 * Listing, deleting and importing get their label through here, so the services see only valid
 * ones: `2026.5` ends as a 400. An upload's label is tested in `fileFilter` instead.
 */
function labelOf(value: unknown): string {
  const label = textOf(value);
  if (!validDataExport(label)) throw new Refusal(400, 'dataExport invalid');
  return label;
}

/** In the query, or in a field of the form that comes before the file. */
function uploadLabel({ query, body }: Pick<Request, 'query' | 'body'>): string {
  // `||` also passes over an empty label in the query, and the form's field then counts.
  return textOf(query.dataExport) || textOf(recordOf(body).dataExport);
}

function storeUpload(request: RequestTo<'POST /upload'>) {
  return withUploads(request, async ([file]) => {
    // A form without a file gets through multer without an error, so its absence has to be noticed
    // here.
    if (!file) throw new Refusal(400, 'Niciun fișier primit.');
    const stored = await keepFile(uploadLabel(request), file.path, file.originalname);
    return { ok: true as const, file: { ...stored, size: file.size } };
  });
}

async function deleteFile({ query }: RequestTo<'DELETE /files'>) {
  const label = labelOf(query.dataExport);
  const name = textOf(query.name);
  // Either kind of slash could lead out of the month's folder, so `../x.csv` is refused. A bare
  // `..` has none and goes on to `removeFile`, which answers 404.
  if (!name || /[/\\]/.test(name)) throw new Refusal(400, 'name invalid');
  await removeFile(label, name);
  return { ok: true as const };
}

async function changeSchedule(request: RequestTo<'PUT /anaf/settings'>) {
  const fields = fieldsOf(request);
  // Holds only what was sent, so the other settings stay as they are. An `enabled` that is no
  // boolean is passed over, while one bad hour refuses the whole request before anything is saved.
  const changes: Partial<AnafMirrorSettings> = {};
  if (typeof fields.enabled === 'boolean') changes.enabled = fields.enabled;
  for (const hour of ['startHour', 'endHour'] as const) {
    if (fields[hour] === undefined) continue;
    // Numbers sent as text count too: `'5'` becomes 5. Null stands for anything that is not a
    // whole number.
    const value = wholeNumberOf(fields[hour]);
    if (value === null || value < 0 || value > 23) throw new Refusal(400, `${hour} invalid (0-23)`);
    changes[hour] = value;
  }
  // Without the first condition a request that names neither hour would be refused, as undefined
  // equals undefined.
  if (changes.startHour !== undefined && changes.startHour === changes.endHour) {
    throw new Refusal(400, 'Ora de început și de sfârșit nu pot fi egale.');
  }
  return { ok: true as const, ...(await setSyncSettings(changes)) };
}

function startSync(request: RequestTo<'POST /anaf/sync'>) {
  const { maxBatches, refreshDays } = fieldsOf(request);
  // Only real integers are passed on; anything else, even the text `'5'`, is left out as if it had
  // not been sent.
  const options = {
    ...(Number.isInteger(maxBatches) ? { maxBatches: Number(maxBatches) } : {}),
    ...(Number.isInteger(refreshDays) ? { refreshDays: Number(refreshDays) } : {}),
  };
  // The reply goes out while the run is still under way, so it reports only the start; the result
  // is found in the log.
  runInBackground('Admin ANAF Sync', async () => {
    console.log('[Admin ANAF Sync] finished:', JSON.stringify(await runNightlySync(options)));
  });
  return { ok: true as const, message: 'Sincronizare ANAF pornită în fundal.' };
}
