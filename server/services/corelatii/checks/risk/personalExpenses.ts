/*
 * Weighs a company's expense accounts for spending that may be private and reports it under three
 * rules. The search for shop purchases runs first, because the all clear for the account signs
 * depends on its result. Account turnovers then become a list of signs, each with a condition and
 * an estimate, and both CIP-001 and CIP-002 are reported from that one list; the shop purchases
 * come last. Rent takes the longest path: where it looks high beside salaries, the part that may
 * be for business premises is worked out from journal entries or purchase invoices, taken off, and
 * the remainder is tested again.
 */
import { taxCodes } from '../../../../data/taxCodes.ts';
import { slicesInTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  counted,
  groupedBy,
  markup,
  optional,
  percent,
  placeholders,
  prefixCondition,
  report,
  rulesOf,
  text,
  type Run,
} from '../shared.ts';
import { askAlone } from '../../isolatedChecks.ts';
import { isInUse, resultTurnover } from '../figures.ts';
import { withoutVat } from '../invoiceAccounts/registration.ts';
import { detectCipRetail, type RetailHit } from './retailPurchases.ts';
import { hasShareCapital } from './shareCapital.ts';

/**
 * Spread into all three rules. The status is a starting point: CIP-002 and CIP-003 pass their own
 * with each finding, so small amounts come out as 'info'.
 */
const personal = {
  needs: 'all sections',
  category: 'Cheltuieli interes personal',
  status: 'avertisment',
} as const;

export const personalExpenseRules = rulesOf({
  'CIP-001': {
    finds: 'Semne că firma plătește cheltuieli personale.',
    ...personal,
    law: 'Cod Fiscal art.25 alin.4 lit.h - Cheltuieli în interes personal',
    allClear: { title: 'Niciun indicator de cheltuieli personale detectat' },
  },
  'CIP-002': {
    finds: 'Suma estimată a cheltuielilor posibil personale.',
    ...personal,
    law: 'Cod Fiscal art.25 alin.4 lit.h',
  },
  'CIP-003': {
    finds: 'Cumpărături din magazine, cu profil personal.',
    ...personal,
    law: 'Cod Fiscal art.25 alin.4 lit.a) și h) - Cheltuieli în interes personal',
    allClear: { title: 'Achiziții retail cu profil personal' },
  },
});

/** CIP-001 to CIP-003: what a company pays for its owners' own benefit is not deductible. */
export async function verifyCheltuieliInteresPersonal(run: Run): Promise<void> {
  // Every share below is divided by this total, so a company without expenses has to leave here;
  // the shop purchases are not searched then either.
  const total = await resultTurnover(run).debited('6');
  if (total === 0) return;
  const alone = { tag: '[CIP-003]', about: 'achizițiile retail cu profil personal' };
  // A result that is missing is not the same as an empty list: without one CIP-001 gives no all
  // clear and CIP-003 stays silent, while the account signs are still weighed.
  const retail = await askAlone(run, alone, () => detectCipRetail(run.books));
  // Nobody is told that there is no sign beside a console bought in a shop, or where nobody could look.
  await verifyIndicators(run, total, { clears: retail?.length === 0 });
  // An empty list is truthy, so it gets through and yields the all clear of CIP-003.
  if (retail) reportRetail(run, retail);
}

/**
 * One reason for suspicion, tied to the account it was read from. The estimate may be 0 where the
 * amount is worth a look but no part of it can be presumed private.
 */
interface Sign {
  account: string;
  inWords: string;
  /** How much of it may be personal. */
  estimate: number;
}

