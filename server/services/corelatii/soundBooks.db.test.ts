/*
 * Runs the complete verification on made-up audit files and checks it from both sides: correct
 * books must draw no untrue finding, while a closely related wrong case must still draw one. A
 * test builds an AuditFile, changes it in place, imports it and reduces the results to strings of
 * rule code and title, which are compared with expectations written out here. The main groups are
 * two larger companies over several months, small firms whose registries are played by local
 * peers, pairs of sound and wrong entries, and files that lack sections or follow another chart of
 * accounts.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import {
  auditFile,
  credit,
  debit,
  emptyBooks,
  numberByJournal,
  type AuditFile,
  type InvoicedLine,
} from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { soundFile, soundMonths } from '../../../test/fixtures/soundBooks/index.ts';
import {
  smallFiles,
  smallFirmsAtAnaf,
  smallFirmsInVies,
  type SmallFirm,
} from '../../../test/fixtures/soundBooks/small/index.ts';
import { waysToWrite } from '../../../test/fixtures/waysToWrite.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { startVies } from '../../../test/peers/vies.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { runAllVerifications } from './index.ts';

// Registered at the top level, so the tables exist before the hooks and tests of the groups below
// import anything.
beforeAll(migrate);

const db = getDatabase();

/** Everything but all-clears, as rule and title. */
async function saidOf(file: AuditFile, userId?: number): Promise<string[]> {
  const { importId } = await importFixture(db, file, { userId });
  // No tolerance is passed, so the expectations below rest on the default one.
  const results = [...(await runAllVerifications(importId))];
  // Whatever is not ok counts, so warnings and notes must be listed in the expectations just like
  // errors.
  return results
    .filter(({ status }) => status !== 'ok')
    .map(({ cod_regula, regula }) => `${cod_regula} ${regula}`);
}

/**
 * True of the first month that a user imports. The larger companies expect it there and no longer
 * in the second month; the small firms filter it out, so that their lists hold only what is
 * particular to them.
 */
const nothingToCompare = 'CSI-000 Nu există import anterior pentru luna precedentă';

/**
 * The position in says is the position of the month in soundMonths. The lists are compared without
 * sorting, so the strings stand in the order in which the run yields them: balance first, then
 * concentration, then continuity. One set of expectations serves all ways of writing the same
 * books.
 */
const sound = [
  {
    company: 'trading',
    says: [
      [
        // True, and asked for: the state owes what was paid too much, on an account of debts.
        'BAL-002 Natură sold incorectă: cont 4411',
        'CNP-001 Concentrare ridicată furnizor: Distribuție Alimentară Nord SRL',
        nothingToCompare,
      ],
      [
        'CNP-001 Dependență critică de furnizor: Distribuție Alimentară Nord SRL',
        'CNP-002 Top 3 furnizori depășesc 90% din achiziții',
      ],
    ],
  },
  {
    company: 'services',
    says: [
      // It bought computers from one supplier, and a month later a car from another: it depends on neither.
      ['CNP-003 Concentrare ridicată client: Dezvoltări Urbane Nord SRL', nothingToCompare],
      ['CNP-003 Dependență critică de client: Baustudio Linz GmbH'],
    ],
  },
] as const;

/** Some programs take an expense off its own side instead of putting it on the other. */
function closeInRed({ transactions }: AuditFile): void {
  // Selects the closing entries of expenses and income by how their description begins. The
  // fixtures must keep this wording, or the entries would stay as they were and the case would
  // test nothing new.
  for (const { lines } of transactions.filter(({ description }) =>
    /^Închidere (chelt|ven)/.test(description),
  )) {
    for (const line of lines) {
      // Both amounts are read before either is written; otherwise the second assignment would work
      // with the result of the first.
      const { debit_amount, credit_amount } = line;
      // A credit of 500 becomes a debit of -500, which leaves the balance of the account as it
      // was. The && keeps 0 or a missing amount as it is instead of producing -0 or NaN.
      line.debit_amount = credit_amount && -credit_amount;
      line.credit_amount = debit_amount && -debit_amount;
    }
  }
}

/**
 * Merges the entries of journal NOTE by date. The first of a day stays, with its own id and
 * description, and takes in the lines of the later ones, which drop out of the list: three notes
 * of two lines become one entry of six. Entries of other journals pass unchanged.
 */
function joinNotes(file: AuditFile): void {
  const notes = new Map<string, AuditFile['transactions'][number]>();
  file.transactions = file.transactions.filter((transaction) => {
    if (transaction.journal_id !== 'NOTE') return true;
    const first = notes.get(transaction.transaction_date);
    if (first) first.lines.push(...transaction.lines);
    else notes.set(transaction.transaction_date, transaction);
    // Without an earlier note this is the first of its day, just stored in the map, and it must
    // stay in the file.
    return !first;
  });
}

describe.each(sound)(
  'of the sound books of a $company company nothing untrue is said',
  ({ company, says }) => {
    // Each way changes the form of the books and not what they say, so the expected findings are
    // the same for all.
    test.each<{ name: string; change: (file: AuditFile) => void }>([
      { name: 'as they are', change: () => undefined },
      { name: 'numbered from 1 in every journal', change: numberByJournal },
      {
        name: 'with one id for all entries',
        change: ({ transactions, sales, purchases, payments }) => {
          // Invoices and payments can then no longer be matched to their entries by id alone, and
          // still nothing new may be reported.
          for (const one of [...transactions, ...sales, ...purchases, ...payments]) one.transaction_id = '1';
        },
      },
      { name: 'with months that are closed in red', change: closeInRed },
      { name: 'with all notes of a day in one entry', change: joinNotes },
    ])('$name', async ({ change }) => {
      // A new user for each way of writing, kept for all its months: the second month finds the
      // first as its predecessor, while the first finds none. Sharing a user between the ways
      // would spoil that first expectation.
      const userId = await createUser(db);
      // The months must be imported one after the other, since each is compared with the one
      // before.
      for (const [i, month] of soundMonths.entries()) {
        const file = soundFile(company, month);
        change(file);
        expect(await saidOf(file, userId)).toEqual(says[i]);
      }
    });
  },
);

/** What each file of a small firm may be told: true, and read by eye. Half of them depend on few partners. */
const smallFirmsAreTold: Record<SmallFirm, string[][]> = {
  restaurant: [[]],
  builder: [['CNP-003 Concentrare ridicată client: Spitalul Privat Sfânta Ana SRL']],
  carrier: [
    [
      'CDL-004 Cheltuieli deplasări/diurnă: 7.110,18 RON',
      'CNP-003 Concentrare ridicată client: Spedition Rosenhof GmbH',
    ],
  ],
  farmer: [
    [
      'CNP-001 Concentrare ridicată furnizor: Semințe și Îngrășăminte Carei SRL',
      'CNP-003 Dependență critică de client: Silozuri Satu Mare SRL',
    ],
  ],
  association: [[]],
  shop: [['CNP-002 Top 3 furnizori depășesc 90% din achiziții']],
  // Five cleanings in a month: the text asks whether they are separate ones.
  landlord: [['SRD-002 Sumă identică rotundă repetată: 400,00 RON']],
  importer: [
    [
      'CNP-001 Dependență critică de furnizor: Formosa Cycle Works Co',
      'CNP-002 Top 3 furnizori depășesc 90% din achiziții',
    ],
  ],
  firstMonth: [
    [
      'AFR-010 Active nete sub 50% din capitalul social',
      'CDL-006 Alte servicii executate de terți: 98,91% din total cheltuieli',
    ],
  ],
  dormant: [
    ['AFR-010 Active nete sub 50% din capitalul social'],
    ['AFR-010 Active nete sub 50% din capitalul social'],
  ],
  consultant: [
    ['CNP-003 Concentrare ridicată client: Fabrica de Mobilă Pipera SRL'],
    [],
    ['CNP-003 Dependență critică de client: Fabrica de Mobilă Pipera SRL'],
  ],
  dentist: [[], [], []],
  subsidiary: [
    [
      // Books don't tell who owns a firm: the text names the exemption of parent companies.
      'AFR-014 Dividende distribuite fără impozit reținut la sursă',
      'CNP-001 Dependență critică de furnizor: Hârtie și Carton Drobeta SRL',
      'CNP-002 Top 3 furnizori depășesc 90% din achiziții',
      'CNP-003 Dependență critică de client: Editura Pelendava SRL',
    ],
  ],
  metalworks: [
    [
      'CNP-001 Dependență critică de furnizor: Tablă și Profile Nehoiu SRL',
      'CNP-003 Dependență critică de client: Silozuri Bărăgan SRL',
    ],
    ['CNP-003 Dependență critică de client: Garduri și Porți Pogoanele SRL'],
  ],
  webShop: [[]],
  furniture: [
    // True of a firm that pays profit tax: the text tells a customer's penalty from a fine.
    ['CDL-003 Amenzi și penalități: 650,00 RON'],
    ['CNP-003 Concentrare ridicată client: Möbelhaus Kessler GmbH'],
  ],
  // Its guests leave on Sundays, and the text allows for that.
  guesthouse: [['WKD-001 7 tranzacții înregistrate în zile nelucrătoare']],
  software: [
    [
      'CNP-002 Top 3 furnizori depășesc 90% din achiziții',
      'CNP-003 Dependență critică de client: Northlake Analytics Inc',
      'FIR-001 3 furnizori cu facturi identice repetate (sumă rotundă)',
    ],
  ],
  scrapyard: [['CNP-003 Dependență critică de client: Oțelăria Cerna SA']],
  antiques: [[]],
  holding: [
    [
      // Its seat is the owner's, who pays for it: the text allows for that.
      'CAB-001 Cheltuieli așteptate absente: 1 categorie',
      'CDL-006 Alte servicii executate de terți: 99,88% din total cheltuieli',
      'CNP-001 Dependență critică de furnizor: Avocați Cozla SPARL',
    ],
  ],
  salon: [[]],
  mill: [['CDL-006 Alte servicii executate de terți: 71,29% din total cheltuieli']],
  glazier: [
    [
      'CNP-001 Dependență critică de furnizor: Ferestre și Profile Bacău SRL',
      'CNP-002 Top 3 furnizori depășesc 90% din achiziții',
      'CNP-003 Concentrare ridicată client: Montaj Tâmplărie Roman SRL',
    ],
    [
      'CNP-001 Dependență critică de furnizor: Ferestre și Profile Bacău SRL',
      'CNP-002 Top 3 furnizori depășesc 90% din achiziții',
    ],
  ],
  ironmonger: [
    [
      'CNP-001 Concentrare ridicată furnizor: Șuruburi Corabia SRL',
      'CNP-002 Top 3 furnizori depășesc 90% din achiziții',
    ],
  ],
  mover: [[]],
};

