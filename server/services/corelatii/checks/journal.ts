import type { Database } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { round2 } from '../../../utils/money.ts';
import { addResult, type Results } from '../results.ts';
import {
  accountTurnovers,
  placeholders,
  plainNumber,
  prefixCondition,
  shown,
  shownInHtml,
  slices,
  slicesOf,
  startsWithAny,
  totalTurnover,
  transactionKey,
  type Turnover,
} from './shared.ts';

const category = 'Jurnal';

/** JRN-001: every transaction has equal debit and credit. */
export async function verifyJournalDebitCredit(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  let found = false;
  for (const { transaction_id, description, debit, credit } of await unevenTransactions(db, importId)) {
    if (Math.abs(debit - credit) <= tolerance) continue;
    found = true;
    addResult(
      results,
      category,
      `Debit ≠ Credit: tranzacția ${shown(transaction_id)}`,
      'JRN-001',
      'eroare',
      `${shownInHtml(description)}: Debit=${plainNumber(round2(debit))}, Credit=${plainNumber(round2(credit))}`,
      debit,
      credit,
      'Legea 82/1991 art.20 - Principiul dublei înregistrări',
    );
  }
  if (found) return;
  const count = await countTransactions(db, importId);
  if (count === 0) return;
  const title = 'Debit = Credit pe fiecare tranzacție';
  const details = `Verificat ${count} tranzacții - toate echilibrate`;
  addResult(results, category, title, 'JRN-001', 'ok', details, null, null, 'Legea 82/1991 art.20');
}

interface PostedTransaction {
  transaction_id: string;
  description: string | null;
}

/**
 * The transactions that may be uneven, once per description that their id was posted with; the sums
 * hold all lines of the id, in whatever journal. Nearly every id is even within its slice, so only the
 * few others are summed whole.
 */
async function unevenTransactions(db: Database, importId: number): Promise<(PostedTransaction & Turnover)[]> {
  const suspects = new Set<string>();
  for await (const rows of slices<{ transaction_id: string }>(db, importId, {
    select: 'transaction_id',
    from: 'transaction_lines',
    groupBy: 'transaction_id',
    having: 'ABS(SUM(debit_amount) - SUM(credit_amount)) > 0.000001',
  })) {
    for (const { transaction_id } of rows) suspects.add(transaction_id);
  }
  const uneven = new Map<string, PostedTransaction & Turnover>();
  for (const ids of slicesOf([...suspects], 500)) {
    const sums = await db.all<Turnover & { transaction_id: string }>(
      `SELECT transaction_id, SUM(debit_amount) AS debit, SUM(credit_amount) AS credit FROM transaction_lines
       WHERE import_id = ? AND transaction_id IN (${placeholders(ids)}) GROUP BY transaction_id`,
      [importId, ...ids],
    );
    const sumsOf = new Map(sums.map((sum) => [sum.transaction_id, sum]));
    const posted = await db.all<PostedTransaction>(
      `SELECT transaction_id, description FROM tranzactii
       WHERE import_id = ? AND transaction_id IN (${placeholders(ids)}) ORDER BY id`,
      [importId, ...ids],
    );
    for (const transaction of posted) {
      const sum = sumsOf.get(transaction.transaction_id);
      if (sum) uneven.set(postingKey(transaction), { ...sum, ...transaction });
    }
    await turnOfEventLoop();
  }
  return [...uneven.values()];
}

async function countTransactions(db: Database, importId: number): Promise<number> {
  const posted = new Set<string>();
  for await (const rows of slices<PostedTransaction>(db, importId, {
    select: 'transaction_id, description',
    from: 'tranzactii',
  })) {
    for (const transaction of rows) posted.add(postingKey(transaction));
  }
  return posted.size;
}

function postingKey({ transaction_id, description }: PostedTransaction): string {
  return `${transaction_id}\0${description ?? ''}`;
}

