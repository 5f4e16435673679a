/*
 * Searches the invoices exchanged with partners for three patterns: companies that both buy and
 * sell in volume, suppliers with the same round amount on several invoices, and one invoice number
 * under several dates. The first check compares both sides through volumes, which sums by
 * registration number and adds a canonical code as the common key. The second joins the invoice
 * totals in memory with rows read in slices, while the third leaves the grouping to the database.
 * Partner names serve only the texts and are looked up by partner id.
 */
import { canon } from '../../../../../contract/companyCodes.ts';
import { round2 } from '../../../../utils/money.ts';
import { counted, markup, report, rulesOf, type Books, type Run } from '../shared.ts';

export const partnerInvoiceRules = rulesOf({
  'CFC-001': {
    finds: 'Parteneri care sunt și clienți, și furnizori, cu sume apropiate în ambele sensuri.',
    needs: 'all documents',
    category: 'Compensări client-furnizor',
    status: 'avertisment',
    law: 'HG 685/1999 — compensări; Cod Fiscal art.11 — substanța economică',
  },
  'FIR-001': {
    finds: 'Furnizori cu facturi identice repetate, pe sume rotunde.',
    needs: 'documents',
    category: 'Facturi recurente identice',
    status: 'avertisment',
    law: 'Cod Fiscal art.11, art.25 — substanța economică și deductibilitatea serviciilor',
  },
  'DUB-003': {
    finds: 'Aceeași factură, înregistrată cu date diferite.',
    needs: 'documents',
    category: 'Facturi dublate',
    status: 'info',
    law: 'Risc fiscal — dublă înregistrare/deducere',
  },
});

/** CFC-001: who sells much to a company seldom buys as much from it. */
export async function verifyClientFurnizor(run: Run): Promise<void> {
  const { books } = run;
  // Keyed by canonical code, since one supplier may appear under several spellings of its number,
  // and their amounts belong together before the comparison.
  const bought = new Map<string, Volume>();
  for (const group of await volumes(books.suppliers, books.purchases)) {
    const known = bought.get(group.code);
    // Changing the group in place is fine, because volumes returns fresh objects that nobody else
    // holds.
    if (known) known.amount += group.amount;
    else bought.set(group.code, group);
  }
  const both = new Map<string, { id: string; name: string; purchases: number; sales: number }>();
  for (const { id, code, name, amount } of await volumes(books.customers, books.sales)) {
    const supplier = bought.get(code);
    const [purchases, sales] = [round2(supplier?.amount ?? 0), round2(amount)];
    // Both sides must exceed 10,000, so a partner with purchases of 60,000 and sales of exactly
    // 10,000 is passed over. A customer who is no supplier has purchases of 0 and drops out here
    // too.
    if (both.has(code) || purchases <= 10_000 || sales <= 10_000) continue;
    // The fallbacks use || because volumes gives an empty string, not undefined, for a partner
    // without a name.
    both.set(code, { id, name: name || supplier?.name || code, purchases, sales });
  }
  const partners = [...both];
  const texts = partners
    .slice(0, 8)
    .map(
      ([code, { name, purchases, sales }]) =>
        markup`${name} (CUI ${code}): achiziții ${purchases} RON, vânzări ${sales} RON`,
    );
  // The smaller of the two directions sets the status: purchases of 60,000 against sales of 40,000
  // stay 'info', and only when some partner has more than 50,000 both ways does it become
  // 'avertisment'.
  report(run, partnerInvoiceRules['CFC-001'], {
    findings: partners.length > 0 && {
      title:
        partners.length === 1
          ? '1 partener este simultan client și furnizor, cu volume semnificative'
          : `${counted(partners.length, 'partener', 'parteneri')} sunt simultan client și furnizor, cu volume semnificative`,
      status: partners.some(([, { purchases, sales }]) => Math.min(purchases, sales) > 50_000)
        ? 'avertisment'
        : 'info',
      details:
        `${texts.join(' | ')}. Relațiile bilaterale cu volume mari pe ambele sensuri pot fi compensări comerciale ` +
        'legitime, dar și tipar de tranzacții circulare — verificați substanța economică și documentele de compensare.',
      found: partners.length,
      subject: { kind: 'customer', code: partners[0]?.[1].id ?? '' },
    },
  });
}

interface Volume {
  /** One of those under which the file knows the partner. */
  id: string;
  /** The canonical code, by which a partner is known on both sides. */
  code: string;
  name: string;
  amount: number;
}

/** What was invoiced under each registration number as the file writes it, without its sign. */
async function volumes(partners: Books['suppliers'], invoices: Books['purchases']): Promise<Volume[]> {
  const [names, codes] = await Promise.all([partners.names(), partners.codes()]);
  const groups = new Map<string, Volume>();
  // Totals come per partner id, and several ids may carry the same number. They meet in one group,
  // which keeps the id and name of the first.
  for (const [id, { supplied }] of await invoices.totalsByPartner()) {
    const number = codes.get(id) ?? '';
    // The number as written is the key of the group, while the canonical code travels along for
    // matching customers with suppliers.
    const code = canon(number);
    // Zeros stand for all those without a number.
    if (number.length <= 3 || /^0*$/.test(code)) continue;
    const known = groups.get(number);
    if (known) known.amount += supplied;
    else groups.set(number, { id, code, name: names.get(id) ?? '', amount: supplied });
  }
  // The sign goes only after the summing, so that credit notes are set off first: 12,000 and
  // -2,000 make 10,000, not 14,000.
  return [...groups.values()].map((group) => ({ ...group, amount: Math.abs(group.amount) }));
}

