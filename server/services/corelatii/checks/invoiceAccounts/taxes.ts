import { ordinaryVatCodes, purchaseSeries, taxCodes } from '../../../../data/taxCodes.ts';
import { slicesInTurns } from '../../../../utils/longLists.ts';
import { round2 } from '../../../../utils/money.ts';
import type { InvoiceLine, JournalLine, LineRule, Objection } from '../lineRules.ts';
import {
  groupedBy,
  invoiceKinds,
  isDebited,
  isPersonalCode,
  markup,
  placeholders,
  prefixCondition,
  rulesOf,
  optional,
  text,
  type Notice,
  type Run,
} from '../shared.ts';
import { isItem } from './accounts.ts';
import { entryOf, invoiceOf, sections } from './naming.ts';
import type { Registration } from './registration.ts';

export const invoiceTaxRules = rulesOf({
  'CNT-011': {
    finds: 'Venituri din jurnal fără tipul taxei (TaxType).',
    category: 'TaxCode eronat',
    law: sections.journal,
    allClear: { title: 'TaxType completat pe conturi de venit' },
    tips: [
      'Completați tipul taxei pe linia de venit: <code>300</code> pentru TVA, <code>000</code> unde nu se aplică nicio taxă.',
    ],
  },
  'CNT-012': {
    finds: 'Venituri din jurnal fără codul taxei (TaxCode).',
    category: 'TaxCode eronat',
    law: sections.journal,
    allClear: { title: 'TaxCode completat pe conturi de venit' },
    tips: ['Completați pe linia de venit codul de taxă al operațiunii, același ca pe factură.'],
  },
  'CNT-014': {
    finds:
      'Cont de client/furnizor (401/411) care poartă un cod de taxă în jurnal, deși ar trebui 000000 — codul de TVA se pune pe linia de venit/cheltuială, nu pe cea de datorie/creanță.',
    category: 'TaxCode eronat',
    law: sections.journal,
    allClear: { title: 'TaxCode corect pe conturi 401/4111' },
    tips: [
      'Scoateți codul de taxă de pe linia clientului sau a furnizorului și puneți-l pe linia de venit ori de cheltuială a aceleiași note.',
    ],
  },
  'CNT-015': {
    finds: 'Linii din jurnal al căror cod de taxă nu se potrivește cu un tip de taxă care începe cu 3.',
    category: 'Conturi eronate',
    law: sections.journal,
    allClear: { title: 'TaxCode consistent cu TaxType 3xx' },
    tips: [
      'Potriviți codul cu tipul taxei: la TVA, codul începe cu 3; un cod al altei taxe cere tipul acelei taxe.',
    ],
  },
  'CNT-016': {
    finds: 'Tipul de taxă 301 sau 302 folosit pe alte conturi decât 4423 și 4424.',
    category: 'Conturi eronate',
    law: sections.journal,
    allClear: { title: 'TaxType 301/302 corect asociat la 4423/4424' },
    tips: [
      'Puneți pe linia semnalată tipul <code>300</code>: 301 și 302 arată numai TVA de plată și TVA de recuperat.',
    ],
  },
  'CNT-017': {
    finds: 'Cont de venituri/cheltuieli cu TaxCode 000000 (cod de taxă lipsă) în jurnal.',
    category: 'TaxCode eronat',
    law: sections.journal,
    allClear: { title: 'TaxCode completat pe conturi venituri/cheltuieli (jurnal)' },
    tips: [
      'Alegeți codul de taxă al cotei sau al scutirii de pe factură: și operațiunile scutite sau neimpozabile au coduri ale lor.',
    ],
  },
  'CNT-018': {
    finds: 'Linii de factură pe conturi de venituri sau cheltuieli cu TaxCode 000000 (cod de taxă lipsă).',
    needs: 'posted documents',
    category: 'TaxCode eronat',
    laws: sections,
    allClear: { title: 'TaxCode completat pe conturi venituri/cheltuieli (facturi)' },
    tips: [
      'Alegeți codul de taxă al cotei sau al scutirii de pe factură: și operațiunile scutite sau neimpozabile au coduri ale lor.',
    ],
  },
});

