/*
 * Puts the desktop program through mishaps: double starts, closed windows, killed processes,
 * refused downloads, broken archives, taken ports and damaged data. The tests up to the one about
 * the taken port work on the folder `office`, each beginning with what the one before has left.
 * The backup whose path is kept in `archive` is made by the third test and restored, whole or
 * damaged, by later ones, so these cannot run alone. The mocked file system looks at the shared
 * object `held`: a test names a path there to delay or fail the work on it, and has to clear it
 * afterwards.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import SqliteConnection from 'better-sqlite3';
import { expect, test, vi } from 'vitest';
import { startProgram } from '../../desktop/program.ts';
import { auditFile } from '../fixtures/auditFile.ts';
import { lookAt } from '../setup/browser.ts';
import { testFolder } from '../setup/environment.ts';
import { held } from '../setup/heldFolder.ts';
import { confirmRestore, usePrograms, users, visit } from '../setup/programs.ts';

/* What happens to the program on its user's computer, and what it makes of it. */

vi.mock('node:fs/promises', async (original) =>
  (await import('../setup/heldFolder.ts')).withHeldFolder(original),
);

const { places, openProgram, closeProgram, pageOf, signIn, restore, importsOf, saved } = usePrograms();
const [ana] = users;
let archive = '';

test('two starts at once make one window, and "back" leaves its first page where it is', async () => {
  const { folder } = places('office');
  // Stands for a restore that was broken off earlier. `moved` is empty, so there is nothing to
  // move back and the program only reports that the earlier data are in place.
  writeFileSync(join(folder, 'restore.json'), '{"safetyDir":"pre-restore-1","moved":[]}');
  const started = await Promise.all([startProgram(places('office')), startProgram(places('office'))]);
  // Which of the two starts yields null is open, so the nulls are dropped and exactly one program
  // has to remain.
  const [program, ...others] = started.filter((one) => one !== null);
  expect(others).toEqual([]);
  const { page } = program!.shell;
  expect(page.context().pages()).toEqual([page]);
  await page.getByText('Datele dinainte de restaurare sunt la loc.').waitFor();
  // Playwright gives null when the history has no earlier page, so the window cannot be led back
  // to a blank one.
  expect(await page.goBack()).toBeNull();
  expect(page.url()).toContain('/app');
  expect(await page.evaluate('Notification.permission')).toBe('granted');
  await page.close();
  // This program was started without `openProgram`, so the test waits for its end itself;
  // otherwise the next start of `office` could still meet it.
  await program!.ended;
});

test('a closed window ends no import', async () => {
  const page = await openProgram('office');
  await signIn(page, ana);
  await upload(auditFile().xml());
  await closeProgram('office');
  // No server is left to ask, so the database file is read directly. The import is verified
  // although the window was closed as soon as the upload had been answered.
  expect(storedImports('office')).toEqual([{ status: 'verified', unfinished: null }]);
});

test('a restore comes to its end without its window, which a new start brings back', async () => {
  const page = await openProgram('office');
  await visit(page, 'setari');
  await page.getByRole('button', { name: 'Creează backup' }).click();
  await page.getByText(`Backup salvat cu succes: ${saved}`).waitFor();
  // Takes the first entry, which holds only as long as no earlier test in these has saved a file.
  archive = join(saved, readdirSync(saved)[0]!);
  const figures = await importsOf(page);
  await upload(auditFile().next().xml());
  // The second import comes after the backup, so the data now differ from the archive: two imports
  // here, one in `figures`, which has to be what is left after the restore.
  await expect.poll(() => importsOf(page)).toHaveLength(2);

  // It ends when both the window has gone and somebody has started the program again.
  let end = () => {};
  // Holds the restore at its own note `restore.json` until `end` is called. That leaves time to
  // close the window and start the program again while the restore is certainly unfinished. Both
  // fields must be set before the restore begins.
  held.path = join(places('office').folder, 'restore.json');
  held.until = new Promise<void>((resolve) => (end = resolve));
  await restore(page, archive);
  await expect.poll(() => existsSync(held.path)).toBe(true);
  await page.close();
  // Null although no window is open: the program is still running with its restore, and takes the
  // start as a wish for a window.
  expect(await startProgram(places('office'))).toBeNull();
  end();
  Object.assign(held, { path: '', until: undefined });
  // The old page object stays closed for good, so from here on the page is fetched anew through
  // `pageOf`.
  await expect.poll(() => pageOf('office')).not.toBe(page);
  await pageOf('office').waitForURL(/\/login/);
  await pageOf('office').getByText('Restaurarea s-a încheiat').waitFor();
  await signIn(pageOf('office'), ana, false);
  expect(await importsOf(pageOf('office'))).toEqual(figures);
});

