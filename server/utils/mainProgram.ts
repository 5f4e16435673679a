import { existsSync, realpathSync } from 'node:fs';

/** Whether the process was started with this file, be it through a link such as "current". */
export function isMainProgram(file: string): boolean {
  const started = process.argv[1];
  return started !== undefined && existsSync(started) && realpathSync(started) === file;
}