/** JRN-002: the whole journal has equal debit and credit. */
export async function verifyJournalTotals(
  db: Database,
  importId: number,
  tolerance: number,
  results: Results,
): Promise<void> {
  const { debit, credit } = totalTurnover(await accountTurnovers(db, importId, results));
  const [debitText, creditText] = [plainNumber(round2(debit)), plainNumber(round2(credit))];
  if (Math.abs(debit - credit) > tolerance) {
    const details = `Total debit jurnal: ${debitText}, Total credit jurnal: ${creditText}`;
    const title = 'Total general debit ≠ Total general credit';
    addResult(results, category, title, 'JRN-002', 'eroare', details, debit, credit, 'Legea 82/1991 art.20');
  } else {
    const details = `Total debit: ${debitText}, Total credit: ${creditText}`;
    const title = 'Total general debit = Total general credit';
    addResult(results, category, title, 'JRN-002', 'ok', details, debit, credit, 'Legea 82/1991 art.20');
  }
}

/**
 * CHV-001 and CHV-002: expenses are credited and revenues debited to close them into account 121, in the
 * same transaction of the same journal.
 */
export async function verifyCheltuieliVenituriCorespondenta(
  db: Database,
  importId: number,
  results: Results,
): Promise<void> {
  const { lines, closed } = await closingLines(db, importId);
  for (const { code, title, kind, side, opposite, accounts, except } of closings) {
    const reported = new Set<string>();
    for (const line of lines) {
      if (line[side] <= 0 || !line.account_id.startsWith(accounts)) continue;
      if (startsWithAny(line.account_id, except) || closed[opposite].has(keyOf(line))) continue;
      const key = JSON.stringify([line.account_id, line.description, line[side]]);
      if (reported.has(key)) continue;
      reported.add(key);
      addResult(
        results,
        'Erori contabile',
        `${title} fără cont 121: ${shown(line.account_id)}`,
        code,
        'avertisment',
        `Contul ${shownInHtml(line.account_id)} (${shownInHtml(line.description)}) este pe ${side} ` +
          `fără corespondent 121. Contul 121 nu va fi corelat cu conturile de ${kind}.`,
        null,
        line[side],
        'OMFP 1802/2014',
      );
    }
  }
}

const closings = [
  {
    code: 'CHV-001',
    title: 'Cheltuială pe credit',
    kind: 'cheltuieli',
    side: 'credit',
    opposite: 'debit',
    accounts: '6',
    except: ['609'],
  },
  {
    code: 'CHV-002',
    title: 'Venit pe debit',
    kind: 'venituri',
    side: 'debit',
    opposite: 'credit',
    accounts: '7',
    except: ['709', '71', '72'],
  },
] as const;

interface ClosingLine extends Turnover {
  journal_id: string | null;
  transaction_id: string;
  account_id: string;
  description: string | null;
}

/** Credited expenses and debited revenues, and the transactions that debit or credit account 121. */
async function closingLines(db: Database, importId: number) {
  const lines: ClosingLine[] = [];
  const closed = { debit: new Set<string>(), credit: new Set<string>() };
  for await (const rows of slices<ClosingLine>(db, importId, {
    select: `journal_id, transaction_id, account_id, description,
      debit_amount AS debit, credit_amount AS credit`,
    from: 'transaction_lines',
    where: `${prefixCondition('account_id', ['121'])}
      OR credit_amount > 0 AND ${prefixCondition('account_id', ['6'])}
      OR debit_amount > 0 AND ${prefixCondition('account_id', ['7'])}`,
  })) {
    for (const line of rows) {
      if (!line.account_id.startsWith('121')) lines.push(line);
      // Lines stored before journals were kept belong to no transaction.
      else if (line.journal_id !== null) {
        if (line.debit > 0) closed.debit.add(keyOf(line));
        if (line.credit > 0) closed.credit.add(keyOf(line));
      }
    }
  }
  return { lines, closed };
}

function keyOf({ journal_id, transaction_id }: ClosingLine): string {
  return transactionKey(journal_id, transaction_id);
}
