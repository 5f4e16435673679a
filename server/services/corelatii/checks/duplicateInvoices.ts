/*
 * Finds invoices recorded more than once among the purchases and the sales of an import. SQL first
 * narrows the file down to combinations of number, partner and date that several documents share.
 * `repeatedInvoices` then drops reversed documents and looks for copies by their sums, reading the
 * lines only where no sums agree. `inWords` turns each result into an error when copies were
 * found, or into a notice when the documents merely share a number.
 */
import { AmountsLeft } from '../../../utils/amountsLeft.ts';
import { addTo, groupedBy } from '../../../utils/lists.ts';
import { compareTexts, inTurns, slicesInTurns, sortedInTurns } from '../../../utils/longLists.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import {
  counted,
  exceeds,
  figure,
  invoiceKinds,
  markup,
  named,
  placeholders,
  reportEach,
  rulesOf,
  shortKey,
  text,
  type Notice,
  type Run,
} from './shared.ts';

const recordedTwice = 'Risc fiscal - înregistrare dublă';

export const duplicateRules = rulesOf({
  'DUB-001': {
    finds: 'Facturi de cumpărare care apar de mai multe ori.',
    needs: 'documents',
    category: 'Facturi dublate',
    law: recordedTwice,
    allClear: { title: 'Nicio factură dublată la aceeași dată' },
    tips: [
      'Comparați documentele. Dacă este aceeași factură, ștergeți înregistrarea în plus și corectați TVA dedusă și declarațiile lunii; dacă nu, corectați numărul greșit.',
    ],
  },
  'DUB-002': {
    finds: 'Facturi de vânzare care apar de mai multe ori.',
    needs: 'documents',
    category: 'Facturi dublate',
    law: recordedTwice,
    tips: [
      'Comparați documentele. Dacă este aceeași factură, ștergeți înregistrarea în plus și corectați TVA colectată și declarațiile lunii; dacă nu, corectați numărul greșit.',
    ],
  },
});

/** DUB-001 and DUB-002: an invoice, known by number, partner and date, is recorded once. */
export async function verifyFacturiDublate(run: Run): Promise<void> {
  const purchases = await repeatedInvoices(run, 'purchase');
  const sales = await repeatedInvoices(run, 'sales');
  const details =
    'Nicio factură de cumpărare sau vânzare nu apare de mai multe ori cu același număr, partener și dată';
  // One all-clear row speaks for both kinds, so it is given under DUB-001 and only if the sales
  // are clear as well. DUB-002 has none of its own.
  const allClear = sales.length === 0 && { details };
  await reportEach(run, duplicateRules['DUB-001'], purchases, await inWords(run, 'purchase'), allClear);
  await reportEach(run, duplicateRules['DUB-002'], sales, await inWords(run, 'sales'), false);
}

type Kind = keyof typeof invoiceKinds;

const risks = {
  purchase: 'Risc de deducere dublă TVA și cheltuieli.',
  sales: 'Risc de declarare dublă a veniturilor și TVA colectată.',
};
const otherReasons = {
  purchase: 'Poate fi o factură înregistrată pe părți',
  sales: 'Pot fi rapoarte de la case de marcat diferite sau o factură înregistrată pe părți',
};

async function inWords({ books }: Run, kind: Kind): Promise<(invoice: Repeated) => Notice> {
  // The names are loaded once here, and the function returned then words each invoice without
  // further queries.
  const { words, partners } = invoiceKinds[kind];
  const names = await books[partners].names();
  return ({ invoice_no, partner_id, invoice_date, count, value, isSame }) => {
    const partner = named(names.get(partner_id ?? ''), partner_id || '?');
    // Already markup, so it is joined on with `+` below. Put into another `markup` template it
    // would be escaped twice.
    const from = markup`de la ${words.partner} ${partner} din data ${invoice_date || '?'}`;
    const subject = { kind, code: invoice_no };
    if (!isSame) {
      return {
        status: 'info',
        title: text`Factura ${words.invoice} ${invoice_no} - același număr la ${figure(count)} documente diferite`,
        details:
          markup`Numărul ${invoice_no} ` +
          from +
          markup` stă pe ${counted(count, 'document', 'documente')} cu linii și sume diferite. ` +
          `${otherReasons[kind]}; dacă e aceeași factură, introdusă încă o dată cu altă valoare, ștergeți copia.`,
        subject,
      };
    }
    // Gives no status, unlike the notice above, and is reported as an error.
    return {
      title: text`Factura ${words.invoice} ${invoice_no} - ${counted(count, 'apariție', 'apariții')}`,
      details:
        markup`Factura ${invoice_no} ` +
        from +
        markup` apare de ${counted(count, 'dată', 'ori')} (același număr, ${words.partner} și dată). ${risks[kind]}` +
        (kind === 'purchase' ? markup` Valoare estimată: ${value} RON.` : ''),
      found: kind === 'purchase' ? value : undefined,
      subject,
    };
  };
}

