/*
 * Builds the books of March 2025 twice in memory. The first set stays as declared and feeds the
 * D300, D394 and D390; the second goes through plantMistakes and becomes the D406. The D300 is
 * added up directly from the invoices, while the D394 and D390 are generated after the books' XML
 * has been imported into a throwaway SQLite database. The helpers change the AuditFile they are
 * given, so the two sets must not share one object. The work runs as the module loads, so
 * constants that march() and the writers use must stand above the calls.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { round2 } from '../server/utils/money.ts';
import {
  companyCode,
  credit,
  debit,
  emptyBooks,
  type AuditFile,
  type PurchaseInvoice,
  type SalesInvoice,
} from '../test/fixtures/auditFile.ts';
import { bankAccount } from '../test/fixtures/auditFileXml.ts';
import { d300, pdfForm } from '../test/fixtures/declarations.ts';

/**
 * Writes the sample files beside this one: `npx tsx samples/make.ts`. A furniture workshop's month as it
 * was declared, and the same month's audit file with the mistakes of `plantMistakes`.
 */
const company = { cui: companyCode(4_187_236), company_name: 'Tâmplăria Făget SRL' };
/**
 * Spread into the D300's root and passed to the D390 as it is; the D394 gets it with `denR` added.
 */
const declarant = {
  nume_declar: 'Pop',
  prenume_declar: 'Ana',
  functie_declar: 'Administrator',
  adresa: 'Str. Făgetului 14, Cluj-Napoca',
  telefon: '0264000000',
  caen: '3109',
};
const declared = march();
const period = `${company.cui}_2025_03`;

// Calls march() afresh instead of using `declared`, because plantMistakes and textOf both write
// into the books they receive.
write(`D406_${period}.xml`, textOf(plantMistakes(march())));
write(`D300_${period}.xml`, vatReturn(declared));
const { partnerStatement, unionStatement } = await statementsOf(declared);
write(`D394_${period}.pdf`, pdfForm(partnerStatement));
write(`D390_${period}.xml`, unionStatement);

/**
 * Changes the partners of the file in place and the tax code only in the resulting text, so the
 * invoices in memory keep 301104.
 */
function textOf(file: AuditFile): string {
  // The tax authority takes partners' codes behind two digits that tell their kind, not behind "RO".
  for (const partner of [...file.suppliers, ...file.customers]) {
    partner.tax_registration_number = partner.registration_number;
  }
  // In March purchases were taxed with 19 %; the code that the builder gives them is that of 21 %.
  return file.xml().replaceAll('301104', '301101');
}

/** The D394 and the D390, as the program makes them of the import. */
async function statementsOf(file: AuditFile) {
  // Holds both the database and the uploads, so removing this one folder clears away everything
  // the import wrote.
  const folder = mkdtempSync(join(tmpdir(), 'corvanta-samples-'));
  const settings = { DB_TYPE: 'sqlite', DB_PATH: join(folder, 'samples.db'), UPLOADS_DIR: folder };
  // All partners are in good order, so no registry is asked.
  Object.assign(process.env, settings, { ANAF_BASE_URL: '', VIES_BASE_URL: '' });
  // They read the settings when they are loaded.
  const { closeDatabase, getDatabase } = await import('../server/config/database.ts');
  const { migrate } = await import('../server/migrate/index.ts');
  const { importFixture } = await import('../test/fixtures/importFixture.ts');
  const { generateD390FromSaft } = await import('../server/services/declarations/filed/d390Generator.ts');
  const { generateD390Xml } = await import('../server/services/declarations/filed/d390Xml.ts');
  const { generateD394FromSaft } = await import('../server/services/declarations/filed/d394Generator.ts');
  const { generateD394Xml } = await import('../server/services/declarations/filed/d394Xml.ts');
  try {
    // The tables must exist before the fixture is imported. The import's id is then what both
    // generators read the books by.
    await migrate();
    const { importId } = await importFixture(getDatabase(), textOf(file));
    const form = { ...declarant, denR: 'Pop Ana' };
    return {
      partnerStatement: generateD394Xml(await generateD394FromSaft(importId, form), form),
      unionStatement: generateD390Xml(await generateD390FromSaft(importId), declarant),
    };
  } finally {
    // The database is closed first, since some systems refuse to delete a file that is still open.
    // Both steps also run when a generator throws.
    await closeDatabase();
    rmSync(folder, { recursive: true });
  }
}