async function verifyIndicators(run: Run, total: number, { clears }: { clears: boolean }): Promise<void> {
  const signs = await indicators(run, total);
  // toSorted leaves the signs in their own order, which the details follow. With no signs, largest
  // and subject are both undefined.
  const [largest] = signs.toSorted((one, other) => other.estimate - one.estimate);
  const subject = largest && (await resultTurnover(run).subjectOf(largest.account));
  report(run, personalExpenseRules['CIP-001'], {
    findings: signs.length > 0 && {
      title: `${counted(signs.length, 'indicator', 'indicatori')} de cheltuieli posibil personale`,
      details: signs.map(({ inWords }) => inWords).join(' | '),
      subject,
      expected: 0,
      found: signs.reduce((sum, { estimate }) => sum + estimate, 0),
    },
    allClear: clears && {
      details:
        'Combustibilul, reparațiile auto, telecomunicațiile, obiectele de inventar, chiriile, retragerile titularului și ' +
        'alte cheltuieli de exploatare nu ating pragurile de la care pot avea scop personal.',
    },
  });
  // Signs estimated at 0 are named by CIP-001 but add nothing here, so CIP-002 may have no finding
  // while CIP-001 has one.
  const estimate = round2(signs.reduce((sum, one) => sum + one.estimate, 0));
  // Fuel of 12,000 RON as the only sign is estimated at 6,000. Of 100,000 RON in expenses that is
  // 6%, a warning; of 200,000 it is 3%, mere information. Exactly 5% is still information.
  const share = round2((estimate / total) * 100);
  report(run, personalExpenseRules['CIP-002'], {
    findings: estimate > 0 && {
      status: share > 5 ? 'avertisment' : 'info',
      title: text`Estimat ${estimate} RON cheltuieli posibil personale`,
      subject,
      details:
        markup`Total estimat cheltuieli cu potențial scop personal: ${estimate} RON (${percent(share)} din totalul ` +
        markup`cheltuielilor de ${total} RON). Aceste elemente necesită verificare manuală.`,
      expected: 0,
      found: estimate,
    },
  });
}

/**
 * Expects a total other than 0, which the caller has checked. The signs come back in the order of
 * the table below, not by size.
 */
async function indicators(run: Run, total: number): Promise<Sign[]> {
  const { debited, credited } = resultTurnover(run);
  const share = (amount: number) => round2((amount / total) * 100);
  // Tractors run on the field, and what farmers rent is land.
  const isFarmer = await isInUse(run.books, '347', '36', '7017', '7018');
  const [fuel, repairs, phones, inventory] = [
    await debited('6022'),
    await debited('6132'),
    await debited('626'),
    await debited('603'),
  ];
  const [rent, salaries, owner] = await Promise.all([debited('612'), debited('641'), debited('108')]);
  // What was left of assets that are sold is no sign.
  const disposed = await debited('6583');
  // With 40,000 RON on 658, of which 30,000 on 6583, only 10,000 is weighed. The wording below
  // mentions the deduction when there was one.
  const others = round2((await debited('658')) - disposed);
  const half = round2(fuel * 0.5);
  // Salaries are the yardstick, so without any the rent is not judged, nor is it from 100,000 RON
  // upwards. With salaries of 60,000 RON, rents count as much from just above 30,000.
  const isMuch = (rents: number) => !isFarmer && salaries > 0 && salaries < 100_000 && rents > salaries * 0.5;
  // The landlords are looked up only when the whole rent is already too much. Otherwise nothing is
  // deducted, and the second test below fails just as the first did.
  const premises = isMuch(rent) ? await rentOfPremises(run) : 0;
  // Rent of 40,000 RON beside salaries of 60,000 passes the first test. If 24,000 of it is for
  // premises, the 16,000 left is below 30,000 and gives no sign.
  const otherRents = round2(rent - premises);
  // Every candidate is worded and estimated, whether it applies or not, and the filter at the end
  // decides. Limits are strict: fuel of exactly 5,000 RON is no sign. Where a share and an amount
  // are both required, neither a small firm's modest bill nor a large firm's usual one is enough
  // by itself.
  const possible: (Sign & { applies: boolean })[] = [
    {
      account: '6022',
      applies: !isFarmer && fuel > 5000 && (await credited('704')) === 0,
      inWords:
        markup`Combustibil (6022): ${fuel} RON fără activitate de transport. Deductibil max 50%: ${half} RON, ` +
        'dacă vehiculele nu sunt folosite exclusiv pentru activitate.',
      estimate: half,
    },
    {
      account: '6132',
      applies: repairs > 3000,
      inWords:
        markup`Întreținere/reparații auto (6132): ${repairs} RON. ` +
        'Verificați dacă este vorba de vehicule utilizate în interes de serviciu.',
      estimate: round2(repairs * 0.5),
    },
    {
      account: '626',
      applies: share(phones) > 5 && phones > 3000,
      inWords:
        markup`Telecomunicații (626): ${phones} RON (${percent(share(phones))} din total cheltuieli). ` +
        'Proporție ridicată - posibil utilizare personală.',
      estimate: round2(phones * 0.3),
    },
    {
      account: '603',
      applies: inventory > 5000 && share(inventory) > 3,
      inWords:
        markup`Obiecte inventar (603): ${inventory} RON (${percent(share(inventory))}). ` +
        'Sumă mare - verificați natura bunurilor.',
      estimate: 0,
    },
    {
      account: '612',
      applies: isMuch(otherRents),
      inWords:
        `Chirii (612${premises === 0 ? '' : ' fără spațiul de lucru'}): ` +
        markup`${otherRents} RON, cheltuieli salarii (641): ${salaries} RON. ` +
        'Chiriile > 50% din salarii – posibil locuință personală.',
      estimate: round2(otherRents * 0.3),
    },
    {
      account: '108',
      applies: owner > 0 && (await hasShareCapital(run)),
      inWords: markup`Cont personal titular (108): ${owner} RON retrageri. Acestea sunt cheltuieli personale confirmate.`,
      estimate: owner,
    },
    {
      account: '658',
      applies: share(others) > 10 && others > 5000,
      inWords:
        `Alte cheltuieli de exploatare (658${disposed === 0 ? '' : ' fără 6583'}): ` +
        markup`${others} RON (${percent(share(others))}). ` +
        'Proporție ridicată – verificați natura acestora.',
      estimate: 0,
    },
  ];
  return possible.filter(({ applies }) => applies);
}