test('a server that died is started again, and so is a page that crashed', async () => {
  const page = pageOf('office');
  // Looks for children of this process whose command line contains `server-worker`. With one
  // program open the output is a single number, as `4711` and a line break, which becomes 4711.
  // Two children would give NaN, and none makes `pgrep` fail and the call throw.
  const children = execFileSync('pgrep', ['-P', String(process.pid), '-f', 'server-worker'], {
    encoding: 'utf8',
  });
  process.kill(Number(children.trim()), 'SIGKILL');
  // The reload may fall into the moment without a server, so its failure is ignored; the link that
  // follows proves the recovery.
  await page.reload().catch(() => undefined);
  await page.getByRole('link', { name: 'Setări' }).first().waitFor();

  // This Chromium address crashes the page's own process, so the navigation cannot succeed. The
  // program answers with a new page, which must have the bridge as well.
  await page.goto('chrome://crash').catch(() => undefined);
  await expect.poll(() => pageOf('office')).not.toBe(page);
  await pageOf('office').getByRole('link', { name: 'Setări' }).first().waitFor();
  expect(await pageOf('office').evaluate('desktopBridge.getVersion()')).toMatch(/^\d/);
});

test('whoever gets no file is told so', async () => {
  const page = pageOf('office');
  // The browser reports a full disk and a cancelled dialog as it does a refused file.
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Browser.setDownloadBehavior', { behavior: 'deny' });
  await visit(page, 'setari');
  await page.getByRole('button', { name: 'Creează backup' }).click();
  await page.getByRole('alert').getByText('Nu s-a salvat nimic.').waitFor();
  await page.getByRole('link', { name: 'Manual Utilizare' }).first().click();
  // Matched as a whole, without a full stop. The backup's alert ends with one and so cannot be
  // taken for this message.
  await page.getByText('Nu s-a salvat nimic', { exact: true }).waitFor();
  await lookAt(page, 'desktop-nesalvat');
});

test('on half of a restore nobody works: what was there is put back first', async () => {
  const page = pageOf('office');
  const figures = await importsOf(page);
  const damaged = join(saved, 'damaged.zip');
  const bytes = readFileSync(archive);
  // `fill` changes the buffer in place and returns it. Bytes 10,000 to 10,999 become zero, so the
  // archive has to be longer than that.
  writeFileSync(damaged, bytes.fill(0, 10_000, 11_000));
  // Without `until` the work on `uploads` fails instead of waiting. This stops the restore and
  // also the putting back of the earlier data, so the folder stays half done.
  held.path = join(places('office').folder, 'uploads');
  await restore(page, damaged);
  await page.getByText('Un fișier este deschis în alt program.').waitFor();
  await lookAt(page, 'desktop-restaurare-neterminata');
  // Another start does not get past this state. The page goes on reporting the unfinished restore
  // until the path is free and the button is pressed.
  expect(await startProgram(places('office'))).toBeNull();
  await page.getByText('O restaurare nu s-a încheiat').waitFor();
  held.path = '';
  await page.getByRole('button', { name: 'Încearcă din nou' }).click();
  await page.getByText('Datele dinainte de restaurare sunt la loc.').waitFor();
  expect(await importsOf(page)).toEqual(figures);
});

test('where a failed restore leaves no server, the window says so, and a new start brings it up', async () => {
  const page = pageOf('office');
  const figures = await importsOf(page);
  const { folder } = places('office');
  // Where the next server cannot write its log, it does not start.
  const log = join(folder, 'server.log');
  rmSync(log);
  // A folder in the place of the log cannot be opened for writing, whatever rights the account has
  // that runs the tests.
  mkdirSync(log);
  // The damaged archive of the test before makes the restore fail. The server that should then
  // come back on the old data fails on its log.
  await restore(page, join(saved, 'damaged.zip'));
  await page.getByText('Serverul local nu a putut fi pornit').waitFor();
  rmdirSync(log);
  // Null again, since the program itself never ended; the start makes it try its server once more,
  // now that the log can be written.
  expect(await startProgram(places('office'))).toBeNull();
  await page.getByRole('link', { name: 'Setări' }).first().waitFor();
  expect(await importsOf(page)).toEqual(figures);
});

