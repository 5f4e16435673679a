/*
 * Sets amounts in the ledger against each other to find work or payments that lack the expected
 * salaries or tax. Two checks compare account turnovers: sales without salaries, and travel costs
 * that are large beside salaries. The other two build on paidPersons, which sums the expense lines
 * of suppliers identified by a personal code; one takes the rent accounts and the other the
 * remaining expenses. Thresholds keep small amounts out, and the findings carry the figures that
 * were compared.
 */
import { inForce, legalLimits, newerLaw } from '../../../../data/legalLimits.ts';
import { slicesInTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  counted,
  figure,
  isPersonalCode,
  markup,
  percent,
  placeholders,
  report,
  rulesOf,
  text,
  type Run,
} from '../shared.ts';
import { periodOf, resultTurnover } from '../figures.ts';

const ofWhole = { needs: 'whole ledger', status: 'avertisment' } as const;

export const staffRules = rulesOf({
  'FPS-001': {
    finds: 'Cifră de afaceri importantă fără nicio cheltuială cu salariile.',
    ...ofWhole,
    category: 'Activitate fără salariați',
    law: 'Legea 53/2003 — Codul Muncii; indiciu risc muncă nedeclarată',
  },
  'DIU-001': {
    finds: 'Deplasări și diurne mari față de salarii.',
    ...ofWhole,
    category: 'Diurne și deplasări',
    law: 'Cod Fiscal art.76 alin.(2) lit.k) — plafon diurnă; OG 16/2022 — recalificare',
  },
  'CHF-001': {
    finds: 'Chirii către persoane fizice, cu impozit reținut insuficient.',
    ...ofWhole,
    category: 'Chirii persoane fizice',
    law: `${legalLimits.rentTax.law} — impozit pe veniturile din cedarea folosinței bunurilor, reținere la sursă`,
  },
  'COL-001': {
    finds: 'Persoane fizice plătite des, fără un raport salarial.',
    ...ofWhole,
    category: 'Colaboratori persoane fizice',
    law: 'Cod Fiscal art.7 pct.1 — activitate dependentă; Legea 53/2003',
  },
});

/** FPS-001: somebody does the work that is sold. */
export async function verifyFaraSalariati(run: Run): Promise<void> {
  const { credited, debited, subjectOf } = resultTurnover(run);
  const turnover = await credited('70');
  // Turnover on 706 needs no staff in this reckoning, so it is taken off first: sales of 150,000
  // with 60,000 on 706 leave 90,000, below the limit.
  const operating = round2(turnover - (await credited('706')));
  const outsourced = await debited('621', '628');
  // Three conditions must hold together: more than 100,000 of operating income, nothing on 641,
  // and outsourced services below a tenth of the whole turnover, not of the operating part. With a
  // turnover of 200,000, services of 20,000 are enough to prevent the finding.
  report(run, staffRules['FPS-001'], {
    findings: operating > 100_000 &&
      (await debited('641')) === 0 &&
      outsourced < round2(turnover * 0.1) && {
        title: text`Cifră de afaceri ${turnover} RON cu zero cheltuieli salariale`,
        details:
          markup`Venituri operaționale de ${operating} RON în perioadă, fără nicio cheltuială cu personalul (641 = 0) ` +
          markup`și cu servicii externalizate reduse (621+628 = ${outsourced} RON, sub 10% din CA). ` +
          'Cine desfășoară activitatea? Posibil muncă nedeclarată sau prestații neînregistrate. Poate fi legitim la ' +
          'administrator neremunerat cu activitate proprie redusă ca volum de muncă — verificați.',
        found: operating,
        subject: await subjectOf('70'),
      },
  });
}

/** DIU-001: travel allowances do not stand in for salaries. */
export async function verifyDiurne(run: Run): Promise<void> {
  const { debited, subjectOf } = resultTurnover(run);
  const [travel, salaries] = await Promise.all([debited('625'), debited('641')]);
  // Without salaries there is nothing to divide by, so words replace the ratio.
  const ratio = salaries > 0 ? `${figure(round2(travel / salaries))}× față de` : 'mari raportat la';
  // Travel must exceed both 10,000 and half of the salaries. Travel of 12,000 against salaries of
  // 20,000 gives 'info', and against 11,000 'avertisment'. With no salaries at all the second
  // condition holds by itself.
  report(run, staffRules['DIU-001'], {
    findings: travel > 10_000 &&
      travel > salaries * 0.5 && {
        title: text`Deplasări/diurne (625): ${travel} RON vs salarii (641): ${salaries} RON`,
        status: travel > salaries ? 'avertisment' : 'info',
        details:
          `Cheltuielile cu deplasări/detașări/diurne (625) sunt ${ratio} cheltuielile salariale. ` +
          'Tiparul „salariu minim + diurnă mare" este vizat de ANAF pentru recalificare ca venit salarial ' +
          '(transport, construcții, montaj). Verificați încadrarea în plafonul legal al diurnei (2,5× nivelul ' +
          'instituțiilor publice) și documentația deplasărilor.',
        expected: salaries,
        found: travel,
        subject: await subjectOf('625'),
      },
  });
}

