import { createRequire } from 'node:module';

/** Whether the process was started with this file, be it through a link such as "current" or by its folder. */
export function isMainProgram(file: string): boolean {
  const started = process.argv[1];
  if (started === undefined) return false;
  try {
    return createRequire(file).resolve(started) === file;
  } catch {
    // No file was started, as with `node --eval`.
    return false;
  }
}