/** FIR-001: a supplier does not invoice the same round amount again and again. */
export async function verifyFacturiIdentice(run: Run): Promise<void> {
  const { books } = run;
  const totals = await books.purchases.totals();
  // One invoice may be spread over several rows, so rows with the same supplier and number are
  // added up before the amount is judged: 1,500 and 500 make one invoice of 2,000.
  const invoices = new Map<string, { supplier: string; number: string; total: number }>();
  for await (const rows of books.slices<{ id: number; supplier: string; number: string }>({
    select: "id, COALESCE(supplier_id, '') AS supplier, invoice_no AS number",
    from: 'purchase_invoices',
  })) {
    for (const { id, supplier, number } of rows) {
      const total = totals.get(id)?.supplied;
      if (total === undefined) continue;
      // The \0 keeps the two parts apart; without it supplier 'A1' with number '2' would share a
      // key with supplier 'A' and number '12'.
      const key = `${supplier}\0${number}`;
      const known = invoices.get(key);
      if (known) known.total += total;
      else invoices.set(key, { supplier, number, total });
    }
  }
  const groups = new Map<string, { supplier: string; total: number; numbers: string[] }>();
  for (const { supplier, number, total: sum } of invoices.values()) {
    // Rounding must come before the remainder test, since a sum of fractions may miss a multiple
    // of 100 by a tiny residue.
    const total = round2(sum);
    // The amount must be at least 2,000 and a multiple of 100, so 2,000 and 2,100 pass while 2,050
    // does not. Negative totals fall out as well.
    if (total < 2000 || total % 100 !== 0) continue;
    const key = `${supplier}\0${total}`;
    const known = groups.get(key);
    if (known) known.numbers.push(number);
    else groups.set(key, { supplier, total, numbers: [number] });
  }
  // The numbers in a group are distinct, because the rows of one invoice were merged above. Three
  // different invoices are therefore the least that counts.
  const recurring = [...groups.values()].filter(({ numbers }) => numbers.length >= 3);
  // Sorts a copy, so the texts below keep the order in which the groups were met. The largest is
  // the one with the highest single amount, whatever its number of invoices, and is undefined when
  // nothing recurs.
  const [largest] = recurring.toSorted((one, other) => other.total - one.total);
  if (!largest) return;

  const names = await books.suppliers.names();
  const texts = recurring.slice(0, 6).map(({ supplier, total, numbers }) => {
    const listed = numbers.slice(0, 4).join(', ') + (numbers.length > 4 ? '…' : '');
    return markup`${names.get(supplier) ?? supplier}: ${counted(numbers.length, 'factură', 'facturi')} a câte ${total} RON (${listed})`;
  });
  report(run, partnerInvoiceRules['FIR-001'], {
    findings: {
      title: `${counted(recurring.length, 'furnizor', 'furnizori')} cu facturi identice repetate (sumă rotundă)`,
      status: recurring.some(({ total }) => total >= 10_000) ? 'avertisment' : 'info',
      details:
        `${texts.join(' | ')}. Facturile identice recurente cu sume rotunde pot fi chirii/abonamente legitime, dar și ` +
        'management fee-uri către părți afiliate — verificați substanța serviciilor facturate.',
      found: recurring.length,
      subject: { kind: 'supplier', code: largest.supplier },
    },
  });
}

/** Receipts are numbered anew every day. */
const BONURI = /^(BF|BON|CF|CH)/i;

/** DUB-003: one invoice has one date. */
export async function verifyDateDiferite(run: Run): Promise<void> {
  // The import id is bound twice, once for finding repeated numbers and once for the invoices
  // themselves; without the second, equal numbers from other imports would join in. Three rows
  // dated on two different days give count 3 and dates 2. Ordering by MIN(id) lists the groups by
  // their first invoice.
  const { db, importId, books } = run;
  // Most numbers occur once, which the index on numbers tells without reading an invoice.
  const rows = await db.all<{ number: string; supplier: string | null; count: number; dates: number }>(
    `SELECT invoice_no AS number, supplier_id AS supplier, COUNT(*) AS count,
       COUNT(DISTINCT invoice_date) AS dates
     FROM purchase_invoices
     JOIN (
       SELECT invoice_no AS repeated FROM purchase_invoices
       WHERE import_id = ? GROUP BY invoice_no HAVING COUNT(*) > 1
     ) AS numbers ON repeated = invoice_no
     WHERE import_id = ?
     GROUP BY invoice_no, supplier_id HAVING COUNT(DISTINCT invoice_date) > 1 ORDER BY MIN(id)`,
    [importId, importId],
  );
  // Short numbers and receipt prefixes repeat in the normal course of business, so a shared number
  // of fewer than six characters proves nothing.
  const repeated = rows.filter(({ number }) => number.length >= 6 && !BONURI.test(number));
  if (repeated.length === 0) return;
  const names = await books.suppliers.names();
  const texts = repeated
    .slice(0, 8)
    .map(
      ({ number, supplier, count, dates }) =>
        markup`${names.get(supplier ?? '') ?? supplier}: factura ${number} apare de ${String(count)} ori, la ${String(dates)} date diferite`,
    );
  report(run, partnerInvoiceRules['DUB-003'], {
    findings: {
      title:
        repeated.length === 1
          ? '1 număr de factură înregistrat la date diferite (același furnizor)'
          : `${counted(repeated.length, 'număr', 'numere')} de factură înregistrate la date diferite (același furnizor)`,
      details:
        `${texts.join(' | ')}. Aceeași factură înregistrată la date diferite poate însemna deducere dublă — ` +
        'sau bonuri/documente recurente cu numerotare repetată. Verificați documentele.',
      found: repeated.length,
      subject: { kind: 'purchase', code: repeated[0]?.number ?? '' },
    },
  });
}
