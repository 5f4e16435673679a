/*
 * Finds the application's folder by walking up from this module, once at load, and derives the
 * other folders from it.
 */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** The folder that holds `server`; the same for the sources and for the build. */
export const appFolder = findAppFolder(import.meta.dirname);

export const folders = {
  landing: join(appFolder, 'landing'),
  releases: join(appFolder, 'releases'),
  client: join(appFolder, 'client', 'dist'),
  database: join(appFolder, 'database'),
  uploads: join(appFolder, 'uploads'),
  templates: join(appFolder, 'server', 'templates'),
  fonts: join(appFolder, 'server', 'fonts'),
};

function findAppFolder(start: string): string {
  let folder = start;
  // From /app/server/config it tries that folder, then /app/server, then /app; the nearest
  // package.json wins.
  while (!existsSync(join(folder, 'package.json'))) {
    const parent = dirname(folder);
    // The root is its own parent, so the search ends here.
    if (parent === folder) throw new Error(`Folderul aplicației nu a fost găsit pornind de la ${start}`);
    folder = parent;
  }
  return folder;
}
