// The server and the client, each reloading on its own changes; services outside have stand-ins.
import { build, installPackages, start, writeFirstSettings } from './workshop.mjs';

installPackages();
build(['brand']);
writeFirstSettings();
const processes = [
  start(
    'node',
    [
      // tsx's own program would end the stand-ins before they have stopped their database.
      '--import',
      'tsx',
      'test/peers/run.ts',
      '--statements',
      'node',
      'node_modules/tsx/dist/cli.mjs',
      'watch',
      '--clear-screen=false',
      'server/scripts/start.ts',
    ],
    { env: { ...process.env, CLIENT_ADDRESS: 'http://localhost:5173' } },
  ),
  start('node', ['node_modules/vite/bin/vite.js', 'client']),
];
const stop = () => processes.forEach((child) => child.kill());
for (const child of processes) child.once('exit', stop);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, stop);
