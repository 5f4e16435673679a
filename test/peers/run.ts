import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { config as addEnvironmentFile } from 'dotenv';
import { startAiProviders } from './aiProviders.ts';
import { startAnaf } from './anaf.ts';
import { startCourts } from './courts.ts';
import { startEfactura } from './efactura.ts';
import { startEmag } from './emag.ts';
import { startEuRegistries } from './euRegistries.ts';
import { furnitureMakers, startOpenData } from './openData.ts';
import { startMaps } from './maps.ts';
import { startGazette } from './gazette.ts';
import { startVies } from './vies.ts';
import { firms } from '../fixtures/firms.ts';
import { messageOf } from '../../server/utils/errors.ts';
import { startTradeRegister } from '../setup/tradeRegister.ts';

// npm run peers                   every stand-in, until it is stopped
// npm run peers -- npm start      the same beside a command that asks them
//
// With --statements before the command its database first gets the statements that companies have published.

/** Each on a port of its own, and the settings that point a server at it. */
const standIns = [
  {
    port: 4101,
    settings: ['ANAF_BASE_URL'],
    start: (port: number) => startAnaf([...firms, ...furnitureMakers], port),
  },
  { port: 4102, settings: ['VIES_BASE_URL'], start: (port: number) => startVies(undefined, port) },
  {
    port: 4103,
    settings: ['FR_REGISTRY_BASE_URL', 'COMPANIES_HOUSE_BASE_URL', 'GLEIF_BASE_URL'],
    start: (port: number) => startEuRegistries(undefined, port),
  },
  {
    port: 4106,
    settings: ['JUST_BASE_URL', 'ICCJ_BASE_URL'],
    start: (port: number) => startCourts(undefined, port),
  },
  { port: 4105, settings: ['MO_BASE_URL'], start: (port: number) => startGazette(undefined, port) },
  { port: 4104, settings: ['OPENDATA_BASE_URL'], start: (port: number) => startOpenData(undefined, port) },
  {
    port: 4107,
    settings: ['EMAG_BASE_URL_RO', 'EMAG_BASE_URL_BG', 'EMAG_BASE_URL_HU', 'EMAG_BASE_URL_PL'],
    start: (port: number) => startEmag(undefined, port),
  },
  {
    port: 4109,
    settings: ['EFACTURA_LOGIN_BASE_URL', 'EFACTURA_API_BASE_URL'],
    start: (port: number) => startEfactura(undefined, port),
  },
  {
    port: 4110,
    settings: [
      ...['ANTHROPIC_BASE_URL', 'OPENAI_BASE_URL', 'GLM_BASE_URL', 'MINIMAX_BASE_URL'],
      ...['DEEPSEEK_BASE_URL', 'GEMINI_BASE_URL'],
    ],
    start: startAiProviders,
  },
  { port: 4108, settings: ['MAP_TILES_URL', 'GEOCODING_URL', 'WEB_MAP_URL'], start: startMaps },
];

const withStatements = process.argv[2] === '--statements';
const [command, ...parameters] = process.argv.slice(withStatements ? 3 : 2);
// A setting that somebody has made stays as it is.
if (command) addEnvironmentFile({ quiet: true });
const { PORT = '3000', CLIENT_ADDRESS = `http://localhost:${PORT}` } = process.env;
const addresses: Record<string, string> = {
  COMPANIES_HOUSE_API_KEY: 'any',
  ANTHROPIC_API_KEY: 'any',
  EFACTURA_CLIENT_ID: 'any',
  EFACTURA_CLIENT_SECRET: 'any',
  // Where the browser has the application open.
  EFACTURA_REDIRECT_URI: `${CLIENT_ADDRESS}/api/public/efactura/callback`,
};
for (const { port, settings, start } of standIns) {
  // Beside a command any free port will do, so that two of them can run at once.
  const { url } = await start(command ? 0 : port);
  for (const setting of settings) addresses[setting] = url;
}

// Whoever stops this while it still starts waits for that: the register's database would go on alone.
let isStopped = false;
const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const;
for (const signal of signals) process.on(signal, () => (isStopped = true));

// The trade register is a real one, where MariaDB is installed.
const register = process.env.ONRC_DB_HOST
  ? null
  : await startTradeRegister().catch(async (error: unknown) => {
      // What a stop makes fail is known before the stop itself, which the next turn but one tells.
      await nextTurn();
      await nextTurn();
      if (!isStopped)
        console.warn('Fără registrul comerțului, care cere MariaDB:', messageOf(error).split('\n')[0]);
      return null;
    });
if (register) {
  const place = { ONRC_DB_HOST: '127.0.0.1', ONRC_DB_PORT: String(register.port), ONRC_DB_USER: 'root' };
  Object.assign(addresses, place);
}
async function end(code: number): Promise<never> {
  await register?.close();
  process.exit(code);
}
if (isStopped) await end(0);

if (command) {
  const options = { stdio: 'inherit', env: { ...addresses, ...process.env } } as const;
  // Those of the real portal are the whole country's.
  if (withStatements && !process.env.OPENDATA_BASE_URL) {
    const loader = join(import.meta.dirname, 'publishedStatements.ts');
    await once(spawn(process.execPath, [...process.execArgv, loader], options), 'exit');
    if (isStopped) await end(0);
  }
  const child = spawn(command, parameters, options);
  for (const signal of signals) process.on(signal, () => child.kill(signal));
  child.once('exit', (code) => void end(code ?? 1));
} else {
  for (const signal of signals) process.once(signal, () => void end(0));
  console.log(
    'Serviciile externe au înlocuitori pe acest calculator. Pentru un server care să îi întrebe:\n',
  );
  for (const [setting, value] of Object.entries(addresses)) console.log(`${setting}=${value}`);
}