/** The books of March 2025, in order. */
function march(): AuditFile {
  const file = emptyBooks({ ...company, company_email: 'contabil@tamplaria-faget.example' });
  // The zero-rate code that sales() gives to the customer abroad; it has to be in the tax table
  // for that invoice line to refer to something.
  file.taxes.push({
    tax_type: '300',
    description: 'TVA',
    tax_code: '310301',
    tax_code_description: 'Livrări intracomunitare de bunuri scutite',
    tax_percentage: 0,
    base_rate: 1,
    country: 'RO',
  });
  open(file);
  purchases(file);
  sales(file);
  bank(file);
  payroll(file);
  return file;
}

function open(file: AuditFile): void {
  // One signed figure per account: above zero it opens in debit, below zero in credit. So -18,552
  // on 2813 becomes a credit of 18,552.
  const accounts: [id: string, description: string, type: string, opening: number][] = [
    ['2131', 'Echipamente tehnologice', 'Activ', 61_840],
    ['2813', 'Amortizarea instalațiilor și mijloacelor de transport', 'Pasiv', -18_552],
    ['1061', 'Rezerve legale', 'Pasiv', -4_000],
    ['301', 'Materii prime', 'Activ', 14_273.4],
    ['303', 'Materiale de natura obiectelor de inventar', 'Activ', 0],
    ['421', 'Personal - salarii datorate', 'Pasiv', -8_316],
    ['4315', 'Contribuția de asigurări sociale', 'Pasiv', -3_554],
    ['4316', 'Contribuția de asigurări sociale de sănătate', 'Pasiv', -1_422],
    ['4423', 'TVA de plată', 'Pasiv', -4_862],
    ['436', 'Contribuția asiguratorie pentru muncă', 'Pasiv', -320],
    ['444', 'Impozitul pe venituri de natura salariilor', 'Pasiv', -924],
    ['5121', 'Conturi la bănci în lei', 'Activ', 43_618.27],
    ['601', 'Cheltuieli cu materiile prime', 'Activ', 0],
    ['605', 'Cheltuieli privind energia și apa', 'Activ', 0],
    ['612', 'Cheltuieli cu redevențele, locațiile de gestiune și chiriile', 'Activ', 0],
    ['624', 'Cheltuieli cu transportul de bunuri și personal', 'Activ', 0],
    ['626', 'Cheltuieli poștale și taxe de telecomunicații', 'Activ', 0],
    ['627', 'Cheltuieli cu serviciile bancare și asimilate', 'Activ', 0],
    ['641', 'Cheltuieli cu salariile personalului', 'Activ', 0],
    ['646', 'Cheltuieli privind contribuția asiguratorie pentru muncă', 'Activ', 0],
    ['6811', 'Cheltuieli de exploatare privind amortizarea imobilizărilor', 'Activ', 0],
    ['7015', 'Venituri din vânzarea produselor finite', 'Pasiv', 0],
  ];
  for (const [id, account_description, account_type, opening] of accounts) {
    file.account(id, { account_description, account_type, ...openingSide(opening) });
  }
  // The 3,927 owed here is paid in bank() on 7 March. The openings of the two customers below,
  // 7,616 and 5,497.80, are received there too, so a change here needs the same change there.
  file.supplier('Gaterul Arieșului SRL', {
    address_city: 'Turda',
    address_region: 'RO-CJ',
    ...openingSide(-3_927),
  });
  file.supplier('Spații Industriale Someș SRL', { address_city: 'Cluj-Napoca', address_region: 'RO-CJ' });
  file.customer('Pensiunea Poiana Soarelui SRL', {
    address_city: 'Zalău',
    address_region: 'RO-SJ',
    ...openingSide(7_616),
  });
  file.customer('Restaurant Hanul Vechi SRL', {
    address_city: 'Dej',
    address_region: 'RO-CJ',
    ...openingSide(5_497.8),
  });
  // The codes are given by hand for a partner outside Romania. textOf later overwrites the tax
  // number with the registration number, which carries the 01 in front.
  file.customer('Hotel Sonnblick GmbH', {
    registration_number: '01ATU63482154',
    customer_id: '01ATU63482154',
    tax_registration_number: 'ATU63482154',
    address_city: 'Graz',
    address_region: '',
    address_country: 'AT',
  });

  // The owners' money is what remains.
  const partners = [...file.suppliers, ...file.customers];
  // Debits minus credits over accounts and partners. It must run after all the other openings and
  // before 1012 and 1171 are added, as those two are meant to balance it.
  const rest = [...file.accounts, ...partners].reduce(
    (sum, one) => sum + one.opening_debit_balance - one.opening_credit_balance,
    0,
  );
  const capital = 20_000;
  file.account('1012', openingSide(-capital));
  // Takes whatever brings the openings to zero. The balances set in this function come to
  // 86,968.47, so beside 20,000 of capital this account opens with 66,968.47 in credit. Rounding
  // removes the traces of adding fractions.
  file.account('1171', {
    account_description: 'Rezultatul reportat',
    account_type: 'Bifunctional',
    ...openingSide(round2(capital - rest)),
  });
}

