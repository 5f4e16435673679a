/*
 * Answers two questions about the journal of SAF-T imports: which notes match a filter, and what
 * moved on an account. note_contabile finds the periods that its dates touch and runs the same
 * filters over each of their imports, either to list notes (notesOf, then readNotes) or to sum
 * them by journal (journalsOf, less closedOn for expenses and revenues). fisa_cont settles on one
 * period, takes balances from its chart of accounts, and gets its moves in two steps: linesOn
 * picks ids in journal order, readMoves fills them in. Long reads go in slices and give the event
 * loop a turn in between.
 */
import { isSameFirm } from '../../../../contract/companyCodes.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { getDatabase } from '../../../config/database.ts';
import { cutText } from '../../../utils/cutText.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { placeholders } from '../../../utils/lists.ts';
import { sumOf } from '../../../utils/money.ts';
import { Refusal } from '../../../utils/refusal.ts';
import {
  addBalances,
  addTurnover,
  chartOfPeriod,
  closingLines,
  openBooks,
  type JournalLine,
} from '../../books/index.ts';
import { keptOfImports } from '../../books/views/kept.ts';
import { partnerNames } from '../../books/views/partnerNames.ts';
import { headOf, headOfAll, periodsTouched, rezolvaImport, whereRead } from './imports.ts';
import { accountPrefix } from './ledger.ts';
import { dayPattern, flag, num, ofImport, omittedOf, optional, text, tool, whole } from './tool.ts';

/** The journal of one import, and what it says of an account. */

const mostNotes = 100;

/**
 * Two answers from one set of filters: by default totals by journal, with sumar=false the notes
 * themselves. A filter on an account chooses whole notes, so total_debit and total_credit include
 * the lines on other accounts, while rulaj_cont holds what stands on the account itself.
 */
