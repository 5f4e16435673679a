/*
 * Compares the balances with which a month opens with those with which the month before closed,
 * for accounts, suppliers and customers. `verifyContinuitateSolduri` finds the firm's imports for
 * the month before and merges their closing balances into one map per family. It matches that map
 * by key against the current import's opening balances. If the current import's CUI or period is
 * missing, or there is no month before, a single CSI-000 notice replaces the comparison. In
 * January, results carried between 117, 121 and 129 are taken out of the closing map first, so
 * that step has to run before `compareBalances`.
 */
import type { ImportRow } from '../../../../contract/imports.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { inTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import {
  importAsPeriod,
  periodBefore,
  periodsOf,
  startsWithAny,
  type FirmPeriod,
} from '../../books/index.ts';
import type { ContinuityRow } from '../resultTables.ts';
import {
  buildContinuityTable,
  counted,
  exceeds,
  largestBy,
  markup,
  openBooks,
  report,
  rulesOf,
  type Balances,
  type Books,
  type Run,
} from './shared.ts';

const continuity = 'OMFP 2634/2015 - Continuitatea exercițiului';

/**
 * `inLei` is false where the reported figure is a number of accounts or partners and not a sum.
 * `partnerTips` is called while this constant is being built, which works because it is a function
 * declaration. As an arrow function in a constant further down it would throw on load.
 */
export const continuityRules = rulesOf({
  'CSI-000': {
    finds: 'Continuitatea soldurilor nu a putut fi verificată, de regulă fiindcă lipsește luna precedentă.',
    needs: 'balances',
    category: 'Continuitate solduri',
    status: 'info',
  },
  'CSI-001': {
    finds: 'Conturi care încep luna cu alt sold decât cel cu care s-a închis luna precedentă.',
    needs: 'balances',
    category: 'Continuitate solduri',
    inLei: false,
    law: continuity,
    tips: [
      'Verificați că fișierul SAF-T al lunii precedente este cel <strong>complet și definitiv</strong>, nu un import intermediar, făcut înainte de închiderea lunii.',
      'Notele de regularizare operate retroactiv în luna precedentă, după închiderea lunii curente, îi schimbă soldurile finale: <strong>exportați și importați din nou</strong> fișierul acelei luni.',
      {
        accounts: ['121'],
        tip: 'La schimbarea anului, <code>121</code> se închide în <code>1171</code>. În ianuarie diferența la 121 este normală, dar trebuie să se regăsească în 1171 cu semn opus.',
      },
      {
        accounts: ['117'],
        tip: 'Căutați în fișa contului <code>117</code> o repartizare de profit (<code>1171 = 129</code>) sau o preluare de pierdere operată luna aceasta și lipsă din fișierul lunii precedente.',
      },
      {
        accounts: ['129'],
        tip: 'Comparați soldul contului <code>129</code> cu hotărârea asociaților privind repartizarea profitului: suma și data la care a fost înregistrată.',
      },
      {
        accounts: ['2'],
        tip: 'La imobilizări, verificați registrul mijloacelor fixe: amortizare recalculată retroactiv, mutări între conturi analitice, o intrare sau o ieșire operată numai într-una dintre luni.',
      },
      {
        accounts: ['3'],
        tip: 'La stocuri, verificați dacă prețul mediu ponderat a fost recalculat după închidere, dacă s-au mutat valori între gestiuni sau analitice și dacă există intrări operate retroactiv.',
      },
      {
        accounts: ['5'],
        tip: 'La trezorerie, confruntați soldul cu <strong>extrasul de cont</strong> și cu <strong>registrul de casă</strong> din ultima zi a lunii precedente: diferențele de aici sunt aproape întotdeauna greșeli de înregistrare.',
      },
      {
        accounts: ['6', '7'],
        tip: 'Conturile de cheltuieli și venituri nu au sold de la o lună la alta: în luna precedentă lipsesc notele de închidere prin <code>121</code>.',
      },
    ],
  },
  'CSI-002': {
    finds: 'Furnizori care încep luna cu alt sold decât cel cu care s-a închis luna precedentă.',
    needs: 'balances',
    category: 'Continuitate solduri',
    inLei: false,
    law: continuity,
    tips: partnerTips('furnizorului', 'furnizori', 'SupplierID', '401 = 758'),
  },
  'CSI-003': {
    finds: 'Clienți care încep luna cu alt sold decât cel cu care s-a închis luna precedentă.',
    needs: 'balances',
    category: 'Continuitate solduri',
    inLei: false,
    law: continuity,
    tips: partnerTips('clientului', 'clienți', 'CustomerID', '658 = 4111'),
  },
});