function purchases(file: AuditFile): void {
  // Amounts are without VAT. The payments in bank() are the same invoices with 19 % added: 3,480
  // for the rent becomes 4,141.20.
  const bought: [
    date: string,
    supplier: string,
    no: string,
    account: string,
    amount: number,
    text: string,
  ][] = [
    ['03', 'Spații Industriale Someș SRL', 'SIS 0318', '612', 3_480, 'Chirie atelier martie'],
    ['05', 'Gaterul Arieșului SRL', 'GA 2214', '301', 8_412.5, 'Cherestea stejar 2,5 mc'],
    ['06', 'Feronerie Napoca SRL', 'FN 10457', '301', 1_264.3, 'Balamale și glisiere'],
    ['12', 'Lacuri și Baițuri SRL', 'LB 883', '301', 1_187.9, 'Lac poliuretanic'],
    ['14', 'Energia Clujului SA', 'EC 5501923', '605', 942.17, 'Energie electrică februarie'],
    ['18', 'Gaterul Arieșului SRL', 'GA 2291', '301', 5_236, 'Cherestea fag 2 mc'],
    ['20', 'Telefonia Ardeal SA', 'TA 7730021', '626', 214.85, 'Abonamente telefon'],
    ['28', 'Cabinet Contabil Mărăști SRL', 'CCM 129', '628', 850, 'Servicii de contabilitate martie'],
  ];
  for (const [day, supplier, invoice_no, account_id, amount, description] of bought) {
    // The day goes into the date as text, so it needs its leading zero.
    file.purchase({
      supplier,
      invoice_no,
      invoice_date: `2025-03-${day}`,
      lines: [{ account_id, amount, description }],
    });
  }
}

