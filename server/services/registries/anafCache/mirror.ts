import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { AnafAnswer, AnafEntry } from '../../../../contract/anaf.ts';
import { typedCui } from '../../../../contract/companyCodes.ts';
import { appFolder } from '../../../config/folders.ts';
import type { Database, Value } from '../../../config/database.ts';
import { settings } from '../../../config/settings.ts';
import { databaseTime } from '../../../utils/clock.ts';
import { placeholders, slicesOf } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { getOnrcPool } from '../onrcDb.ts';

/*
 * A mirror of the tax authority's VAT payers, beside the trade register: it answers while the service is
 * down. Every live answer is kept here, and a synchronisation walks the register's codes at night.
 */

/** Where there is no trade register of one's own, there is no mirror either. */
export function hasMirror(): boolean {
  return settings.onrc.configured && !settings.desktop && !settings.onrc.remoteUrl;
}

let made: Promise<void> | null = null;

/** Makes sure of the mirror's tables and answers the handle to them. */
export async function ensureAnafTables(): Promise<Database> {
  if (settings.desktop || settings.onrc.remoteUrl) {
    throw new Error('Cache ANAF indisponibil în aplicația desktop');
  }
  const db = getOnrcPool();
  made ??= makeTables(db);
  try {
    await made;
  } catch (error) {
    made = null;
    throw error;
  }
  return db;
}

async function makeTables(db: Database): Promise<void> {
  try {
    await db.exec(readFileSync(join(appFolder, 'server', 'onrc', 'anaf-cache-schema.sql'), 'utf8'));
  } catch {
    // Whoever may not make tables is refused even where they exist: only a missing one is a failure.
    await db.get('SELECT cui FROM anaf_companii LIMIT 1');
  }
}

/** The columns that an entry fills, after the code and before what is told of the question itself. */
const mirrored: [column: string, read: (entry: AnafEntry) => Value][] = [
  ['denumire', ({ date_generale: firm }) => text(firm?.denumire, 255)],
  ['adresa', ({ date_generale: firm }) => text(firm?.adresa, 500)],
  ['nr_reg_com', ({ date_generale: firm }) => text(firm?.nrRegCom, 60)],
  ['telefon', ({ date_generale: firm }) => text(firm?.telefon, 60)],
  ['cod_postal', ({ date_generale: firm }) => text(firm?.codPostal, 20)],
  ['forma_juridica', ({ date_generale: firm }) => text(firm?.forma_juridica, 150)],
  [
    'judet',
    ({ adresa_sediu_social: seat, adresa_domiciliu_fiscal: domicile }) =>
      text(seat?.sdenumire_Judet, 120) ?? text(domicile?.ddenumire_Judet, 120),
  ],
  [
    'localitate',
    ({ adresa_sediu_social: seat, adresa_domiciliu_fiscal: domicile }) =>
      text(seat?.sdenumire_Localitate, 200) ?? text(domicile?.ddenumire_Localitate, 200),
  ],
  ['stare_inregistrare', ({ date_generale: firm }) => text(firm?.stare_inregistrare, 160)],
  ['scp_tva', ({ inregistrare_scop_Tva: vat }) => flag(vat?.scpTVA)],
  ['data_inceput_tva', ({ inregistrare_scop_Tva: vat }) => date(vat?.perioade_TVA?.[0]?.data_inceput_ScpTVA)],
  ['data_sfarsit_tva', ({ inregistrare_scop_Tva: vat }) => date(vat?.perioade_TVA?.[0]?.data_sfarsit_ScpTVA)],
  ['status_tva_incasare', ({ inregistrare_RTVAI: vat }) => flag(vat?.statusTvaIncasare)],
  ['data_inceput_tva_inc', ({ inregistrare_RTVAI: vat }) => date(vat?.dataInceputTvaInc)],
  ['data_sfarsit_tva_inc', ({ inregistrare_RTVAI: vat }) => date(vat?.dataSfarsitTvaInc)],
  ['status_inactiv', ({ stare_inactiv: inactivity }) => flag(inactivity?.statusInactivi)],
  ['data_inactivare', ({ stare_inactiv: inactivity }) => date(inactivity?.dataInactivare)],
  ['data_reactivare', ({ stare_inactiv: inactivity }) => date(inactivity?.dataReactivare)],
  ['status_split_tva', ({ inregistrare_SplitTVA: split }) => flag(split?.statusSplitTVA)],
  ['status_ro_e_factura', ({ date_generale: firm }) => text(firm?.statusRO_e_Factura, 40)],
  [
    'cifra_afaceri',
    ({ date_generale: firm }) => whole(firm?.cifra_de_afaceri ?? firm?.cifraDeAfaceriDeclarata),
  ],
];
const columns = [
  'cui',
  ...mirrored.map(([column]) => column),
  'found',
  'raw_json',
  'data_interogare',
  'synced_at',
];

