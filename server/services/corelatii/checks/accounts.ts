/*
 * Checks the balances and turnovers of an import's accounts and reports what does not add up.
 * `accountRules` holds the wording, law and advice of each rule, and the functions below supply
 * the findings. Each takes the accounts or turnovers from `run.books`, decides account by account
 * or on the totals, and hands its findings to `reportEach` or `report` together with the text for
 * when there are none. Amounts are mostly compared within `run.tolerance`; the test for negative
 * balances has a fixed limit of its own.
 */
import { round2 } from '../../../utils/money.ts';
import { buildSuggestions } from '../advice.ts';
import { withoutVat } from './invoiceAccounts/registration.ts';
import {
  counted,
  exceeds,
  hasBalance,
  isOnBalance,
  markup,
  noTurnover,
  report,
  reportEach,
  rulesOf,
  startsWithAny,
  text,
  totalTurnover,
  type Account,
  type Turnover,
  type Run,
} from './shared.ts';

const accountingAct = 'Legea 82/1991 art.20';
const accountingRules = 'OMFP 1802/2014';

/**
 * BAL-006 has its title here because it reports one total, while the other checks build a title
 * for each account. Only SNC-001 sets a status, that of a warning. A tip with `accounts` is shown
 * only if the account of a finding starts with one of them; plain strings are always shown.
 */
export const accountRules = rulesOf({
  'BAL-005': {
    finds: 'Conturi al căror sold final nu iese din soldul inițial și rulaj, după tipul contului.',
    needs: 'whole ledger',
    category: 'Balanță',
    law: accountingRules,
    allClear: {
      title: 'Solduri finale corecte pe tip cont (Activ/Pasiv/Bifuncțional)',
      law: accountingRules,
    },
    tips: [
      'Comparați rulajul din <strong>fișa contului</strong> cu cel din balanță: o notă a fost ștearsă sau adăugată după calculul soldurilor.',
      'Verificați <code>AccountType</code> în planul de conturi: un cont care poate avea sold pe oricare parte (<code>121</code>, <code>4428</code>, <code>473</code>) se declară <em>Bifunctional</em>.',
      'Verificați că soldul și rulajul stau pe același cont: dacă notele sunt pe analitic, iar soldul pe sintetic, exportați ambele la același nivel.',
    ],
  },
  'BAL-006': {
    finds: 'Totalul rulajelor debitoare diferă de cel al rulajelor creditoare.',
    category: 'Balanță',
    title: 'Total rulaje debitoare ≠ creditoare (fără cls 8,9)',
    law: accountingAct,
    allClear: { title: 'Total rulaje debitoare = creditoare (fără cls 8,9)', law: accountingAct },
    tips: [
      'Rezolvați notele semnalate la <strong>JRN-001</strong>: diferența fiecăreia ajunge în totalul rulajelor.',
      'Căutați note cu un cont din clasa 8 sau 9 pe o parte și un cont obișnuit pe cealaltă: conturile din aceste două clase nu intră în corespondență cu cele din clasele 1–7.',
      'Comparați totalul rulajelor cu <strong>balanța de verificare</strong> a lunii: partea care diferă (debit sau credit) arată unde au rămas linii neexportate.',
    ],
  },
  'SNE-001': {
    finds: 'Conturi cu un sold scris cu minus în balanță.',
    needs: 'balances',
    category: 'Erori contabile',
    law: accountingRules,
    allClear: { title: 'Niciun sold scris cu minus în balanță', law: accountingRules },
    tips: [
      'Un sold nu se scrie cu minus: treceți-l pe cealaltă parte (un debit de −100 este un credit de 100) și căutați înregistrarea care l-a întors, de pildă un storno pus de două ori.',
    ],
  },
  'SNC-001': {
    finds: 'Conturi de TVA, cheltuieli sau venituri rămase cu sold, deși se închid la sfârșitul lunii.',
    needs: 'balances',
    category: 'Erori contabile',
    status: 'avertisment',
    law: accountingRules,
    allClear: { title: 'Conturile 4426/4427/clasa 6/7 sunt închise', law: accountingRules },
    tips: [
      {
        accounts: ['442'],
        tip: 'Lipsește nota de închidere a TVA: <code>4427 = 4426</code>, cu diferența în <code>4423</code> sau <code>4424</code>.',
      },
      {
        accounts: ['6', '7'],
        tip: 'Lipsește închiderea prin <code>121</code>, sau o notă a fost operată după ea: refaceți închiderea lunii.',
      },
      'Exportați fișierul după închidere: un export făcut înainte arată conturile deschise.',
    ],
  },
});