/**
 * These three fields together identify an invoice. Missing partners or dates count as equal to
 * each other, both in SQL's GROUP BY and in `keyOf`.
 */
interface Invoice {
  invoice_no: string;
  partner_id: string | null;
  invoice_date: string | null;
}

interface Copy extends Invoice {
  id: number;
  /** Below zero it takes another one back. */
  base: number;
  /**
   * Compared only if no two of the documents agree on `base`.
   */
  owed: number;
}

interface Repeated extends Invoice {
  /** Whether copies of one invoice are among them: they are those that count. */
  isSame: boolean;
  /**
   * The copies if `isSame`, otherwise the documents left after reversals.
   */
  count: number;
  /**
   * Adds up the `base` of the documents counted, the first entry included: copies of 100.10 and
   * 100.05 give 200.15.
   */
  value: number;
}

/** Numbers that several documents share: copies of one invoice hold the same sum, or the same lines. */
async function repeatedInvoices(run: Run, kind: Kind): Promise<Repeated[]> {
  const { invoices, partner } = invoiceKinds[kind];
  // Most numbers occur once, which the index on numbers tells without reading an invoice.
  const repeated = await run.db.all<Invoice>(
    `SELECT invoice_no, ${partner} AS partner_id, invoice_date
     FROM ${invoices}
     JOIN (
       SELECT invoice_no AS repeated FROM ${invoices}
       WHERE import_id = ? GROUP BY invoice_no HAVING COUNT(*) > 1
     ) AS numbers ON repeated = invoice_no
     WHERE import_id = ?
     GROUP BY invoice_no, ${partner}, invoice_date HAVING COUNT(*) > 1 ORDER BY MIN(id)`,
    [run.importId, run.importId],
  );
  const copies = groupedBy(await copiesOf(run, kind, repeated), keyOf);
  const shared: (Invoice & { documents: Copy[]; same?: Copy[] })[] = [];
  await inTurns(repeated, (invoice) => {
    // Reversals go out before anything is counted, so an invoice entered, cancelled and entered
    // again is left with one document and is not reported.
    const documents = withoutReversed(copies.get(keyOf(invoice)) ?? []);
    // Stays undefined when no two documents share a sum, and then the lines are read to decide.
    const same = largest(bySum(documents, 'base')) ?? largest(bySum(documents, 'owed'));
    if (documents.length > 1) shared.push({ ...invoice, documents, same });
  });
  // At another rate, an invoice in euro comes to another sum.
  const lines = await linesOf(
    run,
    kind,
    shared.flatMap(({ documents, same }) => (same ? [] : documents.map(({ id }) => id))),
  );
  const found: Repeated[] = [];
  await inTurns(shared, ({ documents, ...invoice }) => {
    // A document without lines gets its own id, a number that equals no other document's key, so
    // two such documents are not taken for copies on that ground.
    const withLines = documents.map((one) => ({ ...one, lines: lines.get(one.id) ?? one.id }));
    const same = invoice.same ?? largest([...groupedBy(withLines, (one) => one.lines).values()]);
    found.push({
      ...invoice,
      isSame: !!same,
      count: (same ?? documents).length,
      value: sumOf(same ?? documents, 'base'),
    });
  });
  return found;
}

/** An invoice that is entered once more may round its VAT or its price differently. */
const isSame = (one: number, other: number) => !exceeds(one - other, 0.05);

