/*
 * Looks for two commercial risks in a company's books: too much trade with too few partners, and
 * partner balances that stand on the unusual side. For the first, invoice totals are turned into a
 * sorted list of partners plus a common total, and the percentages and thresholds are worked out
 * from these. For the second, one loop serves suppliers and customers alike, driven by a table
 * that gives the SQL names, the sign and the wording for each. Both checks read from the run's
 * books and hand their results to report under the rules declared here; nothing is kept between
 * calls.
 */
import { round2 } from '../../../../utils/money.ts';
import { PRAG_ACTIVITATE } from './completeness.ts';
import {
  counted,
  markup,
  htmlList,
  isOnePartner,
  noTurnover,
  optional,
  percent,
  prefixCondition,
  report,
  rulesOf,
  text,
  type InvoiceKind,
  type Notice,
  type Run,
} from '../shared.ts';

const concentration = {
  needs: 'all sections',
  category: 'Concentrare parteneri',
  status: 'avertisment',
  inLei: false,
  law: 'Analiză risc comercial',
} as const;
const balances = { needs: 'balances', category: 'Solduri parteneri', status: 'avertisment' } as const;

/**
 * Only CNP-002 has a fixed title, since its finding brings none. The other findings build their
 * own, with the partner's name or the number of partners in it.
 */
export const partnerRiskRules = rulesOf({
  'CNP-001': {
    ...concentration,
    finds: 'Un singur partener are cea mai mare parte din achiziții sau din vânzări.',
  },
  'CNP-002': {
    finds: 'Primii trei furnizori au aproape toate achizițiile.',
    ...concentration,
    title: 'Top 3 furnizori depășesc 90% din achiziții',
  },
  'CNP-003': { ...concentration, finds: 'Un partener are o parte mare din achiziții sau din vânzări.' },
  'SPR-001': {
    finds: 'Furnizori cu sold pe partea neobișnuită.',
    ...balances,
    law: 'OMFP 1802/2014 - Furnizori',
    allClear: { title: 'Solduri parteneri pe partea obișnuită' },
  },
  'SPR-002': {
    finds: 'Clienți cu sold pe partea neobișnuită.',
    ...balances,
    law: 'OMFP 1802/2014 - Clienți',
  },
});

/** CNP-001 to CNP-003: a company that lives by one partner is at his mercy. */
export async function verifyConcentrareParteneri(run: Run): Promise<void> {
  const suppliers = await sharesOf(run, 'purchase');
  report(run, partnerRiskRules['CNP-001'], {
    findings: dependence(suppliers, {
      partner: 'furnizor',
      named: 'Furnizorul',
      all: 'achizițiilor',
      risk:
        'Risc de dependență și vulnerabilitate comercială. ' +
        'Poate indica și tranzacții cu părți afiliate.',
    }),
  });
  const { partners, whole } = suppliers;
  // Relies on the descending order that sharesOf gives its partners.
  const top = partners.slice(0, 3);
  // With no partners and a whole of 0 this is 0 / 0, so NaN; the test for exactly three partners
  // below comes first and keeps it out of the report. Amounts of 500, 300 and 120 out of 1000 give
  // 92 and are reported, while exactly 90 is not.
  const share = partOf(
    top.reduce((sum, { amount }) => sum + amount, 0),
    whole,
  );
  const names = top.map(({ name, amount }) => markup`${name} (${percent(partOf(amount, whole))})`);
  report(run, partnerRiskRules['CNP-002'], {
    findings: top.length === 3 &&
      share > 90 && {
        details: `Primii 3 furnizori: ${names.join(', ')} = ${percent(share)} din achiziții. Concentrare foarte mare.`,
        found: share,
        subject: { kind: 'supplier', code: top[0]?.id ?? '' },
      },
  });
  report(run, partnerRiskRules['CNP-003'], {
    findings: dependence(await sharesOf(run, 'sales'), {
      partner: 'client',
      named: 'Clientul',
      all: 'vânzărilor',
      risk: 'Risc de dependență comercială și de creanțe neîncasabile.',
    }),
  });
}

interface Shares {
  kind: 'supplier' | 'customer';
  /** The largest first; none where they come to little. */
  partners: { id: string; name: string; amount: number }[];
  /**
   * The base of every percentage. It can be more than the partners' amounts add up to, because it
   * also holds what the list leaves out.
   */
  whole: number;
}

