import { config as addEnvironmentFile } from 'dotenv';
import { join } from 'node:path';
import { leadingWholeNumber } from '../utils/numbers.ts';
import { folders } from './folders.ts';
import { outsideServices, type Place } from './outsideServices.ts';

// Variables that are already set win over the file in the working folder.
addEnvironmentFile({ quiet: true });

// "Today", days left and period ends are Romanian calendar dates wherever the server stands.
process.env.TZ = 'Europe/Bucharest';

/** The settings of one process, read from the environment once. */
export const settings = readSettings(process.env);

function readSettings(env: NodeJS.ProcessEnv) {
  const desktop = env.DESKTOP_MODE === '1';
  const webServiceUrl = baseAddress(env.WEB_SERVICE_URL) || 'https://corvanta.ro';
  return {
    port: env.PORT || '3000',
    desktop,
    /** What the window of a desktop program is known by: whoever else shares the computer is refused. */
    windowKey: env.WINDOW_KEY || null,
    uploadsDir: env.UPLOADS_DIR || folders.uploads,
    /** The e-Factura archive lies below it. */
    archiveRoot: env.UPLOADS_DIR || env.UPLOAD_DIR || folders.uploads,
    /** Set only when the environment names the folder; the desktop start creates just this one. */
    uploadsDirNamed: env.UPLOADS_DIR || null,
    /** The official form of the balance sheet; without it a stand-in holds the data. */
    bilantTemplate: env.BILANT_TEMPLATE || null,
    db: {
      type: (env.DB_TYPE ?? 'mysql') === 'mysql' ? ('mysql' as const) : ('sqlite' as const),
      host: env.DB_HOST || 'localhost',
      port: leadingWholeNumber(env.DB_PORT) ?? 3306,
      /** As written, for the log. */
      portText: env.DB_PORT || '3306',
      user: env.DB_USER || 'root',
      password: env.DB_PASS ?? '',
      name: env.DB_NAME || 'kelvaro',
      path: env.DB_PATH || join(folders.database, 'kelvaro.db'),
    },
    /** The trade register's own database. */
    onrc: {
      configured: Boolean(env.ONRC_DB_HOST || env.ONRC_DB_PASS),
      host: env.ONRC_DB_HOST || 'localhost',
      port: leadingWholeNumber(env.ONRC_DB_PORT) ?? 3306,
      portText: env.ONRC_DB_PORT || '3306',
      user: env.ONRC_DB_USER || 'corvanta_onrc',
      password: env.ONRC_DB_PASS ?? '',
      name: env.ONRC_DB_NAME || 'corvanta_onrc',
      /** A web service that looks lists of firms up in its register. */
      remoteUrl: baseAddress(env.ONRC_REMOTE_URL) || (desktop ? webServiceUrl : null),
      /** The folder of the monthly data sets, and who loads them how. */
      dataBase: env.ONRC_DATA_BASE || '/root/onrc-data',
      script: env.ONRC_SCRIPT || '/root/onrc/import-onrc.sh',
      loadPassword: env.ONRC_MYSQL_PASS ?? env.MYSQL_ROOT_PASS ?? null,
    },
    /** How the mirror of the tax authority is filled at night; each run may say otherwise. */
    anafSync: {
      /** Whether the clock may start it at all; when it does, administrators say in the application. */
      scheduled: env.ANAF_SYNC_ENABLED !== '0',
      batchSize: leadingWholeNumber(env.ANAF_SYNC_BATCH) ?? 100,
      delayMs: leadingWholeNumber(env.ANAF_SYNC_DELAY_MS) ?? 1100,
      /** Above what fits into a night, so that the time decides. */
      maxBatches: leadingWholeNumber(env.ANAF_SYNC_MAX_BATCHES) ?? 32_000,
      maxMinutes: leadingWholeNumber(env.ANAF_SYNC_MAX_MINUTES) ?? 540,
      refreshDays: leadingWholeNumber(env.ANAF_SYNC_REFRESH_DAYS) ?? 7,
    },
    jwtSecret: env.JWT_SECRET || null,
    smtp: {
      host: env.SMTP_HOST || null,
      port: leadingWholeNumber(env.SMTP_PORT) ?? 587,
      user: env.SMTP_USER || null,
      pass: env.SMTP_PASS || null,
      from: env.SMTP_FROM || null,
    },
    secretsKey: env.SMTP_ENC_KEY || env.JWT_SECRET || null,
    /** The keys without a value of their own: what they protect hangs on the secret that signs tokens. */
    keysOfJwtSecret: ['SMTP_ENC_KEY', 'EFACTURA_ENC_KEY'].filter((name) => !env[name]),
    supportEmail: env.SUPPORT_EMAIL || 'suport@corvanta.ro',
    appUrl: baseAddress(env.APP_URL),
    /** Base of the links around e-invoices. */
    appBaseUrl: baseAddress(env.APP_BASE_URL || env.APP_URL),
    publicBaseUrl: baseAddress(env.PUBLIC_BASE_URL),
    /** What one file may hold that a program sends. */
    maxFileSize: leadingWholeNumber(env.MAX_FILE_SIZE) ?? 100 * 1024 ** 2,
    watchLocal: env.WATCH_LOCAL === '1',
    efacturaBetaEmails: env.EFACTURA_BETA_EMAILS ?? '*',
    /** What the tax authority gave the operator; a desktop installation gets the first three while it runs. */
    efactura: {
      clientId: env.EFACTURA_CLIENT_ID || null,
      clientSecret: env.EFACTURA_CLIENT_SECRET || null,
      redirectUri: env.EFACTURA_REDIRECT_URI || null,
      environment: env.EFACTURA_ENV === 'test' ? 'test' : 'prod',
      tokenKey: env.EFACTURA_ENC_KEY || env.JWT_SECRET || null,
    },
    /** An address of its own, where the proxy asks for a certificate; known by what the proxy adds. */
    whoami: {
      url: baseAddress(env.WHOAMI_PUBLIC_URL),
      proxySecret: env.WHOAMI_PROXY_SECRET || null,
    },
    /** The public web service that the desktop setting signs in at; a stand-in in tests. */
    webServiceUrl,
    /** What the eQuillon portal and the caller of the private API are known by; without its key each is closed. */
    equillonApiKey: env.EQUILLON_API_KEY || null,
    privateApiKey: env.PRIVATE_API_KEY || null,
    /** The operator's own, for users who have none with these two; each user gets only so many answers with them. */
    aiKeys: { anthropic: env.ANTHROPIC_API_KEY || null, openai: env.OPENAI_API_KEY || null },
    /** Free of charge; without it no company of the United Kingdom is looked up. */
    companiesHouseKey: env.COMPANIES_HOUSE_API_KEY || null,
    /** Stands in a corner of every map, as HTML. */
    mapAttribution:
      env.MAP_ATTRIBUTION ?? '© <a href="https://www.openstreetmap.org/copyright">OpenStreetMap</a>',
    /** The address of every other service outside. An empty one is not asked: "neconfigurat". */
    outside: {
      /** Multiplies all pauses of calls to the outside, so that tests need not wait. */
      timeScale: Number(env.OUTSIDE_TIME_SCALE) || 1,
      /** The same for their time-outs. */
      timeoutScale: Number(env.OUTSIDE_TIMEOUT_SCALE || env.OUTSIDE_TIME_SCALE) || 1,
      ...addressesOf(env),
    },
  };
}

function addressesOf(env: NodeJS.ProcessEnv) {
  const addresses = Object.entries<Place>(outsideServices).map(([name, { setting, usual }]) => [
    name,
    baseAddress(env[setting] ?? usual),
  ]);
  return Object.fromEntries(addresses) as Record<keyof typeof outsideServices, string>;
}

/** The value of a setting that a feature cannot work without. */
export function required(value: string | null, name: string): string {
  if (value === null || value === '') throw new Error(`Setarea ${name} lipsește din configurare`);
  return value;
}

/** Paths are joined to it, so a slash at its end would stand twice in every link. */
function baseAddress(text: string | undefined): string {
  return text?.replace(/\/+$/, '') ?? '';
}
