import { counted } from '../../../contract/counts.ts';
import { createHash } from 'node:crypto';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { databaseTime } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { getFirmaByCui, getMeta, NEGATIVE_STATE_CODES } from '../registries/onrcDb.ts';
import {
  mailNewsLater,
  partnersOfActiveUsers,
  tellChanges,
  type Notice,
  type WatchedPartner,
} from './partnerNews.ts';
import { buildAlerta } from './standing.ts';

/** What the trade register holds of a company, as far as it is watched. Texts are cut to their columns. */
export interface OnrcSnapshot {
  stare_cod: number | null;
  stare_denumire: string;
  cod_inmatriculare: string | null;
  sediu: string | null;
  admini_hash: string;
}

const onrcNotice: Notice = {
  tag: 'ONRC',
  type: 'onrc_alert',
  title: 'Alertă ONRC',
  message: (partners) =>
    `Modificări ONRC pentru ${counted(partners, 'partener monitorizat', 'parteneri monitorizați')}.`,
  compared: ['onrc_stare_cod', 'onrc_sediu', 'onrc_admini_hash'],
};

/**
 * For after a load of the trade register, which changes with nothing else. `changed` counts partners with news. Whoever
 * asks while a check is running gets what that one finds, or both would tell it.
 */
export function checkOnrcPartnerEvents(): Promise<{ checked: number; changed: number }> {
  running ??= compareAll().finally(() => (running = null));
  return running;
}

/**
 * The same once for each register that was loaded, also for one that somebody loaded by hand. Null when there is no
 * new one.
 */
export async function checkNewRegister(): Promise<{ checked: number; changed: number } | null> {
  if (!settings.onrc.configured) return null;
  const meta = await getMeta();
  if (!meta) return null;
  const loaded = `${meta.data_export} ${meta.imported_at}`;
  const db = getDatabase();
  const noted = await db.get<{ value: string }>('SELECT value FROM setari WHERE `key` = ?', [lastCompared]);
  if (noted?.value === loaded) return null;
  const outcome = await checkOnrcPartnerEvents();
  // Only now: a check that was cut off is made again.
  const { changes } = await db.run('UPDATE setari SET value = ? WHERE `key` = ?', [loaded, lastCompared]);
  if (changes === 0) {
    await db.run('INSERT INTO setari (`key`, value, description) VALUES (?, ?, ?)', [
      lastCompared,
      loaded,
      'Registrul comerțului cu care au fost comparați ultima dată partenerii monitorizați',
    ]);
  }
  return outcome;
}

const lastCompared = 'onrc_ultimul_comparat';

let running: ReturnType<typeof compareAll> | null = null;

async function compareAll(): Promise<{ checked: number; changed: number }> {
  console.log('[ONRC] Verificare evenimente ONRC pentru parteneri monitorizați...');
  const partners = await partnersOfActiveUsers();
  // Fails here, once, when the register is away.
  if (partners.length > 0) await getMeta();
  const cache = new Map<number, OnrcSnapshot | null>();
  const changed = await tellChanges(partners, onrcNotice, async (partner) => {
    const now = await getOnrcSnapshot(partner.cui, cache);
    if (!now) return null;
    const onrc_alerta = isNegative(now.stare_cod) ? `Stare ONRC: ${now.stare_denumire}`.slice(0, 200) : null;
    const values = {
      onrc_stare_cod: now.stare_cod,
      onrc_cod_inmatriculare: now.cod_inmatriculare,
      onrc_sediu: now.sediu,
      onrc_admini_hash: now.admini_hash,
      onrc_alerta,
      onrc_last_check: databaseTime(),
      alerta: buildAlerta(partner, onrc_alerta),
    };
    return { values, changes: eventsBetween(partner, now) };
  });
  mailNewsLater();
  console.log(`[ONRC] Verificare completă: ${partners.length} parteneri, ${changed} cu modificări.`);
  return { checked: partners.length, changed };
}

/** Null when the register has no such company or cannot be asked; each company is asked about once in a run. */
export async function getOnrcSnapshot(
  cui: string,
  cache: Map<number, OnrcSnapshot | null>,
): Promise<OnrcSnapshot | null> {
  const known = cache.get(Number(cui));
  if (known !== undefined) return known;
  const snapshot = await readSnapshot(cui).catch((error: unknown) => {
    console.error(`[ONRC] ${cui}:`, messageOf(error));
    return null;
  });
  cache.set(Number(cui), snapshot);
  return snapshot;
}

async function readSnapshot(cui: string): Promise<OnrcSnapshot | null> {
  // The register writes codes without zeros before them.
  const firm = await getFirmaByCui(Number(cui));
  if (!firm) return null;
  const { cod_inmatriculare, adresa_completa } = firm.current;
  // A firm that trades on while insolvent is active by its headline.
  const negative = firm.stari.find(({ cod }) => isNegative(cod));
  const stare_cod = negative?.cod ?? firm.current.stare_cod;
  const stare_denumire = negative?.denumire ?? firm.current.stare_denumire;
  const names = firm.reprezentanti_legali
    .map(({ persoana_imputernicita: name }) => (name ?? '').trim().toLowerCase())
    .filter(Boolean)
    .sort();
  return {
    stare_cod: stare_cod ?? null,
    stare_denumire: stare_denumire || (stare_cod ? `cod ${stare_cod}` : '-'),
    cod_inmatriculare: cod_inmatriculare?.slice(0, 40) || null,
    sediu: adresa_completa.slice(0, 500) || null,
    admini_hash: createHash('md5').update(names.join('|')).digest('hex'),
  };
}

/** What was never compared before is no event. */
function eventsBetween(before: WatchedPartner, now: OnrcSnapshot): string[] {
  const state = now.stare_denumire.slice(0, 70);
  const [was, is] = [isNegative(before.onrc_stare_cod), isNegative(now.stare_cod)];
  const events: string[] = [];
  if (before.onrc_stare_cod !== null) {
    if (!was && is) events.push(`Stare ONRC negativă: ${state}`);
    else if (was && !is) events.push(`Stare ONRC revenită la normal: ${state}`);
    else if (was && before.onrc_stare_cod !== now.stare_cod) events.push(`Stare ONRC modificată: ${state}`);
  }
  if (before.onrc_sediu && now.sediu && before.onrc_sediu !== now.sediu) {
    events.push('Sediu social schimbat la ONRC');
  }
  if (before.onrc_admini_hash && before.onrc_admini_hash !== now.admini_hash) {
    events.push('Administrator/reprezentant legal schimbat la ONRC');
  }
  return events;
}

function isNegative(state: number | null): boolean {
  return state !== null && NEGATIVE_STATE_CODES.includes(state);
}