/** Those whose sum is the same. */
function bySum(copies: Copy[], sum: 'base' | 'owed'): Copy[][] {
  const groups: Copy[][] = [];
  // Sorting puts close sums side by side, and each is measured against the smallest of its group,
  // so small steps do not add up. Of 100.00, 100.04 and 100.08, the first two form a group and the
  // third starts another.
  for (const copy of copies.toSorted((one, other) => one[sum] - other[sum])) {
    const group = groups.at(-1);
    if (group?.[0] && isSame(group[0][sum], copy[sum])) group.push(copy);
    else groups.push([copy]);
  }
  return groups;
}

/** The largest of the groups that hold more than one. */
function largest<One>(groups: One[][]): One[] | undefined {
  // Undefined when no group has two members. Among groups of equal size the first one wins, as the
  // sort is stable.
  return groups.filter(({ length }) => length > 1).sort((one, other) => other.length - one.length)[0];
}

/** What is below zero takes back a copy of its sum. */
function withoutReversed(copies: Copy[]): Copy[] {
  // Each reversal is to cancel one document, so `some` stops at the first amount that can be
  // taken. The reversals themselves are dropped as well.
  const reversed = new AmountsLeft();
  for (const { base } of copies) if (base < 0) reversed.add(-base);
  // Amounts are taken up to two bani away, and `isSame` goes up to five.
  const isReversed = ({ base }: Copy) => [base, base + 0.03, base - 0.03].some((near) => reversed.take(near));
  return copies.filter((copy) => copy.base >= 0 && !isReversed(copy));
}

/** Each with what its lines come to. */
async function copiesOf({ db, importId, books }: Run, kind: Kind, repeated: Invoice[]): Promise<Copy[]> {
  const { invoices, partner } = invoiceKinds[kind];
  const copies: Copy[] = [];
  // The set matters: a number repeated at two partners would otherwise be read twice and its
  // documents counted double. The query also returns documents of partners that do not repeat, but
  // nobody looks up their keys.
  for await (const part of slicesInTurns(new Set(repeated.map(({ invoice_no }) => invoice_no)))) {
    const found = await db.all<Invoice & { id: number }>(
      `SELECT id, invoice_no, ${partner} AS partner_id, invoice_date FROM ${invoices}
       WHERE import_id = ? AND invoice_no IN (${placeholders(part)})`,
      [importId, ...part],
    );
    const totals = await books[kind === 'sales' ? 'sales' : 'purchases'].totalsOf(found.map(({ id }) => id));
    for (const copy of found) {
      // An invoice without totals comes to 0, so two of them count as copies.
      const { base, owed } = totals.get(copy.id) ?? { base: 0, owed: 0 };
      copies.push({ ...copy, base: round2(base), owed: round2(owed) });
    }
  }
  return copies;
}

/** What is on each invoice, in its currency. */
async function linesOf({ db }: Run, kind: Kind, ids: number[]): Promise<Map<number, string>> {
  const lines = new Map<number, string>();
  for await (const part of slicesInTurns(ids)) {
    // The exchange rate and, for lines in another currency, the sum in lei are not read, so one
    // invoice entered at two rates gives the same text. Where the currency amount is 0 or null,
    // `amount` stands in.
    const found = await db.all<{ id: number; line: string }>(
      `SELECT invoice_id AS id, account_id, quantity, description, currency_code,
         COALESCE(NULLIF(currency_amount, 0), amount) AS amount
       FROM ${invoiceKinds[kind].lines} WHERE invoice_id IN (${placeholders(part)})`,
      part,
    );
    // Can start afresh for each slice, because the slices are made of invoice ids and all lines of
    // an invoice come with the same query.
    const texts = new Map<number, string[]>();
    // One invoice may have most of a file's lines.
    await inTurns(found, ({ id, ...line }) => addTo(texts, id, shortKey(JSON.stringify(line))));
    for (const [id, ofInvoice] of texts) {
      // Sorted so that the order in which the lines were entered makes no difference.
      const sorted = await sortedInTurns(ofInvoice, compareTexts);
      lines.set(id, shortKey(sorted.join('\0')));
    }
  }
  return lines;
}

/**
 * JSON keeps the fields apart, so number 1 of partner 23 is not mixed up with number 12 of partner
 * 3, and a null differs from an empty text.
 */
function keyOf({ invoice_no, partner_id, invoice_date }: Invoice): string {
  return JSON.stringify([invoice_no, partner_id, invoice_date]);
}
