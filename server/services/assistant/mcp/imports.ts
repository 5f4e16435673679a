import { isDate } from '../../../../contract/calendar.ts';
import { firmCode } from '../../../../contract/companyCodes.ts';
import { kindNames, kindOf, lackOf, type Need } from '../../../../contract/fileContents.ts';
import { importUnderWay, type ImportRow } from '../../../../contract/imports.ts';
import { getDatabase } from '../../../config/database.ts';
import { sumOf } from '../../../utils/money.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import {
  importAsPeriod,
  isChecked,
  latestPeriod,
  monthsOf,
  periodOfImport,
  periodsBetween,
  periodsOf,
  periodWith,
  type FirmPeriod,
} from '../../books/index.ts';
import { findImport, isKept, isStored, wholeImport } from '../../books/record.ts';
import { requireFirm, type Caller } from './caller.ts';
import { listed, omittedOf } from './values.ts';

/** What a tool is told to read: of a firm one import, one month ("YYYY-MM"), or neither. */
export interface Wanted {
  cui: string;
  import_id?: number | undefined;
  luna?: string | undefined;
}

/** Whether more than the firm was said. */
export const isNamed = ({ import_id, luna }: Wanted) => import_id !== undefined || luna !== undefined;

interface Options {
  /** Refuses while the first checks run. */
  checked?: boolean;
  missing?: string;
  /** Refuses files that cannot answer, with the reason. */
  needs?: Need;
}

export const unknownFirm = 'Firma nu există pentru acest utilizator.';
const unknown = 'Firma sau declarația nu există pentru acest utilizator.';

/**
 * What a tool reads: the period of the import or of the month that is named, else the firm's latest, always with all
 * segments of its file.
 */
export async function rezolvaImport(
  caller: Caller,
  wanted: Wanted,
  { checked = false, missing = unknown, needs }: Options = {},
): Promise<FirmPeriod> {
  const { import_id } = wanted;
  const period =
    import_id === undefined
      ? await periodOfFirm(caller, wanted, missing)
      : await namedPeriod(caller, import_id, wanted, missing);
  for (const { id } of period.imports) await wholeImport(id, { checked, needs });
  return period;
}

async function namedPeriod(caller: Caller, importId: number, { cui, luna }: Wanted, missing: string) {
  const named = await findImport(importId);
  if (named?.user_id !== caller.userId || !isWithin(caller, named)) throw new Refusal(404, missing);
  if (named.cui && firmCode(named.cui) !== firmCode(cui)) {
    throw new Refusal(
      400,
      `Declarația ${importId} este a firmei ${named.company_name ?? ''} (CUI ${firmCode(named.cui)}), nu a celei cu CUI ${cui.trim()}.`,
    );
  }
  const period = await periodOfImport(named);
  if (luna && period.months.length > 0 && !period.months.includes(luna)) {
    throw new Refusal(
      400,
      `Declarația ${importId} este pentru ${named.perioada}, nu pentru ${luna}. Trimite doar import_id sau doar luna.`,
    );
  }
  return period;
}

async function periodOfFirm({ userId }: Caller, { cui, luna }: Wanted, missing: string) {
  const periods = await periodsOf(userId, cui);
  const found = luna ? periodWith(periods, luna) : (latestPeriod(periods) ?? periods.at(-1));
  if (found) return found;
  if (luna) await refuseWhileRead(userId, cui, luna);
  if (luna && periods.length > 0) {
    throw new Refusal(404, `Nicio declarație încărcată nu cuprinde luna ${luna}. ${loadedOf(periods)}`);
  }
  // Files that name no period, and those of assets and stocks, which have no ledger.
  const files = await importsOfFirm(userId, cui);
  const books = files.filter((file) => kindOf(file) === 'books');
  const latest = books.findLast(isChecked) ?? books.at(-1) ?? files.at(-1);
  if (!latest) {
    await refuseWhileRead(userId, cui);
    throw new Refusal(404, missing);
  }
  return importAsPeriod(latest);
}

/**
 * All periods that the days touch, and the months of which there is none. A side that is left open reaches to the
 * firm's first or latest period. Without days, or where an import or a month is named, it is the one of `rezolvaImport`.
 */
export async function periodsTouched(
  caller: Caller,
  wanted: Wanted,
  { from, to, needs }: { from: string; to: string; needs?: Need },
): Promise<{ periods: FirmPeriod[]; missing: string[] }> {
  requireSpan(from, to);
  const all = isNamed(wanted) || (from === '' && to === '') ? [] : await periodsOf(caller.userId, wanted.cui);
  if (all.length === 0) return { periods: [await rezolvaImport(caller, wanted, { needs })], missing: [] };
  const { held, missing } = periodsWithin(all, from.slice(0, 7), to.slice(0, 7));
  if (needs) requireAnswer(held, needs);
  return { periods: held, missing };
}

/** Two days or two months, of which either may be left open (""). */
function requireSpan(from: string, to: string): void {
  for (const given of [from, to]) {
    if (given === '' || (isDate(given.padEnd(10, '-01')) && given < '2100')) continue;
    throw new Refusal(400, `${given.length > 7 ? 'Data' : 'Luna'} ${given} nu există.`);
  }
  if (from && to && from > to)
    throw new Refusal(400, `Intervalul este scris invers: ${from} vine după ${to}.`);
}

/** Zeros would pass for an answer. */
export function requireAnswer(periods: readonly FirmPeriod[], needs: Need): void {
  for (const file of periods.flatMap(({ imports }) => imports)) {
    const lack = lackOf(file, needs);
    if (lack) throw new Refusal(409, `${file.perioada}: ${lack}`);
  }
}

