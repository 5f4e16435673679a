import { cuiCanonic } from '../../../../contract/companyCodes.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { getDatabase } from '../../../config/database.ts';
import { cutText } from '../../../utils/cutText.ts';
import { addTo, groupedBy, placeholders } from '../../../utils/lists.ts';
import { sumOf } from '../../../utils/money.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { addBalances, openBooks } from '../../books/index.ts';
import { inBookOrder, placed, type PlacedLine } from '../../books/views/journalOrder.ts';
import { keptOfImports } from '../../books/views/kept.ts';
import { rowsNaming } from '../../books/views/slices.ts';
import { headOf, rezolvaImport } from './imports.ts';
import { accountPrefix } from './ledger.ts';
import { dayPattern, flag, num, ofImport, omittedOf, optional, text, tool, whole } from './tool.ts';

/** The journal of one import, and what it says of an account. */

export const noteContabile = tool({
  name: 'note_contabile',
  title: 'Registrul jurnal (note contabile)',
  description:
    'Notele contabile din registrul jurnal (GeneralLedgerEntries) al unei declarații SAF-T. Implicit întoarce doar totalurile și repartizarea pe jurnale, un răspuns scurt; cu sumar=false listează notele cu liniile lor de debit și credit. Se filtrează după prefixul unui cont și după dată, și în sumar. Folosește-l la „ce înregistrări s-au făcut pe contul 231 în martie?”; pentru soldul și mișcările unui singur cont folosește fisa_cont.',
  fields: {
    ...ofImport,
    cont: optional(text('Prefix de cont — doar notele care ating contul (ex. 231, 4111)')),
    de_la: optional(text('Data minimă, YYYY-MM-DD', dayPattern)),
    pana_la: optional(text('Data maximă, YYYY-MM-DD', dayPattern)),
    limita: optional(whole('Câte note (implicit 20, doar cu sumar=false)', 1, 100)),
    sumar: optional(flag('true (implicit) = doar totaluri; false = lista notelor')),
  },
  run: async ({ cont = '', de_la = '', pana_la = '', limita = 20, sumar = true, ...wanted }, caller) => {
    const file = await rezolvaImport(caller, wanted);
    const filters = [accountPrefix(cont), de_la, pana_la] as const;
    const head = headOf(file);
    if (!sumar) {
      const notes = await notesOf(file.id, ...filters);
      if (notes.length === 0) return noNotes;
      const listed = await readNotes(notes.slice(0, limita).map(({ id }) => id));
      return {
        ...head,
        note_returnate: listed.length,
        note: listed,
        ...omittedOf('note_omise', notes.length - listed.length),
      };
    }
    const journals = [...(await journalsOf(file.id, ...filters))].sort(([, a], [, b]) => b.notes - a.notes);
    if (journals.length === 0) return noNotes;
    const largest = journals.slice(0, 15);
    const names = await journalNames(
      file.id,
      largest.map(([journal]) => journal),
    );
    const all = journals.map(([, sums]) => sums);
    return {
      ...head,
      numar_note: sumOf(all, 'notes'),
      numar_linii: sumOf(all, 'lines'),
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

interface Note {
  id: number;
  journal: string;
  day: string;
}

/** By date, then as the file has them. "" filters nothing. */
const notesOf = keptOfImports(20, async (importId, prefix: string, from: string, to: string) => {
  const books = openBooks(importId);
  const touching = prefix === '' ? null : new Set<number>();
  if (touching) {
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
  // A sort of all notes would hold others up: within a day they come in file order.
  const days = new Map<string, Note[]>();
  for await (const rows of books.slices<Note>({
    select: `line.id, COALESCE(line.journal_id, '') AS journal,
      SUBSTR(COALESCE(line.transaction_date, ''), 1, 10) AS day`,
    from: 'tranzactii',
  })) {
    for (const note of rows) {
      const isWanted = (from === '' || note.day >= from) && (to === '' || note.day <= to);
      if (isWanted && (!touching || touching.has(note.id))) addTo(days, note.day, note);
    }
  }
  return [...days].sort(([a], [b]) => (a < b ? -1 : 1)).flatMap(([, notes]) => notes);
});

interface JournalSums {
  notes: number;
  lines: number;
  debit: number;
  credit: number;
}

/** The same notes by journal: how many there are, and what all their lines come to. */
const journalsOf = keptOfImports(20, async (importId, prefix: string, from: string, to: string) => {
  const conditions: [condition: string, ...values: string[]][] = [['1 = 1']];
  const day = "SUBSTR(COALESCE(line.transaction_date, ''), 1, 10)";
  if (from) conditions.push([`${day} >= ?`, from]);
  if (to) conditions.push([`${day} <= ?`, to]);
  if (prefix) {
    conditions.push([
      `EXISTS (SELECT touching.id FROM transaction_lines touching
        WHERE touching.tranzactie_id = line.id AND touching.account_id BETWEEN ? AND ?)`,
      ...[prefix, endOf(prefix)],
    ]);
  }
  const journals = new Map<string, JournalSums>();
  for await (const rows of openBooks(importId).slices<JournalSums & { journal: string }>({
    select: `COALESCE(line.journal_id, '') AS journal, COUNT(DISTINCT line.id) AS notes,
      COUNT(booked.id) AS \`lines\`, COALESCE(SUM(booked.debit_amount), 0) AS debit,
      COALESCE(SUM(booked.credit_amount), 0) AS credit`,
    from: 'tranzactii',
    join: 'LEFT JOIN transaction_lines booked ON booked.tranzactie_id = line.id',
    where: conditions.map(([condition]) => condition).join(' AND '),
    parameters: conditions.flatMap(([, ...values]) => values),
    groupBy: 'line.journal_id',
    length: 5000,
  })) {
    for (const { journal, ...sums } of rows) {
      const known = journals.get(journal) ?? { notes: 0, lines: 0, debit: 0, credit: 0 };
      for (const key of ['notes', 'lines', 'debit', 'credit'] as const) known[key] += Number(sums[key]);
      journals.set(journal, known);
    }
  }
  return journals;
});

interface NoteLine {
  note: number;
  account_id: string;
  description: string | null;
  debit_amount: number;
  credit_amount: number;
}

async function readNotes(ids: number[]) {
  const db = getDatabase();
  const these = `IN (${placeholders(ids)})`;
  const notes = await db.all<{ id: number; transaction_date: string | null; description: string | null }>(
    `SELECT id, transaction_date, description FROM tranzactii WHERE id ${these}`,
    ids,
  );
  const lines = await db.all<NoteLine>(
    `SELECT tranzactie_id AS note, account_id, description, debit_amount, credit_amount
     FROM transaction_lines WHERE tranzactie_id ${these} ORDER BY id`,
    ids,
  );
  const linesOf = groupedBy(lines, ({ note }) => note);
  const byId = new Map(notes.map((note) => [note.id, note]));
  return ids.flatMap((id) => {
    const note = byId.get(id);
    const own = linesOf.get(id) ?? [];
    return {
      data: note?.transaction_date,
      ...described(note?.description, 150),
      linii: own.slice(0, 20).map((line) => ({
        cont: line.account_id,
        ...described(line.description, 120),
        ...sidesOf(line),
      })),
      ...omittedOf('linii_omise', own.length - 20),
    };
  });
}

async function journalNames(importId: number, journals: string[]): Promise<Map<string, string>> {
  const rows = await getDatabase().all<{ journal_id: string; description: string }>(
    `SELECT journal_id, description FROM journals
     WHERE import_id = ? AND description <> '' AND journal_id IN (${placeholders(journals)}) ORDER BY id DESC`,
    [importId, ...journals],
  );
  return new Map(rows.map(({ journal_id, description }) => [journal_id, decodeXmlReferences(description)]));
}

export const fisaCont = tool({
  name: 'fisa_cont',
  title: 'Fișa unui cont contabil',
  description:
    'Fișa unui cont dintr-o declarație SAF-T: soldul inițial, mișcările (dată, document, descriere, debit sau credit, partener), rulajele totale și soldul final. Primește un cont analitic exact sau un prefix (411 cuprinde toate conturile care încep așa). Folosește-l la „ce mișcări sunt pe contul 5121?” și „din ce vine soldul contului 462?”; completează balanta_firma (doar solduri) și note_contabile (note întregi).',
  fields: {
    cui: ofImport.cui,
    cont: text('Contul sau prefixul de cont (ex. 4111, 411, 5121)'),
    import_id: ofImport.import_id,
    limita: optional(whole('Câte mișcări (implicit 50)', 1, 200)),
  },
  run: async ({ cont, limita = 50, ...wanted }, caller) => {
    const file = await rezolvaImport(caller, wanted);
    const prefix = accountPrefix(cont);
    if (prefix === '') throw new Refusal(400, 'Cont invalid.');
    const books = openBooks(file.id);
    const accounts = (await books.chartOfAccounts()).filter(({ account_id }) =>
      account_id.startsWith(prefix),
    );
    if (accounts.length === 0) {
      throw new Refusal(404, `Contul ${prefix} nu există în balanța acestei declarații.`);
    }
    const balances = { sid: 0, sic: 0, sfd: 0, sfc: 0 };
    for (const account of accounts) addBalances(balances, account);
    const { debit, credit } = await books.turnover.of(prefix);
    const lines = await linesOn(file.id, prefix);
    const moves = await readMoves([...lines.subarray(0, limita)], cuiCanonic(file.cui));
    return {
      ...headOf(file),
      cont: prefix,
      conturi_analitice_incluse: accounts.length,
      sold_initial: { debit: num(balances.sid), credit: num(balances.sic) },
      rulaje: { debit: num(debit), credit: num(credit), miscari_total: lines.length },
      sold_final: { debit: num(balances.sfd), credit: num(balances.sfc) },
      miscari: moves,
      ...omittedOf('miscari_omise', lines.length - moves.length),
    };
  },
});

/** The ids of the lines on all accounts that begin so, by date. */
const linesOn = keptOfImports(20, async (importId, prefix: string) => {
  const books = openBooks(importId);
  const accounts = [...(await books.turnover.byAccount()).keys()].filter((code) => code.startsWith(prefix));
  return inBookOrder(found());

  async function* found(): AsyncGenerator<PlacedLine[]> {
    // An index leads to the lines of an account; for hundreds of them the journal is quicker read through.
    if (accounts.length <= 50) {
      for (const account of accounts) yield* rowsNaming<PlacedLine>(importId, 'account_id', account, placed);
      return;
    }
    const where = 'line.account_id BETWEEN ? AND ?';
    yield* books.slices<PlacedLine>({ ...placed, where, parameters: [prefix, endOf(prefix)] });
  }
});

interface MoveRow extends NoteLine {
  id: number;
  day: string | null;
  document: string | null;
  customer: string | null;
  supplier: string | null;
}

async function readMoves(ids: number[], ownCode: string) {
  if (ids.length === 0) return [];
  const rows = await getDatabase().all<MoveRow>(
    `SELECT line.id, entry.transaction_date AS day, line.account_id, line.source_document_id AS document,
       COALESCE(NULLIF(line.description, ''), entry.description) AS description,
       line.debit_amount, line.credit_amount, line.customer_id AS customer, line.supplier_id AS supplier
     FROM transaction_lines line LEFT JOIN tranzactii entry ON entry.id = line.tranzactie_id
     WHERE line.id IN (${placeholders(ids)})`,
    ids,
  );
  const byId = new Map(rows.map((row) => [row.id, row]));
  return ids.flatMap((id) => {
    const row = byId.get(id);
    if (!row) return [];
    // Lines without a partner carry "0" or the company's own code.
    const partner = [row.customer, row.supplier].find(
      (code) => code && code !== '0' && cuiCanonic(code) !== ownCode,
    );
    return {
      data: row.day,
      cont: row.account_id,
      ...(row.document && { document: row.document }),
      ...described(row.description, 120),
      ...sidesOf(row),
      ...(partner && { partener: partner }),
    };
  });
}

function described(description: string | null | undefined, length: number) {
  return description ? { descriere: cutText(decodeXmlReferences(description), length) } : {};
}

function sidesOf({ debit_amount, credit_amount }: Pick<NoteLine, 'debit_amount' | 'credit_amount'>) {
  const [debit, credit] = [num(debit_amount), num(credit_amount)];
  return { ...(debit !== 0 && { debit }), ...(credit !== 0 && { credit }) };
}

/** Comes after every code that begins so: they hold letters, digits and points. */
const endOf = (prefix: string) => `${prefix}~`;
