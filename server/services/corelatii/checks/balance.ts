/*
 * Four tests of a file's trial balance, BAL-001 to BAL-004, run on the chart of accounts that the
 * books of a run supply. The first recomputes the closing balance of an account from its opening
 * balance and turnover, the second looks at the side on which a closing balance stands, and the
 * last two weigh total debit against total credit. A table holds the Romanian texts and legal
 * grounds of the rules; the exported functions look their rule up there by code and pass it, with
 * findings or an all-clear, to the shared report helpers. No function uses the result of another.
 */
import { inTurns } from '../../../utils/longLists.ts';
import { round2 } from '../../../utils/money.ts';
import {
  buildBalanceEquationTable,
  counted,
  exceeds,
  hasBalance,
  isOnBalance,
  largestBy,
  markup,
  noTurnover,
  report,
  reportEach,
  rulesOf,
  text,
  totalBalances,
  type Account,
  type Turnover,
  type Run,
} from './shared.ts';

const accountingAct = 'Legea 82/1991 art.20';
const doubleEntry = 'Legea 82/1991 art.20 - Dubla înregistrare';

/**
 * The verify functions index this table by code, so a renamed key must change there too. BAL-003
 * and BAL-004 carry a fixed title because their call passes none, while BAL-001 puts a count into
 * its title and BAL-002 the account. BAL-001 sets inLei to false: what it reports as found is a
 * number of accounts, not a sum of money.
 */
export const balanceRules = rulesOf({
  'BAL-001': {
    finds: 'Conturi la care soldul inițial plus rulajul nu dau soldul final.',
    needs: 'whole ledger',
    inLei: false,
    category: 'Balanță',
    law: 'Legea 82/1991 art.20 - Registrele de contabilitate; OMFP 1802/2014',
    allClear: { title: 'Sold inițial + Rulaj = Sold final (conturile cu sold)', law: accountingAct },
    tips: [
      'Verificarea urmează ecuația <strong>SI + Rulaj D − Rulaj C = SF</strong> pe fiecare cont.',
      'Cauze frecvente: note contabile neechilibrate, tranzacții importate parțial, erori de paginare la exportul din programul de contabilitate.',
      'Deschideți în jurnal tranzacțiile din această lună ale contului: diferența ar trebui să se regăsească într-o singură înregistrare.',
      {
        accounts: ['4423', '4424', '4426', '4427', '4428'],
        tip: 'Conturile de TVA se închid la sfârșitul lunii prin <code>4427 = 4426</code> și <code>4427 = 4423</code> sau <code>4424 = 4426</code>: verificați că nota de închidere există.',
      },
    ],
  },
  'BAL-002': {
    finds:
      'Conturi cu sold pe partea greșită: un cont de activ cu sold creditor sau unul de pasiv cu sold debitor.',
    needs: 'balances',
    category: 'Balanță',
    status: 'avertisment',
    law: 'OMFP 1802/2014 - Plan de conturi general',
    allClear: { title: 'Solduri finale pe partea cerută de tipul contului', law: 'OMFP 1802/2014' },
    tips: [
      'Deschideți fișa contului și căutați nota care i-a întors soldul: o sumă pe partea greșită sau înregistrată de două ori.',
      {
        accounts: ['3'],
        tip: 'S-a descărcat mai mult decât s-a recepționat: căutați o recepție neînregistrată, o descărcare făcută de două ori sau pe altă gestiune.',
      },
      {
        accounts: ['40', '41'],
        tip: 'Dacă soldul este real, mutați-l în contul lui: avansul dat unui furnizor în <code>409</code>, avansul primit de la un client în <code>419</code>.',
      },
      {
        accounts: ['43', '44'],
        tip: 'S-a plătit mai mult decât s-a datorat sau lipsește nota datoriei: comparați soldul cu <strong>fișa pe plătitor</strong> din SPV. Un plus real se compensează cu datoria următoare.',
      },
      {
        accounts: ['5121', '5124'],
        tip: 'Un cont la bancă are sold creditor din două cauze: banca a acordat un <strong>descoperit de cont</strong> (overdraft), și atunci extrasul arată același sold, sau există <strong>încasări neînregistrate</strong>.',
      },
      {
        accounts: ['5'],
        tip: 'Confruntați soldul cu <strong>extrasul de cont</strong> și cu <strong>registrul de casă</strong>: dacă diferă, lipsește o încasare sau o plată este înregistrată de două ori.',
      },
    ],
  },
  'BAL-003': {
    finds: 'Totalul soldurilor inițiale debitoare diferă de cel al soldurilor creditoare.',
    needs: 'balances',
    category: 'Balanță',
    title: 'Dezechilibru solduri inițiale',
    law: doubleEntry,
    allClear: {
      title: 'Echilibru solduri inițiale (Total SI Debit = Total SI Credit)',
      law: accountingAct,
    },
    tips: [
      'Comparați cont cu cont soldurile inițiale din fișier cu soldurile finale din <strong>balanța lunii precedente</strong>: lipsește un cont sau un sold a fost preluat greșit.',
      'Verificați dacă fișierul cuprinde și contul sintetic, și analiticele lui: atunci același sold se adună de două ori.',
      'Dacă ați schimbat programul de contabilitate, verificați preluarea soldurilor, în primul rând la <code>121</code>, <code>1171</code> și la conturile de parteneri.',
    ],
  },
  'BAL-004': {
    finds: 'Totalul soldurilor finale debitoare diferă de cel al soldurilor creditoare.',
    needs: 'balances',
    category: 'Balanță',
    title: 'Dezechilibru solduri finale',
    law: doubleEntry,
    allClear: { title: 'Echilibru solduri finale (Total SF Debit = Total SF Credit)', law: accountingAct },
    tips: [
      'Rezolvați întâi notele semnalate la <strong>JRN-001</strong>: o singură notă neechilibrată strică totalul soldurilor finale.',
      'Dacă aceeași diferență apare și la soldurile inițiale (BAL-003), cauza este în luna precedentă, nu în aceasta.',
      'Refaceți balanța după ultima notă a lunii și exportați din nou fișierul: soldurile finale pot fi calculate înaintea ultimelor înregistrări.',
    ],
  },
});

