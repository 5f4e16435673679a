// npm run manual          takes the pictures of the user manual anew, and looks for every label that it quotes
// npm run manual -- 3 5   those of these chapters
//
// The built application runs on an empty SQLite file beside the stand-ins, at a fixed time; see test/manual/.
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build, home, installPackages, start } from './workshop.mjs';

installPackages();
build(['brand', 'client']);
const folder = mkdtempSync(join(tmpdir(), 'corvanta-manual-'));
const port = await freePort();
const clock = pathToFileURL(join(home, 'test', 'manual', 'clock.mjs'));
const tsx = join(home, 'node_modules', 'tsx', 'dist', 'cli.mjs');
const inProject = (path) => join(home, 'test', path);
const child = start(
  'node',
  [
    ...[tsx, inProject('peers/run.ts'), '--statements'],
    ...['node', tsx, inProject('manual/run.ts'), ...process.argv.slice(2)],
  ],
  {
    // Away from the developer's own `.env`.
    cwd: folder,
    env: {
      ...process.env,
      PORT: String(port),
      DB_TYPE: 'sqlite',
      DB_PATH: join(folder, 'manual.db'),
      UPLOADS_DIR: join(folder, 'uploads'),
      JWT_SECRET: 'only for the pictures of the manual',
      APP_URL: `http://localhost:${port}`,
      OUTSIDE_TIME_SCALE: '0.1',
      NODE_OPTIONS: `--import=${clock}`,
    },
  },
);
process.once('SIGINT', () => child.kill());
child.once('exit', (code) => {
  rmSync(folder, { recursive: true, force: true });
  process.exit(code ?? 1);
});

/** Below those that the system deals out: the stand-ins, which start first, could get it otherwise. */
function freePort() {
  return new Promise((resolve) => {
    const server = createServer();
    const listen = () => server.listen(20_000 + Math.floor(10_000 * Math.random()));
    server.on('error', listen);
    server.on('listening', () => {
      const { port } = server.address();
      server.close(() => resolve(port));
    });
    listen();
  });
}
