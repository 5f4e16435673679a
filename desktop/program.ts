import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { turnsOfEach } from '../server/base/work/singleRuns.ts';
import { appFolder } from '../server/config/folders.ts';
import { messageOf, plainMessage } from '../server/utils/errors.ts';
import { createBackup, restoreBackup, sizeOfFolder, undoRestore, type RestoreAnswer } from './backup.ts';
import { openWindow, type BrowserShell, type WindowOptions } from './browserShell.ts';
import { choosePort, clearLeftovers, openDataFolder } from './dataFolder.ts';
import { answerCode } from './efacturaOauth.ts';
import { takeFolder } from './oneProgram.ts';
import { serverProcess, StartFailure, type Ready } from './serverProcess.ts';
import { suspendSignIn } from './signIn.ts';
import { runInstaller } from './system.ts';
import { openUpdater, type Updater } from './updates.ts';

export interface ProgramOptions extends Pick<WindowOptions, 'saveTo' | 'open'> {
  /** Where the program keeps its data; usually the user's own folder for that. */
  folder?: string;
}

/**
 * The program on its user's computer: a window, and behind it the server. It ends when its window is closed and the
 * work that goes on has come to its end. Null when it runs already; then that one shows its window.
 */
export async function startProgram({ folder: path, ...options }: ProgramOptions = {}) {
  const folder = openDataFolder(path);
  let isEnding = false;
  let showAgain = () => {};
  const leaveFolder = await takeFolder(folder, () => {
    if (!isEnding) showAgain();
    return !isEnding;
  });
  if (!leaveFolder) return null;
  clearLeftovers(folder);

  const { version } = JSON.parse(await readFile(join(appFolder, 'package.json'), 'utf8')) as {
    version: string;
  };
  const windowKey = randomBytes(32).toString('base64url');
  const port = await choosePort(folder);
  const { origin, startServerProcess, finishWork, stopServerProcess } = serverProcess(
    folder,
    port,
    windowKey,
    serverWasLost,
  );
  let server: Ready | null = null;
  let updater: Updater | null | undefined;
  /** Whether the user waits for the new version, rather than having closed the program. */
  let isInstalling = false;
  /** A restore or a back-up: two of them would take the data out of each other's hands. */
  let saving: Promise<unknown> | null = null;
  const inTurn = turnsOfEach();
  const losses: number[] = [];
  /** What the user hears as soon as there is a client that can tell it. */
  const news: Notice[] = [];
  const operations: Record<string, (argument: unknown) => unknown> = {
    'dialog:openFile': (argument) => shell.chooseFile(kindsOf(argument)),
    'dialog:openFolder': () => shell.chooseFolder('Alege folderul monitorizat'),
    'get-version': () => version,
    'get-user-data-path': () => folder.path,
    'get-changelog': () => readFile(join(appFolder, 'CHANGELOG.md'), 'utf8').catch(() => ''),
    'backup:create': () => alone(() => createBackup(folder, version, shell)),
    'backup:restore': async () => {
      const answer = await restore(() => suspendSignIn(shell, origin, windowKey));
      // The server may not have come up again, as on a full disk: then the window says why.
      if (!('canceled' in answer)) void present();
      return answer;
    },
    'efactura:oauth-get-code': (argument) =>
      answerCode(argument, server?.efacturaLogin ?? '', () => shell.openPrivateWindow()),
    'updater:check': (argument) => {
      const { isAsked } = (argument ?? {}) as { isAsked?: boolean };
      return updater ? updater.check(isAsked) : shell.tell('updater:not-available');
    },
    'updater:download': () => void updater?.download(),
    'updater:install': install,
    open: (argument) => openOutside(String(argument)),
  };

  let shell = await open();
  await present();
  return {
    /** The window of the moment; after a crash it is another. */
    get shell() {
      return shell;
    },
    ended: live(),
  };

  function open(): Promise<BrowserShell> {
    return openWindow({
      profile: folder.browserProfile,
      version,
      ...options,
      client: { origin, key: windowKey, answer: (channel, argument) => operations[channel]?.(argument) },
    });
  }

  async function live(): Promise<void> {
    for (;;) {
      let wish = () => {};
      const isWanted = new Promise<boolean>((resolve) => (wish = () => resolve(true)));
      showAgain = () => {
        if (shell.page.isClosed()) return wish();
        shell.toFront().catch(() => undefined);
        void present();
      };
      // Without a window the program finishes what goes on; who starts it meanwhile gets a window again.
      const isOver = (await shell.closed) === 'closed' && !(await Promise.race([isWanted, finish()]));
      isEnding = isOver;
      if (isOver) break;
      shell = await open();
      void present();
    }
    await stopServerProcess();
    const installer = await updater?.ready();
    if (installer) runInstaller(installer, isInstalling);
    leaveFolder!();
  }

  async function finish(): Promise<false> {
    await saving?.catch(() => undefined);
    await finishWork();
    return false;
  }

  /** Brings up the server, and its client in the window; whatever prevents it stands there instead. */
  function present(): Promise<void> {
    return inTurn('window', async () => {
      // A restore brings the server up by itself.
      await saving?.catch(() => undefined);
      // The next window asks for it anew.
      if (shell.page.isClosed()) return;
      try {
        if (await undoRestore(folder)) news.push(interruptedRestore);
        server = await startServerProcess();
        await shell.showClient('/app');
        for (; news[0]; news.shift()) await shell.tell('notice', news[0]);
      } catch (error) {
        await showFailure(error);
        return;
      }
      if (updater !== undefined) return;
      updater = await findUpdater(server.webService);
      if (updater) setTimeout(() => void updater?.check(false), 3000).unref();
    });
  }

  async function showFailure(error: unknown): Promise<void> {
    const isHalf = isHalfRestored();
    const isDamaged = !isHalf && error instanceof StartFailure && error.isDamaged;
    const what = isHalf
      ? 'O restaurare nu s-a încheiat, iar datele dinaintea ei nu au putut fi puse la loc'
      : 'Serverul local nu a putut fi pornit';
    const lines = [`${what}:\n${plainMessage(error)}`, `Datele sunt în:\n${folder.path}`];
    if (isDamaged) lines.push(keptData);
    const offer = isHalf ? 'Încearcă din nou' : isDamaged ? 'Restaurează din backup' : null;
    try {
      const { chosen } = await shell.showFailure('Eroare la pornire', lines.join('\n\n'), offer);
      const takeOffer = isHalf ? present : restoreAtStart;
      chosen.then((isWanted) => (isWanted ? takeOffer() : undefined)).catch(logFailure);
    } catch (failure) {
      logFailure(failure);
    }
  }

  /** On half of the data nobody may work: the rest is put back first. */
  function isHalfRestored(): boolean {
    return existsSync(folder.unfinishedRestore);
  }

  /** A server that ends again and again would only keep the computer busy. */
  function serverWasLost(): void {
    if (shell.page.isClosed()) return;
    losses.push(Date.now());
    const isSteady = Date.now() - (losses.at(-4) ?? 0) > 60_000;
    if (isSteady) void present();
    else void showFailure(new Error(`Serverul se oprește mereu. Detalii: ${folder.serverLog}`));
  }

  async function alone<T extends object>(work: () => Promise<T>) {
    if (saving) return { ok: false, error: 'O altă salvare sau restaurare este în curs.' } as const;
    const running = work();
    saving = running;
    return running.finally(() => (saving = null));
  }

  function restore(suspendSignIn: () => Promise<(isSameData: boolean) => Promise<void>>) {
    return alone<RestoreAnswer>(async () => {
      const answer = await restoreBackup({
        folder,
        shell,
        stopServer: stopServerProcess,
        startServer: startServerProcess,
        suspendSignIn,
      });
      if (answer.ok) news.push(await finishedRestore(answer.safetyDir));
      return answer;
    });
  }

  /** Where the data are damaged, the client that has the button for it cannot be shown. */
  async function restoreAtStart(): Promise<void> {
    const answer = await restore(async () => {
      await shell.showWork('Se restaurează…');
      return async (isSameData) => {
        if (isSameData) return;
        // A page that reads nothing, before the client signs in with what the window remembers.
        await shell.showClient('/api/auth/me');
        const resumeSignIn = await suspendSignIn(shell, origin, windowKey);
        await resumeSignIn(false);
      };
    });
    if (answer.ok || 'canceled' in answer) await present();
    else await showFailure(new StartFailure({ message: answer.error, isDamaged: true }));
  }

  async function install(): Promise<void> {
    if (!(await updater?.ready())) return;
    isInstalling = true;
    const patience = setTimeout(() => void tell('notice', waitingInstaller), 1000);
    await finishWork();
    clearTimeout(patience);
    // After the answer, which the page could not take any more.
    setImmediate(() => void shell.close());
  }

  /** A package that was made with a key takes updates; started from the sources, there is nothing to replace. */
  async function findUpdater(webService: string): Promise<Updater | null> {
    const key = await readFile(join(appFolder, 'update-key.pem'), 'utf8').catch(() => null);
    if (key === null) return null;
    const feed = `${webService}/releases`;
    return openUpdater({
      feed,
      key,
      version,
      installer: folder.installer,
      tell: (...event) => void tell(...event),
    });
  }

  async function tell(channel: string, detail?: unknown): Promise<void> {
    await shell
      .tell(channel, detail)
      .catch((error: unknown) => console.error(`[${channel}]`, messageOf(error)));
  }

  /** Whatever else the local server has beside the client, the public service shows. */
  function openOutside(target: string): void {
    const address = new URL(target);
    if (!/^https?:$/.test(address.protocol)) return;
    const isOwn = address.origin === origin();
    const path = `${address.pathname}${address.search}${address.hash}`;
    shell.open(isOwn ? `${server?.webService}${path}` : address.href);
  }
}