function sales(file: AuditFile): void {
  const sold: [
    date: string,
    customer: string,
    account: string,
    quantity: number,
    price: number,
    text: string,
  ][] = [
    ['04', 'Pensiunea Poiana Soarelui SRL', '7015', 14, 486.5, 'Noptieră stejar'],
    ['07', 'Restaurant Hanul Vechi SRL', '7015', 9, 1_072, 'Masă fag 120 x 80'],
    ['11', 'Librăria Turnului SRL', '7015', 6, 738.25, 'Raft perete'],
    ['13', 'Hotel Sonnblick GmbH', '7015', 32, 412.6, 'Scaun stejar tapițat'],
    ['19', 'Grădinița Licurici SRL', '7015', 20, 118.4, 'Scăunel copii'],
    ['25', 'Cafeneaua Podului SRL', '7015', 8, 694.75, 'Masă rotundă'],
    ['27', 'Cafeneaua Podului SRL', '704', 1, 1_145, 'Montaj și finisare tejghea'],
  ];
  // Invoice numbers follow the position in the list, TF 1041 to TF 1047. plantMistakes continues
  // with TF 1048, so another sale here would take that number.
  for (const [i, [day, customer, account_id, quantity, unit_price, description]] of sold.entries()) {
    const amount = round2(quantity * unit_price);
    // The legal form at the end of the name decides: a GmbH gets the zero-rate code, the others
    // keep the builder's own. The hotel's 32 chairs at 412.60 thus stay at 13,203.20, the sum it
    // pays in bank().
    const abroad = customer.endsWith('GmbH') ? { tax_code: '310301' } : {};
    file.sale({
      customer,
      invoice_no: `TF ${1041 + i}`,
      invoice_date: `2025-03-${day}`,
      lines: [{ account_id, quantity, unit_price, amount, description, ...abroad }],
    });
  }
}

function bank(file: AuditFile): void {
  file.receive({ customer: 'Pensiunea Poiana Soarelui SRL', amount: 7_616, transaction_date: '2025-03-06' });
  file.pay({ supplier: 'Gaterul Arieșului SRL', amount: 3_927, transaction_date: '2025-03-07' });
  file.pay({ supplier: 'Spații Industriale Someș SRL', amount: 4_141.2, transaction_date: '2025-03-10' });
  file.receive({ customer: 'Restaurant Hanul Vechi SRL', amount: 5_497.8, transaction_date: '2025-03-12' });
  file.receive({ customer: 'Hotel Sonnblick GmbH', amount: 13_203.2, transaction_date: '2025-03-21' });
  file.pay({ supplier: 'Feronerie Napoca SRL', amount: 1_504.52, transaction_date: '2025-03-24' });
  // Clears the opening balance of 4423 in full. plantMistakes finds this entry by its description,
  // so the two texts must agree.
  file.post([debit('4423', 4_862), credit('5121', 4_862)], bankEntry('25', 'Plată TVA februarie'));
  file.post([debit('627', 46.5), credit('5121', 46.5)], bankEntry('31', 'Comisioane bancare'));
}

/** Last month's salaries are paid, this month's are owed. */
function payroll(file: AuditFile): void {
  // The same amounts as the openings of these accounts, together the 14,536 that leaves the bank.
  // Number-like keys come out in ascending order, so the lines run 421, 436, 444, 4315, 4316.
  const owed = { '421': 8_316, '4315': 3_554, '4316': 1_422, '436': 320, '444': 924 };
  const paid = Object.entries(owed).map(([account, amount]) => debit(account, amount));
  file.post([...paid, credit('5121', 14_536)], bankEntry('14', 'Salarii și contribuții februarie'));

  const entry = { transaction_date: '2025-03-31' };
  file.post([debit('641', 14_216), credit('421', 14_216)], { ...entry, description: 'Salarii martie' });
  // The 5,900 withheld is 3,554 + 1,422 + 924. Of the gross 14,216 that leaves 8,316 owed to
  // staff, the same as at the start of the month.
  file.post([debit('421', 5_900), credit('4315', 3_554), credit('4316', 1_422), credit('444', 924)], {
    ...entry,
    description: 'Rețineri din salarii martie',
  });
  file.post([debit('646', 320), credit('436', 320)], {
    ...entry,
    description: 'Contribuția asiguratorie martie',
  });
  // One sixtieth of the 61,840 of equipment on 2131; the 18,552 already written off at the opening
  // is eighteen such months.
  file.post([debit('6811', 1_030.67), credit('2813', 1_030.67)], {
    ...entry,
    description: 'Amortizare martie',
  });
  // Stays within the stock: 14,273.40 at the opening and 16,100.70 bought leave 13,425.75 on 301.
  file.post([debit('601', 16_948.35), credit('301', 16_948.35)], {
    ...entry,
    description: 'Consum materii prime',
  });
}

