import { inTurns, slicesInTurns } from '../../../utils/longLists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import {
  counted,
  exceeds,
  firstOf,
  groupedBy,
  addTurnover,
  isDoubleEntry,
  markup,
  optional,
  placeholders,
  prefixCondition,
  report,
  reportFinding,
  rulesOf,
  startsWithAny,
  text,
  totalTurnover,
  transactionKey,
  type Rule,
  type Turnover,
  type Run,
} from './shared.ts';

const accountingAct = 'Legea 82/1991 art.20';
const accountingRules = 'OMFP 1802/2014';

export const journalRules = rulesOf({
  'JRN-001': {
    finds: 'Tranzacții din jurnal în care debitul nu este egal cu creditul.',
    category: 'Jurnal',
    law: 'Legea 82/1991 art.20 - Principiul dublei înregistrări',
    allClear: { title: 'Debit = Credit pe fiecare tranzacție', law: accountingAct },
    tips: [
      'Este <strong>cea mai gravă eroare</strong>: cu o notă neechilibrată balanța nu se închide, iar ANAF respinge fișierul.',
      'Deschideți tranzacția în programul de contabilitate și căutați o linie ștearsă, o sumă modificată numai pe o parte sau un TVA corectat de mână.',
      'Dacă în program nota este echilibrată, la export s-au pierdut linii: generați din nou fișierul SAF-T.',
      'Diferențele <strong>sub 1 leu</strong> vin din rotunjiri: închideți-le pe <code>658</code> sau pe <code>758</code>.',
    ],
  },
  'JRN-002': {
    finds: 'Totalul debitului din tot jurnalul diferă de cel al creditului.',
    category: 'Jurnal',
    title: 'Total general debit ≠ Total general credit',
    law: accountingAct,
    allClear: { title: 'Total general debit = Total general credit', law: accountingAct },
    tips: [
      'Diferența este suma notelor neechilibrate: corectați tranzacțiile semnalate la <strong>JRN-001</strong> și totalul se închide singur.',
      'Dacă nicio tranzacție nu este semnalată, s-au adunat multe rotunjiri mici: verificați notele în valută și repartizările de cheltuieli.',
    ],
  },
  'CHV-001': {
    finds: 'Cheltuieli înregistrate pe credit sau închise fără contul 121.',
    category: 'Erori contabile',
    status: 'avertisment',
    law: accountingRules,
  },
  'CHV-002': {
    finds: 'Venituri înregistrate pe debit sau închise fără contul 121.',
    category: 'Erori contabile',
    status: 'avertisment',
    law: accountingRules,
  },
});

/** `isDoubleEntry` as a condition of a statement. */
const isDoubleEntryLine = `(NOT ${prefixCondition('account_id', ['8', '9'])}
  OR ${prefixCondition('account_id', ['891', '892'])})`;

/** JRN-001: every transaction has equal debit and credit. */
export async function verifyJournalDebitCredit(run: Run): Promise<void> {
  const rule = journalRules['JRN-001'];
  let isEven = true;
  // A program that exports one side wrong does so in every transaction, so they are reported as they come.
  for await (const entries of slicesInTurns(await unevenEntries(run))) {
    for (const { transaction_id, description, debit, credit } of await unevenPostings(run, entries)) {
      isEven = false;
      reportFinding(run, rule, {
        title: text`Debit ≠ Credit: tranzacția ${transaction_id}`,
        details: markup`${optional('', description, ': ')}Debit=${debit}, Credit=${credit}`,
        expected: debit,
        found: credit,
        subject: { kind: 'transaction', code: transaction_id },
      });
    }
  }
  if (!isEven) return;
  const count = await countPostings(run);
  report(run, rule, {
    allClear: count > 0 && {
      details:
        `Verificat ${counted(count, 'tranzacție', 'tranzacții')} - toate echilibrate ` +
        '(fără conturile din clasele 8 și 9)',
    },
  });
}

interface Entry extends Turnover {
  transaction_id: string;
  entry: number | null;
}

/**
 * Of an id that many transactions share only the uneven ones, and none where they are even together: an entry may have
 * a piece in each of several journals.
 */
async function unevenEntries({ books, tolerance }: Run): Promise<Entry[]> {
  const entries = new Map<string | number, Entry>();
  // One that goes on in the next slice is uneven in both.
  for await (const rows of books.slices<Entry>({
    select:
      'transaction_id, tranzactie_id AS entry, SUM(debit_amount) AS debit, SUM(credit_amount) AS credit',
    from: 'transaction_lines',
    where: isDoubleEntryLine,
    groupBy: 'transaction_id, tranzactie_id',
    having: 'ABS(SUM(debit_amount) - SUM(credit_amount)) > 0.000001',
  })) {
    for (const row of rows) {
      const key = row.entry ?? row.transaction_id;
      const known = entries.get(key);
      if (known) addTurnover(known, row);
      else entries.set(key, row);
    }
  }
  const ofId = groupedBy([...entries.values()], ({ transaction_id }) => transaction_id);
  return [...ofId.values()].flatMap((pieces) =>
    exceeds(sumOf(pieces, 'debit') - sumOf(pieces, 'credit'), tolerance) ? pieces : [],
  );
}

