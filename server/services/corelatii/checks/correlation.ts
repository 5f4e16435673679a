/*
 * Checks that the entries in the journal explain how the balances changed between the opening and
 * the closing of the period. The chart of accounts supplies the balances and the ledger's turnover
 * supplies the movements, both as debit less credit. COR-001 compares the two totals once, and
 * COR-002 repeats the comparison for each account with turnover. Differences within the run's
 * tolerance are accepted.
 */
import { round2 } from '../../../utils/money.ts';
import {
  counted,
  exceeds,
  isOnBalance,
  markup,
  noTurnover,
  report,
  reportEach,
  rulesOf,
  text,
  totalBalances,
  totalTurnover,
  type Run,
} from './shared.ts';

const accountingRules = 'OMFP 1802/2014';

/**
 * COR-001 has a fixed title because it gives one row per run. The titles of COR-002 name the
 * account and are made along with the finding.
 */
export const correlationRules = rulesOf({
  'COR-001': {
    finds: 'Mișcarea netă din jurnal diferă de modificarea netă a soldurilor din balanță.',
    needs: 'whole ledger',
    category: 'Corelație Balanță-Jurnal',
    title: 'Mișcare netă jurnal ≠ Modificare netă balanță',
    status: 'avertisment',
    law: 'OMFP 1802/2014; Normele D.406 ANAF',
    allClear: { title: 'Mișcare netă jurnal = Modificare netă balanță', law: accountingRules },
    tips: [
      'Rezolvați întâi conturile semnalate la <strong>COR-002</strong>: diferențele lor dau diferența totală.',
      'Dacă acolo nu este semnalat niciun cont, jurnalul are note pe un cont care lipsește din planul de conturi, sau soldul unui cont s-a schimbat fără note (vedeți BAL-001).',
    ],
  },
  'COR-002': {
    finds: 'Conturi al căror rulaj din jurnal nu explică modificarea soldului din balanță.',
    needs: 'whole ledger',
    category: 'Corelație Balanță-Jurnal',
    law: 'OMFP 1802/2014; D.406',
    allClear: {
      title: 'Rulaje jurnal concordă cu modificările din balanță pe fiecare cont cu rulaj',
      law: accountingRules,
    },
    tips: [
      'Comparați <strong>fișa contului</strong> cu balanța lunii: o notă a fost adăugată, ștearsă sau schimbată după calculul soldurilor.',
      'Verificați că notele și soldul stau pe același cont: dacă notele sunt pe analitic, iar soldul pe sintetic, exportați ambele la același nivel.',
      'Refaceți balanța după ultima notă a lunii și exportați din nou fișierul.',
    ],
  },
});

/** COR-001 and COR-002: the journal moves the balances by what they changed, in all and per account. */
export async function verifyBalanceJournalCorrelation(run: Run): Promise<void> {
  const { tolerance, books } = run;
  const accounts = await books.chartOfAccounts();
  const turnovers = await books.turnover.byAccount();

  // Accounts outside the balance sheet, such as 8035, are left out of the turnover. They may be
  // posted on one side only, which would upset the total.
  const { debit, credit } = totalTurnover(turnovers, isOnBalance);
  const { sid, sic, sfd, sfc } = totalBalances(accounts);
  const movement = round2(debit - credit);
  // Growth in debit less growth in credit, the same sign as `movement`, so the two can be
  // subtracted directly.
  const change = round2(sfd - sid - (sfc - sic));
  const both = {
    details: markup`Mișcare netă jurnal: ${movement}, Modificare netă balanță: ${change}`,
    expected: movement,
    found: change,
  };
  report(run, correlationRules['COR-001'], {
    findings: exceeds(movement - change, tolerance) && both,
    allClear: both,
  });

  // Rounding comes first because corrections in red leave noise: 0.1 + 0.2 - 0.3 is not quite 0.
  // An account with equal debit and credit still counts as moved, while one whose balance changed
  // without entries does not appear here.
  const moved = accounts.filter(({ account_id }) => {
    const { debit, credit } = turnovers.get(account_id) ?? noTurnover;
    return round2(debit) !== 0 || round2(credit) !== 0;
  });
  await reportEach(
    run,
    correlationRules['COR-002'],
    moved,
    ({ account_id, description, sid, sic, sfd, sfc }) => {
      // Accounts in `moved` have turnover, so the fallback only serves the type.
      const { debit, credit } = turnovers.get(account_id) ?? noTurnover;
      const movement = round2(debit - credit);
      // Net closing less net opening: 21,200 - 20,000 gives 1,200, and against a movement of 1,190
      // that leaves 10 unexplained.
      const change = round2(round2(sfd - sfc) - round2(sid - sic));
      if (!exceeds(change - movement, tolerance)) return null;
      // The balance is the expected side here and the journal the found one, the other way round
      // than in COR-001.
      return {
        title: text`Neconcordanță cont ${account_id}`,
        details:
          markup`Cont ${account_id} (${description}): Rulaj jurnal net=${movement}, ` +
          markup`Diferență balanță net=${change}`,
        expected: change,
        found: movement,
        subject: { kind: 'account', code: account_id },
      };
    },
    { details: `Verificat pe ${counted(moved.length, 'cont', 'conturi')} cu rulaj` },
  );
}
