import type {
  Account,
  AccountLedger,
  JournalLine,
  JournalPage,
  JournalTransaction,
  LedgerLine,
  TransactionLine,
  TrialBalanceAccount,
} from '../../../../contract/importViews.ts';
import { paging, type PageWanted } from '../../../base/paging.ts';
import { getDatabase } from '../../../config/database.ts';
import { taxCodes } from '../../../data/taxCodes.ts';
import { compareTexts, sortedInTurns } from '../../../utils/longLists.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { ensureJournalTotals, transactionsByDate } from '../journal/journalTotals.ts';
import { slices } from '../slices.ts';
import { inBookOrder, placed, type PlacedLine } from './journalOrder.ts';
import { keptOfImports } from './kept.ts';
import { inParts, inSlices, rowsNaming } from './slices.ts';
import { containing } from './search.ts';

/** Every account with its turnover; on request only those with a balance or a turnover. */
export async function* trialBalance(
  importId: number,
  onlyInUse: boolean,
): AsyncGenerator<TrialBalanceAccount[]> {
  const db = getDatabase();
  await ensureJournalTotals(importId);
  const turnovers = await db.all<{ account_id: string; rulaj_debit: number; rulaj_credit: number }>(
    'SELECT account_id, rulaj_debit, rulaj_credit FROM rulaje WHERE import_id = ?',
    [importId],
  );
  const waiting = new Map(turnovers.map((turnover) => [turnover.account_id, turnover]));
  const codes: Pick<Account, 'id' | 'account_id'>[] = [];
  for await (const rows of slices<(typeof codes)[number]>(importId, {
    select: 'id, account_id',
    from: 'conturi',
  })) {
    for (const row of rows) codes.push(row);
  }
  const inOrder = await sortedInTurns(codes, (one, other) => compareTexts(one.account_id, other.account_id));
  yield* inSlices(inOrder, async (these, ids) => {
    const accounts = await db.all<Account>(
      `SELECT * FROM conturi WHERE id ${these} ORDER BY account_id, id`,
      ids,
    );
    const rows = accounts.map((account) => {
      const { rulaj_debit = 0, rulaj_credit = 0 } = waiting.get(account.account_id) ?? {};
      // A file may list an account twice; its turnover counts once.
      waiting.delete(account.account_id);
      return { ...account, rulaj_debit, rulaj_credit };
    });
    return withShownTexts(onlyInUse ? rows.filter(isInUse) : rows, 'account_description');
  });
}

/** Expense and revenue accounts close every month: without their turnover they would not show. */
function isInUse(account: TrialBalanceAccount): boolean {
  return [
    account.opening_debit_balance,
    account.opening_credit_balance,
    account.closing_debit_balance,
    account.closing_credit_balance,
    account.rulaj_debit,
    account.rulaj_credit,
  ].some((amount) => amount !== 0);
}

/** A line's own description, else its transaction's. */
const description = "COALESCE(NULLIF(line.description, ''), entry.description) AS description";

/** In the order of the books; "10" comes after "2" in the numbers that files give their lines. */
const lineOrder = 'LENGTH(line.record_id), line.record_id, line.id';
const journalByDate = `entry.transaction_date, entry.transaction_id, entry.id, ${lineOrder}`;

/** With its turnover; null for a code that the chart of accounts lacks. */
export async function ledgerAccount(
  importId: number,
  accountId: string,
): Promise<TrialBalanceAccount | null> {
  await ensureJournalTotals(importId);
  const accounts = await getDatabase().all<TrialBalanceAccount>(
    `SELECT conturi.*, COALESCE(rulaj_debit, 0) AS rulaj_debit, COALESCE(rulaj_credit, 0) AS rulaj_credit
     FROM conturi LEFT JOIN rulaje
       ON rulaje.import_id = conturi.import_id AND rulaje.account_id = conturi.account_id
     WHERE conturi.import_id = ? AND conturi.account_id = ? ORDER BY conturi.id LIMIT 1`,
    [importId, accountId],
  );
  return withShownTexts(accounts, 'account_description')[0] ?? null;
}