export const noteContabile = tool({
  name: 'note_contabile',
  title: 'Registrul jurnal (note contabile)',
  description:
    'Notele contabile din registrul jurnal (GeneralLedgerEntries) al unei declarații SAF-T. Implicit întoarce doar totalurile și repartizarea pe jurnale, un răspuns scurt; cu sumar=false listează notele cu liniile lor de debit și credit. Fiecare notă vine întreagă, cu toate conturile ei; se filtrează după prefixul unui cont și după dată, și în sumar. Folosește-l la „cum s-a înregistrat achiziția utilajului (contul 213)?” și „ce note s-au făcut pe 15 martie?”; rulaj_cont spune cât s-a mișcat contul însuși (la venituri și cheltuieli, fără notele de închidere), și pe mai multe luni: „cât am cheltuit cu combustibilul anul acesta?”. Pentru soldul și mișcările unui singur cont folosește fisa_cont.',
  fields: {
    ...ofImport,
    cont: optional(text('Prefix de cont — doar notele care ating contul (ex. 231, 4111)')),
    de_la: optional(text('Data minimă, YYYY-MM-DD', dayPattern)),
    pana_la: optional(text('Data maximă, YYYY-MM-DD', dayPattern)),
    limita: optional(whole('Câte note (implicit 20, doar cu sumar=false)', 1, mostNotes)),
    sumar: optional(flag('true (implicit) = doar totaluri; false = lista notelor')),
  },
  run: async ({ cont = '', de_la = '', pana_la = '', limita = 20, sumar = true, ...wanted }, caller) => {
    const { periods, missing } = await periodsTouched(caller, wanted, {
      from: de_la,
      to: pana_la,
      needs: 'journal',
    });
    const files = periods.flatMap(({ imports }) => imports);
    // The order matters: these three are spread into notesOf, journalsOf and closedOn as prefix,
    // from and to. An empty string means no filter.
    const filters = [accountPrefix(cont), de_la, pana_la] as const;
    const head = headOfAll(periods, missing);
    const none = () =>
      `${noNotes}${whereRead(periods)}${missing.length > 0 ? ` ${unknownMonths(missing)}` : ''}`;
    if (!sumar) {
      const found = { count: 0, notes: [] as Note[] };
      for (const { id } of files) {
        // The count covers whatever matches, but at most mostNotes notes come back. That is enough
        // for merging several imports, because limita cannot exceed the same hundred.
        const { count, first } = await notesOf(id, ...filters);
        found.count += count;
        found.notes.push(...first);
      }
      const { count, notes } = found;
      if (count === 0) return none();
      // Equal days must compare as 0: the sort is stable, so notes of one day stay in the order of
      // their imports and, within one, of the file.
      notes.sort((a, b) => (a.day < b.day ? -1 : a.day > b.day ? 1 : 0));
      // Details are read only for the notes that are shown. With 340 found and limita 20, twenty
      // are read and note_omise is 320.
      const listed = await readNotes(notes.slice(0, limita).map(({ id }) => id));
      return {
        ...head,
        note_returnate: listed.length,
        note: listed,
        ...omittedOf('note_omise', count - listed.length),
      };
    }
    // The same journal may occur in several imports; its sums are added up under one key.
    const sums = new Map<string, JournalSums>();
    for (const { id } of files) {
      for (const [journal, own] of await journalsOf(id, ...filters)) addSums(sums, journal, own);
    }
    if (sums.size === 0) return none();
    // Busiest journals first. Only fifteen are shown and looked up by name, but the totals below
    // are taken from the full list.
    const journals = [...sums].sort(([, a], [, b]) => b.notes - a.notes);
    const largest = journals.slice(0, 15);
    const names = await journalNames(
      files.map(({ id }) => id),
      largest.map(([journal]) => journal),
    );
    const all = journals.map(([, sums]) => sums);
    // Without an account filter both sums are 0, and rulaj_cont is left out of the answer.
    const own = { debit: sumOf(all, 'ownDebit'), credit: sumOf(all, 'ownCredit') };
    // What expenses and revenues came to: their closing would double it.
    for (const { id } of /^[67]/.test(filters[0]) ? files : []) {
      // Subtracts the closing lines from each side. If account 6022 collected 1000 in debit and
      // its closing credits 1000, the sums 1000 and 1000 become 1000 and 0. total_debit and
      // total_credit keep the closing notes.
      const { debit, credit } = await closedOn(id, ...filters);
      addTurnover(own, { debit: -debit, credit: -credit });
    }
    return {
      ...head,
      numar_note: sumOf(all, 'notes'),
      numar_linii: sumOf(all, 'lines'),
      ...(filters[0] && {
        rulaj_cont: { cont: filters[0], debit: num(own.debit), credit: num(own.credit) },
      }),
      total_debit: sumOf(all, 'debit'),
      total_credit: sumOf(all, 'credit'),
      jurnale: largest.map(([journal, { notes }]) => ({
        jurnal: names.get(journal) ?? journal,
        note: notes,
      })),
      ...omittedOf('jurnale_omise', journals.length - largest.length),
      nota: 'Pentru lista notelor, apelează din nou cu sumar=false (și, ideal, cu filtru de cont sau de dată).',
    };
  },
});

const noNotes = 'Nicio notă contabilă pe filtrele date.';
/**
 * Names at most 24 months, to keep the sentence short when a wide range of dates was asked for.
 */
const unknownMonths = (missing: readonly string[]) =>
  `Nu se știe ce note s-au făcut în ${missing.slice(0, 24).join(', ')}: pentru aceste luni nu există nicio declarație încărcată.`;

/**
 * The day is cut to ten characters, and is "" for a note without a date. Such a note fails any
 * minimum date, but passes when only a maximum is given.
 */
interface Note {
  id: number;
  day: string;
}