/**
 * Suppliers and customers share these tips and differ in four words. `one` has to be in the
 * genitive, as in "codul intern al furnizorului", and `many` in the plain plural. The words go
 * into the HTML unescaped, so pass fixed text and nothing read from an import.
 */
function partnerTips(one: string, many: string, code: string, settling: string): string[] {
  return [
    `Exportați din nou fișierul SAF-T al lunii precedente: între cele două exporturi s-au operat, probabil, compensări, stornări sau regularizări retroactive la ${many}.`,
    `Verificați dacă s-a schimbat codul intern al ${one} (<code>${code}</code>) de la o lună la alta: cu două coduri, sistemul vede două entități diferite.`,
    `Căutați în jurnal, la partenerii din tabel, regularizări de TVA sau avansuri și decontări care trebuiau să închidă soldul încă din luna precedentă.`,
    `Diferențele <strong>sub 1 leu</strong> sunt rotunjiri de TVA: le puteți ignora sau regla prin <code>${settling}</code>.`,
  ];
}

/** CSI-001 to CSI-003: accounts and partners open with the balances that the month before closed with. */
export async function verifyContinuitateSolduri(run: Run): Promise<void> {
  const { db, importId, tolerance, books } = run;
  // Its callers return right after it, so a run that could not compare gives no CSI-001 to CSI-003
  // rows, not even all-clear ones.
  const notCompared = (title: string, details: string) =>
    report(run, continuityRules['CSI-000'], { findings: { title, details } });

  const current = await db.get<ImportRow>('SELECT * FROM imports WHERE id = ?', [importId]);
  // A month or year of 0 counts as missing, as null does.
  if (!current?.cui || !current.period_start || !current.period_start_year) {
    return notCompared(
      'Nu se poate verifica — lipsă date perioadă/CUI',
      'Importul curent nu are CUI sau perioadă completă. ' +
        'Verificarea continuității necesită importuri consecutive.',
    );
  }
  const { cui, period_start: month, period_start_year: year } = current;
  // Used for the wording alone: January 2025 gives 12/2024. Which imports belong to that month is
  // settled by `periodEndingBefore`.
  const before = month === 1 ? { month: 12, year: year - 1 } : { month: month - 1, year };
  const previous = await periodEndingBefore(current);
  if (!previous) {
    // Month and year stand in a plain template, since `markup` writes numbers as amounts with two
    // decimals.
    return notCompared(
      'Nu există import anterior pentru luna precedentă',
      markup`Nu s-a găsit un import anterior pentru CUI ${cui} cu perioada terminând în luna ` +
        `${before.month}/${before.year}. Importați SAF-T luna anterioară pentru a activa verificarea continuității.`,
    );
  }

  const closed = `${before.month}/${before.year}`;
  const opened = `${month}/${year}`;
  // `families` is declared further down, which works because this function runs after the module
  // has loaded.
  for (const { rule, everyone, one, many, inBoth, column, kind, read } of families) {
    // Read before the closing balances, because the loop below asks it which partners to keep.
    const opening = await read(books);
    const closing = new Map<string, Entry>();
    // Accounts may get the all-clear row even when nothing was listed. Suppliers and customers
    // need at least one entry in the month before, otherwise neither a finding nor an all-clear is
    // passed on.
    let hadSome = rule.code === 'CSI-001';
    // The month before may be spread over several imports. Where two of them list the same key the
    // later one replaces the earlier, so the order of `previous.imports` decides which closing
    // balance is compared.
    for (const { id } of previous.imports) {
      const segment = await read(openBooks(id));
      hadSome ||= segment.size > 0;
      // Partners come and go, and each segment may list others.
      for (const [key, entry] of segment) if (kind === 'account' || opening.has(key)) closing.set(key, entry);
      // Reading a whole import takes long, so other work gets a turn before the next one.
      await turnOfEventLoop();
    }
    // Has to come before the comparison, as it deletes entries from `closing`. In other months a
    // change in 117, 121 or 129 is reported like that of another account.
    if (month === 1 && kind === 'account') carryResultOver(closing, opening, tolerance);
    const { differing, matching } = await compareBalances(closing, opening, tolerance);
    const differences = counted(differing.length, one, many);
    const summary = `Există ${differences} cu diferențe SF(${closed}) → SI(${opened}) — click pentru detalii`;
    // With no differences `findings` is false, and the all-clear states how many entries matched.
    // Entries found in one month alone are in neither number.
    report(run, rule, {
      findings: differing.length > 0 && {
        title: `${differences} cu SF(${closed}) ≠ SI(${opened})`,
        details: buildContinuityTable(differing, closed, opened, column, summary, rule),
        expected: 0,
        found: differing.length,
        subject: { kind, code: worstOf(differing) },
      },
      allClear: hadSome && {
        title: `${everyone} (${matching}) au SF(${closed}) = SI(${opened})`,
        details: `Verificarea continuității soldurilor pentru ${counted(matching, one, many)}${inBoth} — corect.`,
        expected: 0,
        found: 0,
      },
    });
  }
}

