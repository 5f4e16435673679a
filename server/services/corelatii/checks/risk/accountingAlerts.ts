/*
 * Looks for bookkeeping steps that a ledger seems to lack and reports them as warnings. The alerts
 * share one reading of the account sums and of the period, and do not depend on each other's
 * results. Balances and turnovers decide first; where they alone would raise a false alarm, a
 * check goes on to the transaction lines or to a helper. The stock check is an entry point of its
 * own and reads the sums for itself. Findings are mostly joined to their condition by &&, so
 * report() is called either way and gets a false value when there is nothing to tell.
 */
import { slicesInTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  exceeds,
  firstInWords,
  markup,
  placeholders,
  prefixCondition,
  report,
  rulesOf,
  startsWithAny,
  text,
  type Run,
} from '../shared.ts';
import { accountSums, common, periodOf, type AccountSums, type Period } from '../figures.ts';
import { leaseInstalments } from './leasing.ts';
import { hasShareCapital } from './shareCapital.ts';

/**
 * What the rules have in common. It is spread into each, and a field written after the spread
 * wins: ALR-001 has its own law, CRS-001 its own category.
 */
const alert = {
  needs: 'whole ledger',
  category: 'Alerte',
  status: 'avertisment',
  law: 'OMFP 1802/2014',
} as const;

/**
 * ALR-008 and CRS-001 carry no title, because theirs names the accounts concerned and comes with
 * each finding.
 */
export const accountingAlertRules = rulesOf({
  'ALR-001': {
    finds: 'Luni fără cheltuiala cu salariile (641).',
    ...alert,
    title: 'Nu ați înregistrat cheltuiala cu salariile (641)',
    law: 'Legea 53/2003 - Codul Muncii',
  },
  'ALR-002': {
    finds: 'Salariile nete din luna precedentă apar neplătite.',
    ...alert,
    title: 'Nu ați înregistrat plata salariilor nete din luna anterioară',
  },
  'ALR-003': {
    finds: 'Avansuri din salarii (425) rămase cu sold la sfârșitul lunii.',
    ...alert,
    title: 'Avansurile din salarii (425) ar trebui închise la finalul lunii',
  },
  'ALR-004': {
    finds: 'Capitalul social subscris (1012) lipsește din balanță.',
    ...alert,
    title: 'Nu ați subscris capitalul social (1012)',
    law: 'Legea 31/1990 - Legea societăților',
  },
  'ALR-005': {
    finds: 'Rezultatul anului precedent nu a fost trecut în contul 1171.',
    ...alert,
    title: 'Nu ați transferat rezultatul anului anterior (1171)',
  },
  'ALR-006': {
    finds: 'Avansuri de trezorerie (542) rămase cu sold la sfârșitul anului.',
    ...alert,
    title: 'Contul 542 nu ar trebui să aibă sold la finalul anului',
  },
  'ALR-007': {
    finds: 'Imobilizări pentru care nu s-a înregistrat amortizarea.',
    ...alert,
    title: 'Nu ați înregistrat amortizarea (6811/280+281)',
    law: 'OMFP 1802/2014 - Amortizarea imobilizărilor',
  },
  'ALR-008': {
    ...alert,
    finds: 'Cheltuiala cu amortizarea nu corespunde cu rulajul conturilor de amortizare.',
  },
  'ALR-009': {
    finds: 'Capital social subscris, dar încă nevărsat (1011).',
    ...alert,
    title: 'Capital social subscris dar nevărsat (1011)',
    law: 'Legea 31/1990 art.9 — Vărsarea capitalului social',
  },
  'ALR-010': {
    finds: 'Solduri în valută care nu au fost reevaluate la cursul BNR.',
    ...alert,
    title: 'Solduri valutare fără reevaluare la curs BNR',
    law: 'OMFP 1802/2014 pct.318-321 — Reevaluarea elementelor în valută',
  },
  'ALR-011': {
    finds: 'Rate de leasing fără cheltuieli cu dobânzile.',
    ...alert,
    title: 'Rate leasing (167) fără cheltuieli cu dobânzile (666)',
    law: 'OMFP 1802/2014 / IFRS 16 — Contabilitatea leasingului',
  },
  'CRS-001': {
    finds: 'Cheltuieli cu stocurile care nu corespund cu ieșirile din conturile de stoc.',
    ...alert,
    category: 'Corelații contabile',
  },
});