async function sharesOf({ books }: Run, kind: InvoiceKind): Promise<Shares> {
  const [totals, names] =
    kind === 'purchase'
      ? [await books.purchases.totalsByPartner(), await books.suppliers.names()]
      : [await books.sales.totalsByPartner(), await books.customers.names()];
  const once = kind === 'purchase' ? await investments(books) : new Map<string, number>();
  // An advance is no sale yet, and the invoice that settles it is one in full. What somebody returns of an earlier month
  // is no part of this one's, or another would have more than all of them.
  const invoiced = [...totals.values()].reduce((sum, { supplied }) => sum + Math.max(supplied, 0), 0);
  // A shop sells most without an invoice.
  const { debit, credit } = kind === 'sales' ? await books.turnoverWithoutClosing.of('70') : noTurnover;
  // For sales the larger of the two figures counts: with 40,000 invoiced and a net credit of
  // 100,000 on account 70, a customer of 30,000 has 30%, not 75%. For purchases the whole still
  // includes the investments that are taken off each supplier below.
  const whole = round2(Math.max(invoiced, credit - debit));
  // Ids that isOnePartner turns down are dropped only here, after the whole was summed, so they
  // lower the others' shares without being named themselves.
  const partners = [...totals]
    .filter(([id]) => isOnePartner(id))
    .map(([id, { supplied }]) => ({
      id,
      name: names.get(id) ?? id,
      amount: round2(supplied - (once.get(id) ?? 0)),
    }))
    .filter(({ amount }) => amount > 0);
  // Callers take the first entry as the largest partner and the first three as the top, so this
  // order must stay.
  partners.sort((one, other) => other.amount - one.amount);
  return {
    kind: kind === 'purchase' ? 'supplier' : 'customer',
    // Whoever buys nothing but bookkeeping depends on no supplier.
    partners: whole >= PRAG_ACTIVITATE ? partners : [],
    whole,
  };
}

/**
 * What each supplier has invoiced of fixed assets, repaid loans and meal tickets: nobody depends on who sells him a car
 * once, on the company that leases it to him, or on the issuer of tickets worth what he paid.
 */
async function investments(books: Run['books']): Promise<Map<string, number>> {
  const bySupplier = new Map<string, number>();
  for await (const rows of books.purchases.slices<{ id: string; amount: number }>({
    select: "COALESCE(invoice.supplier_id, '') AS id, SUM(line.base) AS amount",
    where: prefixCondition('line.account_id', ['1', '2', '532']),
    groupBy: 'invoice.supplier_id',
  })) {
    // Adds instead of setting, since one id can come up more than once: a NULL supplier and an
    // empty one are separate groups in SQL, yet both arrive here as ''.
    for (const { id, amount } of rows) bySupplier.set(id, (bySupplier.get(id) ?? 0) + amount);
  }
  return bySupplier;
}

/**
 * The result is rounded before callers compare it with their thresholds. The whole must not be
 * zero.
 */
function partOf(part: number, whole: number): number {
  return round2((part / whole) * 100);
}

interface Words {
  partner: string;
  named: string;
  all: string;
  risk: string;
}

/**
 * Looking at the largest partner is enough: if it has no more than half, neither has another.
 * 30,000 of 50,000 is 60%, which gives the milder notice with its own 'info' status; 40,000 is
 * 80%, which gives the critical one. Exactly 50 yields nothing, and exactly 70 is still the milder
 * case.
 */
function dependence({ kind, partners, whole }: Shares, words: Words): Notice | false {
  const [largest] = partners;
  if (!largest) return false;
  const { id, name, amount } = largest;
  const share = partOf(amount, whole);
  if (share <= 50) return false;
  const about = { subject: { kind, code: id }, facts: { share } };
  const details =
    markup`${words.named} ${name} reprezintă ${percent(share)} din totalul ${words.all} ` +
    markup`(${amount} din ${whole} RON).`;
  return share > 70
    ? {
        title: text`Dependență critică de ${words.partner}: ${name}`,
        details: `${details} ${words.risk}`,
        expected: 50,
        found: share,
        ...about,
      }
    : {
        status: 'info',
        title: text`Concentrare ridicată ${words.partner}: ${name}`,
        details,
        law: '',
        ...about,
      };
}

/** Lei from which a balance on the wrong side is worth a look. */
const PRAG = 500;

