import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { appFolder } from '../../server/config/folders.ts';

/** A job as an operator runs it, on the test's database: what it has said so far, and how it ends. */
export const startJobProcess = (name: string, settings?: NodeJS.ProcessEnv) =>
  startScript('job.ts', [name], settings);

/** The same for any script. */
export function startScript(script: string, options: string[] = [], settings: NodeJS.ProcessEnv = {}) {
  const program = ['--import', 'tsx', join(appFolder, 'server/scripts', script), ...options];
  const job = spawn(process.execPath, program, {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: { ...process.env, ...settings },
  });
  let text = '';
  for (const stream of [job.stdout, job.stderr]) stream.on('data', (piece) => (text += String(piece)));
  const ended = once(job, 'close').then(([code]) => ({ code: code as number | null, text }));
  return { said: () => text, ended };
}