/** What is known of an account's lines before any of them is read. */
export async function ledgerTotals(
  importId: number,
  accountId: string,
  { page, limit }: PageWanted,
): Promise<Pick<AccountLedger, 'total' | 'turnover' | 'before'>> {
  const { lines, turnover, balances } = await orderedLedger(importId, accountId);
  return { total: lines.length, turnover, before: balances[(page - 1) * limit - 1] ?? 0 };
}

/** By date, in slices: a busy account has hundreds of thousands. */
export async function* ledgerLines(
  importId: number,
  accountId: string,
  { page, limit }: PageWanted,
): AsyncGenerator<LedgerLine[]> {
  const { lines } = await orderedLedger(importId, accountId);
  yield* inSlices(lines.slice((page - 1) * limit, page * limit), async (these, ids) => {
    const slice = await getDatabase().all<LedgerLine>(
      `SELECT line.id, line.transaction_id, entry.transaction_date, line.source_document_id, ${description},
         line.debit_amount, line.credit_amount, entry.customer_id, entry.supplier_id
       FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
       WHERE line.id ${these} ORDER BY ${journalByDate}`,
      ids,
    );
    return withShownTexts(slice, 'description');
  });
}

/** The ids of an account's lines by date, and what debits less credits have come to after each of them. */
const orderedLedger = keptOfImports(20, async (importId, accountId: string) => {
  await ensureJournalTotals(importId);
  const turnover = { debit: 0, credit: 0 };
  const amounts = new Map<number, number>();
  const lines = await inBookOrder(withAmounts());
  const balances = new Float64Array(lines.length);
  let balance = 0;
  lines.forEach((id, index) => (balances[index] = balance += amounts.get(id) ?? 0));
  return { lines, turnover, balances };

  async function* withAmounts() {
    const select = `${placed.select}, line.debit_amount AS debit, line.credit_amount AS credit`;
    for await (const found of rowsNaming<PlacedLine & { debit: number; credit: number }>(
      importId,
      'account_id',
      accountId,
      { ...placed, select },
    )) {
      for (const { id, debit, credit } of found) {
        turnover.debit += debit;
        turnover.credit += credit;
        amounts.set(id, debit - credit);
      }
      yield found;
    }
  }
});

/** By date, in slices: a large file has hundreds of thousands. */
export async function* journalTransactions(importId: number): AsyncGenerator<JournalTransaction[]> {
  // A file may list a journal several times: the first one counts.
  const journals = new Map<string, string | null>();
  for await (const rows of slices<{ journal_id: string; description: string | null }>(importId, {
    select: 'journal_id, description',
    from: 'journals',
  })) {
    for (const { journal_id, description } of rows) {
      if (!journals.has(journal_id)) journals.set(journal_id, description);
    }
  }
  for await (const slice of transactionsByDate<JournalTransaction>(importId, 'tranzactii.*')) {
    for (const entry of slice) entry.journal_description = journals.get(entry.journal_id ?? '') ?? null;
    yield* inParts(withShownTexts(slice, 'description', 'journal_description'));
  }
}

/** In slices: some programs give one identifier to every transaction. `entryId` names one of them. */
export async function* transactionLines(
  importId: number,
  transactionId: string,
  entryId: number | null,
): AsyncGenerator<TransactionLine[]> {
  const db = getDatabase();
  const order = `ORDER BY line.tranzactie_id, ${lineOrder}`;
  const inOrder = await db.all<{ id: number }>(
    `SELECT line.id FROM transaction_lines line WHERE line.import_id = ? AND line.transaction_id = ?
       ${entryId === null ? '' : 'AND line.tranzactie_id = ?'} ${order}`,
    entryId === null ? [importId, transactionId] : [importId, transactionId, entryId],
  );
  yield* inSlices(inOrder, async (these, ids) => {
    const lines = await db.all<TransactionLine>(
      `SELECT line.*, entry.transaction_date
       FROM transaction_lines line LEFT JOIN tranzactii entry ON entry.id = line.tranzactie_id
       WHERE line.id ${these} ${order}`,
      ids,
    );
    for (const line of lines) line.tax_name = taxCodes.get(line.tax_code ?? '')?.name ?? null;
    return withShownTexts(lines, 'description');
  });
}