/** CHF-001: a company withholds the tax on the rent that it pays to a person. */
export async function verifyChirii(run: Run): Promise<void> {
  const { end } = await periodOf(run);
  // The rate is the one in force at the end of the period. Without a known rate no tax can be
  // expected, so the check ends without a row.
  const rate = inForce(legalLimits.rentTax, end);
  if (rate === undefined) return;
  const owners = await paidPersons(run, "account_id LIKE '612%'");
  const rent = round2(owners.reduce((sum, { amount }) => sum + amount, 0));
  // This also covers the case without owners, where the sum is 0, so the finding below can rely on
  // a first owner.
  if (rent <= 1000) return;
  const withheld = round2((await run.books.turnover.of('446')).credit);
  // The rate is a percentage, hence the division by 100: at a rate of 10, rent of 50,000 would
  // give 5,000.
  const tax = round2((rent * rate) / 100);
  const texts = owners.slice(0, 5).map(({ name, amount }) => markup`${name}: ${amount} RON`);
  // Only a credit below half of the expected tax counts, which leaves room for differences in
  // timing or base. Where 5,000 is expected, 2,500 passes and 2,499.99 is reported.
  report(run, staffRules['CHF-001'], {
    findings: withheld < tax * 0.5 && {
      title: text`Chirii de ${rent} RON către persoane fizice, impozit reținut insuficient`,
      details:
        `Cheltuieli cu chirii (612) către persoane fizice (identificate prin CNP): ${texts.join('; ')}. ` +
        markup`Impozit așteptat (~${percent(rate)} din brut): ${tax} RON; rulaj creditor 446: ${withheld} RON. ` +
        'Plătitorul persoană juridică are obligația reținerii la sursă a impozitului pe veniturile din chirii. ' +
        'Verificați contractele și reținerile.',
      law: newerLaw(legalLimits.rentTax, end),
      expected: tax,
      found: withheld,
      subject: { kind: 'supplier', code: owners[0]?.id ?? '' },
    },
  });
}

/** COL-001: who is paid month by month is an employee. */
export async function verifyColaboratori(run: Run): Promise<void> {
  // Rent accounts are left out here because CHF-001 takes them, so the same amount does not count
  // in both checks.
  const paid = await paidPersons(run, "account_id LIKE '6%' AND account_id NOT LIKE '612%'");
  // Both limits apply to the person as a whole: at least three transactions and more than 3,000
  // after reversals. Two payments of 5,000 are not enough, nor are three that add up to exactly
  // 3,000.
  const persons = paid.filter(({ entries, amount }) => entries >= 3 && round2(amount) > 3000);
  const total = round2(persons.reduce((sum, { amount }) => sum + amount, 0));
  const texts = persons
    .slice(0, 5)
    .map(
      ({ name, entries, amount }) =>
        markup`${name}: ${counted(entries, 'tranzacție', 'tranzacții')}, ${amount} RON`,
    );
  report(run, staffRules['COL-001'], {
    findings: persons.length > 0 && {
      title: `${counted(persons.length, 'persoană fizică plătită', 'persoane fizice plătite')} recurent pe cheltuieli, fără raport salarial`,
      details:
        `${texts.join('; ')}. ` +
        markup`Total: ${total} RON. Plățile recurente către aceleași persoane fizice (identificate prin ` +
        'CNP) pe conturi de cheltuieli pot indica activitate dependentă nedeclarată — risc de recalificare în raport ' +
        'de muncă, cu contribuții aferente.',
      found: total,
      subject: { kind: 'supplier', code: persons[0]?.id ?? '' },
    },
  });
}

interface PaidPerson {
  id: string;
  name: string;
  /**
   * Distinct transactions with a debit, not lines: two debit lines in one transaction count once.
   */
  entries: number;
  amount: number;
}

/** What was booked for each supplier who is known by the number of a person, less what was taken back. */
async function paidPersons({ db, importId, books }: Run, accounts: string): Promise<PaidPerson[]> {
  // The condition in accounts becomes part of the SQL text, so callers pass fixed strings, never
  // values from a file. Values belong in the parameters.
  const codes = await books.suppliers.codes();
  const ids = [...codes].filter(([, code]) => isPersonalCode(code.trim())).map(([id]) => id);
  if (ids.length === 0) return [];
  const names = await books.suppliers.names();
  const persons = new Map<string, PaidPerson>();
  // The ids go in slices, which bounds the number of placeholders in one statement. Each supplier
  // falls in one slice, so its sums are complete there.
  for await (const part of slicesInTurns(ids)) {
    // A line without a debit gives NULL in the CASE, which COUNT ignores, so a reversal lowers the
    // amount without counting as a payment: 5,000 debited and 1,000 credited make one entry of
    // 4,000.
    const rows = await db.all<{ id: string; entries: number; amount: number }>(
      `SELECT supplier_id AS id, COUNT(DISTINCT CASE WHEN debit_amount > 0 THEN tranzactie_id END) AS entries,
         SUM(debit_amount - credit_amount) AS amount
       FROM transaction_lines
       WHERE import_id = ? AND supplier_id IN (${placeholders(part)}) AND ${accounts}
       GROUP BY supplier_id ORDER BY MIN(id)`,
      [importId, ...part],
    );
    for (const { id, entries, amount } of rows) {
      // One person may be listed as several suppliers. The trimmed code brings them together, so
      // that split payments are measured against the limits as one; the id and name of the first
      // are kept.
      const code = codes.get(id)?.trim() ?? id;
      const known = persons.get(code);
      if (known) {
        known.entries += entries;
        known.amount += amount;
      } else persons.set(code, { id, name: names.get(id) ?? 'PF', entries, amount });
    }
  }
  return [...persons.values()];
}
