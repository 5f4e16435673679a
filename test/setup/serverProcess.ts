import { spawn, type ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { appFolder } from '../../server/config/folders.ts';

/**
 * The real program in a process of its own, on the test's database, to be killed; with its address. `onText` hears what
 * it says until it listens.
 */
export async function startServerProcess(
  onText?: (text: string) => void,
): Promise<{ server: ChildProcess; base: string }> {
  const server = spawn(process.execPath, ['--import', 'tsx', join(appFolder, 'server/index.ts')], {
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let complaints = '';
  server.stderr.on('data', (text) => {
    complaints += String(text);
    process.stderr.write(text as Buffer);
  });
  const base = await new Promise<string>((resolve, reject) => {
    server.stdout.on('data', (text) => {
      onText?.(String(text));
      const address = /http:\/\/localhost:\d+/.exec(String(text));
      if (address) resolve(address[0]);
    });
    server.once('close', () => reject(new Error(`The server ended: ${complaints}`)));
  });
  return { server, base };
}
