/*
 * Finds a browser by building the platform's list of candidate paths and taking the first that
 * exists, so the order of each list is the order of preference. Platforms without a list of their
 * own search `PATH`.
 */
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

export function installedBrowser(): string {
  const { env, platform } = process;
  const found = (places[platform] ?? onPath)(env).find((path) => existsSync(path));
  if (!found) {
    throw new Error(
      'Corvanta are nevoie de Microsoft Edge, Google Chrome sau Chromium. Instalați unul dintre ele, apoi porniți din nou programul.',
    );
  }
  return found;
}

const places: Partial<Record<NodeJS.Platform, (env: NodeJS.ProcessEnv) => string[]>> = {
  win32: (env) => {
    // `join` throws on undefined, so unset variables are dropped first.
    const roots = [env['ProgramFiles(x86)'], env.ProgramFiles, env.LOCALAPPDATA].filter(
      (root) => root !== undefined,
    );
    const programs = [
      'Microsoft/Edge/Application/msedge',
      'Google/Chrome/Application/chrome',
      'Chromium/Application/chrome',
    ];
    // All roots are tried for one program before the next: Edge under `LOCALAPPDATA` comes before
    // Chrome under `ProgramFiles`.
    return programs.flatMap((program) => roots.map((root) => join(root, `${program}.exe`)));
  },
  darwin: () =>
    ['Google Chrome', 'Microsoft Edge', 'Chromium'].map(
      (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
    ),
};

function onPath({ PATH = '' }: NodeJS.ProcessEnv): string[] {
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'microsoft-edge'];
  return names.flatMap((name) => PATH.split(delimiter).map((folder) => join(folder, name)));
}
