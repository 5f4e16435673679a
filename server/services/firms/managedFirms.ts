/*
 * Keeps the list of firms a user manages: reading, adding, changing and removing them, and filling
 * in their details from the tax authority. Methods that take a firm's id go through ownFirm first,
 * which checks that the firm is the user's; the statements that follow can then name the row by id
 * alone. Firms and imports are matched by firmCode and not by the text of the code, so different
 * spellings of one code meet. Conformity rates come from countsOf and conformRate, which pool the
 * check counts of the files handed to them.
 */
import type { AnafEntry } from '../../../contract/anaf.ts';
import { cuiCanonic, digitsOfCode, firmCode } from '../../../contract/companyCodes.ts';
import type { Firma, FirmaStats, FirmField, ListedFirma } from '../../../contract/firms.ts';
import { firmFields } from '../../../contract/firms.ts';
import { kindOf } from '../../../contract/fileContents.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { noteFailure } from '../../base/outside/outsideService.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { sortedByName } from '../../utils/alphabet.ts';
import { isoFromDatabase, romanianDate } from '../../utils/clock.ts';
import { groupedBy } from '../../utils/lists.ts';
import { Refusal } from '../../utils/refusal.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';
import { isKept } from '../books/record.ts';
import { askAnaf } from '../registries/firmSheets.ts';
import { firmsByCode, insertFirm } from './firms.ts';

/** A user's firms by name, with what their imports came to. */
export async function listFirms(userId: number): Promise<ListedFirma[]> {
  const firms = await firmsOf(userId);
  const imports = await importsOf(userId);
  // Imports whose code belongs to no firm on the list stay in the map unread.
  const byCode = groupedBy(imports, ({ cui }) => firmCode(cui));
  return firms.map((firm) => {
    const own = byCode.get(firmCode(firm.cui)) ?? [];
    // importsOf sorts by period, but the last import is the one loaded last, so the dates are
    // sorted anew.
    const dates = own.map(({ data_import }) => data_import).sort();
    return {
      ...firm,
      import_count: own.length,
      last_import: dates.at(-1) ?? null,
      conform_rate: conformRate(own.filter(isChecked)),
    };
  });
}

/** `cui` holds digits alone. While the tax authority is away, the firm has the name that was given. */
export async function addFirm(userId: number, cui: string, name: string): Promise<Firma> {
  // Looked up before the tax authority is asked, so a firm already there costs no outside call.
  const firms = await firmsOf(userId);
  if (firms.some((firm) => firmCode(firm.cui) === firmCode(cui))) throw alreadyAdded();
  // A failed lookup is noted and becomes an empty entry, so adding a firm does not depend on the
  // outside service.
  const { entry, at } = await askAnaf(cui).catch((error: unknown) => {
    noteFailure(`[Firme] ANAF lookup failed for ${cui}`, error);
    return { entry: null, at: null };
  });
  // Without an entry the date stays null; refreshFirm then has no day to compare and takes
  // whatever entry it gets.
  const id = await insertFirm(userId, {
    cui,
    ...detailsOf(entry, { denumire: name }),
    anaf_updated_at: entry ? at : null,
  });
  // Another request may have added the firm while the lookup was awaited; a null id gets the same
  // refusal as the check above.
  if (id === null) throw alreadyAdded();
  return ownFirm(userId, id);
}

export async function changeFirm(
  userId: number,
  id: number | null,
  changes: Partial<Record<FirmField, string>>,
): Promise<Firma> {
  const firm = await ownFirm(userId, id);
  // With no columns updateFirm would build an UPDATE with an empty SET, which the database
  // rejects.
  if (Object.keys(changes).length === 0) throw new Refusal(400, 'Nimic de actualizat');
  await updateFirm(firm.id, changes);
  return ownFirm(userId, id);
}

export async function makeDefault(userId: number, id: number | null): Promise<void> {
  // Has to come first: an id that is not the user's would match no row below, and the update would
  // take the default from all his firms.
  const firm = await ownFirm(userId, id);
  // One statement sets and clears at once, so there is no moment with two defaults.
  await getDatabase().run(
    'UPDATE firme SET is_default = CASE WHEN id = ? THEN 1 ELSE 0 END WHERE user_id = ?',
    [firm.id, userId],
  );
}

/** Its imports and declarations stay. */
export async function removeFirm(userId: number, id: number | null): Promise<Firma> {
  // Read before the delete, because the removed row is the answer.
  const firm = await ownFirm(userId, id);
  await getDatabase().run('DELETE FROM firme WHERE id = ?', [firm.id]);
  return firm;
}