describe('of small firms nothing untrue is said, though registries are asked', () => {
  // Starts empty so that the clean-up has something to walk even if the peers never came up.
  let peers: { close: () => Promise<unknown> }[] = [];
  // A copy, because the settings object itself is overwritten below and the former addresses must
  // survive until afterAll.
  const away = { ...settings.outside };
  beforeAll(async () => {
    const [anaf, vies] = await Promise.all([startAnaf(smallFirmsAtAnaf()), startVies(smallFirmsInVies())]);
    peers = [anaf, vies];
    // Overwrites the object in place, so code that already holds a reference to it sees the local
    // addresses. Other outside services keep theirs.
    Object.assign(settings.outside, { anaf: anaf.url, vies: vies.url });
  });
  afterAll(async () => {
    // The addresses go back before the peers close, so that nothing is still directed to a server
    // that is gone.
    Object.assign(settings.outside, away);
    await Promise.all(peers.map((peer) => peer.close()));
  });

  test.each(Object.entries(smallFirmsAreTold))('%s', async (firm, told) => {
    const userId = await createUser(db);
    const said = [];
    // The files of one firm are imported in order for the same user, so that each month can find
    // the one before it.
    for (const file of smallFiles(firm as SmallFirm)) {
      // Sorted, unlike the results of the larger companies, so the expected lists are alphabetical
      // and do not depend on the run order.
      said.push((await saidOf(file, userId)).filter((one) => one !== nothingToCompare).sort());
    }
    // Compared once at the end, so that a failure shows all months of the firm together. A file
    // without findings still needs its empty list: the dentist has three files and therefore three
    // of them.
    expect(said).toEqual(told);
  });
});

/**
 * Only the currency side of a line. The amount in lei is given separately and may contradict it,
 * which is what many of the cases for CNT-013 are about.
 */
const euro = (currency_amount: number, exchange_rate: number) => ({
  currency_code: 'EUR',
  currency_amount,
  exchange_rate,
});

/** 3.000 EUR go from one account to another, with whatever lei and rate. */
const movedEuro = (to: string, from: string, lei: number, rate: number) => [
  debit(to, lei, euro(3000, rate)),
  credit(from, lei, euro(3000, rate)),
];

/** Pays 3.000 EUR that were booked at another rate. */
function debtInEuro(file: AuditFile, booked: number): void {
  // The payment is 3000 × 5.0512 = 15,153.60 lei. Booked at 3.6, the debt is 10,800 lei and the
  // gain -4,353.60, posted as a loss on 665; booked at 50.512, the gain is 136,382.40 on 765. The
  // entry balances either way, so only the rate implied by the old booking can give the wrong case
  // away.
  const gain = 3000 * (booked - 5.0512);
  file.post([
    debit('401', 3000 * booked, euro(3000, 5.0512)),
    credit('5124', 15_153.6, euro(3000, 5.0512)),
    gain > 0 ? credit('765', gain) : debit('665', -gain),
  ]);
}

/**
 * Pays 3.000 EUR to one partner, with the lei of his invoice and the rate of the day, and gets as much from another, at the
 * rate of hers. 82,50 lei are lost on the one, 45 won on the other.
 */
function dayInCurrency(file: AuditFile, order: string, booked: number): void {
  const { supplier_id } = file.supplier('Holz GmbH', { address_country: 'DE' });
  const { customer_id } = file.customer('Rossi SpA', { address_country: 'IT' });
  // Only this exact text puts partners on the lines. With "payment by payment, nobody named" the
  // lines keep their order but carry no ids, and "debits first" has no ids either.
  const isNamed = order === 'payment by payment';
  const [paid, received] = [isNamed ? { supplier_id } : {}, isNamed ? { customer_id } : {}];
  // With 15,153.60 booked, the bank pays 15,236.10 lei, which is 3000 × 5.0787. With 15,113.60 it
  // pays 15,196.10, which is 40 lei short of that rate although the entry still balances. The
  // receipt is right in both cases: 15,191.10 and a gain of 45 make 15,236.10.
  const lines = [
    debit('401', booked, { ...euro(3000, 5.0787), ...paid }),
    credit('5124', booked + 82.5, { ...euro(3000, 5.0787), ...paid }),
    debit('665', 82.5, paid),
    debit('5124', 15_236.1, { ...euro(3000, 5.0787), ...received }),
    credit('4111', 15_191.1, { ...euro(3000, 5.0637), ...received }),
    credit('765', 45, received),
  ];
  // Tests for the key, not the value, and so relies on credit() leaving debit_amount out
  // altogether. The filters keep the order within each half, but a debit no longer stands next to
  // its credit.
  const isDebit = (line: object) => 'debit_amount' in line;
  file.post(
    order === 'debits first' ? [...lines.filter(isDebit), ...lines.filter((line) => !isDebit(line))] : lines,
  );
}

/** On a Saturday, at the till. */
function paidByCard(file: AuditFile): void {
  file.receive({ customer: 'Atelier Nord SRL', amount: 9000, into: '5311', payment_method: '48' });
}

/**
 * The amount is left out on purpose: the cases add 0.03 lei for a sound invoice and 1 lei for a
 * wrong one, with the sign that the rule needs.
 */
const rounding = { account_id: '758', tax_code: '000000' };

/** The last line of a purchase. */
function invoiceWith(file: AuditFile, line: InvoicedLine) {
  // The line under test comes second, after an ordinary one of 250 lei. It is returned so that a
  // case can still alter it once the purchase is recorded, as the one for CNT-001 does with its
  // account. This needs purchase to keep the number and order of the lines.
  const lines = [{ account_id: '604', amount: 250 }, line];
  return file.purchase({ supplier: 'Papetărie SRL', lines }).lines[1]!;
}

/** Each from a person, beside a salary of 5000 lei. */
function rentFrom(file: AuditFile, rents: Record<string, number>): void {
  // The salary is the yardstick: one rent of 3000 stays below 5000, while 3000 and 2600 together
  // make 5600.
  file.post([debit('641', 5000), credit('421', 5000)]);
  for (const [i, [name, amount]] of Object.entries(rents).entries()) {
    // The position in the record becomes the last digit, so that each landlord has a number of his
    // own. More than ten names would make it one digit longer.
    const { supplier_id } = file.supplier(name, { registration_number: `03255031529008${i}` });
    file.post([debit('612', amount), credit('401', amount)], { supplier_id });
  }
}

/** Beside a salary of 5000 lei, too. */
function letByCompany(file: AuditFile, tax_code: string, ...vat: InvoicedLine[]) {
  file.post([debit('641', 5000), credit('421', 5000)]);
  // The line of the rent has a tax amount of 0 even where its code bears VAT. The sound case
  // therefore passes a second line with 570 lei on 4426, which is 19% of 3000; the wrong one
  // passes no such line.
  const lines = [{ account_id: '612', amount: 3000, tax_code, tax_amount: 0 }, ...vat];
  file.purchase({ supplier: 'Papetărie SRL', lines });
}

function withoutCapital(file: AuditFile, company_name: string): void {
  // Both twins lose their opening capital here, so the name is all that tells them apart.
  Object.assign(file.header, { company_name });
  file.account('1012', { opening_credit_balance: 0 });
}

const paidInCash = (file: AuditFile, amount: number) =>
  file.pay({ supplier: 'Papetărie SRL', amount, from: '5311' });

