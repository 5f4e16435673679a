import { spawn, type ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { appFolder } from '../../server/config/folders.ts';

/**
 * The real program in a process of its own, on the test's database, to be killed; with its address. `onText` hears what
 * it says until it listens. With `endsAtWrite` it ends by itself, see there.
 */
export async function startServerProcess(
  onText?: (text: string) => void,
  { endsAtWrite }: { endsAtWrite?: number } = {},
): Promise<{ server: ChildProcess; base: string }> {
  const ending = endsAtWrite ? ['--import', join(appFolder, 'test/setup/endsAtWrite.ts')] : [];
  const program = ['--import', 'tsx', ...ending, join(appFolder, 'server/index.ts')];
  const server = spawn(process.execPath, program, {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: { ...process.env, ...(endsAtWrite && { ENDS_AT_WRITE: String(endsAtWrite) }) },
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