/**
 * Null, and nothing changed, when the tax authority does not know the firm. While it is silent, the firm becomes what
 * was last known of it, `lastKnown` being the day of that.
 */
export async function refreshFirm(
  userId: number,
  id: number | null,
): Promise<{ firma: Firma; lastKnown?: string } | null> {
  const firm = await ownFirm(userId, id);
  const { entry, lastKnown, at } = await askAnaf(digitsOfCode(firm.cui));
  // No entry has two meanings: with `lastKnown` set the authority was silent, which is refused as
  // 502; without it the firm is unknown there, which gives null.
  if (!entry) {
    if (lastKnown) throw new Refusal(502, 'ANAF nu răspunde. Încercați din nou în câteva minute.');
    return null;
  }
  const own = firm.anaf_updated_at && romanianDate(new Date(isoFromDatabase(firm.anaf_updated_at)));
  // An older answer must not overwrite newer details. If the firm was updated on the 10th and the
  // last known answer is of the 8th, the firm stays as it is and the 10th is reported.
  if (own && lastKnown && own >= lastKnown) return { firma: firm, lastKnown: own };
  await updateFirm(firm.id, { ...detailsOf(entry, firm), anaf_updated_at: at });
  return { firma: await ownFirm(userId, id), lastKnown };
}

export async function firmStats(userId: number, id: number | null): Promise<FirmaStats> {
  const firma = await ownFirm(userId, id);
  const isOwn = ({ cui }: { cui: string | null }) => firmCode(cui) === firmCode(firma.cui);
  const imports = (await importsOf(userId)).filter(isOwn);
  const declarations = await getDatabase().all<{ cui: string | null }>(
    'SELECT cui FROM d394_imports WHERE user_id = ?',
    [userId],
  );
  // The average rate rests on these alone, while the totals of errors, warnings and passes take in
  // all imports.
  const books = imports.filter(isChecked);
  // Checked books go before other files, each group with its latest period first. Files whose
  // counts are all zero or null have no rate and are passed over, so the date and period shown may
  // not be those of the newest file.
  const latest = [...books, ...imports].find((file) => conformRate([file]) !== null);
  const { ok, warnings, errors } = countsOf(imports);
  return {
    firma,
    stats: {
      totalImports: imports.length,
      totalD394: declarations.filter(isOwn).length,
      totalErrors: errors,
      totalWarnings: warnings,
      totalOk: ok,
      avgConformRate: conformRate(books) ?? 0,
      lastImportDate: latest?.data_import ?? null,
      lastPeriod: latest?.perioada ?? null,
    },
    imports: imports.map((one) => {
      // A single file without counts shows a rate of 100, whereas the average over no counts shows
      // 0.
      const counts = countsOf([one]);
      return {
        id: one.id,
        perioada: one.perioada || `${one.period_start}/${one.period_start_year}`,
        header_comment: one.header_comment,
        segment_index: one.segment_index,
        total_segments: one.total_segments,
        erori: counts.errors,
        eroriDeclaratii: one.comparison_errors,
        avertismente: counts.warnings,
        ok: counts.ok,
        total: counts.errors + counts.warnings + counts.ok,
        conformRate: conformRate([one]) ?? 100,
        dataImport: one.data_import,
        status: one.status,
      };
    }),
  };
}

/** Adds the companies of the user's files that are no firms of his yet. */
export async function addFirmsOfFiles(userId: number): Promise<{ added: number; firme: Firma[] }> {
  const db = getDatabase();
  const filesIn = (table: 'imports' | 'd394_imports') =>
    db.all<{ cui: string | null; company_name: string | null }>(
      `SELECT cui, company_name FROM ${table} WHERE user_id = ? ORDER BY id`,
      [userId],
    );
  // Imports stand before declarations and each by id, so a company found in several files takes
  // its name from the first of them.
  const files = [...(await filesIn('imports')), ...(await filesIn('d394_imports'))];
  const known = new Set((await firmsByCode(userId)).keys());
  let added = 0;
  for (const { cui: written, company_name: name } of files) {
    const cui = cuiCanonic(written);
    if (cui === '' || known.has(firmCode(cui))) continue;
    // Noted at once, so that the company's next file does not insert it again.
    known.add(firmCode(cui));
    const id = await insertFirm(userId, { cui, denumire: name ?? '' });
    if (id !== null) added += 1;
  }
  return { added, firme: await firmsOf(userId) };
}

async function firmsOf(userId: number): Promise<Firma[]> {
  const firms = await getDatabase().all<Firma>('SELECT * FROM firme WHERE user_id = ? ORDER BY id', [userId]);
  return sortedByName(withShownTexts(firms, 'denumire'), ({ denumire }) => denumire);
}