/**
 * Somewhere a firm has to work: where it neither owns a building nor rents from a company, the most that one person gets is
 * for its premises.
 */
async function rentOfPremises(run: Run): Promise<number> {
  const landlords = await landlordsOf(run);
  const isLetByCompany = landlords.some(({ isCompany }) => isCompany);
  // One company among the landlords is enough to change the method: what individuals get is then
  // no longer taken for premises, unless their invoices bear VAT.
  if (isLetByCompany || (await isInUse(run.books, '212'))) return letByCompanies(run);
  // Of two individuals who get 24,000 and 16,000 RON, only the 24,000 is for premises. With no
  // landlords at all the result is 0.
  return landlords.reduce((most, { rent }) => Math.max(most, rent), 0);
}

/**
 * The rent is a running sum over all entries put down to the same landlord, and reversals lower
 * it.
 */
interface Landlord {
  isCompany: boolean;
  rent: number;
}

/**
 * The credit side of a rent entry, from which the landlord is told.
 */
interface Credit {
  entry: number;
  account_id: string;
  partner: string | null;
  amount: number;
}

/** Those who are owed or paid as much as the rent in the same entry; whom nobody can tell may be a company. */
async function landlordsOf({ db, importId, books }: Run): Promise<Landlord[]> {
  // The condition <> 0 lets negative amounts in, so a reversed rent is subtracted again. Lines
  // without an entry number are left out, for they can't be joined to a credit.
  const posted = await db.all<{ entry: number; amount: number }>(
    `SELECT tranzactie_id AS entry, debit_amount AS amount FROM transaction_lines
     WHERE import_id = ? AND ${prefixCondition('account_id', ['612'])} AND debit_amount <> 0
       AND tranzactie_id IS NOT NULL`,
    [importId],
  );
  const [names, identityOf] = [await books.suppliers.names(), await books.suppliers.identities()];
  const landlords = new Map<string, Landlord>();
  const rents = [...groupedBy(posted, ({ entry }) => entry)];
  for await (const part of slicesInTurns(rents)) {
    // Each entry in the slice takes one placeholder, so the query grows with the slice and not
    // with the whole journal.
    const credits = await db.all<Credit>(
      `SELECT tranzactie_id AS entry, account_id, supplier_id AS partner, credit_amount AS amount
       FROM transaction_lines WHERE tranzactie_id IN (${placeholders(part)}) AND credit_amount <> 0
         AND ${prefixCondition('account_id', ['40', '46', '5'])}`,
      part.map(([entry]) => entry),
    );
    const byEntry = groupedBy(credits, ({ entry }) => entry);
    for (const [entry, rents] of part) {
      const owedIn = byEntry.get(entry) ?? [];
      // Helps when the amounts differ: rent of 1,000 with VAT of 190 is owed as 1,190, which
      // matches no rent line, yet if all credits name one partner the landlord is clear.
      const isOnly = owedIn.every(({ partner }) => partner === owedIn[0]?.partner);
      const byAmount = groupedBy(owedIn, ({ amount }) => amount);
      // The month's closing in red owes nothing to anybody.
      for (const { amount } of owedIn.length > 0 ? rents : []) {
        // An equal amount goes first, since an entry may hold several landlords. With no equal
        // amount and several partners nobody is picked.
        const owed = byAmount.get(amount)?.[0] ?? (isOnly ? owedIn[0] : undefined);
        const partner = owed?.partner ?? '';
        // Companies are suppliers. Who is a sundry creditor, or paid at once, needs no code: the same rent tells the same landlord.
        const isNameless = owed && !owed.account_id.startsWith('40') && !names.has(partner);
        // A rent of 2,000 paid twelve times from the same account adds up to one landlord with
        // 24,000. The sign is dropped so that a reversal of -2,000 meets the rent it cancels.
        const key = isNameless ? `${owed.account_id} ${Math.abs(amount)}` : partner;
        const known = landlords.get(key) ?? {
          isCompany: !isNameless && identityOf(partner).isCompany,
          rent: 0,
        };
        landlords.set(key, { ...known, rent: known.rent + amount });
      }
    }
  }
  return [...landlords.values()];
}