/** As `periodsBetween`; a side that is left open ("") reaches to the first or the latest of them. */
export function periodsWithin(periods: readonly FirmPeriod[], from: string, to: string) {
  requireSpan(from, to);
  if (periods.length === 0) return { held: [], missing: [] };
  const [earliest = '', latest = ''] = [periods[0]?.months[0], periods.at(-1)?.months.at(-1)];
  const first = from || (to && to < earliest ? to : earliest);
  return periodsBetween(periods, first, to || (first > latest ? first : latest));
}

/** "Luni încărcate: …", for replies that have nothing to tell of the month that was asked for. */
export function loadedOf(periods: readonly FirmPeriod[]): string {
  const [first, last] = [periods[0]?.months[0], periods.at(-1)?.months.at(-1)];
  const { missing } = periodsBetween(periods, first ?? '', last ?? '');
  const more = missing.length > 24 ? ` și încă ${missing.length - 24}` : '';
  const gaps = missing.length > 0 ? `, fără ${missing.slice(0, 24).join(', ')}${more}` : '';
  return `Luni încărcate: ${first === last ? first : `${first} … ${last}`}${gaps}.`;
}

/** All imports of a user whose file can be read whole, in the order in which they were stored. */
export async function storedImports(userId: number): Promise<ImportRow[]> {
  const rows = await getDatabase().all<ImportRow>(
    `SELECT * FROM imports WHERE user_id = ? AND ${isStored} AND ${isKept} ORDER BY id`,
    [userId],
  );
  return withShownTexts(rows, 'company_name');
}

/** Nobody may say that a file was never sent while it is being read: one of a firm, or of a month of it. */
export async function refuseWhileRead(userId: number, cui: string | null, luna = ''): Promise<void> {
  const coming = await getDatabase().all<ImportRow>(
    `SELECT * FROM imports WHERE user_id = ? AND status = 'processing' AND ${isKept}`,
    [userId],
  );
  const isMeant = (file: ImportRow) =>
    (cui === null || firmCode(file.cui) === firmCode(cui)) && (luna === '' || monthsOf(file).includes(luna));
  if (coming.some(isMeant)) throw new Refusal(409, importUnderWay);
}

/** For tools that look into all files of a firm. */
export async function requireFiles(userId: number, cui: string): Promise<void> {
  if ((await importsOfFirm(userId, cui)).length > 0) return;
  await refuseWhileRead(userId, cui);
  throw new Refusal(404, unknownFirm);
}

export async function importsOfFirm(userId: number, cui: string): Promise<ImportRow[]> {
  const code = firmCode(cui);
  if (code === '') return [];
  return (await storedImports(userId)).filter((file) => firmCode(file.cui) === code);
}

/** An import of another firm of the account is none for a client's key. */
function isWithin(caller: Caller, { cui }: ImportRow): boolean {
  try {
    requireFirm(caller, cui);
    return true;
  } catch {
    return false;
  }
}

/** How every reply about one period begins. */
export const headOf = (period: FirmPeriod) => ({
  firma: period.imports[0].company_name,
  ...declarationOf(period),
});

/** Which declaration was read; of a file in segments the first one, and how many were never sent. */
export function declarationOf({ imports }: FirmPeriod) {
  const [{ perioada, id: import_id, total_segments, header_comment }] = imports;
  const continut = kindNames[kindOf({ header_comment })];
  return {
    perioada,
    ...(continut && { continut }),
    import_id,
    ...omittedOf('segmente_lipsa', (total_segments ?? 1) - imports.length),
  };
}

/** How many findings a period has; before its first checks have ended there would seem to be none. */
export const findingsOf = (period: FirmPeriod) =>
  period.imports.every(isChecked)
    ? {
        erori: sumOf(period.imports, 'errors_count'),
        ...comparisonErrorsOf(period),
        avertismente: sumOf(period.imports, 'warnings_count'),
        ok: sumOf(period.imports, 'ok_count'),
      }
    : { verificari: stillChecked };

export const stillChecked = 'Încă în curs: nu se știe ce erori are. Încearcă din nou peste câteva minute.';

/** What its D300, D390 and D394 say otherwise; nothing where none was compared. */
export function comparisonErrorsOf({ imports }: FirmPeriod) {
  const compared = imports.flatMap(({ comparison_errors: errors }) => errors ?? []);
  return (
    compared.length > 0 && { erori_fata_de_declaratii: compared.reduce((sum, errors) => sum + errors, 0) }
  );
}

/** How one about several begins, with the months that were asked for and are missing. */
export function headOfAll(periods: readonly FirmPeriod[], missing: readonly string[]) {
  const [first, ...others] = periods;
  return {
    firma: first?.imports[0].company_name,
    ...(first && others.length === 0 ? declarationOf(first) : { declaratii: periods.map(declarationOf) }),
    ...lackingMonths(missing),
  };
}

/** Stands behind a sentence that something is not there: nobody may take it for more than was read. */
export function whereRead(periods: readonly FirmPeriod[]): string {
  const names = [periods[0], periods.at(-1)].map((period) => period?.imports[0].perioada ?? '');
  const [first, last] = names;
  if (!first || !last) return '';
  return first === last ? ` Declarația citită: ${first}.` : ` Declarațiile citite: ${first} … ${last}.`;
}

/** Of what is missing nobody may say that there was nothing. */
export const lackingMonths = (missing: readonly string[]) =>
  missing.length > 0 ? listed('luni_fara_declaratie', missing, 24) : {};