const withoutTax = "tax_code IN ('0', '000000')";
const withTax = "tax_code NOT IN ('', '0', '000000')";

/** A revenue states its tax type and its tax code. */
export const revenueTaxStated: LineRule[] = [
  { rule: invoiceTaxRules['CNT-011'], name: 'TaxType', column: 'tax_type', tells: 'tipul de taxă aplicat' },
  { rule: invoiceTaxRules['CNT-012'], name: 'TaxCode', column: 'tax_code', tells: 'cota de TVA aplicată' },
].map(({ rule, name, column, tells }) => ({
  rule,
  journal: {
    where: `${prefixCondition('account_id', ['7'])} AND ${column} = ''`,
    finding: (line) => ({
      title: text`Lipsește ${name}: ${entryOf(line)}`,
      details:
        markup`Aveți un venit prin ct. ${line.account_id} dar nu ați definit ${name}. Fără ${name}, ANAF nu ` +
        `poate identifica ${tells}. Veți avea erori de corelații în declarație.`,
      found: line.debit_amount + line.credit_amount,
    }),
  },
  allClear: { details: `Toate liniile de jurnal pe conturi de venit (cls 7) au ${name} completat` },
}));

/**
 * What partners owe or are owed bears no tax code. Some programs copy the document's code onto every line:
 * that does no harm where the tax itself stands on what was bought or sold, or where none is charged.
 */
export function debtWithoutTax(run: Run): LineRule {
  return {
    rule: invoiceTaxRules['CNT-014'],
    journal: {
      where: `${prefixCondition('account_id', ['401', '4111'])}
        AND ${withTax} AND NOT ${prefixCondition('tax_code', ['6'])}`,
      explained: transactionsWith(
        run,
        `NOT ${prefixCondition('account_id', ['401', '411', '442', '5'])} AND ${withTax}
         AND (tax_amount <> 0 OR tax_code IN ('${untaxed.join("', '")}'))`,
      ),
      once: ['transaction_id', 'account_id', 'description', 'tax_code'],
      finding: (line) => ({
        title: text`TaxCode eronat: ${entryOf(line)}`,
        details:
          markup`${optional('', line.description, ' - ')}TaxCode trebuie să fie 000000 la conturile de clienți sau furnizori ` +
          markup`(${line.account_id}), dar este ${line.tax_code}. ` +
          'Dacă AccountID este 401/4111, atunci TaxCode = 000000.',
        facts: { account: line.account_id },
      }),
    },
    allClear: {
      details:
        'Liniile de jurnal pe conturi 401/4111 au TaxCode = 000000 sau repetă codul pe care îl are și linia de bază a ' +
        'notei (codurile 6xx, ale altor taxe, nu se verifică aici)',
    },
  };
}

const untaxed = [...taxCodes.values()].filter(({ rate }) => rate === 0).map(({ code }) => code);