/**
 * Nobody pays VAT on a dwelling. In the books of a firm that has none itself no rent bears any: there the premises are
 * those that companies let.
 */
async function letByCompanies({ books, db, importId }: Run): Promise<number> {
  const own = await db.get<{ type: string | null }>(
    'SELECT company_tax_type AS type FROM imports WHERE id = ?',
    [importId],
  );
  // Identities are needed only for a firm whose tax type is listed as being without VAT; for the
  // others this stays null and VAT alone decides below.
  const identityOf = (own?.type?.trim() ?? '') in withoutVat ? await books.suppliers.identities() : null;
  let rent = 0;
  // The sum of VAT is taken without signs: an invoice with 190 and its reversal with -190 give
  // 380, so the group still counts as taxed, while their bases cancel out.
  for await (const sums of books.purchases.slices<Rent>({
    select:
      'invoice.supplier_id AS supplier, line.tax_code, SUM(line.base) AS amount, SUM(ABS(line.vat)) AS vat',
    where: prefixCondition('line.account_id', ['612']),
    groupBy: 'invoice.supplier_id, line.tax_code',
  })) {
    for (const { supplier, tax_code, amount, vat } of sums) {
      // Some programs write the VAT of an invoice as a line of its own.
      const isTaxed = vat > 0 || (taxCodes.get(tax_code)?.rate ?? 0) > 0;
      if (isTaxed || identityOf?.(supplier ?? '').isCompany) rent += amount;
    }
  }
  return rent;
}

/**
 * The sums of one supplier under one tax code, not a single invoice line.
 */
interface Rent {
  supplier: string | null;
  tax_code: string;
  amount: number;
  vat: number;
}

/** CIP-003 */
function reportRetail(run: Run, hits: RetailHit[]): void {
  // Covers all hits, also those beyond the fifteen that are listed. It sets the status too: 499.99
  // RON is information, 500 a warning.
  const total = round2(hits.reduce((sum, { amount }) => sum + amount, 0));
  const shown = 15;
  // Of 18 hits, 15 are listed and the text ends by saying that 3 more lines exist.
  const more = hits.length > shown ? ` | … și încă ${counted(hits.length - shown, 'linie', 'linii')}` : '';
  // Undefined for an empty list, which leaves no finding and lets the all clear through.
  const [largest] = hits.toSorted((one, other) => other.amount - one.amount);
  report(run, personalExpenseRules['CIP-003'], {
    findings: largest && {
      status: total >= 500 ? 'avertisment' : 'info',
      title: `${counted(hits.length, 'achiziție', 'achiziții')} retail cu profil personal`,
      subject: { kind: 'purchase', code: largest.invoice_no, id: largest.invoice_id },
      details:
        markup`Linii de achiziție cu bunuri de natură personală, total ${total} RON: ` +
        `${hits.slice(0, shown).map(inWords).join(' | ')}${more}. Necesită verificare manuală — unele pot fi legitime ` +
        '(protocol, cadouri pentru angajați în limitele legale, obiect de activitate).',
      expected: 0,
      found: total,
    },
    allClear: {
      details:
        'Nicio descriere din facturile de achiziție, în afara stocurilor, nu numește bunuri de natură personală (console, îmbrăcăminte damă/copii, ' +
        'electronice de divertisment, alcool, cosmetice etc.).',
    },
  });
}

/**
 * Names and descriptions are cut, since up to fifteen of these stand in one paragraph.
 */
function inWords({ cat, description, invoice_no, supplier_name, account_id, amount }: RetailHit): string {
  const supplier = optional(', ', supplier_name?.slice(0, 28));
  return (
    markup`${cat}: „${description.slice(0, 55)}" (fact. ${invoice_no}${supplier}` +
    markup`${optional(', cont ', account_id)}, ${amount} lei)`
  );
}