const dayInOneEntry = (...note: Parameters<AuditFile['post']>[0]) => {
  // The tax stands on the line of 628 alone: 100 and 19 make the 119 owed to the supplier. The
  // notes appended after it carry no tax, and the rule must not mix them up with the invoice.
  const tax = { tax_type: '300', tax_code: '301104', tax_amount: 19 };
  return [debit('628', 100, tax), debit('4426', 19), credit('401', 119), ...note];
};

/** An invoice, a rent and a parking ticket. */
function paidOnOneDay(file: AuditFile, ...credits: Parameters<AuditFile['post']>[0]): void {
  // The debits come to 849 lei, so the credits passed in must add up to that: 849 from the bank,
  // or 119 from the bank and 730 still owed on 401.
  const debits = [debit('401', 119), debit('612', 700), debit('612', 30)];
  file.post([...debits, ...credits], { transaction_date: '2025-03-20' });
}

/** One entry of a day, with a supplier and a customer. */
function dayAtBank(
  file: AuditFile,
  order: 'in pairs' | 'debits first',
  ...postings: [debited: string, credited: string, amount: number][]
): void {
  // Gives the till enough to pay out the 7000 lei that the cases take from it.
  file.account('5311', { opening_debit_balance: 9000 });
  const lines = postings.map(([debited, credited, amount]) => [
    debit(debited, amount),
    credit(credited, amount),
  ]);
  // The ids belong to the whole entry, so the lines do not tell which of them concerns the
  // supplier and which the customer.
  const ids = {
    supplier_id: file.supplier('Papetărie SRL').supplier_id,
    customer_id: file.customer('Atelier Nord SRL').customer_id,
  };
  // Two postings come out as debit, credit, debit, credit when in pairs, and as debit, debit,
  // credit, credit otherwise. The second form takes position 0 of all pairs, then position 1,
  // which loses the link between a debit and its credit.
  file.post(
    order === 'in pairs' ? lines.flat() : [0, 1].flatMap((i) => lines.flatMap((pair) => pair[i] ?? [])),
    ids,
  );
}

/** A till's report of the month, by tax code. */
function tillIn(file: AuditFile, month: string, sold: Record<string, number>): void {
  // The end is written as the 31st, so callers must choose a month that has 31 days, as May and
  // October do.
  Object.assign(file.header, { start_date: `${month}-01`, end_date: `${month}-31` });
  for (const [tax_code, amount] of Object.entries(sold)) {
    // VAT is a fifth of the price: 100 lei give 20 of VAT and 120 in the till. For goods that come
    // back the postings turn negative, -120, -100 and -20, while the tax amount on the line stays
    // at 20.
    const tax_amount = Math.abs(amount) / 5;
    file.post(
      [
        debit('5311', (amount * 6) / 5),
        credit('707', amount, { tax_type: '300', tax_code, tax_amount }),
        credit('4427', amount / 5),
      ],
      { transaction_date: `${month}-20` },
    );
  }
}

/** What account 418 has waited for, and how much of its 19 lei of VAT falls due. */
function invoiceDelivered(file: AuditFile, due: number, inItsEntry: boolean): void {
  // The entry clears 119 lei from 418 without touching a VAT account. The 19 lei of VAT move from
  // 4428 to 4427 in the posting below, in full for the sound case and with only 9 lei for the
  // wrong one.
  const { transaction_id, customer_id } = file.sale({
    customer: 'Atelier Nord SRL',
    lines: [{ account_id: '418', amount: 100 }],
    entry: [debit('4111', 119), credit('418', 119)],
  });
  // With the id of the sale the ledger holds two entries under one id; without it the VAT stands
  // in an entry that nothing links to the invoice.
  file.post([debit('4428', due), credit('4427', due)], inItsEntry ? { transaction_id, customer_id } : {});
}

/** One entry of a day: a sale with 19 lei of VAT, goods that come back to the till, and other notes. */
function saleOfDay(file: AuditFile, account: string, ...notes: Parameters<AuditFile['post']>[0]) {
  // The returned goods take 9.50 lei off 4427 within the same entry. On 4427 the sale and the
  // return leave 9.50, although the invoice bears 19, so a plain sum over the entry would not
  // match the invoice.
  const sale = [debit('4111', 119), credit('704', 100), credit(account, 19)];
  const givenBack = [debit('5311', -59.5), credit('707', -50), credit('4427', -9.5)];
  const entry = [...sale, ...givenBack, ...notes];
  return file.sale({ customer: 'Atelier Nord SRL', lines: [{ account_id: '704', amount: 100 }], entry });
}

/** The same, with a credit note for it and another sale. */
function creditedSaleOfDay(file: AuditFile): void {
  // The amounts -100 and 200 give VAT of -19 and 38. Together with the first sale the entry holds
  // three sales and the return at the till.
  const notes = [-100, 200].flatMap((amount) => [
    debit('4111', amount * 1.19),
    credit('704', amount),
    credit('4427', amount * 0.19),
  ]);
  const { transaction_id } = saleOfDay(file, '4427', ...notes);
  for (const amount of [-100, 200]) {
    const lines = [{ account_id: '704', amount }];
    // The empty entry keeps the invoice from being posted a second time; the id ties it to the
    // entry that already contains its lines.
    file.sale({ customer: 'Atelier Nord SRL', lines, entry: [], transaction_id });
  }
}

/** Toys for a person in Germany, with German VAT if the code says so. */
function sellAbroad(file: AuditFile, vat: ReturnType<typeof credit>, tax_code = '310340'): void {
  // Only 310309 is listed with 19%. Other codes get 0%, although the line carries 19 lei of VAT,
  // because the rate of another country is not one of the Romanian table.
  list(file, tax_code, tax_code === '310309' ? 19 : 0);
  const tax = { tax_type: '300', tax_code, tax_amount: 19 };
  file.sale({
    customer: 'Anke Vogt',
    lines: [{ account_id: '707', amount: 100, ...tax }],
    entry: [debit('4111', 119), credit('707', 100, tax), vat],
  });
}

function buyAbroad(file: AuditFile, tax_code: string): void {
  // Listed with 0% while the line bears 19 lei, so the amount cannot be explained by the rate of
  // the table. The two twins differ in their code alone.
  list(file, tax_code, 0);
  const tax = { tax_type: '300', tax_code, tax_amount: 19 };
  file.post([debit('624', 100, tax), debit('4482', 19), credit('5121', 119)]);
}

function adjustVat(file: AuditFile, tax_code: string): void {
  list(file, tax_code, 19);
  // Base and tax are both 1500 lei, where 19% would give 285. That is right for an adjustment and
  // wrong for a purchase, and only the code tells which of them it is.
  file.post([debit('635', 1500, { tax_type: '300', tax_code, tax_amount: 1500 }), credit('4426', 1500)]);
}

/** The VAT that is deducted stands with the price, the other half by itself. */
function fuelOfCar(file: AuditFile, tax_amount: number): void {
  // The VAT on 1000 lei is 190. One half, 95, stands under 341101 with the price, the other under
  // 391101 with a base of 0, and the supplier is owed 1190. In the wrong case the first half says
  // 60 while the ledger still deducts 95.
  for (const tax_code of ['341101', '391101']) list(file, tax_code, 19);
  const tax = { tax_type: '300', tax_code: '341101', tax_amount };
  const rest = { tax_type: '300', tax_code: '391101', tax_amount: 95 };
  file.purchase({
    supplier: 'Papetărie SRL',
    lines: [
      { account_id: '6022', amount: 1000, ...tax },
      { account_id: '635', amount: 0, ...rest },
    ],
    entry: [debit('6022', 1000, tax), debit('635', 95, rest), debit('4426', 95), credit('401', 1190)],
  });
}

/** 1.000 EUR of goods go back to their supplier, in red: the currency has no minus. */
function sendBack(file: AuditFile, rate: number): void {
  // At 5.0512 the lei are -5051.20 and agree with 1000 EUR except for the sign. At 5.5 they are
  // -5500, which the stated rate does not give. The currency stands on the line of 371 only.
  const [amount, sum] = [-1000 * rate, euro(1000, 5.0512)];
  const entry = [debit('371', amount, sum), credit('401', amount)];
  file.purchase({ supplier: 'Papetărie SRL', lines: [{ account_id: '371', amount, ...sum }], entry });
}

/** Buys without VAT on the 11th, and with it on another day. */
function registerOn(file: AuditFile, day: string): void {
  // Removes what the basic file holds, so that these two purchases alone decide when the firm
  // began to buy with VAT.
  file.transactions = [];
  for (const [invoice_date, tax_code] of [
    ['2025-03-11', '000000'],
    [day, '301104'],
  ] as const) {
    file.purchase({
      supplier: 'Papetărie SRL',
      invoice_date,
      lines: [{ account_id: '628', amount: 500, tax_code }],
    });
  }
}

function listAndUse(file: AuditFile, tax_code: string): void {
  list(file, tax_code, 19);
  // Both twins use this same posting, so nothing but the tax code can make the difference.
  file.post([debit('371', 100, { tax_type: '300', tax_code, tax_amount: 19 }), credit('5121', 100)]);
}