/** How many there are, and the first by date, then as the file has them. "" filters nothing. */
const notesOf = keptOfImports(20, async (importId, prefix: string, from: string, to: string) => {
  const books = openBooks(importId);
  // null stands for no filter on accounts; an empty set means that no note touches the account,
  // and then nothing is counted.
  const touching = prefix === '' ? null : new Set<number>();
  if (touching) {
    // First pass: which notes have a line on the account. The set takes a note once, however often
    // its id is met.
    for await (const rows of books.slices<{ id: number }>({
      select: 'line.tranzactie_id AS id',
      from: 'transaction_lines',
      where: 'line.account_id BETWEEN ? AND ?',
      parameters: [prefix, endOf(prefix)],
      groupBy: 'line.tranzactie_id',
    })) {
      for (const { id } of rows) touching.add(id);
    }
  }
  let count = 0;
  // Within a day they come in file order.
  const days = new Map<string, Note[]>();
  for await (const rows of books.slices<Note>({
    select: "line.id, SUBSTR(COALESCE(line.transaction_date, ''), 1, 10) AS day",
    from: 'tranzactii',
  })) {
    for (const note of rows) {
      // Days are compared as text, which for YYYY-MM-DD is the order of the calendar.
      const isWanted = (from === '' || note.day >= from) && (to === '' || note.day <= to);
      if (!isWanted || (touching && !touching.has(note.id))) continue;
      // Counted before the cap below is applied, so the count stays true when a day holds more
      // notes than are kept.
      count += 1;
      const ofDay = days.get(note.day);
      if (!ofDay) days.set(note.day, [note]);
      else if (ofDay.length < mostNotes) ofDay.push(note);
    }
  }
  // The days are keys of a map and so differ from each other; the comparison needs no case for
  // equals. A day keeps at most a hundred notes, since no answer can show more.
  const inOrder = [...days].sort(([a], [b]) => (a < b ? -1 : 1)).flatMap(([, notes]) => notes);
  return { count, first: inOrder.slice(0, mostNotes) };
});

/**
 * Sums of one journal. In a note that touches the account, debit and credit take in the whole
 * note, ownDebit and ownCredit only its lines on that account.
 */
interface JournalSums {
  notes: number;
  lines: number;
  debit: number;
  credit: number;
  /** Of these, what stands on the account that was asked for. */
  ownDebit: number;
  ownCredit: number;
}

/** The same notes by journal: how many there are, and what all their lines come to. */
const journalsOf = keptOfImports(20, async (importId, prefix: string, from: string, to: string) => {
  // Spread three times into the parameters below, or not at all: without a prefix the query has no
  // such placeholders.
  const accounts = prefix ? [prefix, endOf(prefix)] : [];
  // Faster than CASE, by a tenth of the whole question.
  const isOwn = '(account_id BETWEEN ? AND ?)';
  // A comparison is 1 or 0 in MySQL, so the product keeps an amount that stands on the account and
  // turns the others into 0.
  const own = (value: string) => (prefix ? `SUM(${value} * ${isOwn})` : '0');
  // A tenth, too, is what a condition costs that all notes meet.
  const days = from || to ? "WHERE SUBSTR(COALESCE(entry.transaction_date, ''), 1, 10) BETWEEN ? AND ?" : '';
  const journals = new Map<string, JournalSums>();
  // Each range must hold its notes whole. A note cut in two would be counted twice, and HAVING
  // would lose the half without the account.
  for await (const [first, last] of wholeNotes(importId)) {
    // The parameters follow the placeholders as they stand in the text: the account range for each
    // own sum, the ids, the import, the account range of HAVING, then the dates. The + 0 keeps an
    // index on import_id out of play, so that the range of ids leads. Without a maximum date
    // '9999' serves, which as text comes after any day of a four-digit year before it.
    const rows = await getDatabase().all<JournalSums & { journal: string }>(
      `SELECT COALESCE(entry.journal_id, '') AS journal, COUNT(*) AS notes, SUM(note.line_count) AS \`lines\`,
         SUM(note.debit) AS debit, SUM(note.credit) AS credit, SUM(note.own_debit) AS ownDebit,
         SUM(note.own_credit) AS ownCredit
       FROM (SELECT tranzactie_id, COUNT(*) AS line_count, SUM(debit_amount) AS debit, SUM(credit_amount) AS credit,
           ${own('debit_amount')} AS own_debit, ${own('credit_amount')} AS own_credit
         FROM transaction_lines WHERE id BETWEEN ? AND ? AND import_id + 0 = ?
         GROUP BY tranzactie_id ${prefix && `HAVING MAX(${isOwn}) = 1`}) note
       JOIN tranzactii entry ON entry.id = note.tranzactie_id
       ${days} GROUP BY entry.journal_id`,
      [...accounts, ...accounts, first, last, importId, ...accounts, ...(days && [from, to || '9999'])],
    );
    // Journals without an id and with an empty one form two groups in SQL but share the key ""
    // here, so they must be added and not set.
    for (const { journal, ...sums } of rows) addSums(journals, journal, sums);
    await turnOfEventLoop();
  }
  return journals;
});

