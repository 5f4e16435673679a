import { inForce, legalLimits } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import { anomalyRules } from '../../rules/anomalies.ts';
import { escaped, placeholders, plainAmount, plain, report, slicesOf, type Run } from '../shared.ts';
import { periodOf, resultTurnover } from '../figures.ts';

/** FPS-001: somebody does the work that is sold. */
export async function verifyFaraSalariati(run: Run): Promise<void> {
  const { credited, debited } = resultTurnover(run);
  const turnover = await credited('70');
  const operating = round2(turnover - (await credited('706')));
  const outsourced = await debited('621', '628');
  report(run, anomalyRules['FPS-001'], {
    findings: operating > 100_000 &&
      (await debited('641')) === 0 &&
      outsourced < round2(turnover * 0.1) && {
        title: plain`Cifră de afaceri ${turnover} RON cu zero cheltuieli salariale`,
        details:
          escaped`Venituri operaționale de ${operating} RON în perioadă, fără nicio cheltuială cu personalul (641 = 0) ` +
          escaped`și cu servicii externalizate reduse (621+628 = ${outsourced} RON, sub 10% din CA). ` +
          'Cine desfășoară activitatea? Posibil muncă nedeclarată sau prestații neînregistrate. Poate fi legitim la ' +
          'administrator neremunerat cu activitate proprie redusă ca volum de muncă — verificați.',
        found: operating,
      },
  });
}

/** DIU-001: travel allowances do not stand in for salaries. */
export async function verifyDiurne(run: Run): Promise<void> {
  const { debited } = resultTurnover(run);
  const [travel, salaries] = [await debited('625'), await debited('641')];
  const ratio = salaries > 0 ? escaped`${round2(travel / salaries)}× față de` : 'mari raportat la';
  report(run, anomalyRules['DIU-001'], {
    findings: travel > 10_000 &&
      travel > salaries * 0.5 && {
        title: plain`Deplasări/diurne (625): ${travel} RON vs salarii (641): ${salaries} RON`,
        status: travel > salaries ? 'avertisment' : 'info',
        details:
          `Cheltuielile cu deplasări/detașări/diurne (625) sunt ${ratio} cheltuielile salariale. ` +
          'Tiparul „salariu minim + diurnă mare" este vizat de ANAF pentru recalificare ca venit salarial ' +
          '(transport, construcții, montaj). Verificați încadrarea în plafonul legal al diurnei (2,5× nivelul ' +
          'instituțiilor publice) și documentația deplasărilor.',
        expected: salaries,
        found: travel,
      },
  });
}

/** CHF-001: a company withholds the tax on the rent that it pays to a person. */
export async function verifyChirii(run: Run): Promise<void> {
  const rate = inForce(legalLimits.rentTax, (await periodOf(run)).end);
  if (rate === undefined) return;
  const owners = await paidPersons(run, "account_id LIKE '612%'");
  const rent = round2(owners.reduce((sum, { amount }) => sum + amount, 0));
  if (rent <= 1000) return;
  const withheld = round2((await run.books.turnover.of('446')).credit);
  const tax = round2((rent * rate) / 100);
  const texts = owners.slice(0, 5).map(({ name, amount }) => escaped`${name}: ${round2(amount)} RON`);
  report(run, anomalyRules['CHF-001'], {
    findings: withheld < tax * 0.5 && {
      title: plain`Chirii de ${rent} RON către persoane fizice, impozit reținut insuficient`,
      details:
        `Cheltuieli cu chirii (612) către persoane fizice (identificate prin CNP): ${texts.join('; ')}. ` +
        escaped`Impozit așteptat (~${rate}% din brut): ${tax} RON; rulaj creditor 446: ${withheld} RON. ` +
        'Plătitorul persoană juridică are obligația reținerii la sursă a impozitului pe veniturile din chirii. ' +
        'Verificați contractele și reținerile.',
      expected: tax,
      found: withheld,
    },
  });
}

/** COL-001: who is paid month by month is an employee. */
export async function verifyColaboratori(run: Run): Promise<void> {
  const paid = await paidPersons(run, "account_id LIKE '6%' AND account_id NOT LIKE '612%'");
  const persons = paid.filter(({ entries, amount }) => entries >= 3 && round2(amount) > 3000);
  const total = round2(persons.reduce((sum, { amount }) => sum + amount, 0));
  const texts = persons
    .slice(0, 5)
    .map(({ name, entries, amount }) => escaped`${name}: ${entries} tranzacții, ${round2(amount)} RON`);
  report(run, anomalyRules['COL-001'], {
    findings: persons.length > 0 && {
      title: `${persons.length} persoane fizice plătite recurent pe cheltuieli, fără raport salarial`,
      details:
        `${texts.join('; ')}. Total: ${plainAmount(total)} RON. Plățile recurente către aceleași persoane fizice (identificate prin ` +
        'CNP) pe conturi de cheltuieli pot indica activitate dependentă nedeclarată — risc de recalificare în raport ' +
        'de muncă, cu contribuții aferente.',
      found: total,
    },
  });
}

interface PaidPerson {
  name: string;
  entries: number;
  amount: number;
}

/** A personal number, alone or as audit files write it, with the kind of partner before it. */
const CNP = /^(?:0[3-9])?[1-9]\d{12}$/;

/** What was debited for each supplier who is known by the number of a person. */
async function paidPersons({ db, importId, books }: Run, accounts: string): Promise<PaidPerson[]> {
  const codes = await books.suppliers.codes();
  const ids = [...codes].filter(([, code]) => CNP.test(code.trim())).map(([id]) => id);
  if (ids.length === 0) return [];
  const names = await books.suppliers.names();
  const persons = new Map<string, PaidPerson>();
  for (const part of slicesOf(ids, 500)) {
    const rows = await db.all<{ id: string; entries: number; amount: number }>(
      `SELECT supplier_id AS id, COUNT(DISTINCT tranzactie_id) AS entries, SUM(debit_amount) AS amount
       FROM transaction_lines
       WHERE import_id = ? AND supplier_id IN (${placeholders(part)}) AND debit_amount > 0 AND ${accounts}
       GROUP BY supplier_id ORDER BY MIN(id)`,
      [importId, ...part],
    );
    for (const { id, entries, amount } of rows) {
      const code = codes.get(id)?.trim() ?? id;
      const known = persons.get(code);
      if (known) {
        known.entries += entries;
        known.amount += amount;
      } else persons.set(code, { name: names.get(id) ?? 'PF', entries, amount });
    }
  }
  return [...persons.values()];
}
