import { fork, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, openSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { extname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { installationSecret, nextPort, type DataFolder } from './dataFolder.ts';

/** What the server tells once it listens. */
export interface Ready {
  type: 'ready';
  port: string;
  /** Where the tax authority asks for a certificate. */
  efacturaLogin: string;
  webService: string;
}

interface Failed {
  type: 'error';
  message: string;
  /** Nothing but another database helps. */
  isDamaged: boolean;
  /** Somebody else's program was quicker to listen. */
  isPortTaken?: boolean;
}

export type ServerMessage = Ready | Failed | { type: 'idle' };

/** Why the local server did not start. */
export class StartFailure extends Error {
  isDamaged: boolean;
  isPortTaken: boolean;

  constructor({ message, isDamaged, isPortTaken = false }: Omit<Failed, 'type'>) {
    super(message);
    this.isDamaged = isDamaged;
    this.isPortTaken = isPortTaken;
  }
}

/**
 * The local server, in a process of its own, so that its work never holds the window up. `onLost` hears of one that
 * ended although nobody had stopped it. It moves to another port where somebody else has taken its own.
 */
export function serverProcess(folder: DataFolder, port: number, windowKey: string, onLost: () => void) {
  let running: { server: ChildProcess; ready: Promise<Ready> } | null = null;
  return {
    // Another name of this computer may lead to the program of another user.
    origin: () => `http://127.0.0.1:${port}`,
    startServerProcess,
    finishWork,
    stopServerProcess,
  };

  /** The server that runs, or else a new one. */
  async function startServerProcess(): Promise<Ready> {
    for (;;) {
      try {
        running ??= launch();
        return await running.ready;
      } catch (error) {
        if (!(error instanceof StartFailure && error.isPortTaken)) throw error;
        port = await nextPort(folder);
      }
    }
  }

  function launch() {
    const log = openSync(folder.serverLog, sizeOf(folder.serverLog) > 10_000_000 ? 'w' : 'a', 0o600);
    const server = startBeside('server-worker', {
      // No stray `.env` counts here.
      cwd: folder.path,
      stdio: ['ignore', log, log, 'ipc'],
      env: {
        ...process.env,
        DESKTOP_MODE: '1',
        DB_TYPE: 'sqlite',
        JWT_SECRET: installationSecret(folder),
        DB_PATH: folder.database,
        UPLOADS_DIR: folder.uploads,
        PORT: String(port),
        WINDOW_KEY: windowKey,
      },
    });
    closeSync(log);
    const ready = new Promise<Ready>((resolve, reject) => {
      let isReady = false;
      let failure: Omit<Failed, 'type'> = {
        message: `Serverul s-a oprit înainte de a fi gata. Detalii: ${folder.serverLog}`,
        isDamaged: false,
      };
      server.on('message', (message: ServerMessage) => {
        if (message.type === 'error') failure = message;
        if (message.type !== 'ready') return;
        console.log(`Serverul local ascultă pe portul ${message.port}`);
        isReady = true;
        resolve(message);
      });
      const end = (error: Error) => {
        const isLost = running?.server === server;
        if (isLost) running = null;
        reject(error);
        if (isLost && isReady) onLost();
      };
      server.once('error', end);
      server.once('exit', (code) => {
        if (code) console.error(`Serverul local s-a oprit cu codul ${code}`);
        end(new StartFailure(failure));
      });
    });
    return { server, ready };
  }

  /** Fulfilled when the server has nothing under way any more that its user would miss. */
  async function finishWork(): Promise<void> {
    const server = running?.server;
    if (!server?.connected) return;
    await new Promise<void>((done) => {
      server.on('message', ({ type }: ServerMessage) => type === 'idle' && done());
      server.once('exit', () => done());
      server.send('finish');
    });
  }

  /** Ends the server; whoever goes on afterwards has the data to himself. */
  async function stopServerProcess(): Promise<void> {
    const server = running?.server;
    running = null;
    if (!server || server.exitCode !== null || server.signalCode !== null) return;
    const ended = once(server, 'exit');
    if (server.connected) server.disconnect();
    const byForce = setTimeout(() => server.kill('SIGKILL'), 3000);
    await ended;
    clearTimeout(byForce);
  }
}

/** Starts a program of this folder, from the sources as from the build. */
export function startBeside(name: string, options: Parameters<typeof fork>[2], parameters: string[] = []) {
  const kind = extname(import.meta.filename);
  const loader = () => pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href;
  // Other programs need the memory of an office computer more than an import needs its last seconds.
  const thrifty = ['--optimize-for-size', '--max-semi-space-size=16'];
  const execArgv = kind === '.ts' ? [...thrifty, '--import', loader()] : thrifty;
  return fork(join(import.meta.dirname, name + kind), parameters, { execArgv, ...options });
}

function sizeOf(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.size ?? 0;
}