/** BAL-001: opening balance plus turnover gives the closing balance, account by account. */
export async function verifyBalanceEquation(run: Run): Promise<void> {
  const { tolerance, books } = run;
  // This filtered list is also what the all-clear counts. If nothing passes the filter, findings
  // and allClear are both false, so the rule isn't declared fulfilled on the strength of zero
  // accounts.
  const accounts = (await books.chartOfAccounts()).filter(
    (account) => isOnBalance(account.account_id) && hasBalance(account),
  );
  // Fetched once for all accounts, so that the loop below only looks up a map.
  const turnovers = await books.turnover.byAccount();
  const broken: ReturnType<typeof balanceEquation>[] = [];
  // The callback fills broken, so this must be awaited before its length is read.
  await inTurns(accounts, (account) => {
    // An account that no entry touched is missing from the map; noTurnover then takes the place of
    // undefined, which balanceEquation could not read.
    const equation = balanceEquation(account, turnovers.get(account.account_id) ?? noTurnover);
    if (exceeds(equation.diff, tolerance)) broken.push(equation);
  });

  // Ranked by size whatever the sign: a difference of -500 comes before one of 200. The subject
  // below is guarded because an empty list has no worst account.
  const worst = largestBy(broken, ({ diff }) => Math.abs(diff));
  report(run, balanceRules['BAL-001'], {
    findings: broken.length > 0 && {
      title: `Sold inițial + Rulaj ≠ Sold final (${counted(broken.length, 'cont', 'conturi')})`,
      details: buildBalanceEquationTable(broken, balanceRules['BAL-001']),
      expected: 0,
      found: broken.length,
      subject: worst && { kind: 'account', code: worst.account_id },
    },
    allClear: accounts.length > 0 && {
      details: `Verificat pe ${counted(accounts.length, 'cont', 'conturi')} cu sold`,
    },
  });
}