/**
 * Another user's firm and a missing one give the same 404. A null id does too, since in SQL
 * nothing equals NULL.
 */
export async function ownFirm(userId: number, id: number | null): Promise<Firma> {
  const firms = await getDatabase().all<Firma>('SELECT * FROM firme WHERE id = ? AND user_id = ?', [
    id,
    userId,
  ]);
  const [firm] = withShownTexts(firms, 'denumire');
  if (!firm) throw new Refusal(404, 'Firmă negăsită');
  return firm;
}

/** The latest period first. */
async function importsOf(userId: number): Promise<ImportRow[]> {
  // firmStats relies on this order to find the latest file.
  return getDatabase().all<ImportRow>(
    `SELECT id, cui, perioada, header_comment, segment_index, total_segments, period_start, period_start_year,
       errors_count, warnings_count, ok_count, comparison_errors, data_import, status
     FROM imports WHERE user_id = ? AND ${isKept} ORDER BY period_start_year DESC, period_start DESC, id DESC`,
    [userId],
  );
}

async function updateFirm(id: number, values: Record<string, Value>): Promise<void> {
  // Column names go into the statement's text and only values are bound, so the keys must be names
  // of columns of `firme`. Keys and values are read in the same order, and the id comes last for
  // the WHERE.
  const changes = Object.keys(values).map((column) => `${column} = ?`);
  await getDatabase().run(`UPDATE firme SET ${changes.join(', ')} WHERE id = ?`, [
    ...Object.values(values),
    id,
  ]);
}

/** What the tax authority says of a firm; where it says nothing, what was known before. */
function detailsOf(entry: AnafEntry | null, before: Partial<Firma>): Record<string, Value> {
  const general = entry?.date_generale;
  const { judet, oras } = placeIn(general?.adresa ?? '');
  // `||` lets an empty text, and not just a missing one, give way to what was known.
  const texts: Partial<Record<FirmField, string | null | undefined>> = {
    denumire: general?.denumire || before.denumire,
    adresa: general?.adresa,
    judet: judet || before.judet,
    oras: oras || before.oras,
    cod_caen: String(general?.cod_CAEN || before.cod_caen || ''),
    forma_juridica: general?.forma_juridica || before.forma_juridica,
    nr_reg_comert: general?.nrRegCom || before.nr_reg_comert,
    telefon: general?.telefon || before.telefon,
  };
  // Texts are cut to their field's limit, and missing ones become empty. The two flags are null
  // without an entry, which keeps "not known" apart from 0 for "no".
  return {
    ...Object.fromEntries(
      Object.entries(texts).map(([field, text]) => [
        field,
        (text ?? '').slice(0, firmFields[field as FirmField].limit),
      ]),
    ),
    platitor_tva: entry ? Number(entry.inregistrare_scop_Tva?.scpTVA === true) : null,
    stare_inactiv: entry ? Number(entry.stare_inactiv?.statusInactivi === true) : null,
    stare_inregistrare: general?.stare_inregistrare?.slice(0, 160) || null,
    stare_activa: entry?.stare_activa ?? null,
  };
}

/** "JUD. CLUJ, MUN. CLUJ-NAPOCA, STR. ..." names both; an address in Bucharest neither. */
export function placeIn(address: string) {
  // Each name runs to the next comma. What is not found is undefined, so callers can put their own
  // value in its place.
  return {
    judet: /jud\.\s*([^,]+)/i.exec(address)?.[1]?.trim(),
    oras: /(?:mun\.|or[sşș]?\.|loc\.)\s*([^,]+)/i.exec(address)?.[1]?.trim(),
  };
}

/** Of assets and stocks nothing but the header is. */
const isChecked = (file: ImportRow) => kindOf(file) === 'books';

type Counts = Pick<ImportRow, 'errors_count' | 'warnings_count' | 'ok_count'>;

/**
 * Pools the counts and does not average rates: 90 passes of 100 and 0 of 10 give 90 / 110, so 82,
 * not 45. Null means nothing was counted.
 */
function conformRate(imports: Counts[]): number | null {
  const { ok, warnings, errors } = countsOf(imports);
  const total = ok + warnings + errors;
  return total === 0 ? null : Math.round((ok / total) * 100);
}

function countsOf(imports: Counts[]) {
  const sum = (field: keyof Counts) => imports.reduce((total, one) => total + (one[field] ?? 0), 0);
  return { errors: sum('errors_count'), warnings: sum('warnings_count'), ok: sum('ok_count') };
}

const alreadyAdded = () => new Refusal(409, 'Această firmă este deja adăugată.');