/**
 * One entry per rule, in the order in which the rows are reported. `kind` does more than label the
 * subject: 'account' also turns on the January step and keeps closing entries that the current
 * month does not list.
 */
const families = [
  {
    rule: continuityRules['CSI-001'],
    everyone: 'Conturile GLA din ambele fișiere',
    one: 'cont',
    many: 'conturi',
    inBoth: ' din planul de conturi',
    column: 'Cont',
    kind: 'account',
    read: accountsOf,
  },
  {
    rule: continuityRules['CSI-002'],
    everyone: 'Furnizorii din ambele fișiere',
    one: 'furnizor',
    many: 'furnizori',
    inBoth: '',
    column: 'CIF / Cod',
    kind: 'supplier',
    // Wrapped because `partnersOf` takes one partner ledger, while `read` is called with the whole
    // books.
    read: (books: Books) => partnersOf(books.suppliers),
  },
  {
    rule: continuityRules['CSI-003'],
    everyone: 'Clienții din ambele fișiere',
    one: 'client',
    many: 'clienți',
    inBoth: '',
    column: 'CIF / Cod',
    kind: 'customer',
    read: (books: Books) => partnersOf(books.customers),
  },
] as const;

/** Of the files that end before this one begins, those of the month before it. */
export async function periodEndingBefore(current: ImportRow): Promise<FirmPeriod | undefined> {
  const own = importAsPeriod(current);
  // The comparison is strict, so a file that overlaps the current period, or the current import
  // itself, does not qualify as earlier.
  const earlier = await periodsOf(
    current.user_id,
    current.cui,
    (file) => importAsPeriod(file).lastDay < own.firstDay,
  );
  // Earlier periods alone are not enough: undefined here makes the caller report that the month
  // before is missing.
  return periodBefore(earlier, own);
}

/**
 * `code` is what the table shows. It may differ from the key of the map, which is what the two
 * months are matched by.
 */
interface Entry extends Balances {
  code: string;
  description: string;
}

/** An account that the chart lists twice counts as listed last. */
async function accountsOf(books: Books): Promise<Map<string, Entry>> {
  const entries = new Map<string, Entry>();
  await inTurns(await books.chartOfAccounts(), ({ account_id: code, description, sid, sic, sfd, sfc }) => {
    entries.set(code, { code, description: description ?? '', sid, sic, sfd, sfc });
  });
  return entries;
}