/** SPR-001 and SPR-002: suppliers are owed, customers owe. */
export async function verifyParteneriSolduriNegative(run: Run): Promise<void> {
  // Stays true only if neither side has a finding; the all-clear after the loop speaks for
  // suppliers and customers together, though it is reported under SPR-001.
  let isSound = true;
  for (const { rule, ...kind } of wrongSides) {
    const partners = await onWrongSide(run, kind);
    if (partners.length === 0) continue;
    isSound = false;
    // Each row adds only the larger of its two balances, so one that stood wrong at both the start
    // and the end is not counted twice.
    const total = round2(partners.reduce((sum, { value }) => sum + value, 0));
    const { one, many, section, side, right, causes } = kind;
    report(run, rule, {
      findings: {
        title: `${counted(partners.length, one, many)} cu sold ${side} anormal`,
        details:
          `${counted(partners.length, one, many)} (din secțiunea ${section}) cu sold ${side} sau sold ${right} negativ ` +
          markup`(total ${total} RON).` +
          htmlList(partners, (partner) => inWords(partner, side)) +
          `Posibil: ${causes} sau sold greșit declarat.`,
        expected: 0,
        found: total,
        subject: { kind: kind.kind, code: partners[0]?.id ?? '' },
      },
    });
  }
  report(run, partnerRiskRules['SPR-001'], {
    allClear: isSound && {
      details:
        `Niciun furnizor cu sold debitor peste ${PRAG} RON și niciun client cu sold creditor peste ${PRAG} RON, în afara avansurilor ` +
        '(verificat pe soldurile inițiale și finale din secțiunile Suppliers/Customers).',
    },
  });
}

/** An advance stands on the other side by its nature. */
const wrongSides = [
  {
    rule: partnerRiskRules['SPR-001'],
    table: 'suppliers',
    id: 'supplier_id',
    sign: 1,
    advances: '409',
    kind: 'supplier',
    one: 'furnizor',
    many: 'furnizori',
    section: 'Suppliers',
    side: 'debitor',
    right: 'creditor',
    causes: 'avansuri neînregistrate, facturi lipsă, plăți duble',
  },
  {
    rule: partnerRiskRules['SPR-002'],
    table: 'customers',
    id: 'customer_id',
    sign: -1,
    advances: '419',
    kind: 'customer',
    one: 'client',
    many: 'clienți',
    section: 'Customers',
    side: 'creditor',
    right: 'debitor',
    causes: 'avansuri încasate, facturi neemise, încasări în plus',
  },
] as const;

/**
 * Both balances are debit minus credit, so a positive one is a debit.
 */
interface PartnerRow {
  id: string;
  name: string | null;
  account: string | null;
  opening: number;
  closing: number;
}

/**
 * Here opening and closing have been multiplied by the sign of their kind: positive means the
 * wrong side, for suppliers and customers alike.
 */
interface OnWrongSide extends PartnerRow {
  /** The larger of both balances. */
  value: number;
}

/**
 * A customer with 800 in credit is read as -800 and turned by the sign -1 into 800, which is above
 * PRAG; a supplier with the same credit stays at -800 and passes. A negative amount on the usual
 * side also comes out positive, as the report's wording says.
 */
async function onWrongSide(
  { books }: Run,
  kind: Omit<(typeof wrongSides)[number], 'rule'>,
): Promise<OnWrongSide[]> {
  const found: OnWrongSide[] = [];
  for await (const rows of books.slices<PartnerRow>({
    select: `${kind.id} AS id, name, account_id AS account,
      opening_debit_balance - opening_credit_balance AS opening,
      closing_debit_balance - closing_credit_balance AS closing`,
    from: kind.table,
  })) {
    for (const { id, name, account, ...balances } of rows) {
      // A row without an account is not skipped but checked like the rest.
      if (account?.startsWith(kind.advances)) continue;
      const opening = round2(balances.opening * kind.sign);
      const closing = round2(balances.closing * kind.sign);
      // One wrong balance is enough: an opening of 700 with a closing of -200 is still found, with
      // 700 as its value.
      const value = Math.max(opening, closing);
      if (value > PRAG) found.push({ id, name, account, opening, closing, value });
    }
  }
  // The largest comes first, as the report takes its subject from the first entry.
  return found.sort((one, other) => other.value - one.value);
}

function inWords({ id, name, account, opening, closing }: OnWrongSide, side: string): string {
  // Names only the balances above PRAG. At least one always is, because onWrongSide keeps a row
  // only if the larger exceeds it.
  const sides = [
    ...(opening > PRAG ? [markup`sold inițial ${side} ${opening} RON`] : []),
    ...(closing > PRAG ? [markup`sold final ${side} ${closing} RON`] : []),
  ];
  // An empty name falls back to the id just as a null one does, hence || and not ??.
  return markup`<strong>${name || id}</strong>${optional(' — cont ', account)}: ` + sides.join(', ');
}
