import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { chromium, type BrowserContext, type Page } from 'playwright-core';
import { appFolder } from '../server/config/folders.ts';
import { messageOf } from '../server/utils/errors.ts';
import { installedBrowser } from './installedBrowser.ts';
import type { Answer, PrivateWindow, Shell } from './shell.ts';
import { chooseFolder, openWithSystem } from './system.ts';

export interface WindowOptions {
  /** The folder in which the browser keeps what belongs to this window. */
  profile: string;
  version: string;
  /** Files are saved there unasked; otherwise the user says where. */
  saveTo?: string;
  /** Opens what lies outside the window. */
  open?: (target: string) => void;
  /** The local server, which may move; `answer` serves what its pages ask through the bridge. */
  client: { origin: () => string; key: string; answer: Answer };
}

export type BrowserShell = Shell & { page: Page };

/** The window with its splash page. */
export async function openWindow(options: WindowOptions): Promise<BrowserShell> {
  const { profile, version, saveTo, open = openWithSystem, client } = options;
  const { origin } = client;
  prefer(profile, {
    download: { prompt_for_download: !saveTo, ...(saveTo && { default_directory: saveTo }) },
    translate: { enabled: false },
  });
  const splash = `${pathToFileURL(join(appFolder, 'desktop', 'splash.html')).href}?v=${version}`;
  const context = await launchAlone(profile, [`--app=${splash}`, '--window-size=1400,900']);
  const page = context.pages()[0] ?? (await context.waitForEvent('page'));
  // The window is the program: a browser that would stay in the background ends with it.
  const closed = new Promise<'closed' | 'crashed'>((resolve) => {
    page.once('crash', () => resolve('crashed'));
    page.once('close', () => resolve('closed'));
  }).then(async (end) => {
    await context.close().catch(ignore);
    return end;
  });
  // The browser has its own ways to open one more.
  context.on('page', (another) => void another.close().then(() => page.bringToFront(), ignore));

  const devtools = await context.newCDPSession(page);
  await devtools.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
  const transfers = new Map<string, string>();
  const expected = new Map<string, (path: string | null) => void>();
  devtools.on('Browser.downloadWillBegin', ({ guid, url }) => transfers.set(guid, url));
  devtools.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
    const address = transfers.get(guid);
    if (address === undefined || state === 'inProgress') return;
    transfers.delete(guid);
    const path = (state === 'completed' && filePath) || null;
    const hand = expected.get(address);
    if (hand) hand(path);
    else if (!path) tell('notice', nothingSaved).catch(ignore);
    // Only what the program itself has made is opened unasked.
    else if (address.replace(/^blob:/, '').startsWith(`${origin()}/`)) open(path);
  });

  await context.addCookies([
    { name: 'corvanta_window', value: client.key, url: origin(), httpOnly: true, sameSite: 'Strict' },
  ]);
  await context.exposeBinding('askShell', ({ frame }, ...asked: Parameters<Answer>) => {
    const isOurs = frame === page.mainFrame() && new URL(frame.url()).origin === origin();
    if (!isOurs) throw new Error('Acces interzis');
    return client.answer(...asked);
  });
  await context.addInitScript({ path: join(appFolder, 'desktop', 'bridge.js') });

  /** Where the window shows the client; the server of another user may listen there once it has moved. */
  let shownAt = '';
  const run = <T>(expression: string) => page.evaluate<T>(expression);
  const tool = <T>(name: string, argument: unknown) =>
    run<T>(`shellTools.${name}(${JSON.stringify(argument)})`);

  return {
    page,
    closed,
    close: () => page.close(),
    toFront: () => page.bringToFront(),
    run,
    tell,
    open,
    chooseFolder,
    openPrivateWindow,
    async showFailure(...failure) {
      await page.goto(splash);
      const chosen = run<boolean>(`showFailure(...${JSON.stringify(failure)})`);
      return { chosen: chosen.catch(() => false) };
    },
    showWork: (text) => run(`showWork(${JSON.stringify(text)})`),
    async showClient(path) {
      if (page.url().startsWith(`${origin()}/app`)) return;
      const isMoved = shownAt !== origin();
      shownAt = origin();
      await devtools.send('Browser.setPermission', {
        origin: shownAt,
        permission: { name: 'notifications' },
        setting: 'granted',
      });
      // The browser's own page, where the server was away when somebody asked for one of the client's.
      if (page.url().startsWith('chrome-error:') && !isMoved) await page.reload();
      else await page.goto(shownAt + path);
      // "Back" leads to no page that was there before.
      await devtools.send('Page.resetNavigationHistory');
    },
    async reload() {
      if (shownAt === origin()) await page.reload();
    },
    ask: (question) => tool('ask', question),
    async chooseFile(kinds) {
      const { result } = await devtools.send('Runtime.evaluate', {
        expression: `shellTools.chooseFile(${JSON.stringify(kinds)})`,
        awaitPromise: true,
        userGesture: true,
      });
      if (!result.objectId) return null;
      return (await devtools.send('DOM.getFileInfo', { objectId: result.objectId })).path;
    },
    async save(address) {
      const saved = new Promise<string | null>((resolve) => expected.set(address, resolve));
      try {
        await tool('save', address);
        return await Promise.race([saved, closed.then(() => null)]);
      } finally {
        expected.delete(address);
      }
    },
  };

  async function tell(channel: string, detail: unknown = null): Promise<void> {
    const event = `new CustomEvent(${JSON.stringify(`shell:${channel}`)}, { detail: ${JSON.stringify(detail)} })`;
    await run(`void dispatchEvent(${event})`);
  }
}