/**
 * The key from `balances()` is kept as it is, so that both months match on it. The account goes
 * into the description, which tells apart two entries of one partner that stand on different
 * accounts.
 */
async function partnersOf(partners: Books['suppliers']): Promise<Map<string, Entry>> {
  const names = await partners.names();
  const entries = new Map<string, Entry>();
  await inTurns(await partners.balances(), ([key, { partner_id: code, account_id, sid, sic, sfd, sfc }]) => {
    const account = account_id === '' ? '' : ` (cont ${account_id})`;
    entries.set(key, { code, description: (names.get(code) ?? '') + account, sid, sic, sfd, sfc });
  });
  return entries;
}

/**
 * Many programs open the new year with the result of the old one carried from 121 and 129 to 117 already: nothing has
 * been lost as long as the three come to the same.
 */
function carryResultOver(closing: Map<string, Entry>, opening: Map<string, Entry>, tolerance: number): void {
  // Goes by prefix, so analytic accounts such as 1171 count too.
  const isResult = (account: string) => startsWithAny(account, ['117', '121', '129']);
  // Credit less debit, closing minus opening. If 121 closes with 500 in credit and opens at
  // nothing while 117 opens with 500 in credit, 500 - 500 leaves 0 and the result was merely
  // moved.
  let lost = 0;
  for (const [account, { sfd, sfc }] of closing) if (isResult(account)) lost += sfc - sfd;
  for (const [account, { sid, sic }] of opening) if (isResult(account)) lost -= sic - sid;
  // Some of the result is missing or new, so `closing` stays whole and the accounts are reported
  // one by one.
  if (exceeds(round2(lost), tolerance)) return;
  for (const [account, { sfd, sfc }] of closing) {
    // An account that the new year does not list is taken as unmoved. It may stay in `closing`,
    // since `compareBalances` skips what has no opening entry.
    const { sid, sic } = opening.get(account) ?? { sid: sfd, sic: sfc };
    const moved = exceeds(round2(sfd - sid), tolerance) || exceeds(round2(sfc - sic), tolerance);
    // Result accounts that did not move stay and are counted as matching. A Map allows deleting
    // the current entry while it is being iterated.
    if (moved && isResult(account)) closing.delete(account);
  }
}

/** Whose balance changed most from one month to the other. */
function worstOf(differing: ContinuityRow[]): string {
  // The change of the net balance: from 100 in debit to 20 in credit the differences are 100 and
  // -20, which makes 120.
  const change = ({ diffDebit, diffCredit }: ContinuityRow) => Math.abs(diffDebit - diffCredit);
  // The caller asks only when something differs, so the fallback is there for the type.
  return largestBy(differing, change)?.account_id ?? '';
}

/** Only what stands in both imports is compared: accounts and partners come and go. */
async function compareBalances(
  closing: Map<string, Entry>,
  opening: Map<string, Balances>,
  tolerance: number,
) {
  const differing: ContinuityRow[] = [];
  let matching = 0;
  await inTurns(closing, ([key, { code, description, sfd, sfc }]) => {
    const opened = opening.get(key);
    // Counts neither as matching nor as differing.
    if (!opened) return;
    // Rounded before subtracting, so that a difference in the table is exactly that of the two
    // figures beside it.
    const [sfDebit, sfCredit] = [round2(sfd), round2(sfc)];
    const [siDebit, siCredit] = [round2(opened.sid), round2(opened.sic)];
    const diffDebit = round2(sfDebit - siDebit);
    const diffCredit = round2(sfCredit - siCredit);
    // Debit and credit each have to agree. Closing 100 debit and 0 credit against opening 150 and
    // 50 nets to the same 100, yet it is a difference.
    if (!exceeds(diffDebit, tolerance) && !exceeds(diffCredit, tolerance)) matching += 1;
    else {
      const balances = { sfDebit, sfCredit, siDebit, siCredit, diffDebit, diffCredit };
      differing.push({ account_id: code, description, ...balances });
    }
  });
  return { differing, matching };
}
