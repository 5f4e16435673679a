import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { appFolder } from '../server/config/folders.ts';
import { messageOf } from '../server/utils/errors.ts';
import { createBackup, restoreBackup } from './backup.ts';
import { openWindow, type WindowOptions } from './browserShell.ts';
import { choosePort, clearLeftovers, openDataFolder } from './dataFolder.ts';
import { answerCode } from './efacturaOauth.ts';
import { serverProcess } from './serverProcess.ts';
import type { Answer } from './shell.ts';
import { runInstaller } from './system.ts';
import { openUpdater, type Updater } from './updates.ts';

export interface ProgramOptions extends Pick<WindowOptions, 'saveTo' | 'open'> {
  /** Where the program keeps its data; usually the user's own folder for that. */
  folder?: string;
}

/** The program on its user's computer: a window, and behind it the server. Null when it runs already. */
export async function startProgram({ folder: path, ...options }: ProgramOptions = {}) {
  const folder = openDataFolder(path);
  const { version } = JSON.parse(await readFile(join(appFolder, 'package.json'), 'utf8')) as {
    version: string;
  };
  const shell = await openWindow({ profile: folder.browserProfile, version, ...options });
  if (!shell) return null;
  clearLeftovers(folder);

  const windowKey = randomBytes(32).toString('base64url');
  const port = await choosePort(folder);
  const { startServerProcess, stopServerProcess } = serverProcess(folder, port, windowKey);
  let updater: Updater | null = null;
  /** Whether the user waits for the new version, rather than having closed the program. */
  let isInstalling = false;
  const ended = shell.closed.then(stopServerProcess).then(installUpdate);
  // Another name of this computer may lead to the program of another user.
  const origin = `http://127.0.0.1:${port}`;
  try {
    const { efacturaLogin, webService } = await startServerProcess();
    updater = await findUpdater(webService);
    await shell.showClient({
      address: `${origin}/app`,
      key: windowKey,
      answer: answers(efacturaLogin, webService),
    });
    if (updater) setTimeout(() => void updater?.check(), 3000).unref();
  } catch (error) {
    await shell
      .showFailure('Eroare la pornire', `Serverul local nu a putut fi pornit:\n${messageOf(error)}`)
      .catch((failure: unknown) => console.error('[Start]', messageOf(failure)));
  }
  return { shell, ended };

  function answers(efacturaLogin: string, webService: string): Answer {
    let isBusy = false;
    /** Two of them would take the data out of each other's hands. */
    const alone = async <T>(work: () => Promise<T>) => {
      if (isBusy) return { ok: false, error: 'O altă salvare sau restaurare este în curs.' };
      isBusy = true;
      return work().finally(() => (isBusy = false));
    };
    const operations: Record<string, (argument: unknown) => unknown> = {
      'dialog:openFile': (argument) => shell!.chooseFile(kindsOf(argument)),
      'dialog:openFolder': () => shell!.chooseFolder('Alege folderul monitorizat'),
      'get-version': () => version,
      'get-user-data-path': () => folder.path,
      'get-changelog': () => readFile(join(appFolder, 'CHANGELOG.md'), 'utf8').catch(() => ''),
      'backup:create': () => alone(() => createBackup(folder, version, shell!)),
      'backup:restore': () =>
        alone(() =>
          restoreBackup({
            folder,
            shell: shell!,
            stopServer: stopServerProcess,
            startServer: startServerProcess,
            suspendSignIn,
          }),
        ),
      'efactura:oauth-get-code': (argument) =>
        answerCode(argument, efacturaLogin, () => shell!.openPrivateWindow()),
      'updater:check': () => (updater ? updater.check() : shell!.tell('updater:not-available')),
      'updater:download': () => void updater?.download(),
      'updater:install': async () => {
        if (!(await updater?.ready())) return;
        isInstalling = true;
        // After the answer, which the page could not take any more.
        setImmediate(() => void shell!.close());
      },
      open: (argument) => openOutside(String(argument), webService),
    };
    return (channel, argument) => operations[channel]?.(argument);
  }

  /** A package that was made with a key takes updates; started from the sources, there is nothing to replace. */
  async function findUpdater(webService: string): Promise<Updater | null> {
    const key = await readFile(join(appFolder, 'update-key.pem'), 'utf8').catch(() => null);
    if (key === null) return null;
    return openUpdater({
      feed: `${webService}/releases`,
      key,
      version,
      installer: folder.installer,
      tell: (channel, detail) =>
        void shell!.tell(channel, detail).catch((error: unknown) => {
          console.error('[Actualizare]', messageOf(error));
        }),
    });
  }

  async function installUpdate(): Promise<void> {
    const installer = await updater?.ready();
    if (installer) runInstaller(installer, isInstalling);
  }

  /** Whatever else the local server has beside the client, the public service shows. */
  function openOutside(target: string, webService: string): void {
    const address = new URL(target);
    if (!/^https?:$/.test(address.protocol)) return;
    const isOwn = address.origin === origin;
    shell!.open(isOwn ? `${webService}${address.pathname}${address.search}${address.hash}` : address.href);
  }

  /** In the data of another computer, the account with the same number may be somebody else's. */
  async function suspendSignIn() {
    const signIn = await shell!.run<{ token: string | null; email?: string }>(`(() => {
      const token = localStorage.getItem('token');
      localStorage.removeItem('token');
      return { token, email: JSON.parse(localStorage.getItem('user') ?? '{}').email };
    })()`);
    return async (isSameData: boolean) => {
      if (!signIn.token || !(isSameData || (await isAccountOf(signIn.token, signIn.email)))) return;
      await shell!.run(`localStorage.setItem('token', ${JSON.stringify(signIn.token)})`);
    };
  }

  async function isAccountOf(token: string, email: string | undefined): Promise<boolean> {
    const headers = { Authorization: `Bearer ${token}`, Cookie: `corvanta_window=${windowKey}` };
    const reply = await fetch(`${origin}/api/auth/me`, { headers }).catch(() => null);
    return reply?.ok === true && ((await reply.json()) as { email?: string }).email === email;
  }
}

/** The kinds of files that a page asks for, as a file field names them. */
function kindsOf(argument: unknown): string {
  const { filters } = (argument ?? {}) as { filters?: { extensions?: string[] }[] };
  const extensions = filters ? filters.flatMap((filter) => filter.extensions ?? []) : ['xml'];
  return extensions.includes('*') ? '' : extensions.map((extension) => `.${extension}`).join(',');
}
