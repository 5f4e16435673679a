import { messageOf } from '../../../../utils/errors.ts';
import { round2 } from '../../../../utils/money.ts';
import { riskRules } from '../../rules/risk.ts';
import { escaped, optional, prefixCondition, report, type Run } from '../shared.ts';
import { resultTurnover } from '../figures.ts';
import { detectCipRetail, type RetailHit } from './retailPurchases.ts';

/** CIP-001 to CIP-003: what a company pays for its owners' own benefit is not deductible. */
export async function verifyCheltuieliInteresPersonal(run: Run): Promise<void> {
  const total = await resultTurnover(run).debited('6');
  if (total === 0) return;
  await verifyIndicators(run, total);
  try {
    reportRetail(run, await detectCipRetail(run.books));
  } catch (error) {
    console.error('[CIP-003]', messageOf(error));
  }
}

interface Sign {
  text: string;
  /** How much of it may be personal. */
  estimate: number;
}

async function verifyIndicators(run: Run, total: number): Promise<void> {
  const signs = await indicators(run, total);
  report(run, riskRules['CIP-001'], {
    findings: signs.length > 0 && {
      title: `${signs.length} indicatori de cheltuieli posibil personale`,
      details: signs.map(({ text }) => text).join(' | '),
      expected: 0,
      found: signs.reduce((sum, { estimate }) => sum + estimate, 0),
    },
    allClear: { details: 'Nu s-au identificat pattern-uri de cheltuieli cu posibil scop personal.' },
  });
  const estimate = round2(signs.reduce((sum, one) => sum + one.estimate, 0));
  const share = round2((estimate / total) * 100);
  report(run, riskRules['CIP-002'], {
    findings: estimate > 0 && {
      status: share > 5 ? 'avertisment' : 'info',
      title: `Estimat ${estimate} RON cheltuieli posibil personale`,
      details:
        escaped`Total estimat cheltuieli cu potențial scop personal: ${estimate} RON (${share}% din totalul ` +
        escaped`cheltuielilor de ${total} RON). Aceste elemente necesită verificare manuală.`,
      expected: 0,
      found: estimate,
    },
  });
}

async function indicators(run: Run, total: number): Promise<Sign[]> {
  const { debited, credited } = resultTurnover(run);
  const share = (amount: number) => round2((amount / total) * 100);
  const [fuel, repairs, phones, inventory] = [
    await debited('6022'),
    await debited('6132'),
    await debited('626'),
    await debited('603'),
  ];
  const [rent, salaries, owner] = [await debited('612'), await debited('641'), await debited('108')];
  // What was left of assets that are sold is no sign.
  const disposed = await debited('6583');
  const others = round2((await debited('658')) - disposed);
  const half = round2(fuel * 0.5);
  const possible: (Sign & { applies: boolean })[] = [
    {
      applies: fuel > 5000 && (await credited('704')) === 0,
      text: escaped`Combustibil (6022): ${fuel} RON fără activitate de transport. Deductibil max 50%: ${half} RON.`,
      estimate: half,
    },
    {
      applies: repairs > 3000,
      text:
        escaped`Întreținere/reparații auto (6132): ${repairs} RON. ` +
        'Verificați dacă este vorba de vehicule utilizate în interes de serviciu.',
      estimate: round2(repairs * 0.5),
    },
    {
      applies: share(phones) > 5 && phones > 3000,
      text:
        escaped`Telecomunicații (626): ${phones} RON (${share(phones)}% din total cheltuieli). ` +
        'Proporție ridicată - posibil utilizare personală.',
      estimate: round2(phones * 0.3),
    },
    {
      applies: inventory > 5000 && share(inventory) > 3,
      text:
        escaped`Obiecte inventar (603): ${inventory} RON (${share(inventory)}%). ` +
        'Sumă mare - verificați natura bunurilor.',
      estimate: 0,
    },
    {
      applies:
        salaries > 0 &&
        salaries < 100_000 &&
        rent > salaries * 0.5 &&
        rent - (await rentWithVat(run)) > salaries * 0.5,
      text:
        escaped`Chirii (612): ${rent} RON, cheltuieli salarii (641): ${salaries} RON. ` +
        'Chiriile > 50% din salarii – posibil locuință personală.',
      estimate: round2(rent * 0.3),
    },
    {
      applies: owner > 0,
      text: escaped`Cont personal titular (108): ${owner} RON retrageri. Acestea sunt cheltuieli personale confirmate.`,
      estimate: owner,
    },
    {
      applies: share(others) > 10 && others > 5000,
      text:
        `Alte cheltuieli de exploatare (658${disposed === 0 ? '' : ' fără 6583'}): ` +
        escaped`${others} RON (${share(others)}%). ` +
        'Proporție ridicată – verificați natura acestora.',
      estimate: 0,
    },
  ];
  return possible.filter(({ applies }) => applies);
}

/** Nobody pays VAT on a dwelling. */
async function rentWithVat({ books }: Run): Promise<number> {
  let rent = 0;
  for await (const sums of books.slices<{ amount: number }>({
    select: 'SUM(amount) AS amount',
    from: 'purchase_invoice_lines',
    where: `${prefixCondition('account_id', ['612'])} AND tax_amount <> 0`,
    groupBy: 'line.import_id',
  })) {
    for (const { amount } of sums) rent += amount;
  }
  return rent;
}

/** CIP-003 */
function reportRetail(run: Run, hits: RetailHit[]): void {
  const total = round2(hits.reduce((sum, { amount }) => sum + amount, 0));
  const shown = 15;
  const more = hits.length > shown ? ` | … și încă ${hits.length - shown} linii` : '';
  report(run, riskRules['CIP-003'], {
    findings: hits.length > 0 && {
      status: total >= 500 ? 'avertisment' : 'info',
      title: `${hits.length} achiziții retail cu profil personal`,
      details:
        escaped`Linii de achiziție cu bunuri de natură personală, total ${total} RON: ` +
        `${hits.slice(0, shown).map(inWords).join(' | ')}${more}. Necesită verificare manuală — unele pot fi legitime ` +
        '(protocol, cadouri pentru angajați în limitele legale, obiect de activitate).',
      expected: 0,
      found: total,
    },
    allClear: {
      details:
        'Nu s-au găsit linii de achiziție cu bunuri de natură personală (console, îmbrăcăminte damă/copii, ' +
        'electronice de divertisment, alcool, cosmetice etc.).',
    },
  });
}

function inWords({ cat, description, invoice_no, supplier_name, account_id, amount }: RetailHit): string {
  const supplier = optional(', ', supplier_name?.slice(0, 28));
  return (
    escaped`${cat}: „${description.slice(0, 55)}" (fact. ${invoice_no}${supplier}` +
    escaped`${optional(', cont ', account_id)}, ${round2(amount)} lei)`
  );
}