const journalLine = `line.id, line.tranzactie_id, line.transaction_id, entry.transaction_date,
  line.source_document_id, ${description}, line.account_id, line.debit_amount, line.credit_amount`;

/** One page of all journal lines by date, or of those that a search finds. */
export async function journalPage(
  importId: number,
  wanted: PageWanted,
  search: string,
): Promise<JournalPage> {
  const { lines, total } = await (search === ''
    ? linesOfJournal(importId, wanted)
    : linesFound(importId, wanted, search));
  const rows: JournalLine[] = [];
  for await (const slice of readJournal(lines)) rows.push(...slice);
  return { rows, ...paging(total, wanted) };
}

/** These lines of the journal, whose ids are in order already. */
function readJournal(inOrder: { id: number }[] | Int32Array): AsyncGenerator<JournalLine[]> {
  return inSlices(inOrder, async (these, ids) => {
    const rows = await getDatabase().all<JournalLine>(
      `SELECT ${journalLine} FROM transaction_lines line JOIN tranzactii entry ON entry.id = line.tranzactie_id
       WHERE line.id ${these} ORDER BY ${journalByDate}`,
      ids,
    );
    return withShownTexts(rows, 'description');
  });
}

/** The whole journal by date, in slices of few milliseconds. A long entry is put in order once. */
export async function* journalLines(importId: number): AsyncGenerator<JournalLine[]> {
  const db = getDatabase();
  await ensureJournalTotals(importId);
  for (let start = 0, inOrder; ; start += inOrder.length) {
    inOrder = await db.all<{ id: number }>(
      `SELECT line.id ${orderedJournal} ORDER BY place.first_line, ${lineOrder}`,
      [importId, start, start + 500],
    );
    if (inOrder.length === 0) return;
    yield* readJournal(inOrder);
  }
}

/** The entries that begin within a range of lines. */
const orderedJournal = `FROM journal_order place
  JOIN transaction_lines line ON line.tranzactie_id = place.tranzactie_id
  WHERE place.import_id = ? AND place.first_line >= ? AND place.first_line < ?`;

/** Without a search the stored order tells where a page begins, however far back it lies. */
async function linesOfJournal(importId: number, { page, limit }: PageWanted) {
  const db = getDatabase();
  await ensureJournalTotals(importId);
  const counted = await db.get<{ total: number }>(
    `SELECT first_line + (SELECT COUNT(*) FROM transaction_lines line
       WHERE line.tranzactie_id = place.tranzactie_id) AS total
     FROM journal_order place WHERE import_id = ? ORDER BY first_line DESC LIMIT 1`,
    [importId],
  );
  const start = (page - 1) * limit;
  const transaction = await db.get<{ first_line: number }>(
    `SELECT first_line FROM journal_order WHERE import_id = ? AND first_line <= ?
     ORDER BY first_line DESC LIMIT 1`,
    [importId, start],
  );
  const firstLine = transaction?.first_line ?? 0;
  // An entry may have more lines than can be read whole without a pause.
  const lines = await db.all<{ id: number }>(
    `SELECT line.id ${orderedJournal}
     ORDER BY place.first_line, ${lineOrder} LIMIT ${limit} OFFSET ${start - firstLine}`,
    [importId, firstLine, start + limit],
  );
  return { lines, total: counted?.total ?? 0 };
}

async function linesFound(importId: number, { page, limit }: PageWanted, search: string) {
  const lines = await foundLines(importId, search);
  return { lines: lines.slice((page - 1) * limit, page * limit), total: lines.length };
}

/** All lines are looked through, which nobody should wait for at every page. */
const foundLines = keptOfImports(20, async (importId, search: string) => {
  await ensureJournalTotals(importId);
  const { condition: where, values: parameters } = containing(search, {
    texts: ['line.description'],
    codes: ['line.account_id', 'line.transaction_id', 'line.source_document_id'],
  });
  return inBookOrder(slices<PlacedLine>(importId, { ...placed, where, parameters }));
});