/** ALR-001 to ALR-011: steps of bookkeeping that a month commonly lacks. */
export async function verifyAlerteContabile(run: Run): Promise<void> {
  const sums = await accountSums(run.books);
  const period = await periodOf(run);
  verifySalaries(run, sums);
  await verifyCapital(run, sums);
  verifyYear(run, sums, period);
  await verifyDepreciation(run, sums, period);
  verifyUnpaidCapital(run, sums);
  await verifyRevaluation(run, sums);
  await verifyLeasing(run, sums);
}

/**
 * ALR-001 to ALR-003: nothing here says how many people the company employs, so what it owes at
 * the start of the period stands in for that.
 */
function verifySalaries(run: Run, { sumSold, debited, subjectOf }: AccountSums): void {
  // Who had employees last month owes for them when this one begins.
  const before = sumSold('42', 'sic') + sumSold('43', 'sic');
  // Needs both a debt at the start and no expense at all. With 5,000 RON owed and nothing on 641
  // there is a finding; with nothing owed, a company without employees is left in peace.
  report(run, accountingAlertRules['ALR-001'], {
    findings: debited('641') === 0 &&
      before > 0 && {
        details:
          markup`La începutul perioadei se datorau ${before} RON salariaților și pentru ei (conturile 42 și 43), dar în ` +
          'perioadă nu s-a înregistrat nicio cheltuială cu salariile. Dacă nu mai aveți salariați, ignorați.',
        subject: subjectOf('42', '43'),
      },
  });
  // Compares the opening debt with everything debited to 421 in the period, whatever it was for.
  // 8,000 owed against 6,000 debited is a finding; against 9,000 it is none.
  const [owed, paid] = [sumSold('421', 'sic'), debited('421')];
  report(run, accountingAlertRules['ALR-002'], {
    findings: owed > 0 &&
      owed > paid && {
        details: markup`Sold inițial 421: ${owed}, RD 421: ${paid}. Dacă salariile nu au fost încă plătite, ignorați.`,
        expected: owed,
        found: paid,
        subject: subjectOf('421'),
      },
  });
  // Only the closing debit balance counts, so an advance that was given and settled within the
  // period raises nothing.
  const advances = sumSold('425', 'sfd');
  report(run, accountingAlertRules['ALR-003'], {
    findings: advances > 0 && {
      details: markup`Sold final debitor 425: ${advances}`,
      expected: 0,
      found: advances,
      subject: subjectOf('425'),
    },
  });
}

/** ALR-004: a company has a capital. */
async function verifyCapital(run: Run, { sumSold }: AccountSums): Promise<void> {
  // What is subscribed but not paid in yet is another matter, and so is a capital that was paid back just now.
  if (sumSold('101', 'sfc') !== 0 || sumSold('101', 'sic') !== 0) return;
  // Reached only if group 101 is empty at the start and at the end. hasShareCapital() has the last
  // word, and is not asked for a ledger that shows a capital.
  report(run, accountingAlertRules['ALR-004'], {
    findings: (await hasShareCapital(run)) && {
      details: 'Contul 1012 - Capital subscris vărsat nu are sold',
    },
  });
}

/** ALR-005 and ALR-006: what the first and the last month of a year have to settle. */
function verifyYear(run: Run, { sumSold, debited, credited, subjectOf }: AccountSums, period: Period): void {
  // Both opening sides of 121 are added, so a loss to carry over counts like a profit. A period
  // that starts in January with 20,000 on 121 is reported if 1171 did not move; turnover on either
  // side of 1171 is taken as the transfer, without comparing amounts.
  report(run, accountingAlertRules['ALR-005'], {
    findings: period.firstMonth === 1 &&
      sumSold('121', 'sid') + sumSold('121', 'sic') > 0 &&
      debited('1171') + credited('1171') === 0 && {
        details: 'În ianuarie ar trebui să transferați rezultatul exercițiului precedent pe contul 1171',
        subject: subjectOf('121'),
      },
  });
  // An open advance is ordinary during the year, so the balance is judged only if the period ends
  // in December.
  const advances = sumSold('542', 'sfd');
  report(run, accountingAlertRules['ALR-006'], {
    findings: period.lastMonth === 12 &&
      advances > 0 && {
        details:
          markup`Sold final debitor 542: ${advances}. ` +
          'Avansurile de trezorerie trebuie decontate până la 31 decembrie.',
        expected: 0,
        found: advances,
        subject: subjectOf('542'),
      },
  });
}

/** What few companies have (`rare`) is named where it moved. */
const worn = [
  {
    expense: '6811',
    credits: ['280', '281'],
    rare: [],
    name: 'Amortizarea imobilizărilor (necorporale + corporale)',
  },
  { expense: '6813', credits: ['291'], rare: ['290', '293'], name: 'Ajustări depreciere imobilizări' },
  { expense: '6812', credits: ['151'], rare: [], name: 'Provizioane' },
];