const logFailure = (error: unknown) => console.error('[Start]', messageOf(error));

const keptData =
  'Un backup le înlocuiește. Cele de acum rămân în același dosar, ca și cele dinaintea altor restaurări: în „pre-restore-…”.';

interface Notice {
  title: string;
  text: string;
  isDone?: boolean;
}

/** The copy stays until its user deletes it, and takes its room. */
async function finishedRestore(safetyDir: string): Promise<Notice> {
  const size = megabytes.format((await sizeOfFolder(safetyDir)) / 1024 ** 2);
  return {
    title: 'Restaurarea s-a încheiat',
    text: `Datele dinainte de restaurare sunt păstrate în ${safetyDir} (${size}). Ștergeți dosarul când nu vă mai trebuie.`,
    isDone: true,
  };
}

const megabytes = new Intl.NumberFormat('ro-RO', {
  style: 'unit',
  unit: 'megabyte',
  maximumFractionDigits: 1,
});

const interruptedRestore: Notice = {
  title: 'Restaurarea nu s-a încheiat',
  text: 'Datele dinainte de restaurare sunt la loc.',
};

const waitingInstaller = {
  title: 'Actualizarea așteaptă',
  text: 'Se instalează de îndată ce se termină importul în curs.',
};

/** The kinds of files that a page asks for, as a file field names them. */
function kindsOf(argument: unknown): string {
  const { filters } = (argument ?? {}) as { filters?: { extensions?: string[] }[] };
  const extensions = filters ? filters.flatMap((filter) => filter.extensions ?? []) : ['xml'];
  return extensions.includes('*') ? '' : extensions.map((extension) => `.${extension}`).join(',');
}
