import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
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
}

export type BrowserShell = Shell & { page: Page };

/** The window with its splash page; null when the program runs already, whose window comes forward. */
export async function openWindow(options: WindowOptions): Promise<BrowserShell | null> {
  const { profile, version, saveTo, open = openWithSystem } = options;
  prefer(profile, {
    download: { prompt_for_download: !saveTo, ...(saveTo && { default_directory: saveTo }) },
  });
  const splash = `${pathToFileURL(join(appFolder, 'desktop', 'splash.html')).href}?v=${version}`;
  let context: BrowserContext;
  try {
    context = await launch(profile, [`--app=${splash}`, '--window-size=1400,900']);
  } catch (error) {
    if (/existing browser session/i.test(messageOf(error))) return null;
    throw error;
  }
  const page = context.pages()[0] ?? (await context.waitForEvent('page'));
  // The window is the program: a browser that would stay in the background ends with it.
  const closed = new Promise((resolve) => page.once('close', resolve)).then(() => context.close());
  // A second start of the program opens its window here.
  context.on('page', (another) => void another.close().then(() => page.bringToFront(), ignore));

  const devtools = await context.newCDPSession(page);
  await devtools.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
  const transfers = new Map<string, string>();
  const expected = new Map<string, (path: string | null) => void>();
  let origin = '';
  devtools.on('Browser.downloadWillBegin', ({ guid, url }) => transfers.set(guid, url));
  devtools.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
    const address = transfers.get(guid);
    if (address === undefined || state === 'inProgress') return;
    transfers.delete(guid);
    const path = (state === 'completed' && filePath) || null;
    const hand = expected.get(address);
    if (hand) hand(path);
    // Only what the program itself has made is opened unasked.
    else if (path && address.replace(/^blob:/, '').startsWith(`${origin}/`)) open(path);
  });

  const run = <T>(expression: string) => page.evaluate<T>(expression);
  const tool = <T>(name: string, argument: unknown) =>
    run<T>(`shellTools.${name}(${JSON.stringify(argument)})`);

  return {
    page,
    closed,
    close: () => page.close(),
    run,
    open,
    chooseFolder,
    openPrivateWindow,
    showFailure: (title, text) => run(`showFailure(${JSON.stringify(title)}, ${JSON.stringify(text)})`),
    async showClient({ address, key, answer }) {
      ({ origin } = new URL(address));
      await context.addCookies([
        { name: 'corvanta_window', value: key, url: origin, httpOnly: true, sameSite: 'Strict' },
      ]);
      await context.exposeBinding('askShell', ({ frame }, ...asked: Parameters<Answer>) => {
        const isOurs = frame === page.mainFrame() && new URL(frame.url()).origin === origin;
        if (!isOurs) throw new Error('Acces interzis');
        return answer(...asked);
      });
      await context.addInitScript({ path: join(appFolder, 'desktop', 'bridge.js') });
      await page.goto(address);
    },
    reload: async () => void (await page.reload()),
    async tell(channel, detail = null) {
      const event = `new CustomEvent(${JSON.stringify(`shell:${channel}`)}, { detail: ${JSON.stringify(detail)} })`;
      await run(`void dispatchEvent(${event})`);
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
}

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