/** What the same notes post on the accounts as they close them into 121. */
const closedOn = keptOfImports(20, async (importId, prefix: string, from: string, to: string) => {
  const db = getDatabase();
  const closed = { debit: 0, credit: 0 };
  // A note that closes accounts has a line on 121. DISTINCT is needed because it may have several,
  // and its amounts would be subtracted as many times.
  const closing = await db.all<{ id: number }>(
    `SELECT DISTINCT line.tranzactie_id AS id FROM transaction_lines line
     JOIN tranzactii entry ON entry.id = line.tranzactie_id
     WHERE line.import_id = ? AND line.account_id BETWEEN '121' AND '121~'
       AND SUBSTR(COALESCE(entry.transaction_date, ''), 1, 10) BETWEEN ? AND ?`,
    [importId, from, to || '9999'],
  );
  for (const { id } of closing) {
    // closingLines is given the whole entry, with the lines on other accounts too; the prefix is
    // applied only afterwards.
    const lines = await db.all<JournalLine>(
      `SELECT account_id AS account, debit_amount AS debit, credit_amount AS credit
       FROM transaction_lines WHERE tranzactie_id = ? ORDER BY id`,
      [id],
    );
    const closes = closingLines(lines);
    for (const line of lines) {
      // Where closingLines gives no test for the note, nothing of it counts as closing.
      if (line.account.startsWith(prefix) && closes?.(line)) addTurnover(closed, line);
    }
    await turnOfEventLoop();
  }
  return closed;
});

/**
 * A new object at each call, because addSums changes the one it holds.
 */
const noSums = (): JournalSums => ({ notes: 0, lines: 0, debit: 0, credit: 0, ownDebit: 0, ownCredit: 0 });
/**
 * Taken from the empty sums, so a field added to JournalSums is added up as well; the type demands
 * it in noSums.
 */
const sumKeys = Object.keys(noSums()) as (keyof JournalSums)[];

/**
 * Changes the map, but never stores the sums it is given: a new journal starts from zeros. So the
 * maps that journalsOf returns stay as they are when a caller merges them. Number() guards against
 * a sum that arrives as text, which + would join instead of add.
 */
function addSums(journals: Map<string, JournalSums>, journal: string, sums: JournalSums): void {
  const known = journals.get(journal) ?? noSums();
  for (const key of sumKeys) known[key] += Number(sums[key]);
  journals.set(journal, known);
}

