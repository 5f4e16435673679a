import { inDesktopShell } from '../api/desktop.ts';

/** The most that the server takes in one file. */
export const sizeLimit = inDesktopShell()
  ? { bytes: 2048 * 1024 ** 2, label: '2 GB' }
  : { bytes: 100 * 1024 ** 2, label: '100 MB' };