/** The mistakes that `README.md` lists, in its order. */
function plantMistakes(file: AuditFile): AuditFile {
  // Repeats an invoice from purchases() with the same supplier, number, date and amount, so it is
  // booked twice.
  file.purchase({
    supplier: 'Gaterul Arieșului SRL',
    invoice_no: 'GA 2214',
    invoice_date: '2025-03-05',
    lines: [{ account_id: '301', amount: 8_412.5, description: 'Cherestea stejar 2,5 mc' }],
  });

  // A table saw goes to 303 among small inventory, although the books carry equipment on 2131.
  file.purchase({
    supplier: 'Unelte Profesionale Cluj SRL',
    invoice_no: 'UPC 3307',
    invoice_date: '2025-03-17',
    lines: [{ account_id: '303', amount: 3_289, description: 'Circular de masă' }],
  });

  // The tax is given by hand: 124.45 is 19 % of 655, yet the line bears the code 000000.
  file.purchase({
    supplier: 'Transport Apuseni SRL',
    invoice_no: 'APS 771',
    invoice_date: '2025-03-26',
    lines: [
      {
        account_id: '624',
        amount: 655,
        description: 'Transport mobilier',
        tax_code: '000000',
        tax_amount: 124.45,
      },
    ],
  });

  // A sale booked on 605, the expense account for energy, instead of on an income account.
  file.sale({
    customer: 'Ceramica Feleac SRL',
    invoice_no: 'TF 1048',
    invoice_date: '2025-03-28',
    lines: [{ account_id: '605', amount: 286.4, description: 'Refacturare energie electrică' }],
  });

  // Both sides are lowered, so the entry still balances, but 1,862 of the 4,862 owed for February
  // stays unpaid. The side that holds zero counts as false, which tells the debit line from the
  // credit line.
  for (const line of entryNamed(file, 'Plată TVA februarie').lines) {
    if (line.debit_amount) line.debit_amount = 3_000;
    else line.credit_amount = 3_000;
  }

  file.pay({
    supplier: 'Lacuri și Baițuri SRL',
    amount: 1_413.6,
    transaction_date: '2025-03-27',
    description: 'Plată factura LB 883',
  });
  // The payment itself is right, 1,187.90 plus 19 %; its lines now name the workshop's own code as
  // the supplier.
  for (const line of entryNamed(file, 'Plată factura LB 883').lines) line.supplier_id = `00${company.cui}`;

  // The withdrawal comes a day before the cash payment and covers it: 6,500 less 6,230.84, which
  // is GA 2291 with VAT, paid in one sum.
  file.post([debit('5311', 6_500), credit('5121', 6_500)], bankEntry('27', 'Ridicare numerar'));
  file.pay({
    supplier: 'Gaterul Arieșului SRL',
    amount: 6_230.84,
    from: '5311',
    payment_ref_no: 'DP 14',
    transaction_date: '2025-03-28',
    description: 'Plată factura GA 2291',
  });

  file.account('457', { account_description: 'Dividende de plată', account_type: 'Pasiv' });
  // The full 12,000 goes from 1171 to 457 and out of the bank on the same day, with no tax
  // withheld in between.
  file.post([debit('1171', 12_000), credit('457', 12_000)], {
    transaction_date: '2025-03-31',
    description: 'Dividende din profitul anului 2024',
  });
  file.post([debit('457', 12_000), credit('5121', 12_000)], bankEntry('31', 'Plată dividende'));

  // A games console booked as a business expense, from the supplier and on the date of the
  // ordinary phone bill.
  file.purchase({
    supplier: 'Telefonia Ardeal SA',
    invoice_no: 'TA 7741187',
    invoice_date: '2025-03-20',
    lines: [{ account_id: '604', amount: 2_349, description: 'Consolă PlayStation 5' }],
  });
  return file;
}