/** The journal in ranges of line ids that part no note: its lines stand together, among those of other imports. */
async function* wholeNotes(importId: number): AsyncGenerator<[first: number, last: number]> {
  const db = getDatabase();
  const lastBefore = 'SELECT MAX(id) AS id FROM transaction_lines WHERE import_id = ? AND id <= ?';
  const start = await db.get<{ id: number | null }>(
    'SELECT MIN(id) AS id FROM transaction_lines WHERE import_id = ?',
    [importId],
  );
  // The bound is the largest signed 32-bit integer, so this gives the import's last line.
  const end = await db.get<{ id: number | null }>(lastBefore, [importId, 2 ** 31 - 1]);
  // An import without lines gives null twice, so the loop would start at 1 and end at 0: no range
  // is yielded.
  for (let first = start?.id ?? 1, last: number; first <= (end?.id ?? 0); first = last + 1) {
    const line = await db.get<{ id: number }>(lastBefore, [importId, first + 20_000]);
    const note = await db.get<{ id: number | null }>(
      `SELECT MAX(id) AS id FROM transaction_lines
       WHERE tranzactie_id = (SELECT tranzactie_id FROM transaction_lines WHERE id = ?)`,
      [line?.id ?? 0],
    );
    // If other imports fill this stretch of ids, the line found may lie before it; the maximum
    // still moves the range forward, and so the loop ends.
    last = Math.max(first + 20_000, note?.id ?? 0);
    yield [first, last];
  }
}

interface NoteLine {
  account_id: string;
  description: string | null;
  debit_amount: number;
  credit_amount: number;
}

/**
 * Gives the notes in the order of the ids, with at most twenty lines each. The caller has already
 * returned when nothing was found, so there is at least one id.
 */
async function readNotes(ids: number[]) {
  const db = getDatabase();
  const these = `IN (${placeholders(ids)})`;
  const notes = await db.all<{ id: number; transaction_date: string | null; description: string | null }>(
    `SELECT id, transaction_date, description FROM tranzactii WHERE id ${these}`,
    ids,
  );
  // The full number of lines, needed to tell how many were left out: a note of 1200 lines shows 20
  // and reports 1180.
  const counts = await db.all<{ note: number; count: number }>(
    `SELECT tranzactie_id AS note, COUNT(*) AS count FROM transaction_lines WHERE tranzactie_id ${these}
     GROUP BY tranzactie_id`,
    ids,
  );
  const countOf = new Map(counts.map(({ note, count }) => [note, count]));
  // SQL with IN promises no order, so the rows are looked up by id and the list follows the ids.
  const byId = new Map(notes.map((note) => [note.id, note]));
  const listed = [];
  for (const id of ids) {
    const note = byId.get(id);
    // An entry may hold all lines of a month.
    const first = await db.all<NoteLine>(
      `SELECT account_id, description, debit_amount, credit_amount
       FROM transaction_lines WHERE tranzactie_id = ? ORDER BY id LIMIT 20`,
      [id],
    );
    listed.push({
      data: note?.transaction_date,
      ...described(note?.description, 150),
      linii: first.map((line) => ({
        cont: line.account_id,
        ...described(line.description, 120),
        ...sidesOf(line),
      })),
      ...omittedOf('linii_omise', (countOf.get(id) ?? 0) - first.length),
    });
  }
  return listed;
}

/**
 * Where segments name the same journal twice, the lowest id wins: rows come in descending order
 * and the Map keeps the last one written. Journals without a description are absent, and the
 * caller falls back to their code.
 */
async function journalNames(importIds: number[], journals: string[]): Promise<Map<string, string>> {
  const rows = await getDatabase().all<{ journal_id: string; description: string }>(
    `SELECT journal_id, description FROM journals WHERE import_id IN (${placeholders(importIds)})
       AND description <> '' AND journal_id IN (${placeholders(journals)}) ORDER BY id DESC`,
    [...importIds, ...journals],
  );
  return new Map(rows.map(({ journal_id, description }) => [journal_id, decodeXmlReferences(description)]));
}

/**
 * The balances come from the chart of accounts, the moves from the journal. A prefix may take in
 * several analytic accounts, whose balances are added up before they are shown.
 */