/** ALR-007 and ALR-008: assets wear out, and what is charged for it stands on the accounts that gather it. */
async function verifyDepreciation(
  run: Run,
  { sumSold, debited, credited, subjectOf }: AccountSums,
  { months }: Period,
): Promise<void> {
  // What was bought this month wears out from the next one on.
  const there = (account: string) => {
    // For a single month the smaller of opening and closing balance counts. 10,000 at the start
    // and 50,000 at the end give 10,000, without what came in; 10,000 and 4,000 give 4,000,
    // without what went out. For a longer period the closing balance is taken as it is.
    const closing = sumSold(account, 'sfd');
    return months === 1 ? Math.min(closing, sumSold(account, 'sid')) : closing;
  };
  // Land (211) does not wear out, so it is taken off the group before anything is compared.
  const gross = round2(there('21') - there('211'));
  const depreciated = sumSold('281', 'sfc');
  // Judged by what is still to be written off, so that assets that are nearly or fully worn raise
  // nothing: 30,000 gross with 29,500 depreciated leaves 500, which is not above 1,000.
  const left = round2(gross - depreciated);
  report(run, accountingAlertRules['ALR-007'], {
    findings: left > 1000 &&
      debited('6811') === 0 && {
        details:
          markup`Aveți imobilizări amortizabile cu valoare rămasă de ${left} RON (cont 21 fără terenuri: ${gross}, ` +
          markup`amortizare cumulată 281: ${depreciated}), dar cheltuiala cu amortizarea (6811) este zero în perioadă. ` +
          'Excepții legitime: puse în funcțiune la finalul lunii sau amânarea amortizării în luna intrării.',
        found: left,
        subject: subjectOf('212', '213', '214', '215', '216', '217'),
      },
  });
  for (const { expense, credits, rare, name } of worn) {
    const charged = debited(expense);
    // A rare account joins the sum and the title only if it was credited. With nothing on 290 and
    // 293 the pair reads 6813/291; with a credit on 290 it reads 6813/291+290.
    const moved = [...credits, ...rare.filter((account) => credited(account) !== 0)];
    const gathered = round2(moved.reduce((total, account) => total + credited(account), 0));
    const accounts = moved.join('+');
    // Without a charge there is nothing to match; for 6811 that case belongs to ALR-007. The
    // transaction lines are read only for a pair whose plain sums disagree by more than the
    // tolerance.
    if (charged <= 0 || !exceeds(charged - gathered, run.tolerance)) continue;
    const ofEarlierYears = await correctedThroughResults(run, moved);
    // The correction is added back before the second comparison. With 1,000 charged and 1,300
    // credited, of which 300 against 1174, the difference is 1,000 - 1,300 + 300 = 0 and nothing
    // is reported.
    report(run, accountingAlertRules['ALR-008'], {
      findings: exceeds(charged - gathered + ofEarlierYears, run.tolerance) && {
        title: text`Rulaje necorelate ${expense}/${accounts}: ${name}`,
        details:
          markup`RD ${expense}: ${charged}, RC ${accounts}: ${gathered}` +
          (ofEarlierYears === 0 ? '' : markup`, din care ${ofEarlierYears} corectează ani anteriori (1174)`),
        expected: charged,
        found: round2(gathered - ofEarlierYears),
        subject: subjectOf(expense),
      },
    });
  }
}

/** What these accounts are credited with against 1174: an error of earlier years is no expense of this one. */
async function correctedThroughResults({ db, importId }: Run, accounts: string[]): Promise<number> {
  const sumOf = (side: 'debit' | 'credit', prefixes: string[]) =>
    `SUM(CASE WHEN ${prefixCondition('account_id', prefixes)} THEN ${side}_amount ELSE 0 END)`;
  // Grouped by transaction because a correction shows only where 1174 and one of these accounts
  // meet in the same entry. An entry that has just one of them gets 0 for the other.
  const entries = await db.all<{ corrected: number; gathered: number }>(
    `SELECT ${sumOf('debit', ['1174'])} AS corrected, ${sumOf('credit', accounts)} AS gathered
     FROM transaction_lines WHERE import_id = ? AND ${prefixCondition('account_id', ['1174', ...accounts])}
     GROUP BY tranzactie_id + 0`,
    [importId],
  );
  // The two sides are matched within each entry and only then added up. Matching the totals
  // instead would pair a debit of 1174 with a credit from an unrelated entry.
  return round2(entries.reduce((sum, { corrected, gathered }) => sum + common(corrected, gathered), 0));
}