/** The browser tells a cancelled dialog from a failure to write as little as this does. */
const nothingSaved = {
  title: 'Nu s-a salvat nimic',
  text: 'Dacă nu ați renunțat dumneavoastră: verificați spațiul liber și dacă fișierul este deschis în alt program.',
};

/** The certificate that somebody chose, or refused to choose, is remembered by a profile: each window has a new one. */
async function openPrivateWindow(): Promise<PrivateWindow> {
  const profile = mkdtempSync(join(tmpdir(), 'corvanta-'));
  const context = await launch(profile, ['--app=about:blank', '--window-size=800,600']);
  const page = context.pages()[0] ?? (await context.waitForEvent('page'));
  const devtools = await context.newCDPSession(page);
  return {
    closed: new Promise((resolve) => page.once('close', () => resolve())),
    async visit(address, mayAsk) {
      await devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] });
      devtools.on('Fetch.requestPaused', ({ requestId, request }) => {
        const answer = mayAsk(request.url)
          ? devtools.send('Fetch.continueRequest', { requestId })
          : devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
        answer.catch(ignore);
      });
      await page.goto(address, { timeout: 0 });
    },
    read: async () => ({ address: page.url(), text: await page.innerText('body').catch(() => '') }),
    async close() {
      await context.close();
      rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

/** The browser of a program that was ended by force may still be ending. */
async function launchAlone(profile: string, args: string[]): Promise<BrowserContext> {
  for (let tries = 0; ; tries += 1) {
    try {
      return await launch(profile, args);
    } catch (error) {
      if (tries === 20 || !/existing browser session/i.test(messageOf(error))) throw error;
      await delay(500);
    }
  }
}

function launch(profile: string, args: string[]): Promise<BrowserContext> {
  return chromium.launchPersistentContext(profile, {
    executablePath: installedBrowser(),
    headless: false,
    // An ordinary window, as its user has set up the computer.
    viewport: null,
    colorScheme: null,
    reducedMotion: null,
    forcedColors: null,
    contrast: null,
    // No browser starts its sandbox for root.
    chromiumSandbox: process.getuid?.() !== 0,
    ignoreDefaultArgs: ['--enable-automation'],
    timeout: 120_000,
    args,
  });
}

/** Sets preferences of a profile that is not in use; all others stay. */
function prefer(profile: string, wanted: Record<string, object>): void {
  const file = join(profile, 'Default', 'Preferences');
  const preferences = readPreferences(file);
  for (const [group, values] of Object.entries(wanted)) {
    preferences[group] = { ...preferences[group], ...values };
  }
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(preferences));
}

function readPreferences(file: string): Record<string, object> {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Record<string, object>;
  } catch {
    return {};
  }
}

const ignore = () => undefined;
