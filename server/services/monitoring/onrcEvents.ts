import { counted } from '../../../contract/counts.ts';
import {
  isNegativeState,
  onrcStateText,
  problemOfState,
  type OnrcState,
} from '../../../contract/tradeRegister.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { databaseTime } from '../../utils/clock.ts';
import { Refusal } from '../../utils/refusal.ts';
import { getMeta } from '../registries/onrcDb.ts';
import {
  mailNewsLater,
  partnersOfActiveUsers,
  tellChanges,
  type Notice,
  type WatchedPartner,
} from './partnerNews.ts';
import {
  codesOf,
  getOnrcSnapshot,
  isHashOf,
  registerColumns,
  storedTrouble,
  troubleOf,
  wordsOf,
  type OnrcSnapshot,
} from './registerState.ts';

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
  running ??= partnersOfActiveUsers()
    .then(compare)
    .finally(() => (running = null));
  return running;
}

/**
 * The same once for each register that was loaded, also for one that somebody loaded by hand. In between, only partners
 * who were never compared are: the register was away when they came.
 */
export async function checkNewRegister(): Promise<{ checked: number; changed: number } | null> {
  if (!settings.onrc.configured) return null;
  const meta = await getMeta();
  if (!meta) return null;
  const loaded = `${meta.data_export} ${meta.imported_at} ${currentJudgement}`;
  const db = getDatabase();
  const noted = await db.get<{ value: string }>('SELECT value FROM setari WHERE `key` = ?', [lastCompared]);
  if (noted?.value === loaded) {
    const partners = await partnersOfActiveUsers();
    const waiting = partners.filter(({ onrc_last_check }) => onrc_last_check === null);
    return waiting.length > 0 ? compare(waiting) : null;
  }
  const begun = databaseTime();
  const outcome = await checkOnrcPartnerEvents();
  // Only once everybody is compared: a check that was cut off, or in which the register fell silent, is made again.
  const partners = await partnersOfActiveUsers();
  if (partners.some(({ onrc_last_check }) => (onrc_last_check ?? '') < begun)) return outcome;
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

/** Whoever changes which states are trouble raises it, and all partners are compared anew. */
const currentJudgement = 2;

let running: ReturnType<typeof compare> | null = null;

async function compare(partners: WatchedPartner[]): Promise<{ checked: number; changed: number }> {
  console.log('[ONRC] Verificare evenimente ONRC pentru parteneri monitorizați...');
  // Fails here, once, when the register is away.
  if (partners.length > 0 && !(await getMeta())) {
    throw new Refusal(503, 'Registrul comerțului nu a fost încărcat încă.');
  }
  const cache = new Map<number, OnrcSnapshot | null | undefined>();
  const changed = await tellChanges(partners, onrcNotice, async (partner) => {
    const now = await getOnrcSnapshot(partner.cui, cache);
    if (now === undefined) return null;
    return { values: registerColumns(now, partner), changes: now ? eventsBetween(partner, now) : [] };
  });
  mailNewsLater();
  console.log(`[ONRC] Verificare completă: ${partners.length} parteneri, ${changed} cu modificări.`);
  return { checked: partners.length, changed };
}

/** What was never compared before is no event, and neither is what the register leaves out. */
function eventsBetween(before: WatchedPartner, now: OnrcSnapshot): string[] {
  const change = before.onrc_stare_cod !== null && now.stari.length > 0 && changeOfState(before, now.stari);
  const events = change ? [`Stare ONRC ${change}: ${onrcStateText(now.stari).slice(0, 70)}`] : [];
  if (before.onrc_sediu && now.sediu && wordsOf(before.onrc_sediu) !== wordsOf(now.sediu)) {
    events.push('Sediu social schimbat la ONRC');
  }
  if (before.onrc_admini_hash && now.admini.length > 0 && !isHashOf(before.onrc_admini_hash, now.admini)) {
    events.push('Administrator/reprezentant legal schimbat la ONRC');
  }
  return events;
}

function changeOfState(before: WatchedPartner, stari: OnrcState[]): string | null {
  const [was, is] = [storedTrouble(before), troubleOf(stari)];
  // By its code: the stored names may have been cut before the one that decides.
  if (was && codesOf(stari).includes(before.onrc_stare_cod ?? 0)) return null;
  if (isNegativeState({ stari }) && (was === null || was === 'idle')) return 'negativă';
  if (was && problemOfState({ stari }) === null) return 'revenită la normal';
  return was || is ? 'modificată' : null;
}