export const fisaCont = tool({
  name: 'fisa_cont',
  title: 'Fișa unui cont contabil',
  description:
    'Fișa unui cont dintr-o declarație SAF-T: soldul inițial, mișcările (dată, document, descriere, debit sau credit, partener), rulajele totale și soldul final. Primește un cont analitic exact sau un prefix (411 cuprinde toate conturile care încep așa). Folosește-l la „din ce vine soldul contului 462?” și „cât am cheltuit cu combustibilul (contul 6022)?”; numai soldurile le dă balanta_firma, iar mișcările dintre două date note_contabile.',
  fields: {
    cui: ofImport.cui,
    cont: text('Contul sau prefixul de cont (ex. 4111, 411, 5121)'),
    import_id: ofImport.import_id,
    luna: ofImport.luna,
    limita: optional(whole('Câte mișcări (implicit 50)', 1, 200)),
  },
  run: async ({ cont, limita = 50, ...wanted }, caller) => {
    const period = await rezolvaImport(caller, wanted, { needs: 'journal' });
    const prefix = accountPrefix(cont);
    // Nothing is left when the typed text had no letter, digit or point; an empty prefix would
    // match every account.
    if (prefix === '') throw new Refusal(400, 'Cont invalid.');
    const accounts = (await chartOfPeriod(period)).filter(({ account_id }) => account_id.startsWith(prefix));
    if (accounts.length === 0) {
      throw new Refusal(
        404,
        `Contul ${prefix} nu există în balanța acestei declarații.${whereRead([period])}`,
      );
    }
    // Starting from zeros, addBalances collects the accounts of the prefix; sid and sic become the
    // debit and credit of sold_initial, sfd and sfc those of sold_final.
    const balances = { sid: 0, sic: 0, sfd: 0, sfc: 0 };
    for (const account of accounts) addBalances(balances, account);
    const turnover = { debit: 0, credit: 0 };
    const all: Awaited<ReturnType<typeof readMoves>> = [];
    let count = 0;
    for (const { id, cui } of period.imports) {
      addTurnover(turnover, await openBooks(id).turnover.of(prefix));
      // The full limit is asked of each segment, since the earliest moves may all stand in one of
      // them. The merged list is cut to the limit afterwards.
      const lines = await linesOn(id, prefix, limita);
      count += lines.count;
      all.push(...(await readMoves(id, lines.first, cui)));
    }
    // Each segment brings its own in order.
    if (period.imports.length > 1) all.sort((a, b) => ((a.data ?? '') < (b.data ?? '') ? -1 : 1));
    const moves = all.slice(0, limita);
    return {
      ...headOf(period),
      cont: prefix,
      conturi_analitice_incluse: accounts.length,
      sold_initial: { debit: num(balances.sid), credit: num(balances.sic) },
      rulaje: { debit: num(turnover.debit), credit: num(turnover.credit), miscari_total: count },
      sold_final: { debit: num(balances.sfd), credit: num(balances.sfc) },
      miscari: moves,
      ...omittedOf('miscari_omise', count - moves.length),
    };
  },
});

/** How many lines stand on the accounts that begin so, and the ids of the first by date. */
async function linesOn(importId: number, prefix: string, limit: number) {
  const db = getDatabase();
  const onAccounts = 'line.account_id BETWEEN ? AND ?';
  const accounts = [prefix, endOf(prefix)];
  const found = await db.get<{ total: number }>(
    `SELECT COUNT(*) AS total FROM transaction_lines line WHERE line.import_id = ? AND ${onAccounts}`,
    [importId, ...accounts],
  );
  const count = Number(found?.total ?? 0);
  // Up to this many, the matching lines are sorted in one query. Beyond it sorting would cost more
  // than walking through the journal until enough lines are found.
  if (count <= 50_000) {
    // The left join keeps lines whose note has no place in journal_order. The limit stands in the
    // text itself; the tool's field admits only whole numbers from 1 to 200.
    const first = await db.all<{ id: number }>(
      `SELECT line.id FROM transaction_lines line
       LEFT JOIN journal_order place ON place.tranzactie_id = line.tranzactie_id
       WHERE line.import_id = ? AND ${onAccounts} ORDER BY place.first_line, line.id LIMIT ${limit}`,
      [importId, ...accounts],
    );
    return { count, first: first.map(({ id }) => id) };
  }
  // So many stand everywhere: the first are soon found in the journal itself.
  const first: number[] = [];
  const end = await db.get<{ place: number }>(
    'SELECT MAX(first_line) AS place FROM journal_order WHERE import_id = ?',
    [importId],
  );
  // Goes through 2000 places at a time and stops once enough lines are found. With a limit of 50,
  // if the first window gives 30, the next is asked for 20.
  for (let place = 0, length = 2000; place <= (end?.place ?? 0) && first.length < limit; place += length) {
    const rows = await db.all<{ id: number }>(
      `SELECT line.id FROM journal_order place
       JOIN transaction_lines line ON line.tranzactie_id = place.tranzactie_id
       WHERE place.import_id = ? AND place.first_line BETWEEN ? AND ? AND ${onAccounts}
       ORDER BY place.first_line, line.id LIMIT ${limit - first.length}`,
      [importId, place, place + length - 1, ...accounts],
    );
    first.push(...rows.map(({ id }) => id));
    await turnOfEventLoop();
  }
  return { count, first };
}