function list(file: AuditFile, tax_code: string, tax_percentage: number): void {
  // An existing tax of type 300 serves as the pattern, so the new row has all fields a row needs.
  const [sample] = file.taxes.filter((one) => one.tax_type === '300');
  // Does nothing if there is no pattern or the code is already listed. In the second case the
  // listed rate stays, even if another percentage was asked for.
  if (sample && file.taxes.every((one) => one.tax_code !== tax_code)) {
    file.taxes.push({ ...sample, tax_code, tax_percentage });
  }
}

describe('a sound case is no finding, its wrong twin is one', () => {
  test.each<{
    /**
     * The one rule that is looked at; what other rules say about the same file does not count in
     * these cases.
     */
    rule: string;
    name: string;
    sound: (file: AuditFile) => void;
    /**
     * Should stay as close to the sound case as possible, so that the finding depends on the one
     * difference that the name describes.
     */
    wrong: (file: AuditFile) => void;
  }>([
    {
      rule: 'CHV-002',
      name: 'VAT is taken out of retail sales',
      // The takings of 1210 lei go to income whole and the 210 of VAT are taken out afterwards,
      // which leaves 1000 at 21%. The debit of 707 is therefore no loss of income.
      sound(file) {
        file.post([debit('5311', 1210), credit('707', 1210)]);
        file.post([debit('707', 210), credit('4427', 210)]);
        // The same of what was sold to persons in Germany.
        file.post([debit('707', 190), credit('446', 190)]);
      },
      // The VAT of 57 lei is only part of the 300: the other 243 leave income for the till in the
      // same entry.
      wrong: (file) => file.post([debit('707', 300), credit('4427', 57), credit('5311', 243)]),
    },
    {
      rule: 'CHV-002',
      name: 'a customer gets his money back',
      sound(file) {
        for (const money of ['5311', '5125', '5121']) {
          // Price and VAT, 300 and 57 lei, go back in money, once for each account on which a shop
          // may hold it. The wrong twin credits 462, which is a debt and not money.
          file.post([debit('707', 300), debit('4427', 57), credit(money, 357)]);
        }
      },
      wrong: (file) => file.post([debit('707', 300), debit('4427', 57), credit('462', 357)]),
    },
    {
      rule: 'CHV-001',
      name: 'a shop takes back what was bought there',
      sound: (file) => file.post([debit('5311', 119), credit('604', 100), credit('4426', 19)]),
      // Only the VAT of 19 lei comes back in cash. The 100 lei of the expense go against 4551, so
      // no money answers for them.
      wrong: (file) =>
        file.post([debit('5311', 19), debit('4551', 100), credit('604', 100), credit('4426', 19)]),
    },
    {
      rule: 'CHV-001',
      name: 'the month is closed in one entry, of which only the result reaches 121',
      // Income of 900 less expenses of 500 leaves 400 on 121. The wrong twin sends the same 400 to
      // 117, so the entry is no longer a closing of the month.
      sound: (file) => file.post([debit('704', 900), credit('628', 500), credit('121', 400)]),
      wrong: (file) => file.post([debit('704', 900), credit('628', 500), credit('117', 400)]),
    },
    {
      rule: 'CHV-001',
      name: 'a tax was charged too high and is taken back',
      sound(file) {
        file.post([debit('4411', 500), credit('691', 500)]);
        file.post([debit('4418', 90), credit('698', 90)]);
      },
      // The debit of 4411 is the same as in the sound case, but 628 is not an expense for that
      // tax.
      wrong: (file) => file.post([debit('4411', 500), credit('628', 500)]),
    },
    {
      rule: 'ALR-004',
      name: 'an authority has no capital, a company that calls itself an agency has one',
      sound: (file) => withoutCapital(file, 'Agenția Locală pentru Turism'),
      wrong: (file) => withoutCapital(file, 'Agenția Locală pentru Turism S.R.L.'),
    },
    {
      rule: 'ALR-004',
      name: 'the capital was paid back just now',
      sound(file) {
        // Takes the capital from the basic file and posts all of it, so the account ends at 0 by a
        // movement of this period. The wrong twin opens at 0 and shows no such movement.
        const { opening_credit_balance: capital } = file.account('1012');
        file.post([debit('1012', capital), credit('456', capital)]);
      },
      wrong: (file) => file.account('1012', { opening_credit_balance: 0 }),
    },
    {
      rule: 'ALR-008',
      name: "last year's depreciation is corrected",
      // Account 2813 rises by 600 lei, of which 100 are this year's expense and 500 go against
      // 1174. The wrong twin charges all 600 to 6811 while 2813 rises by only 100.
      sound: (file) =>
        file.post([debit('6811', 100), credit('2813', 100), debit('1174', 500), credit('2813', 500)]),
      wrong: (file) => file.post([debit('6811', 600), credit('2813', 100), credit('1174', 500)]),
    },
    {
      rule: 'CAV-001',
      name: 'what was paid in advance is released in red',
      sound(file) {
        file.account('471', { opening_debit_balance: 20_000 });
        // The release consists of two debits, -1000 and 1000, and has no credit at all. A check
        // that looked for a credit of 471 would miss it.
        file.post([debit('471', -1000), debit('613', 1000)]);
      },
      wrong: (file) => file.account('471', { opening_debit_balance: 20_000 }),
    },
    {
      rule: 'CIP-001',
      name: 'the shop is rented from a person',
      sound(file) {
        rentFrom(file, { 'Marin Ana': 3000 });
        // Many programs write nothing before a person's code.
        const [landlord] = file.suppliers.slice(-1);
        if (landlord) landlord.registration_number = landlord.registration_number.slice(2);
      },
      wrong: (file) => rentFrom(file, { 'Marin Ana': 3000, 'Pop Ion': 2600 }),
    },
    ...['462', '5121'].map((account) => ({
      rule: 'CIP-001',
      name: `the same from somebody without a code, on ${account}`,
      sound(file: AuditFile) {
        file.post([debit('641', 5000), credit('421', 5000)]);
        file.post([debit('612', 3000), credit(account, 3000)]);
      },
      wrong(file: AuditFile) {
        file.post([debit('641', 5000), credit('421', 5000)]);
        // No supplier is named on these entries, so the rents can only be judged by their sum:
        // 3000 and 2600 against the salary of 5000.
        for (const rent of [3000, 2600]) file.post([debit('612', rent), credit(account, rent)]);
      },
    })),
    {
      rule: 'CIP-001',
      name: 'a company lets the premises, and its invoice has the VAT on a line of its own',
      sound: (file) => letByCompany(file, '301104', { account_id: '4426', amount: 570, tax_amount: 0 }),
      wrong: (file) => letByCompany(file, '000000'),
    },
    {
      rule: 'ALR-011',
      name: 'a lease begins, or is valued anew',
      // Three movements of 167 that are no instalment paid without an invoice: the lease begins,
      // the lessor invoices 18,000, and 120 lei are a gain of exchange. The wrong twin pays 1500
      // straight from the bank.
      sound(file) {
        file.post([debit('2133', 90_000), credit('167', 90_000)]);
        file.purchase({ supplier: 'Papetărie SRL', lines: [{ account_id: '167', amount: 18_000 }] });
        file.post([debit('167', 120), credit('765', 120)]);
      },
      wrong: (file) => file.post([debit('167', 1500), credit('5121', 1500)]),
    },
    {
      rule: 'AFR-014',
      name: 'dividends are paid beside an old debt of another tax',
      // Of 900 lei, 90 are withheld on 446 and 810 are paid out. The old 384 lei on 446 are there
      // in both twins, so that a balance which already existed cannot pass for the tax on this
      // dividend.
      sound(file) {
        file.account('446', { opening_credit_balance: 384 });
        file.post([debit('1171', 900), credit('457', 900)]);
        file.post([debit('457', 900), credit('446', 90), credit('5121', 810)]);
      },
      wrong(file) {
        file.account('446', { opening_credit_balance: 384 });
        file.post([debit('1171', 900), credit('457', 900)]);
        file.post([debit('457', 900), credit('5121', 900)]);
      },
    },
    {
      rule: 'AFR-014',
      name: 'interim dividends are paid with their tax',
      sound(file) {
        // Interim dividends run through 463 and 456 instead of 1171 and 457, so the withheld 90
        // lei must be found beside a debit of 456.
        file.post([debit('463', 900), credit('456', 900)]);
        file.post([debit('456', 900), credit('446', 90), credit('5121', 810)]);
      },
      wrong(file) {
        file.post([debit('463', 900), credit('456', 900)]);
        file.post([debit('456', 900), credit('5121', 900)]);
      },
    },
    {
      rule: 'PCL-001',
      name: 'a payment in cash is taken back in red and made anew',
      sound(file) {
        file.account('5311', { opening_debit_balance: 9000 });
        // The first two payments cancel out and leave 600 lei. Without the one in red, a payment
        // of 6000 remains.
        for (const amount of [6000, -6000, 600]) paidInCash(file, amount);
      },
      wrong(file) {
        file.account('5311', { opening_debit_balance: 9000 });
        for (const amount of [6000, 600]) paidInCash(file, amount);
      },
    },
    ...(['in pairs', 'debits first'] as const).map((order) => ({
      rule: 'PCL-001',
      name: `one entry holds a day, ${order}: cash goes to the bank, which pays a supplier and takes its fee`,
      // The till and the supplier both show 7000 lei, yet the cash goes to the bank and the bank
      // pays the supplier. With debits first, the equal amounts could be paired wrongly. In the
      // wrong twin the amounts differ, and 7000 really go from 5311 to 401.
      sound: (file: AuditFile) =>
        dayAtBank(file, order, ['5121', '5311', 7000], ['401', '5121', 7000], ['627', '5121', 5]),
      wrong: (file: AuditFile) =>
        dayAtBank(file, order, ['5121', '4111', 9000], ['401', '5311', 7000], ['627', '5121', 5]),
    })),
    {
      rule: 'PCL-001',
      name: 'a debt is set off beside a deposit',
      sound: (file) => dayAtBank(file, 'in pairs', ['401', '4111', 7000], ['5121', '5311', 7000]),
      // The same postings as above in another order. In pairs, the debit of 401 stands next to
      // 4111; with debits first, its 7000 lei may just as well belong to the till, and then a
      // finding is expected.
      wrong: (file) => dayAtBank(file, 'debits first', ['401', '4111', 7000], ['5121', '5311', 7000]),
    },
    {
      rule: 'PCL-002',
      name: 'a customer pays at the till by card',
      sound(file) {
        paidByCard(file);
        const [transaction_date, fee] = ['2025-03-04', 90];
        // The 9000 lei leave the till soon after as 8910 in the bank and a fee of 90, which shows
        // that they were never cash. The wrong twin leaves them on 5311.
        file.post([debit('5121', 9000 - fee), debit('627', fee), credit('5311', 9000)], { transaction_date });
      },
      wrong: paidByCard,
    },
    {
      rule: 'AFR-009',
      name: 'a fee that was typed wrong is taken back in red',
      sound(file) {
        // The first two fees cancel out and 5 lei remain. In the wrong twin the third fee is 5000
        // again, so that much is really charged.
        for (const amount of [5000, -5000, 5]) file.post([debit('627', amount), credit('5121', amount)]);
      },
      wrong(file) {
        for (const amount of [5000, -5000, 5000]) file.post([debit('627', amount), credit('5121', amount)]);
      },
    },
    ...(
      [
        ['CNT-019', -1],
        ['CNT-003', 1],
        ['CHV-002', 1],
        ['CNT-018', -1],
      ] as const
    ).map(([rule, amount]) => ({
      rule,
      name: 'an invoice is rounded to whole bani',
      // Three bani pass as rounding and a whole leu does not. The sign follows the rule: negative
      // for CNT-019 and CNT-018, positive for CNT-003 and CHV-002.
      sound: (file: AuditFile) => invoiceWith(file, { ...rounding, amount: amount * 0.03 }),
      wrong: (file: AuditFile) => invoiceWith(file, { ...rounding, amount }),
    })),
    {
      rule: 'CNT-013',
      name: 'a debt in euro is settled at the rate of the day',
      sound(file) {
        // The debt of 4970 lei and a loss of 30 make the 5000 lei paid for 1000 EUR at 5. Programs
        // write the loss without currency, with 0 EUR or with its own 6 EUR, and none of these
        // forms may upset the rate.
        for (const difference of [
          debit('665', 30),
          debit('665', 30, euro(0, 5)),
          debit('665', 30, euro(6, 5)),
        ]) {
          file.post([debit('401', 4970, euro(1000, 5)), difference, credit('5124', 5000, euro(1000, 5))]);
        }
        // The reverse with a gain: the loan stood at 5000 lei, the payment is 1000 × 4.97 = 4970,
        // and 30 go to 765.
        file.post([
          debit('1621', 5000, euro(1000, 4.97)),
          credit('5124', 4970, euro(1000, 4.97)),
          credit('765', 30),
        ]);
        // A mere revaluation moves lei and no euros. With an amount of 0 EUR there is no rate to
        // work out.
        for (const account of ['401', '4111', '5124'])
          file.post([debit(account, 30, euro(0, 5)), credit('765', 30)]);
      },
      // At the stated 5.3 the debt would be 5300 lei, but the 4970 booked and the loss of 30
      // explain only 5000.
      wrong: (file) =>
        file.post([
          debit('401', 4970, euro(1000, 5.3)),
          debit('665', 30),
          credit('5124', 5000, euro(1000, 5)),
        ]),
    },
    {
      rule: 'CNT-013',
      name: 'what has come in is worth its lei, whatever the difference of exchange',
      // The receipt is worth 3000 × 5 = 15,000 lei, and the loss of 6000 concerns only what the
      // customer owed. In the wrong twin the bank itself shows 21,000 lei, or 7 for a euro, and a
      // gain on 765 makes the entry balance.
      sound: (file) =>
        file.post([...movedEuro('5124', '4111', 15_000, 5), debit('665', 6000), credit('4111', 6000)]),
      wrong: (file) =>
        file.post([debit('5124', 21_000, euro(3000, 5)), credit('4111', 15_000), credit('765', 6000)]),
    },
    {
      rule: 'CNT-013',
      name: 'a debt was booked at a rate of long ago',
      sound: (file) => debtInEuro(file, 3.6),
      // Ten times the rate of the day, as when the decimal point slips by one place; the 3.6 of
      // the sound case is merely old.
      wrong: (file) => debtInEuro(file, 50.512),
    },
    ...([undefined, 'each line of an entry by itself'] as const).map((way) => ({
      rule: 'CNT-013',
      name: `what is paid is posted in pairs, the difference of exchange apart${way ? `: ${way}` : ''}`,
      sound(file: AuditFile) {
        // The pair holds 15,153.60 lei, and only the 82.50 apart bring it to 15,236.10, which is
        // 3000 × 5.0787. The entries below write such a difference without currency, with 0 EUR,
        // as a loss that lowers the bank to 15,153.60, and on the side of a supplier.
        const received = movedEuro('5124', '4111', 15_153.6, 5.0787);
        file.post([...received, debit('5124', 82.5), credit('7651', 82.5)]);
        file.post([...received, debit('5124', 82.5, euro(0, 5.0787)), credit('7651', 82.5)]);
        file.post([
          ...movedEuro('5124', '4111', 15_236.1, 5.0512),
          debit('6651', 82.5),
          credit('5124', 82.5),
        ]);
        file.post([...movedEuro('401', '5124', 15_153.6, 5.0787), debit('401', 82.5), credit('7651', 82.5)]);
        // Rewrites the finished file in the named way, and leaves it alone where no way is given.
        // The name must be a key of waysToWrite, since the optional call passes over one that is
        // missing.
        if (way) waysToWrite[way]?.(file);
      },
      wrong(file: AuditFile) {
        // The difference is 60 lei instead of 82.50, so the bank shows 15,213.60 and lacks 22.50
        // to the stated rate.
        file.post([...movedEuro('5124', '4111', 15_153.6, 5.0787), debit('5124', 60), credit('7651', 60)]);
        if (way) waysToWrite[way]?.(file);
      },
    })),
    ...(['payment by payment', 'payment by payment, nobody named', 'debits first'] as const).map((order) => ({
      rule: 'CNT-013',
      name: `of importers who export, one entry holds the bank's day, ${order}`,
      sound: (file: AuditFile) => dayInCurrency(file, order, 15_153.6),
      wrong: (file: AuditFile) => dayInCurrency(file, order, 15_113.6),
    })),
    ...(
      [
        ['5121', 3000],
        ['5125', 150_000],
        ['5311', 17_250],
        ['5124', 14_700],
        ['5314', 14_700],
      ] as const
    ).map(([account, lei]) => ({
      rule: 'CNT-013',
      name: `who changes euros into lei has a rate of his own, but not ${lei} lei for 3.000 EUR on ${account}`,
      sound(file: AuditFile) {
        // 14,700 lei for 3000 EUR is a rate of 4.9 beside a stated 5, which is fair where the
        // euros arrive as lei.
        for (const to of ['5121', '5125', '5311']) file.post(movedEuro(to, '4111', 14_700, 5));
      },
      // On the accounts in lei the rates are out of all proportion: 1, 50 and 5.75 for a euro. On
      // 5124 and 5314 the same 4.9 that was fair above is wrong, because these accounts hold the
      // currency itself and have nothing to exchange.
      wrong: (file: AuditFile) => file.post(movedEuro(account, '4111', lei, 5)),
    })),
    ...['CNT-004', 'CNT-013'].map((rule) => ({
      rule,
      name: 'what is sent back has its lei in red alone',
      sound: (file: AuditFile) => sendBack(file, 5.0512),
      wrong: (file: AuditFile) => sendBack(file, 5.5),
    })),
    {
      rule: 'CNT-001',
      name: 'a line of 0 lei is posted nowhere',
      // The account is changed after the purchase is recorded, so the invoice names 6049 while the
      // ledger does not. With 0 lei nothing is missing there; with 1 leu something is.
      sound: (file) => (invoiceWith(file, { account_id: '604', amount: 0 }).account_id = '6049'),
      wrong: (file) => (invoiceWith(file, { account_id: '604', amount: 1 }).account_id = '6049'),
    },
    {
      rule: 'AFR-003',
      name: 'goods go from one depot to another',
      sound(file) {
        file.account('371.1', { opening_debit_balance: 90_000 });
        file.post([debit('4111', 100), credit('707', 100)]);
        // Account 371.2 rises by 90,000 lei, but 371.1 falls by as much, so the stock as a whole
        // stays the same. The wrong twin buys those goods from a supplier beside sales of only
        // 100.
        file.post([debit('371.2', 90_000), credit('371.1', 90_000)]);
      },
      wrong(file) {
        file.post([debit('4111', 100), credit('707', 100)]);
        file.post([debit('371.2', 90_000), credit('401', 90_000)]);
      },
    },
    {
      rule: 'CSZ-002',
      name: 'cash goes to the bank by way of 5125',
      sound(file) {
        file.account('5311', { opening_debit_balance: 60_000 });
        // One leu makes a movement on the 10th, so that there is a day whose balance in cash can
        // be judged. The next day takes 30,000 out again, whereas the wrong twin stays at 60,001.
        file.post([debit('5311', 1), credit('7588', 1)], { transaction_date: '2025-03-10' });
        file.post([debit('5125', 30_000), credit('5311', 30_000)], { transaction_date: '2025-03-11' });
      },
      wrong(file) {
        file.account('5311', { opening_debit_balance: 60_000 });
        file.post([debit('5311', 1), credit('7588', 1)], { transaction_date: '2025-03-10' });
      },
    },
    {
      rule: 'CNT-017',
      name: 'one entry holds the notes of a day',
      // The 80 lei leave the till without an invoice, so they need no tax code. Owed on 401 they
      // are a purchase from a supplier, and the missing tax is reported.
      sound: (file) => file.post(dayInOneEntry(debit('623', 80), credit('5311', 80))),
      wrong: (file) => file.post(dayInOneEntry(debit('623', 80), credit('401', 80))),
    },
    {
      rule: 'CNT-017',
      name: 'one entry holds what the bank paid on a day',
      sound: (file) => paidOnOneDay(file, credit('5121', 849)),
      wrong: (file) => paidOnOneDay(file, credit('5121', 119), credit('401', 730)),
    },
    ...(['380301', '380302'] as const).map((tax_code) => ({
      rule: 'TVA-003',
      name: `goods come back to a till that sold them under ${tax_code}`,
      // Here the code appears only with a minus, for goods sold earlier, beside current sales
      // under 380305. The wrong twin sells under it.
      sound: (file: AuditFile) => tillIn(file, '2026-05', { [tax_code]: -100, '380305': 900 }),
      wrong: (file: AuditFile) => tillIn(file, '2025-10', { [tax_code]: 100 }),
    })),
    ...['446', '4423', '4427.DE'].map((account) => ({
      rule: 'TVA-002',
      name: `a web shop owes German VAT on ${account}`,
      sound: (file: AuditFile) => sellAbroad(file, credit(account, 19)),
      // The invoice bears 19 lei of VAT but only 12 are posted, now under a code that the table
      // lists with 19%.
      wrong: (file: AuditFile) => sellAbroad(file, credit(account, 12), '310309'),
    })),
    ...(['in an entry of its own', 'in a second entry of the invoice'] as const).map((name, isSecond) => ({
      rule: 'TVA-002',
      name: `the VAT of what was delivered last month falls due ${name}`,
      // The second argument of map is the position, so 1 stands for the second name and puts the
      // VAT under the id of the invoice.
      sound: (file: AuditFile) => invoiceDelivered(file, 19, isSecond === 1),
      wrong: (file: AuditFile) => invoiceDelivered(file, 9, isSecond === 1),
    })),
    ...(
      [
        ['a purchase arrives', [debit('628', -500), debit('4428', -95), credit('408', -595)]],
        ['goods come back to the till', [debit('5311', -119), credit('707', -100), credit('4427', -19)]],
        ['a customer never pays', [debit('654', 1000), credit('4427', -190), credit('4111', 1190)]],
        ['his VAT waits again', [debit('4428', -190), credit('4427', -190)]],
      ] as const
    ).map(([what, entry]) => ({
      rule: 'TVA-002',
      name: `the VAT of what was delivered last month falls due, and ${what}`,
      sound(file: AuditFile) {
        invoiceDelivered(file, 19, false);
        // This entry touches VAT accounts too, but it is no part of the sale. It may neither
        // disturb the 19 lei that fall due nor hide, in the wrong twin, that only 9 do.
        file.post([...entry]);
      },
      wrong(file: AuditFile) {
        invoiceDelivered(file, 9, false);
        file.post([...entry]);
      },
    })),
    ...(
      [
        ['posted anew', '4427', [credit('4427', -19), credit('4427', 19)]],
        ['settled with the month', '4427', [debit('4427', 19), credit('4423', 19)]],
        ['that of goods too', '4428', [debit('378', 100), debit('4428', 19), credit('371', 119)]],
      ] as const
    ).map(([what, account, notes]) => ({
      rule: 'TVA-002',
      name: `one entry holds a day, and the VAT of its sale is ${what}`,
      // The notes touch the VAT account, or move VAT for another reason, and leave the 19 lei of
      // the sale valid.
      sound: (file: AuditFile) => saleOfDay(file, account, ...notes),
      // Takes 19 lei back from both the customer and the VAT account, so the invoice is left
      // without its VAT.
      wrong: (file: AuditFile) => saleOfDay(file, account, debit('4111', -19), credit(account, -19)),
    })),
    ...(
      [
        [
          'its sale was at the till, whose report has that part taken off',
          [debit('5311', 119), credit('4111', 119)],
          [debit('5311', -119), credit('704', -100), credit('4427', -19)],
        ],
        [
          'its sale passes on what was bought, which settles the VAT',
          [debit('628', 100), debit('4426', 19), credit('401', 119)],
          [debit('4427', 19), credit('4426', 19)],
        ],
        [
          'its customer pays at the till, whose money goes to the bank',
          [debit('5311', 119), credit('4111', 119)],
          [debit('5121', 119), credit('5311', 119)],
        ],
      ] as const
    ).map(([what, ...notes]) => ({
      rule: 'TVA-002',
      name: `one entry holds a day, and ${what}`,
      sound: (file: AuditFile) => saleOfDay(file, '4427', ...notes.flat()),
      wrong(file: AuditFile) {
        // The lines of the sale once more, with a minus and on the customer's account. The notes
        // of the first case look much alike but take the amount off the till, which is why the
        // account has to decide and not the sum.
        const takenBack = [debit('4111', -119), credit('704', -100), credit('4427', -19)];
        saleOfDay(file, '4427', ...notes.flat(), ...takenBack);
      },
    })),
    {
      rule: 'TVA-002',
      name: 'one entry holds a day, and a credit note takes its sale back',
      sound: creditedSaleOfDay,
      // The VAT is taken back although no credit note exists. In the sound case an invoice of -100
      // lei accounts for it.
      wrong: (file) => saleOfDay(file, '4427', debit('4427', 19), credit('4111', 19)),
    },
    {
      rule: 'ANAF-008',
      name: 'German VAT stands under the code of the one-stop scheme',
      sound: (file) => sellAbroad(file, credit('446', 19)),
      // The posting is the same as in the sound case, which uses the default code 310340; only the
      // code on the lines has changed.
      wrong: (file) => sellAbroad(file, credit('446', 19), '310313'),
    },
    {
      rule: 'ANAF-010',
      name: 'German VAT was paid on a purchase that a German return has',
      sound: (file) => buyAbroad(file, '301304'),
      wrong: (file) => buyAbroad(file, '308302'),
    },
    ...['ANAF-002', 'ANAF-021'].map((rule) => ({
      rule,
      name: 'half of the VAT on a company car is deducted',
      sound: (file: AuditFile) => fuelOfCar(file, 95),
      wrong: (file: AuditFile) => fuelOfCar(file, 60),
    })),
    {
      rule: 'ANAF-002',
      name: 'deducted VAT is adjusted by the pro rata',
      sound: (file) => adjustVat(file, '307311'),
      wrong: (file) => adjustVat(file, '301101'),
    },
    {
      rule: 'CNT-017',
      name: 'the company registers for VAT in the middle of the month',
      sound: (file) => registerOn(file, '2025-03-12'),
      wrong(file) {
        // VAT that is already owed when the month opens shows that the firm did not register in
        // the middle of it, so the early purchase has no excuse.
        file.account('4423', { opening_credit_balance: 700 });
        registerOn(file, '2025-03-12');
      },
    },
    {
      rule: 'CNT-018',
      name: 'only what was bought before the registration bears no tax code',
      sound: (file) => registerOn(file, '2025-03-12'),
      // The purchase with VAT is now on the 3rd and the one without on the 11th, so the latter
      // comes after the registration instead of before it.
      wrong: (file) => registerOn(file, '2025-03-03'),
    },
    {
      rule: 'ANAF-007',
      name: 'goods from the Union of which half the VAT is not deducted',
      sound: (file) => listAndUse(file, '390301'),
      wrong: (file) => listAndUse(file, '390101'),
    },
    {
      rule: 'ANAF-007',
      name: 'a table of taxes may only be empty where no line has a tax',
      sound(file) {
        file.taxes = [];
        // The entries must go as well, since their lines carry tax codes. The wrong twin keeps
        // them and empties the table alone.
        file.transactions = [];
      },
      wrong: (file) => (file.taxes = []),
    },
  ])('$rule: $name', async ({ rule, sound, wrong }) => {
    const findings = async (write: (file: AuditFile) => void) => {
      // A fresh file for each twin, so that the entries of the sound case cannot reach the wrong
      // one.
      const file = auditFile();
      write(file);
      // The blank after the code keeps out rules whose code merely begins in the same way.
      return (await saidOf(file)).filter((said) => said.startsWith(`${rule} `));
    };
    expect(await findings(sound)).toEqual([]);
    // Exactly one: a mistake that is reported twice fails as well.
    expect(await findings(wrong)).toHaveLength(1);
  });

  const supplier = 'Papetărie SRL';
  const customer = 'Atelier Nord SRL';

  // These cases have no wrong twin. Each names one or more rules, separated by blanks, that must
  // stay silent about its file.
  test.each<{ rules: string; name: string; write: (file: AuditFile) => void }>([
    {
      rules: 'BAL-005',
      name: 'a tax that was overpaid last month is owed again',
      write(file) {
        // The account is a liability and yet opens with a debit of 2860 lei. The tax of 3500 turns
        // it to a credit of 640, and this change of side within the month is no mistake.
        file.account('4411', { account_type: 'Pasiv', opening_debit_balance: 2860 });
        file.post([debit('691', 3500), credit('4411', 3500)]);
      },
    },
    {
      rules: 'JRN-001 JRN-002',
      name: 'off-balance accounts are posted on one side',
      // With a single line the entry has 740 lei of debits and no credits, which is allowed for
      // accounts off the balance sheet.
      write: (file) => file.post([debit('8035', 740)]),
    },
    {
      rules: 'ANAF-002 ANAF-020 ANAF-021',
      name: 'the tax table lists a code with the old and the new rate',
      write(file) {
        // The filter makes a list of its own, so pushing into the table does not lengthen the
        // loop. Afterwards each code with 19% also has a row with 21%, and a tax of 190 or 210 on
        // 1000 lei must fit one of them.
        for (const tax of file.taxes.filter(({ tax_percentage }) => tax_percentage === 19)) {
          file.taxes.push({ ...tax, tax_percentage: 21 });
        }
        file.purchase({ supplier, lines: [{ account_id: '628', amount: 1000, tax_amount: 210 }] });
        file.sale({ customer, lines: [{ account_id: '704', amount: 1000, tax_amount: 190 }] });
        file.sale({ customer, lines: [{ account_id: '704', amount: 1000, tax_amount: 210 }] });
      },
    },
    {
      rules: 'ANAF-002 CHV-002 TVA-002',
      name: 'a credit note is booked in black',
      write(file) {
        // The lei are positive but stand on the opposite sides, and the invoice line says D. Only
        // the tax amount has a minus, so the sign has to be worked out from the side.
        const tax = { tax_type: '300', tax_code: '310309', tax_amount: -57 };
        file.sale({
          customer,
          lines: [{ account_id: '704', amount: 300, debit_credit_indicator: 'D' }],
          entry: [debit('704', 300, tax), debit('4427', 57), credit('4111', 357)],
        });
      },
    },
    {
      rules: 'PAY-002',
      name: 'payments are debits of the supplier',
      write: (file) => file.pay({ supplier: 'Altul SRL', amount: 50, line: { debit_credit_indicator: 'D' } }),
    },
    {
      rules: 'PAY-002',
      name: 'a debt is settled by a discount and by compensation',
      write(file) {
        const { supplier_id } = file.supplier(supplier);
        // These debits lower the debt by 150 lei although nobody paid: no payment document exists
        // for them, and none may be missed.
        file.post([debit('401', 70), credit('609', 70)], { supplier_id });
        file.post([debit('401', 80), credit('4111', 80)], { supplier_id });
      },
    },
    {
      rules: 'PAY-002',
      name: 'the rate has moved between invoice and payment',
      write(file) {
        // The payment is 507.30 lei while 401 falls by 505.20; in the second entry 505.20 are paid
        // and 401 falls by 506.50. The differences of 2.10 and 1.30 lie on 665 and 765.
        file.pay({
          supplier,
          amount: 507.3,
          entry: [debit('401', 505.2), debit('665', 2.1), credit('5124', 507.3)],
        });
        file.pay({
          supplier: 'Servicii Contabile SRL',
          amount: 505.2,
          entry: [debit('401', 505.2), credit('5124', 505.2), debit('401', 1.3), credit('765', 1.3)],
        });
      },
    },
    {
      rules: 'PAY-002',
      name: 'a payment leaves out the tax that is withheld, or a discount',
      write(file) {
        for (const [partner, account] of [
          ['Marin Ana', '446'],
          ['Altul SRL', '767'],
        ] as const) {
          // The debt falls by 3000 lei and the document states 2760. The missing 240 stand on the
          // other account of the same entry.
          const entry = [debit('401', 3000), credit(account, 240), credit('5121', 2760)];
          file.pay({ supplier: partner, amount: 2760, entry });
        }
      },
    },
    {
      rules: 'PAY-002',
      name: 'a receipt is booked and paid in one entry',
      write(file) {
        file.pay({
          supplier,
          amount: 60,
          entry: [debit('604', 60), credit('401', 60), debit('401', 60), credit('5311', 60)],
        });
      },
    },
    {
      rules: 'TVA-002',
      name: 'VAT is rounded on the whole invoice',
      write(file) {
        // 10.45 lei and 1.9855 lei of VAT a line; 7.94 lei on all.
        const lines = Array.from({ length: 4 }, () => ({ account_id: '704', amount: 10.45 }));
        // VAT on 41.80 lei is 7.94, while four lines rounded one by one to 1.99 would give 7.96.
        // Three such invoices make the gap 0.06 lei.
        const entry = [debit('4111', 49.74), credit('704', 41.8), credit('4427', 7.94)];
        for (let i = 0; i < 3; i += 1) file.sale({ customer, lines, entry });
      },
    },
    {
      rules: 'TVA-002',
      name: 'one entry posts the invoices of the day',
      write(file) {
        const lines = [{ account_id: '704', amount: 100 }];
        const entry = [debit('4111', 238), credit('704', 200), credit('4427', 38)];
        const { transaction_id } = file.sale({ customer, lines, entry });
        // Shares the entry of the first invoice and posts nothing itself. The 38 lei on 4427 thus
        // belong to two invoices of 19 each.
        file.sale({ customer: 'Librăria Veche SRL', lines, entry: [], transaction_id });
      },
    },
    {
      rules: 'TVA-002',
      name: 'a shop posts the VAT of its stock with the sale',
      write(file) {
        const sold = [debit('4111', 119), credit('707', 100), credit('4427', 19)];
        // The goods leave the stock with 19 lei on 4428, as much as the VAT of the sale. Only the
        // 19 on 4427 belong to the invoice, and the two must not be added up.
        const left = [debit('607', 80), debit('378', 20), debit('4428', 19), credit('371', 119)];
        file.sale({ customer, lines: [{ account_id: '707', amount: 100 }], entry: [...sold, ...left] });
      },
    },
    {
      rules: 'TVA-002',
      name: 'what waited for its invoice is invoiced',
      write(file) {
        // The sale was delivered earlier, so the invoice clears 418 and the VAT comes from 4428 to
        // 4427 within the same entry.
        const entry = [debit('4111', 119), credit('418', 119), debit('4428', 19), credit('4427', 19)];
        file.sale({ customer, lines: [{ account_id: '418', amount: 100 }], entry });
      },
    },
    {
      rules: 'CNT-017 TVA-002',
      name: 'the VAT on the margin of a used car is posted with its sale',
      write(file) {
        const tax = { tax_type: '300', tax_code: '310327', tax_amount: 0 };
        // The invoice shows no VAT, yet 21 lei are taken out of the income for it. This is right
        // under the margin scheme, so neither the missing tax nor the posting may be reported.
        const entry = [debit('4111', 900), credit('707', 900, tax), debit('707', 21), credit('4427', 21)];
        const lines = [{ account_id: '707', amount: 900, ...tax }];
        file.sale({ customer, lines, entry });
      },
    },
    {
      rules: 'CNT-017',
      name: 'VAT that a clinic may not deduct is part of its expense',
      write(file) {
        const tax = { tax_type: '300', tax_code: '351101', tax_amount: 19 };
        // The second debit of 6051 bears no tax code because it is the VAT itself, which stays in
        // the expense.
        file.post([debit('6051', 100, tax), debit('6051', 19), credit('401', 119)]);
      },
    },
    {
      rules: 'CNT-017',
      name: 'one entry closes the month and values what customers owe',
      write(file) {
        const { customer_id } = file.customer(customer);
        // Income and expenses stand here without a tax code in an entry that names a customer, but
        // they are only moved to 121 and were not sold or bought.
        const closing = [debit('704', 5000), credit('121', 5000), debit('121', 1500), credit('628', 1500)];
        file.post([debit('4111', 12), credit('765', 12), ...closing], { customer_id });
      },
    },
    {
      rules: 'CNT-017 CNT-018',
      name: 'the company registers for VAT in the middle of the quarter',
      write(file) {
        // Moves the end of the period so that it takes in both purchases: the one without VAT on 4
        // March and the one with VAT on 4 April. The change may fall into a later month of the
        // same file.
        file.header.end_date = '2025-04-30';
        file.transactions = [];
        for (const tax_code of ['000000', '301104']) {
          const invoice_date = tax_code === '000000' ? '2025-03-04' : '2025-04-04';
          file.purchase({ supplier, invoice_date, lines: [{ account_id: '628', amount: 500, tax_code }] });
        }
      },
    },
    {
      rules: 'CNT-017 CNT-018',
      name: 'the company is not taxable',
      write(file) {
        // The type in the header decides for the whole firm, so a purchase without a tax code is
        // right whatever its date.
        file.header.company_tax_type = '100050';
        file.purchase({ supplier, lines: [{ account_id: '628', amount: 500, tax_code: '000000' }] });
      },
    },
    {
      rules: 'CHV-001',
      name: 'an expense is left to later months',
      write: (file) => file.post([debit('471', 300), credit('628', 300)]),
    },
    {
      rules: 'CHV-001',
      name: 'goods come back, or are counted at the end of the month',
      write: (file) => file.post([debit('371', 300), credit('607', 300)]),
    },
    {
      rules: 'PLF-002',
      name: 'an asset is bought in euro',
      write(file) {
        // Hides the helper of the same name within this case. The unit price stays in euro: 1900
        // at a rate of 5 is 9500 lei, and read as lei it would make the asset look five times
        // cheaper.
        const euro = { currency_code: 'EUR', currency_amount: 1900, exchange_rate: 5 };
        const asset = { account_id: '2131', unit_price: 1900, amount: 9500, ...euro };
        file.purchase({ supplier, lines: [asset] });
      },
    },
    {
      rules: 'PLF-002',
      name: 'installation is part of its asset',
      write(file) {
        // The 900 lei share the account and the invoice of the asset, so they must not be judged
        // as an asset of their own.
        const lines = [9500, 900].map((amount) => ({ account_id: '2131', amount }));
        file.purchase({ supplier, lines });
      },
    },
  ])('$rules: $name', async ({ rules, write }) => {
    const file = auditFile();
    write(file);
    // Cuts the code off before the first blank and looks for it in the list of rules, so one test
    // covers all the rules it names.
    expect((await saidOf(file)).filter((said) => rules.includes(said.slice(0, said.indexOf(' '))))).toEqual(
      [],
    );
  });
});