/**
 * Old books are checked as of their own period: that a company paid no VAT then must not stand for today. What is
 * asked as of these days always counts, also after a period that has not ended yet.
 */
const isNewer = `data_interogare IS NULL
  OR VALUES(data_interogare) >= LEAST(data_interogare, CURRENT_DATE - INTERVAL 1 DAY)`;

/** Keeps what the service answered about these codes; of one that it left out, what was known stays. */
export async function upsertBatch(
  batchCuis: readonly (string | number)[],
  answer: AnafAnswer,
  dataInterogare: string,
): Promise<{ found: number; notFound: number }> {
  const db = await ensureAnafTables();
  const entries = new Map(answer.found.map((entry) => [Number(entry.date_generale?.cui), entry]));
  const now = databaseTime();
  const missing = new Set(answer._missing?.map(Number));
  const answered = canonicalCodes(batchCuis).filter((cui) => !missing.has(cui));
  const rows = answered.map((cui): Value[] => {
    const entry = entries.get(cui);
    const fields = mirrored.map(([, read]) => read(entry ?? {}));
    return [cui, ...fields, entry ? 1 : 0, entry ? JSON.stringify(entry) : null, dataInterogare, now];
  });
  for (const slice of slicesOf(rows, 500)) {
    const changes = columns
      .slice(1)
      .map((column) => `${column} = IF(${isNewer}, VALUES(${column}), ${column})`);
    await db.run(
      `INSERT INTO anaf_companii (${columns.join(', ')})
       VALUES ${slice.map((row) => `(${placeholders(row)})`).join(', ')}
       ON DUPLICATE KEY UPDATE ${changes.join(', ')}`,
      slice.flat(),
    );
  }
  const found = rows.filter(([cui]) => entries.has(Number(cui))).length;
  return { found, notFound: rows.length - found };
}

/** The service's last known answers; codes that nobody has asked about yet are `_missing`. */
export async function getCached(
  cuiList: readonly (string | number)[],
): Promise<AnafAnswer & Required<Pick<AnafAnswer, '_source' | '_days' | '_missing'>>> {
  const db = await ensureAnafTables();
  const answer = {
    found: [] as AnafEntry[],
    notFound: [] as number[],
    _source: 'cache' as const,
    _days: {} as Record<string, string>,
    _missing: [] as string[],
  };
  for await (const slice of slicesInTurns(canonicalCodes(cuiList))) {
    const rows = await db.all<{ cui: number; found: number; raw_json: string | null; day: string | null }>(
      `SELECT cui, found, raw_json, COALESCE(data_interogare, DATE(synced_at), DATE(updated_at)) AS day FROM anaf_companii WHERE cui IN (${placeholders(slice)})`,
      slice,
    );
    const known = new Map(rows.map((row) => [row.cui, row]));
    for (const cui of slice) {
      const row = known.get(cui);
      const entry = row?.raw_json ? parsed(row.raw_json) : null;
      if (row?.found && entry) answer.found.push(entry);
      else if (row && !row.raw_json) answer.notFound.push(cui);
      else answer._missing.push(String(cui));
      if (row?.day) answer._days[cui] = row.day;
    }
  }
  return answer;
}

/** Each code once, as a number; whatever cannot be one is left out. */
function canonicalCodes(codes: readonly (string | number)[]): number[] {
  return [...new Set(codes.map((code) => Number(typedCui(String(code)))))].filter((code) => code > 0);
}

function parsed(json: string): AnafEntry | null {
  try {
    return JSON.parse(json) as AnafEntry;
  } catch {
    return null;
  }
}

function text(value: unknown, length: number): string | null {
  const isGiven = typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean';
  return (isGiven && String(value).slice(0, length)) || null;
}

function flag(value: unknown): 0 | 1 {
  return value === true || value === 1 || value === '1' ? 1 : 0;
}

/** A day that the calendar lacks would make the database refuse the whole batch. */
function date(value: string | undefined): string | null {
  const day = (value ?? '').slice(0, 10);
  const time = /^\d{4}-\d\d-\d\d$/.test(day) ? Date.parse(day) : Number.NaN;
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(day) ? day : null;
}

function whole(value: string | number | undefined): number | null {
  const digits = typeof value === 'number' ? String(Math.trunc(value)) : (value ?? '').replace(/\D/g, '');
  return digits === '' || !Number.isSafeInteger(Number(digits)) ? null : Number(digits);
}