interface MoveRow extends NoteLine {
  id: number;
  day: string | null;
  document: string | null;
  customer: string | null;
  supplier: string | null;
}

async function readMoves(importId: number, ids: number[], ownCode: string | null) {
  if (ids.length === 0) return [];
  // A line without a text of its own takes the description of its entry. The left join keeps a
  // line even if the entry is not found.
  const rows = await getDatabase().all<MoveRow>(
    `SELECT line.id, entry.transaction_date AS day, line.account_id, line.source_document_id AS document,
       COALESCE(NULLIF(line.description, ''), entry.description) AS description,
       line.debit_amount, line.credit_amount, line.customer_id AS customer, line.supplier_id AS supplier
     FROM transaction_lines line LEFT JOIN tranzactii entry ON entry.id = line.tranzactie_id
     WHERE line.id IN (${placeholders(ids)})`,
    ids,
  );
  const customers = await partnerNames(importId, 'customer_id')(rows.map(({ customer }) => customer));
  const suppliers = await partnerNames(importId, 'supplier_id')(rows.map(({ supplier }) => supplier));
  // The names come back as lists in the order of the rows, so they are joined by position, the
  // customer's first. This must happen before anything reorders or filters the rows.
  const byId = new Map(
    rows.map((row, place) => [row.id, { ...row, name: customers[place] ?? suppliers[place] }]),
  );
  // Restores the order that linesOn chose; an id without a row is dropped.
  return ids.flatMap((id) => {
    const row = byId.get(id);
    if (!row) return [];
    // Lines without a partner carry "0" or the company's own code.
    const partner = [row.customer, row.supplier].find(
      (code) => code && code !== '0' && !isSameFirm(code, ownCode),
    );
    return {
      data: row.day,
      cont: row.account_id,
      ...(row.document && { document: row.document }),
      ...described(row.description, 120),
      ...sidesOf(row),
      ...(partner && { partener: partner, ...(row.name && { nume_partener: row.name }) }),
    };
  });
}

/**
 * Decodes before it cuts, so that no XML reference is cut in the middle. Without a text the key is
 * left out.
 */
function described(description: string | null | undefined, length: number) {
  return description ? { descriere: cutText(decodeXmlReferences(description), length) } : {};
}

/**
 * Leaves out a side that comes to zero, so an ordinary line shows only its debit or its credit.
 * Negative amounts are kept.
 */
function sidesOf({ debit_amount, credit_amount }: Pick<NoteLine, 'debit_amount' | 'credit_amount'>) {
  const [debit, credit] = [num(debit_amount), num(credit_amount)];
  return { ...(debit !== 0 && { debit }), ...(credit !== 0 && { credit }) };
}

/** Comes after every code that begins so: they hold letters, digits and points. */
const endOf = (prefix: string) => `${prefix}~`;