/**
 * ALR-009: capital that was subscribed waits on 1011 until it is paid in. A net balance of zero or
 * on the debit side raises nothing.
 */
function verifyUnpaidCapital(run: Run, sums: AccountSums): void {
  const unpaid = sums.netCredit('1011');
  report(run, accountingAlertRules['ALR-009'], {
    findings: unpaid > 0 && {
      details:
        markup`Sold net creditor 1011: ${unpaid} RON. Capitalul subscris trebuie vărsat conform actului constitutiv ` +
        '(30% la constituire, restul în max 12 luni pentru SA, respectiv conform actului constitutiv pentru SRL).',
      expected: 0,
      found: unpaid,
      subject: sums.subjectOf('1011'),
    },
  });
}

/** ALR-010: what is held in other currencies is valued anew each month. */
async function verifyRevaluation(run: Run, { accountsOn, debited, credited }: AccountSums): Promise<void> {
  // Each account is netted first, and what comes to 1 RON or less on either side is dropped:
  // 500.60 in debit and 500 in credit leave 0.60, which is no balance to revalue.
  const open = accountsOn('5124', '5125', '5126', '5127', '5314')
    .map((account) => ({ ...account, net: round2(account.sfd - account.sfc) }))
    .filter(({ net }) => Math.abs(net) > 1);
  // One exchange difference, a loss on 665 or a gain on 765, is enough to take the revaluation as
  // done. These sums are at hand, so they are looked at before the transaction lines are read.
  if (open.length === 0 || debited('665') !== 0 || credited('765') !== 0) return;
  const inForeignCurrency = await accountsInForeignCurrency(run);
  // What is on its way (5125) is mostly paid by card, in lei.
  const held = open.filter(
    ({ account_id }) => startsWithAny(account_id, ['5124', '5314']) || inForeignCurrency.has(account_id),
  );
  // If no line of the ledger is in a foreign currency, even a balance on 5124 or 5314 is not
  // reported: the number of the account alone is too weak a sign.
  if (inForeignCurrency.size === 0 || held.length === 0) return;
  // Absolute amounts are added, so that an overdrawn account does not hide another: 3,000 and
  // -2,000 make 5,000.
  const total = round2(held.reduce((sum, { net }) => sum + Math.abs(net), 0));
  // The finding leads to the account with the largest balance on either side. toSorted() returns a
  // new array, so the list in the text keeps the order of the accounts.
  const [largest] = held.toSorted((one, other) => Math.abs(other.net) - Math.abs(one.net));
  const accounts = firstInWords(
    held,
    ({ account_id, description, net }) => markup`${account_id} (${description}): ${net}`,
  );
  report(run, accountingAlertRules['ALR-010'], {
    findings: {
      details:
        markup`Există solduri valutare (total: ${total} RON) dar nu s-au înregistrat diferențe de curs valutar (665/765). ` +
        'La finalul fiecărei luni trebuie reevaluate soldurile valutare la cursul BNR.\n\n' +
        `Conturi: ${accounts.join('; ')}`,
      found: total,
      subject: largest && { kind: 'account', code: largest.account_id },
    },
  });
}

async function accountsInForeignCurrency({ books }: Run): Promise<Set<string>> {
  const accounts = new Set<string>();
  // An empty currency counts as lei. So does NULL, because NOT IN yields NULL for it and the row
  // falls out. UPPER lets "ron" pass for RON.
  for await (const lines of books.slices<{ account_id: string }>({
    select: 'account_id',
    from: 'transaction_lines',
    where: "UPPER(currency_code) NOT IN ('', 'RON')",
    groupBy: 'account_id',
  })) {
    for (const { account_id } of lines) accounts.add(account_id);
  }
  return accounts;
}

/** ALR-011: leasing costs interest. */
async function verifyLeasing(run: Run, { debited, subjectOf }: AccountSums): Promise<void> {
  // Needs a movement on 167 and none on 666: any interest in the period ends the check, before the
  // instalments are looked for.
  if (debited('167') === 0 || debited('666') !== 0) return;
  // As 167 holds other debts too, the amount comes from leaseInstalments() and not from the
  // turnover of the account; 0 raises nothing.
  const instalments = await leaseInstalments(run);
  report(run, accountingAlertRules['ALR-011'], {
    findings: instalments > 0 && {
      details:
        markup`RD 167 (rate): ${instalments} RON, dar RD 666 (cheltuieli dobânzi) = 0. ` +
        'Contul 167 ține și alte datorii; dacă este leasing financiar, contractul trebuie să genereze cheltuieli cu ' +
        'dobânzile.',
      found: instalments,
      subject: subjectOf('167'),
    },
  });
}

