/*
 * Runs a virtual X screen for the length of a test file and points DISPLAY at it.
 */
import { spawn } from 'node:child_process';
import { afterAll, beforeAll } from 'vitest';

/** A screen that nobody sees, for programs that open windows. */
export function useDisplay(): void {
  let end = () => {};
  beforeAll(async () => {
    const screen = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1440x1000x24', '-nolisten', 'tcp'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    end = () => void screen.kill();
    // Xvfb picks a free number and writes it to descriptor 3 once it is ready; "99" becomes ":99".
    process.env.DISPLAY = await new Promise<string>((resolve, reject) => {
      screen.once('error', reject);
      screen.stdio[3]?.once('data', (number) => resolve(`:${String(number).trim()}`));
    });
  });
  afterAll(() => end());
}