/** What an invoice posts on expenses and revenues has a tax code, unless the company has no VAT. */
export function postedWithTax(run: Run, { exemption, before }: Registration): LineRule {
  const isInvoice = transactionsWith(run, prefixCondition('account_id', ['401', '411']), 'tranzactie_id');
  const movesVat = transactionsWith(
    run,
    `(${prefixCondition('account_id', ['4426'])} AND credit_amount > 0 OR ${prefixCondition('tax_code', partlyDeducted)})`,
  );
  const closesMonth = transactionsWith(run, prefixCondition('account_id', ['121']), 'tranzactie_id');
  const onlyPays = withoutNewDebt(run);
  const ofPersons = boughtFromPersons(run);
  const inOtherNotes = settledOtherwise(run, ['40', '41', '442']);
  // The VAT on a dealer's margin is taken out of the price.
  const withVatOfPrice = settledOtherwise(run, ['40', '41', '4426', '4428']);
  const journal: Objection<JournalLine> = {
    where: `${withoutTax} AND ${prefixCondition('account_id', ['6', '7'])}
      AND NOT ${prefixCondition('account_id', outsideVat)}`,
    async explained(lines) {
      const [isInvoiced, isVat] = await Promise.all([isInvoice(lines), movesVat(lines.filter(isExpense))]);
      const isClosed = await closesMonth(lines.filter(isTakenOff));
      const { entries: withoutVat } = await before();
      const isOfPerson = await ofPersons(lines.filter(isExpense));
      const invoiced = lines.filter(isInvoiced);
      const isPaid = await onlyPays(invoiced);
      const isOtherNote = await inOtherNotes(invoiced);
      const isVatOfPrice = await withVatOfPrice(invoiced.filter((line) => !isExpense(line)));
      // VAT that may not be deducted becomes an expense, which bears no code; nor does the closing of the month.
      return (line) =>
        !isInvoiced(line) ||
        (isExpense(line) && isVat(line)) ||
        (isTakenOff(line) && isClosed(line)) ||
        withoutVat.has(line.tranzactie_id) ||
        isOfPerson(line) ||
        isPaid(line) ||
        isOtherNote(line) ||
        (!isExpense(line) && isVatOfPrice(line));
    },
    once: ['transaction_id', 'account_id', 'description', 'tax_code'],
    finding: (line) => ({
      title: text`TaxCode 000000 pe cont ${kindOf(line)}: ${entryOf(line)}`,
      details:
        markup`${optional('', line.description, ' - ')}Contul de ${kindOf(line)} ${line.account_id} are TaxCode = ` +
        markup`${line.tax_code}. Conturile de venituri și cheltuieli legate de facturi trebuie să aibă un ` +
        'cod de taxă valid (diferit de 000000).',
      facts: { account: line.account_id },
    }),
  };
  return {
    rule: invoiceTaxRules['CNT-017'],
    journal: exemption ? undefined : journal,
    allClear: {
      details: exemption
        ? `${exemption} — codul de taxă 000000 pe conturile de venituri/cheltuieli este corect, ` +
          'verificarea nu se aplică.'
        : 'Facturile înregistrate în jurnal au cod de taxă pe conturile de venituri (cls 7) și cheltuieli (cls 6) ' +
          'care cer unul.',
    },
  };
}

/** The series of purchases whose VAT is not deducted in full. */
const partlyDeducted = Object.keys(purchaseSeries).flatMap((digit) => (digit === '0' ? [] : `3${digit}`));

/** Tells lines whose entry moves money and leaves no partner owing more: what else it paid was no invoice. */
function withoutNewDebt(run: Run) {
  const movesMoney = transactionsWith(run, prefixCondition('account_id', ['5']), 'tranzactie_id');
  const isOwed = transactionsWith(
    run,
    `(${prefixCondition('account_id', ['401'])} AND credit_amount <> 0
      OR ${prefixCondition('account_id', ['411'])} AND debit_amount <> 0)`,
    'tranzactie_id',
  );
  return async (lines: JournalLine[]) => {
    const [pays, owes] = [await movesMoney(lines), await isOwed(lines)];
    return (line: JournalLine) => pays(line) && !owes(line);
  };
}

/** Tells lines that another one of their entry takes in full, outside these accounts: some programs book a day as one. */
function settledOtherwise({ db }: Run, outside: string[]) {
  // An entry may hold a whole month, and is asked for as often as a thousand of its lines are in doubt.
  let known = new Map<number, Set<number>>();
  return async (lines: JournalLine[]): Promise<(line: JournalLine) => boolean> => {
    if (lines.length === 0) return () => false;
    const entries = [...new Set(lines.map(({ tranzactie_id }) => tranzactie_id))];
    const taken = new Map(entries.map((entry) => [entry, known.get(entry) ?? new Set<number>()]));
    const unread = entries.filter((entry) => !known.has(entry));
    for await (const ids of slicesInTurns(unread)) {
      const others = await db.all<{ entry: number; net: number }>(
        `SELECT tranzactie_id AS entry, credit_amount - debit_amount AS net FROM transaction_lines
         WHERE tranzactie_id IN (${placeholders(ids)})
           AND NOT ${prefixCondition('account_id', [...outside, '6', '7'])}`,
        ids,
      );
      for (const { entry, net } of others) taken.get(entry)?.add(round2(net));
    }
    known = taken;
    return ({ tranzactie_id, debit_amount, credit_amount }) =>
      taken.get(tranzactie_id)?.has(round2(debit_amount - credit_amount)) ?? false;
  };
}