/**
 * Where fromOpeningStock is true, a stock that was there at the start ends the check for that
 * pair. With 2,000 on 3024 at the beginning, 6024 is passed over, while 603 is still compared when
 * 303 opens with the same sum.
 */
const consumed = [
  { expense: '6024', stock: '3024', name: 'Piese de schimb', fromOpeningStock: true },
  { expense: '6028', stock: '3028', name: 'Alte materiale consumabile', fromOpeningStock: true },
  { expense: '603', stock: '303', name: 'Obiecte de inventar', fromOpeningStock: false },
];

/** CRS-001: what is consumed leaves the stock. */
export async function verifyCorelatiiStocuri(run: Run): Promise<void> {
  const { sumSoldInitial, debited, credited, subjectOf } = await accountSums(run.books);
  for (const { expense, stock, name, fromOpeningStock } of consumed) {
    const { sid, sic } = sumSoldInitial(stock);
    // Either side of the opening balance counts as a stock, but only beyond the tolerance, so a
    // remainder of rounding does not change the path taken.
    const hadStock = exceeds(sid, run.tolerance) || exceeds(sic, run.tolerance);
    if (fromOpeningStock && hadStock) continue;
    // Small firms keep no such stock: what they buy is an expense at once.
    if (!hadStock && credited(stock) === 0 && debited(stock) === 0) continue;
    // A first look at the plain sums, which spares a pair that agrees the queries of fromStock().
    if (!exceeds(debited(expense) - credited(stock), run.tolerance)) continue;
    // Judged anew on the entries that remain. Say 6028 is debited with 900 and 3028 credited with
    // 400: if 500 of the expense was booked straight against 401, that entry falls out, 400 stands
    // against 400 and nothing is reported.
    const { used, released } = await fromStock(run, expense, stock);
    report(run, accountingAlertRules['CRS-001'], {
      findings: exceeds(used - released, run.tolerance) && {
        title: text`Necorelate ${expense}/${stock}: ${name}`,
        details:
          markup`RD ${expense}: ${used}, RC ${stock}: ${released}, fără ce s-a cumpărat și trecut direct pe cheltuieli. ` +
          'Rulajele debitoare ale conturilor de cheltuieli trebuie să fie egale cu rulajele creditoare ale conturilor ' +
          'de stocuri.',
        expected: used,
        found: released,
        subject: subjectOf(expense),
      },
    });
  }
}

/** Without the entries that buy something, from a supplier or for money, and those that close the month. */
async function fromStock({ db, importId }: Run, expense: string, stock: string) {
  const ofExpense = prefixCondition('account_id', [expense]);
  const ofStock = prefixCondition('account_id', [stock]);
  // Of the bare column, SQLite would walk an index of all lines.
  const entries = await db.all<{ id: number; used: number; released: number }>(
    `SELECT tranzactie_id + 0 AS id,
       SUM(CASE WHEN ${ofExpense} THEN debit_amount ELSE 0 END) AS used,
       SUM(CASE WHEN ${ofStock} THEN credit_amount ELSE 0 END) AS released
     FROM transaction_lines WHERE import_id = ? AND (${ofExpense} OR ${ofStock}) GROUP BY tranzactie_id + 0`,
    [importId],
  );
  // Transactions to leave out. They are known by their other lines, which the first query does not
  // read, so a second one has to look at the whole entry.
  const others = new Set<number>();
  for await (const part of slicesInTurns(entries)) {
    // AND binds before OR: an account under 40 or 5 excludes an entry only by a credit other than
    // zero, while any line on 121 does so by being there.
    const rows = await db.all<{ id: number }>(
      `SELECT DISTINCT tranzactie_id AS id FROM transaction_lines
       WHERE tranzactie_id IN (${placeholders(part)})
         AND (${prefixCondition('account_id', ['40', '5'])} AND credit_amount <> 0
           OR ${prefixCondition('account_id', ['121'])})`,
      part.map(({ id }) => id),
    );
    for (const { id } of rows) others.add(id);
  }
  // An entry falls out with both its sides, so expense and stock are always summed over the same
  // transactions. If none is left, both sums are 0 and the pair agrees.
  const counted = entries.filter(({ id }) => !others.has(id));
  return {
    used: round2(counted.reduce((sum, { used }) => sum + used, 0)),
    released: round2(counted.reduce((sum, { released }) => sum + released, 0)),
  };
}