/** BAL-005: the closing balance follows from opening balance and turnover, seen from the side of the account. */
export async function verifyBalanceByAccountType(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const turnovers = await books.turnover.byAccount();
  // Accounts that cannot be judged are dropped before the loop, so the number in the all-clear
  // text counts only those really tested.
  const accounts = (await books.chartOfAccounts()).filter(
    (account) => hasBalance(account) && isOnBalance(account.account_id) && hasSide(account),
  );
  // The last argument is false when no account was left to test, so books without balances get no
  // all-clear.
  await reportEach(
    run,
    accountRules['BAL-005'],
    accounts,
    (account) => {
      const { account_id, description, type } = account;
      // An account without postings is absent from the map and counts with a turnover of zero, so
      // its closing balance must equal the opening one.
      const { computed, stated, formula, closing } = closingBalance(
        account,
        turnovers.get(account_id) ?? noTurnover,
      );
      // With 120 computed and 119.98 stated, the difference of 0.02 is a finding at a tolerance of
      // 0.01.
      if (!exceeds(computed - stated, tolerance)) return null;
      return {
        title: text`Sold final eronat cont ${kinds.get(type)} ${account_id}`,
        details: markup`Cont ${account_id} (${description}): ${formula()} = ${computed} ≠ ${closing()} = ${stated}`,
        expected: computed,
        found: stated,
        subject: { kind: 'account', code: account_id },
      };
    },
    accounts.length > 0 && { details: `Verificat ${counted(accounts.length, 'cont', 'conturi')}` },
  );
}

/** Whether an account's type asks for a balance; a type written in any other way asks for nothing. */
function hasSide({ type, sfd, sfc }: Account): boolean {
  // An Activ or Pasiv account is tested even when it closes at zero; a Bifunctional one only if a
  // closing side is filled in.
  return kinds.has(type) && (type !== 'Bifunctional' || sfd !== 0 || sfc !== 0);
}

/**
 * Works out both balances as debit minus credit, then turns both signs for an account read from
 * the credit side. Opening credit 10, no turnover and closing credit 15 first give -10 and -15,
 * then 10 and 15. As both signs turn together, the size of the difference stays the same.
 */
function closingBalance({ type, sid, sic, sfd, sfc }: Account, { debit: rd, credit: rc }: Turnover) {
  const computed = round2(sid - sic + rd - rc);
  const stated = round2(sfd - sfc);
  // A Bifunctional account follows its larger closing side; with equal sides it is read from the
  // debit side.
  const isOwed = type === 'Pasiv' || (type === 'Bifunctional' && sfc > sfd);
  return isOwed
    ? {
        computed: round2(-computed),
        stated: round2(-stated),
        // Functions rather than strings, so the text is built only for accounts that turn out to
        // be wrong.
        formula: () => text`SIC(${sic}) - SID(${sid}) + RC(${rc}) - RD(${rd})`,
        closing: () => text`SFC(${sfc}) - SFD(${sfd})`,
      }
    : {
        computed,
        stated,
        formula: () => text`SID(${sid}) - SIC(${sic}) + RD(${rd}) - RC(${rc})`,
        closing: () => text`SFD(${sfd}) - SFC(${sfc})`,
      };
}

/**
 * The keys must match the file's spelling exactly, so "activ" is not found and such an account is
 * not tested. The values are the words used in the titles.
 */
const kinds = new Map<string | null, string>([
  ['Activ', 'activ'],
  ['Pasiv', 'pasiv'],
  ['Bifunctional', 'bifuncțional'],
]);

