/*
 * Searches the folders of the PATH for an installed browser, and throws when there is none.
 */
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

export function chromiumPath(): string {
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'chrome.exe'];
  const folders = (process.env.PATH ?? '').split(delimiter);
  // Folder order goes before name order: an earlier folder wins whichever name it holds.
  const found = folders.flatMap((folder) => names.map((name) => join(folder, name))).find(existsSync);
  if (!found) throw new Error(`A browser is needed, one of these on the PATH: ${names.join(', ')}`);
  return found;
}