/** Stock used, packaging, bank fees, taxes, wages, finance, depreciation; production and other revenues. */
const outsideVat = [
  ...['607', '608', '627', '63', '64', '65', '66', '68'],
  ...['71', '72', '73', '74', '75', '76', '77', '78', '79'],
];

/** The expenses and revenues of an invoice have a tax code; those of a company without VAT where they state a tax. */
export function invoicedWithTax({ exemption, before }: Registration): LineRule {
  const untaxedItems = (...outside: string[]): Objection<InvoiceLine> => ({
    where: `${withoutTax} AND ${prefixCondition('line.account_id', ['6', '7'])} AND ${isItem}
      AND NOT ${prefixCondition('line.account_id', outside)} ${exemption ? 'AND tax_amount <> 0' : ''}`,
    async explained() {
      const { day } = await before();
      return ({ invoice_date, tax_amount }) => tax_amount === 0 && invoice_date < day;
    },
    finding: untaxedItem,
  });
  return {
    rule: invoiceTaxRules['CNT-018'],
    purchases: untaxedItems('607'),
    sales: untaxedItems('607', '71', '72'),
    allClear: {
      details: exemption
        ? 'Firma nu are TVA: codul de taxă 000000 este corect pe liniile de facturi fără taxă'
        : 'Liniile de factură de cel puțin un leu pe conturi de venituri și cheltuieli au cod de taxă la operațiunile cu TVA.',
    },
  };
}

function untaxedItem(line: InvoiceLine): Notice {
  const { invoice } = invoiceKinds[line.kind].words;
  return {
    title: text`TaxCode 000000 pe factură ${invoice}: ${invoiceOf(line)}`,
    details:
      markup`Factura ${invoice} ${line.invoice_no} — contul de ${kindOf(line)} ${line.account_id} are ` +
      markup`TaxCode = ${line.tax_code}. Trebuie completat cu un cod de taxă valid${exampleFor(line)}.`,
  };
}

/** The code that fits the line's own tax; nothing to go by where it has none. */
function exampleFor({ kind, amount, tax_amount }: InvoiceLine): string {
  const percentage = amount === 0 ? 0 : (tax_amount / amount) * 100;
  const fitting = ordinaryVatCodes.find((one) => one.kind === kind && Math.abs(one.rate - percentage) < 0.5);
  return fitting ? ` (ex: ${fitting.code} pentru TVA ${fitting.rate}%)` : '';
}

/** A tax type that begins with 3 takes the codes that begin with 3, or with 0 for no tax. */
export const codeFitsType: LineRule = {
  rule: invoiceTaxRules['CNT-015'],
  journal: {
    where: `${prefixCondition('tax_type', ['3'])} AND tax_code <> '' AND NOT ${prefixCondition('tax_code', ['0', '3'])}`,
    finding: (line) => ({
      title: text`TaxCode eronat: ${entryOf(line)}`,
      details:
        markup`${optional('', line.description, ' ')}Dacă tipul taxei = ${line.tax_type}, atunci codul taxei trebuie să înceapă ` +
        markup`cu 0 sau cu 3 (găsit: ${line.tax_code}). Veți avea erori de validare ANAF.`,
      found: line.tax_amount,
    }),
  },
  allClear: {
    details: 'Liniile de jurnal cu TaxType 3xx și TaxCode completat au un cod care începe cu 0 sau 3',
  },
};