test('a server whose port another program has taken moves to the next one', async () => {
  const page = pageOf('office');
  const figures = await importsOf(page);
  const { origin, port } = new URL(page.url());
  // Right after the server has left it.
  const other = createServer();
  const take = () => other.listen(Number(port), '127.0.0.1');
  // While the server still holds the port, listening fails and is tried again every 5 ms. As soon
  // as the restore stops the server, this socket takes the port, and the next server finds it
  // occupied.
  other.on('error', () => setTimeout(take, 5));
  take();
  await restore(page, archive);
  await page.getByText('Restaurarea s-a încheiat').waitFor();
  expect(new URL(page.url()).origin).not.toBe(origin);
  other.close();
  await signIn(page, ana, false);
  expect(await importsOf(page)).toEqual(figures);
});

test('two people who start at once get a server each', async () => {
  // Both folders name the same port, so the two servers compete for 3290 and one has to move on.
  for (const name of ['hers', 'his']) writeFileSync(join(places(name).folder, 'port'), '3290');
  const [hers, his] = await Promise.all([openProgram('hers'), openProgram('his')]);
  await Promise.all([hers.waitForURL(/\/login/), his.waitForURL(/\/login/)]);
  expect(new URL(hers.url()).port).not.toBe(new URL(his.url()).port);
  await closeProgram('hers');
  await closeProgram('his');
});

test('damaged data are named, and a back-up replaces them', async () => {
  mkdirSync(join(testFolder, 'damaged', 'data'), { recursive: true });
  // A SQLite file begins with a fixed header, which a row of `x` lacks. It is written before the
  // program starts, so the first look at the data meets it.
  writeFileSync(join(testFolder, 'damaged', 'data', 'kelvaro.db'), 'x'.repeat(100_000));
  const page = await openProgram('damaged');
  await page.getByText('Baza de date este deteriorată.').waitFor();
  await page.getByText(join(testFolder, 'damaged')).waitFor();
  await lookAt(page, 'desktop-deteriorat');
  // Listens before the click that opens the chooser, as the event would otherwise be missed. The
  // archive comes from `office`, so its account and its single import are what the end of the test
  // finds.
  page.once('filechooser', (chooser) => void chooser.setFiles(archive));
  await page.getByRole('button', { name: 'Restaurează din backup' }).click();
  await confirmRestore(page);
  await page.getByText('Se restaurează…').waitFor();
  await lookAt(page, 'desktop-se-restaureaza');
  await page.waitForURL(/\/login/);
  await page.getByText('Restaurarea s-a încheiat').waitFor();
  await signIn(page, ana, false);
  expect(await importsOf(page)).toHaveLength(1);
});

/**
 * Sends a declaration as the page would, with the token of whoever is signed in there. The last
 * value of the script is the promise of the reply, which `evaluate` waits for, so this returns
 * once the server has answered, though the verification may still go on. `JSON.stringify` turns
 * the XML into a literal that keeps its quotes and line breaks.
 */
async function upload(xml: string): Promise<void> {
  await pageOf('office').evaluate(`{
    const form = new FormData();
    form.append('saftFile', new File([${JSON.stringify(xml)}], 'd406.xml'));
    fetch('/api/upload', { method: 'POST', body: form,
      headers: { Authorization: 'Bearer ' + localStorage.getItem('token') } }).then((reply) => reply.json());
  }`);
}

/**
 * Reads the imports past the program, through a connection of its own. It is read-only so that the
 * check cannot change the data, and closed even when the query throws, so that the file is not
 * kept open.
 */
function storedImports(name: string): unknown[] {
  const database = new SqliteConnection(join(testFolder, name, 'data', 'kelvaro.db'), { readonly: true });
  try {
    return database.prepare('SELECT status, unfinished FROM imports').all();
  } finally {
    database.close();
  }
}