/** BAL-006: the period's debit turnover equals the credit turnover. */
export async function verifyTotalRulaje(run: Run): Promise<void> {
  const { tolerance, books } = run;
  // Accounts off the balance sheet are left out, since an entry on them may have one side only:
  // 500 on the debit of 8035 must not upset the totals.
  const { debit, credit } = totalTurnover(await books.turnover.byAccount(), isOnBalance);
  // Shared by the finding and the all-clear, so the user sees both totals either way.
  const totals = {
    details: markup`Total RD: ${debit}, Total RC: ${credit}`,
    expected: debit,
    found: credit,
  };
  report(run, accountRules['BAL-006'], {
    findings: exceeds(debit - credit, tolerance) && totals,
    allClear: totals,
  });
}

/** SNE-001: no balance is negative; down to -1 it may be rounding. */
export async function verifySolduriNegative(run: Run): Promise<void> {
  const accounts = await run.books.chartOfAccounts();
  // The smallest of the four balances decides, and -1 itself still passes. Once an account is
  // reported, all its negative balances are listed, even a -0.20 that would pass alone. The
  // all-clear has no condition, so empty books get it too.
  await reportEach(
    run,
    accountRules['SNE-001'],
    accounts,
    ({ account_id, description, sid, sic, sfd, sfc }) =>
      Math.min(sid, sic, sfd, sfc) < -1
        ? {
            title: text`Sold negativ: cont ${account_id}`,
            details:
              markup`Cont ${account_id} (${description}):` +
              Object.entries({ SID: sid, SIC: sic, SFD: sfd, SFC: sfc })
                .filter(([, amount]) => amount < 0)
                .map(([name, amount]) => text` ${name}=${amount}`)
                .join(''),
            subject: { kind: 'account', code: account_id },
          }
        : null,
    {
      details: 'Soldurile inițiale și finale sunt scrise fără minus, în afara rotunjirilor de cel mult 1 leu',
    },
  );
}

/** There is nothing to settle with the state: the advice for those who pay VAT would lead to a debt. */
const outsideVat = {
  tips: [
    'Firma nu este înregistrată în scopuri de TVA, deci nu deduce TVA: mutați soldul contului <code>4426</code> în costul bunului sau al serviciului cumpărat, de exemplu <code>628 = 4426</code>.',
    'Cu sold pe <code>4427</code>, căutați factura emisă cu TVA: stornați-o și emiteți-o fără TVA; altfel taxa se datorează, deși nu sunteți plătitor.',
    'Dacă firma s-a înregistrat între timp, corectați <code>TaxType</code> în datele ei și exportați din nou fișierul.',
  ],
};

/** SNC-001: VAT, expenses and revenues are closed at the end of the month. */
export async function verifyConturiNeInchise(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const accounts = await books.chartOfAccounts();
  // Read from the import itself, since the tax type decides which advice suits an open VAT
  // account.
  const company = await run.db.get<{ type: string | null }>(
    'SELECT company_tax_type AS type FROM imports WHERE id = ?',
    [run.importId],
  );
  // A missing import or tax type is treated as empty text, and spaces around the code are ignored.
  // Only the presence of the key in `withoutVat` matters here, not its value.
  const paysNoVat = (company?.type?.trim() ?? '') in withoutVat;
  await reportEach(
    run,
    accountRules['SNC-001'],
    accounts,
    ({ account_id, description, sfd, sfc }) => {
      // Each side is tested alone, so 500 in debit and 500 in credit is open although the
      // difference is 0.
      const isOpen = exceeds(sfd, tolerance) || exceeds(sfc, tolerance);
      // Prefixes, so sub-accounts such as 4427.01 count as well; other accounts under 442, such as
      // 4428, may keep a balance.
      if (!isOpen || !startsWithAny(account_id, ['4426', '4427', '6', '7'])) return null;
      // For a company outside VAT the advice is written into the details of its VAT accounts. Of
      // the accounts that get this far, only those under 4426 and 4427 start with 442.
      return {
        title: text`Cont neînchis: ${account_id}`,
        details:
          markup`Cont ${account_id} (${description}) ar trebui să fie închis. SFD=${sfd}, SFC=${sfc}` +
          (paysNoVat && account_id.startsWith('442') ? buildSuggestions(outsideVat) : ''),
        expected: 0,
        found: Math.abs(sfd - sfc),
        subject: { kind: 'account', code: account_id },
      };
    },
    { details: 'Conturile 4426 și 4427 și cele din clasele 6 și 7 au sold final zero' },
  );
}