/** Entries under one id are one posting, unless they are described differently. */
async function unevenPostings({ db, tolerance }: Run, entries: Entry[]): Promise<(Posting & Turnover)[]> {
  const ids = entries.flatMap(({ entry }) => entry ?? []);
  const named = await db.all<{ id: number; description: string | null }>(
    `SELECT id, description FROM tranzactii WHERE id IN (${placeholders(ids)})`,
    ids,
  );
  const descriptions = new Map(named.map(({ id, description }) => [id, description]));
  const postings = new Map<string, Posting & Turnover>();
  for (const { transaction_id, entry, debit, credit } of entries) {
    const description = descriptions.get(entry ?? 0) ?? null;
    const key = JSON.stringify([transaction_id, description]);
    const known = postings.get(key);
    if (known) addTurnover(known, { debit, credit });
    else postings.set(key, { transaction_id, description, debit, credit });
  }
  return [...postings.values()].filter(({ debit, credit }) => exceeds(debit - credit, tolerance));
}

async function countPostings(run: Run): Promise<number> {
  const { db, importId } = run;
  const all = await db.get<{ ids: number }>(
    'SELECT COUNT(DISTINCT transaction_id) AS ids FROM tranzactii WHERE import_id = ?',
    [importId],
  );
  const shared = await db.all<{ transaction_id: string }>(
    'SELECT transaction_id FROM tranzactii WHERE import_id = ? GROUP BY transaction_id HAVING COUNT(*) > 1',
    [importId],
  );
  const postings = await postingsOf(
    run,
    shared.map(({ transaction_id }) => transaction_id),
  );
  return (all?.ids ?? 0) - shared.length + postings.length;
}

interface Posting {
  transaction_id: string;
  description: string | null;
}

/** Transactions under one id are one posting, unless they are described differently. */
async function postingsOf({ db, importId }: Run, ids: string[]): Promise<Posting[]> {
  const postings: Posting[] = [];
  for await (const part of slicesInTurns(ids)) {
    // Ordered by the bare id, SQLite walks all transactions of the import instead of looking these up.
    const rows = await db.all<Posting>(
      `SELECT transaction_id, description FROM tranzactii
       WHERE import_id = ? AND transaction_id IN (${placeholders(part)}) ORDER BY id + 0`,
      [importId, ...part],
    );
    // Some programs give one id to all transactions, which are too many for one call.
    for (const posting of rows.filter(firstOf(['transaction_id', 'description']))) postings.push(posting);
  }
  return postings;
}

/** JRN-002: the whole journal has equal debit and credit. */
export async function verifyJournalTotals(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const { debit, credit } = totalTurnover(await books.turnover.byAccount(), isDoubleEntry);
  const totals = { expected: debit, found: credit };
  report(run, journalRules['JRN-002'], {
    findings: exceeds(debit - credit, tolerance) && {
      details: markup`Total debit jurnal: ${debit}, Total credit jurnal: ${credit}`,
      ...totals,
    },
    allClear: {
      details: markup`Total debit: ${debit}, Total credit: ${credit} (fără conturile din clasele 8 și 9)`,
      ...totals,
    },
  });
}

/**
 * CHV-001 and CHV-002: expenses are credited and revenues debited to close them into account 121, in the
 * same transaction of the same journal, which may post no more than their difference there; or to correct an
 * invoice, to leave them to later months, because something comes back to the stock, because somebody gets his
 * money back, to take out the VAT that they were booked with, or because less tax is due. What an invoice is rounded by may
 * stand on either side.
 */
export async function verifyCheltuieliVenituriCorespondenta(run: Run): Promise<void> {
  const { lines, closed } = await closingLines(run);
  for (const closing of closings) {
    const { rule, title, side, accounts, except, corrects } = closing;
    const open = lines.filter(
      (line) =>
        line[side] >= 1 &&
        line.account_id.startsWith(accounts) &&
        !startsWithAny(line.account_id, except) &&
        !closed.has(transactionKey(line)),
    );
    const explained = await explainedEntries(run, open, closing);
    const unexplained = open.filter(
      (line) => round2(line[side] - (explained.get(transactionKey(line)) ?? 0)) > 0,
    );
    const isNew = firstOf<ClosingLine>(['account_id', 'description', side]);
    await inTurns(unexplained, (line) => {
      if (!isNew(line)) return;
      reportFinding(run, rule, {
        title: text`${title} fără cont 121: ${line.account_id}`,
        details:
          markup`Contul ${line.account_id}${optional(' (', line.description, ')')} este pe ${side} cu ${line[side]} RON, dar nota ` +
          `nici nu îl închide prin 121, nici nu corectează ${corrects}.`,
        found: line[side],
        subject: { kind: 'account', code: line.account_id },
      });
    });
  }
}