test('CNT-009 and CNT-010: the own code is found in the form that audit files prescribe', async () => {
  const file = emptyBooks();
  // The own code with two zeros before it, used as supplier and customer at once, so that both
  // rules have something to find in one entry.
  const own = `00${file.header.cui}`;
  file.post([debit('401', 5), credit('4111', 5)], { supplier_id: own, customer_id: own });
  const said = await saidOf(file);
  expect(said.filter((one) => /^CNT-0(09|10)/.test(one))).toEqual([
    expect.stringContaining('CNT-009 ID Supplier = ID propriu'),
    expect.stringContaining('CNT-010 ID Customer = ID propriu'),
  ]);
});

describe('rules speak only of what a file holds', () => {
  // Spans from the opening tag of MasterFiles to the end of the accounts. The class [^] also
  // matches line breaks, which a dot would not.
  const lists = /<MasterFiles>[^]*<\/GeneralLedgerAccounts>/;
  const ledger = /<GeneralLedgerEntries>[^]*<\/GeneralLedgerEntries>/;
  const documents = /<SourceDocuments>[^]*<\/SourceDocuments>/;

  async function resultsOf(file: AuditFile, ...without: RegExp[]) {
    const xml = without.reduce(
      (text, section) => text.replace(section, section === lists ? '<MasterFiles>' : ''),
      file.xml(),
    );
    const { importId } = await importFixture(db, xml);
    return [...(await runAllVerifications(importId))];
  }
  async function rulesOf(header: Parameters<typeof emptyBooks>[0], ...without: RegExp[]) {
    // Gives the codes of all results, all-clears included, so the tests below also notice a rule
    // that calls something fine without having looked at it.
    return (await resultsOf(auditFile(header), ...without)).map(({ cod_regula }) => cod_regula ?? '');
  }
  const told = (results: Awaited<ReturnType<typeof resultsOf>>) =>
    results
      .filter(({ status }) => status !== 'ok')
      .map(({ cod_regula, regula }) => `${cod_regula} ${regula}`);

  test.each(['A', 'C'])('a file of kind %s has no ledger', async (header_comment) => {
    // The whole list of results: without a ledger no other rule may speak, not even to say that
    // all is well.
    expect(await rulesOf({ header_comment })).toEqual(['LEG-001', 'LEG-003']);
  });

  test('one segment of several may lack what another section is compared with', async () => {
    const compared =
      /^(BAL-001|BAL-005|COR|FRN|CLI|CNT-001|PAY-002|TVA-002|ANAF-007|ALR|AFR|CAB|CIP|CNP|FGN)/;
    const whole = await rulesOf({});
    // Makes sure that the pattern really finds rules in a complete file; otherwise the comparison
    // below could succeed without excluding anything.
    expect(whole.filter((code) => compared.test(code))).toHaveLength(14);
    const segment = await rulesOf({ segment_index: 1, total_segments: 3 });
    // The segment must give the same results as the complete file apart from those that compare
    // sections, in the same order and number.
    expect(segment).toEqual(whole.filter((code) => !compared.test(code)));
  });

  test.each(['NL', 'NT'])(
    'of a non-resident (%s) invoices, VAT and partners are checked',
    async (header_comment) => {
      const file = auditFile({ header_comment });
      const [sale] = file.sales;
      // The same sale twice, so that there is a finding and the silence of the other rules does
      // not come from a run that checked nothing.
      if (sale) file.sales.push({ ...sale });
      const results = await resultsOf(file, lists, ledger);
      expect(told(results)).toEqual([expect.stringMatching(/^DUB-002/)]);
      const codes = results.map(({ cod_regula }) => cod_regula);
      expect(codes).toEqual(expect.arrayContaining(['TVA-003', 'ANAF-014', 'ANAF-020']));
      expect(codes.join()).not.toMatch(/BAL|JRN|COR|CNT-001|CSI/);
    },
  );

  test.each([
    ['BANK', 'Planul de conturi al băncilor (BANK) nu este suportat'],
    ['NORMA39', 'Planul de conturi NORMA39 nu este suportat'],
  ])('accounts of another chart (%s) are not judged', async (tax_accounting_basis, title) => {
    const file = auditFile({ tax_accounting_basis });
    // A debit on the capital account would catch the eye under the usual chart. Here the one
    // warning about the chart must be all that is said.
    file.account('1012', { opening_debit_balance: 700 });
    const results = await resultsOf(file);
    expect(told(results)).toEqual([`LEG-008 ${title}`]);
    // Rules that do not depend on the chart of accounts still run.
    expect(results.map(({ cod_regula }) => cod_regula)).toContain('ANAF-020');
  });

  test('one warning names the section that is missing', async () => {
    const withoutDocuments = await resultsOf(auditFile(), documents);
    expect(told(withoutDocuments)).toEqual(['LEG-007 Lipsește secțiunea SourceDocuments', nothingToCompare]);
    const codes = withoutDocuments.map(({ cod_regula }) => cod_regula);
    // The ledger is complete, so the rules that need nothing else still give their results.
    expect(codes).toEqual(expect.arrayContaining(['BAL-001', 'COR-001', 'JRN-001']));
    // This rule needs all sections and therefore gives no all-clear either.
    expect(codes).not.toContain('TVA-002');

    const withoutJournal = await resultsOf(auditFile(), ledger);
    expect(told(withoutJournal)).toEqual([
      'LEG-007 Lipsește secțiunea GeneralLedgerEntries',
      nothingToCompare,
    ]);
    // In a file of several segments the section may lie in another one, so its absence is no
    // reason for a warning.
    expect(await rulesOf({ segment_index: 1, total_segments: 3 }, documents)).not.toContain('LEG-007');
  });
});