/** Tax types 301 and 302 belong to the VAT to be paid or recovered. */
export const typeFitsAccount: LineRule = {
  rule: invoiceTaxRules['CNT-016'],
  journal: {
    where: `tax_type IN ('301', '302') AND NOT ${prefixCondition('account_id', ['4423', '4424'])}`,
    finding: (line) => ({
      title: text`Tip taxă eronat: ${entryOf(line)}`,
      details:
        markup`${optional('', line.description, ' ')}Tipul taxei ${line.tax_type} se folosește numai pentru conturile 4423/4424 ` +
        markup`(TVA de plată/de recuperat). Îl aveți folosit la contul ${line.account_id}. ` +
        'Veți avea erori de validare ANAF.',
    }),
  },
  allClear: { details: 'Toate liniile de jurnal cu TaxType 301/302 sunt pe conturi 4423/4424' },
};

/** Whether the line lessens its expense or revenue. */
function isTakenOff(line: JournalLine): boolean {
  const net = line.debit_amount - line.credit_amount;
  return isDebited(line.account_id) ? net < 0 : net > 0;
}

/** Tells the expenses that are owed to private persons, who write no invoices: rent, land lease, author's rights. */
function boughtFromPersons({ db, books }: Run) {
  /** By entry, whether all its suppliers are persons. */
  const known = new Map<number, boolean>();
  return async (lines: JournalLine[]) => {
    const identityOf = await books.suppliers.identities();
    const isPerson = (supplier: string) => identityOf(supplier).written.some(isPersonalCode);
    const entries = new Set(lines.map(({ tranzactie_id }) => tranzactie_id).filter((id) => !known.has(id)));
    for await (const ids of slicesInTurns(entries)) {
      const suppliers = await db.all<Pick<JournalLine, 'tranzactie_id' | 'supplier_id'>>(
        `SELECT DISTINCT tranzactie_id, supplier_id FROM transaction_lines
         WHERE tranzactie_id IN (${placeholders(ids)}) AND ${prefixCondition('account_id', ['401'])}`,
        ids,
      );
      const owedTo = groupedBy(suppliers, ({ tranzactie_id }) => tranzactie_id);
      for (const id of ids) {
        known.set(id, owedTo.get(id)?.every(({ supplier_id }) => isPerson(supplier_id)) ?? false);
      }
    }
    // Many programs name the supplier on his own account alone.
    return ({ supplier_id, tranzactie_id }: JournalLine) =>
      isPerson(supplier_id) || known.get(tranzactie_id) === true;
  };
}

function isExpense({ account_id }: { account_id: string }): boolean {
  return account_id.startsWith('6');
}

function kindOf(line: { account_id: string }): string {
  return isExpense(line) ? 'cheltuieli' : 'venituri';
}

/**
 * Tells the lines whose transaction has a line of a certain kind; each is looked up once. Ids recur across
 * journals: what speaks against a line must stand in its own entry (`tranzactie_id`), what excuses it may
 * stand under its id, for some programs cut an entry into several.
 */
function transactionsWith(
  { db, importId }: Run,
  condition: string,
  key: 'transaction_id' | 'tranzactie_id' = 'transaction_id',
) {
  const known = new Map<string | number, boolean>();
  // Left bare, it would draw SQLite to all lines of the import.
  const ofImport = key === 'tranzactie_id' ? 'import_id + 0' : 'import_id';
  return async (lines: JournalLine[]) => {
    const ids = new Set(lines.map((line) => line[key]).filter((id) => !known.has(id)));
    for await (const part of slicesInTurns(ids)) {
      for (const id of part) known.set(id, false);
      // In the WHERE, the condition would draw the back ends to an index on accounts.
      const found = await db.all<Pick<JournalLine, typeof key>>(
        `SELECT ${key} FROM transaction_lines
         WHERE ${ofImport} = ? AND ${key} IN (${placeholders(part)})
         GROUP BY ${key} HAVING MAX(${condition}) = 1`,
        [importId, ...part],
      );
      for (const line of found) known.set(line[key], true);
    }
    return (line: JournalLine) => known.get(line[key]) === true;
  };
}