function vatReturn(file: AuditFile): string {
  // Invoices are sorted by their VAT and not by the customer's country: any VAT above zero makes a
  // sale domestic, exactly zero puts it abroad.
  const domestic = file.sales.filter((invoice) => vatOf(invoice) > 0);
  const abroad = file.sales.filter((invoice) => vatOf(invoice) === 0);
  const collected = total(domestic, vatOf);
  const deductible = total(file.purchases, vatOf);
  // Taken from the two rounded totals, so the declared rows agree with each other. At 19 % that is
  // 5,692 less 4,102, so 1,590 to pay.
  const due = collected - deductible;
  // Each entry becomes an attribute of the form and is also added into `totalPlata_A`, so only
  // amounts of rows belong here.
  const rows = {
    R1_1: total(abroad, baseOf),
    R9_1: total(domestic, baseOf),
    R9_2: collected,
    R17_1: total(file.sales, baseOf),
    R17_2: collected,
    R22_1: total(file.purchases, baseOf),
    R22_2: deductible,
    R27_1: total(file.purchases, baseOf),
    R27_2: deductible,
    R28_2: deductible,
    R32_2: deductible,
    R34_2: due,
    R37_2: due,
    R41_2: due,
  };
  return d300({
    cui: company.cui,
    den: company.company_name,
    root: {
      ...declarant,
      banca: 'Banca Exemplu',
      cont: bankAccount,
      tip_decont: 'L',
      pro_rata: 100,
      // Monthly, for 03/25, due on 25/04/25; the last two digits are the sum of the others.
      nr_evid: '10301010325250425000034',
      bifa_cereale: 'N',
      bifa_mob: 'N',
      bifa_disp: 'N',
      bifa_cons: 'N',
      solicit_ramb: 'N',
      bifa_interne: 0,
      depusReprezentant: 0,
      temei: 0,
      totalPlata_A: Object.values(rows).reduce((sum, amount) => sum + amount, 0),
      ...rows,
    },
  });
}

type Invoice = PurchaseInvoice | SalesInvoice;

function baseOf({ lines }: Invoice): number {
  // A line without an amount counts as zero instead of turning the sum into NaN.
  return lines.reduce((sum, { amount }) => sum + (amount ?? 0), 0);
}

function vatOf({ lines }: Invoice): number {
  return lines.reduce((sum, { tax_amount }) => sum + (tax_amount ?? 0), 0);
}

/** Declarations carry whole lei. */
function total(invoices: Invoice[], amountOf: (invoice: Invoice) => number): number {
  // Rounds once, after adding, so that fractions of single invoices do not pile up. Domestic sales
  // of 29,959.50 become 29,960.
  return Math.round(invoices.reduce((sum, invoice) => sum + amountOf(invoice), 0));
}

/** Above zero it is a debit balance. */
function openingSide(balance: number) {
  // At most one side is above zero: -3,927 gives no debit and a credit of 3,927, and zero leaves
  // both empty.
  return { opening_debit_balance: Math.max(balance, 0), opening_credit_balance: Math.max(-balance, 0) };
}

function bankEntry(day: string, description: string) {
  return { journal_id: 'BANCA', transaction_date: `2025-03-${day}`, description };
}

function entryNamed(file: AuditFile, description: string) {
  // Takes the first entry with that description and hands out the entry itself, so changes to its
  // lines reach the books. A reworded description stops the run here instead of leaving a mistake
  // unplanted.
  const entry = file.transactions.find((one) => one.description === description);
  if (!entry) throw new Error(`No entry is named "${description}"`);
  return entry;
}

function write(name: string, content: string | Uint8Array): void {
  // Resolved against this module's folder, so the script can be started from anywhere. A file of
  // the same name is overwritten.
  writeFileSync(join(import.meta.dirname, name), content);
}
