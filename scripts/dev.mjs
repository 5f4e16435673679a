// The server and the client, each reloading on its own changes; services outside have stand-ins.
import { build, installPackages, start, writeFirstSettings } from './workshop.mjs';

installPackages();
build(['brand']);
writeFirstSettings();
const processes = [
  start(
    'node',
    [
      'node_modules/tsx/dist/cli.mjs',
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
process.once('SIGINT', stop);