interface Closing {
  rule: Rule;
  title: string;
  side: keyof Turnover;
  opposite: keyof Turnover;
  accounts: string;
  except: string[];
  /** Accounts on the other side that explain a line, and those that do so up to their own sum. */
  corrections: string[];
  upTo: string[][];
  corrects: string;
}

const credited: Closing = {
  rule: journalRules['CHV-001'],
  title: 'Cheltuială pe credit',
  side: 'credit',
  opposite: 'debit',
  accounts: '6',
  except: ['609', '691', '698'],
  corrections: ['40', '471', '3', '512', '4282', '46'],
  upTo: [['4426'], ['531']],
  corrects:
    'o factură de la furnizor (40), o cheltuială în avans (471) sau un consum din stoc (3), nici nu ' +
    'recuperează suma prin bancă (512) sau casă (531), de la salariați (4282) sau de la alți debitori (46), nici ' +
    'nu scoate din ea TVA de dedus (4426)',
};

/** A tax that was charged too high is taken back where it is owed. */
const taxCredited = (accounts: string, owed: string): Closing => ({
  ...credited,
  accounts,
  except: [],
  upTo: [...credited.upTo, [owed]],
  corrects: `${credited.corrects}, nici nu micșorează impozitul datorat (${owed})`,
});

const closings: Closing[] = [
  credited,
  taxCredited('691', '4411'),
  taxCredited('698', '4418'),
  {
    rule: journalRules['CHV-002'],
    title: 'Venit pe debit',
    side: 'debit',
    opposite: 'credit',
    accounts: '7',
    except: ['709', '71', '72'],
    corrections: ['41', '472'],
    upTo: [
      ['4427', '446'],
      ['512', '531'],
    ],
    corrects:
      'o factură către client (41) sau un venit în avans (472), nici nu dă bani înapoi din bancă (512) sau din ' +
      'casă (531), nici nu scoate din el TVA colectată (4427) sau datorată altui stat (446)',
  },
];

interface ClosingLine extends Turnover {
  journal_id: string | null;
  transaction_id: string;
  account_id: string;
  description: string | null;
}

/** Credited expenses and debited revenues, and the transactions that post something on account 121. */
async function closingLines({ books }: Run) {
  const lines: ClosingLine[] = [];
  const closed = new Set<string>();
  for await (const rows of books.slices<ClosingLine>({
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
      else if (line.journal_id !== null) closed.add(transactionKey(line));
    }
  }
  return { lines, closed };
}

/**
 * How much each of these lines' entries explains by what it posts on the other side: a correction all of it, VAT and
 * money no more than themselves.
 */
async function explainedEntries(
  { db, importId }: Run,
  lines: ClosingLine[],
  { opposite, corrections, upTo }: Closing,
): Promise<Map<string, number>> {
  const explained = new Map<string, number>();
  const sums = upTo.map(
    (accounts, i) =>
      `SUM(CASE WHEN ${prefixCondition('account_id', accounts)} THEN ${opposite}_amount ELSE 0 END) AS sum_${i}`,
  );
  for await (const ids of slicesInTurns(new Set(lines.map(({ transaction_id }) => transaction_id)))) {
    const entries = await db.all<
      Pick<ClosingLine, 'journal_id' | 'transaction_id'> & { corrections: number } & Record<
          `sum_${number}`,
          number
        >
    >(
      `SELECT journal_id, transaction_id,
         SUM(CASE WHEN ${prefixCondition('account_id', corrections)} THEN 1 ELSE 0 END) AS corrections,
         ${sums.join(', ')}
       FROM transaction_lines WHERE import_id = ? AND transaction_id IN (${placeholders(ids)})
         AND ${opposite}_amount > 0 AND ${prefixCondition('account_id', [...corrections, ...upTo.flat()])}
       GROUP BY journal_id, transaction_id`,
      [importId, ...ids],
    );
    for (const entry of entries) {
      const most = Math.max(...upTo.map((_, i) => entry[`sum_${i}`] ?? 0));
      explained.set(transactionKey(entry), entry.corrections > 0 ? Infinity : most);
    }
  }
  return explained;
}