/**
 * Works on signed amounts, debit above zero and credit below, so the type of the account doesn't
 * matter. Opening credit 1000, turnover 200 debit and 500 credit: -1000 + 200 - 500 = -1300. A
 * closing credit of 1300 gives -1300 too and a diff of 0; one of 1250 gives a diff of -50.
 */
function balanceEquation({ account_id, description, sid, sic, sfd, sfc }: Account, turnover: Turnover) {
  // Each step is rounded to keep the binary residue of decimal fractions out of the next one and
  // out of the table.
  const netOpening = round2(sid - sic);
  const expected = round2(netOpening + turnover.debit - turnover.credit);
  const actual = round2(sfd - sfc);
  return {
    account_id,
    description,
    netOpening,
    rulajDebit: round2(turnover.debit),
    rulajCredit: round2(turnover.credit),
    expected,
    actual,
    diff: round2(expected - actual),
  };
}

/** BAL-002: an asset account has no credit balance, a liability account no debit balance. */
export async function verifyAccountNature(run: Run): Promise<void> {
  // Unlike BAL-001 this takes the whole chart: accounts without a closing balance drop out in
  // wrongSide, since neither amount is above zero.
  const accounts = await run.books.chartOfAccounts();
  await reportEach(
    run,
    balanceRules['BAL-002'],
    accounts,
    (account) => {
      const { account_id, description, type } = account;
      const side = wrongSide(account);
      // Null means that this account has nothing to report.
      if (side === null) return null;
      return {
        title: text`Natură sold incorectă: cont ${account_id}`,
        details: markup`Cont ${account_id} (${description}) tip ${type} are sold ${side}`,
        subject: { kind: 'account', code: account_id },
      };
    },
    { details: 'Niciun cont de activ nu are soldul final pe credit și niciun cont de pasiv pe debit' },
  );
}

/**
 * Gives the Romanian word for the side that the details name, or null if the balance is
 * acceptable. Types other than Activ and Pasiv give null, as either side is allowed for them.
 */
function wrongSide({ type, sfd, sfc }: Account): string | null {
  // The other side must be exactly zero: an asset account with 50 on credit and 0 on debit is
  // reported, one with amounts on both sides is not.
  if (type === 'Activ' && sfc > 0 && sfd === 0) return 'creditor';
  if (type === 'Pasiv' && sfd > 0 && sfc === 0) return 'debitor';
  return null;
}

/** BAL-003 and BAL-004: the debit balances of all accounts equal the credit balances. */
export async function verifyOpeningClosingBalance(run: Run): Promise<void> {
  const { tolerance, books } = run;
  // One pass over the accounts yields all four totals, so both rules judge the same set of
  // accounts.
  const { sid, sic, sfd, sfc } = totalBalances(await books.chartOfAccounts());
  // Reported separately, so that an opening imbalance stays distinguishable from one that shows
  // only at closing.
  for (const { rule, sign, debit, credit } of [
    { rule: balanceRules['BAL-003'], sign: 'SI', debit: sid, credit: sic },
    { rule: balanceRules['BAL-004'], sign: 'SF', debit: sfd, credit: sfc },
  ]) {
    // Neither side is the right one by itself; debit is merely shown as expected and credit as
    // found. The same object serves both outcomes, so the totals are shown even when they agree.
    const totals = {
      details: markup`Total ${sign} debit: ${debit}, Total ${sign} credit: ${credit}`,
      expected: debit,
      found: credit,
    };
    // Within the tolerance findings becomes false and the all-clear applies. Debit 1000 and credit
    // 990 leave 10 to be held against the tolerance.
    report(run, rule, { findings: exceeds(debit - credit, tolerance) && totals, allClear: totals });
  }
}
