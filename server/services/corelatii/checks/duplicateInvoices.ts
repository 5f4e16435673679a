import { groupedBy } from '../../../utils/lists.ts';
import { sumOf } from '../../../utils/money.ts';
import {
  counted,
  invoiceKinds,
  markup,
  named,
  placeholders,
  report,
  rulesOf,
  slicesOf,
  text,
  type Run,
} from './shared.ts';

const recordedTwice = 'Risc fiscal - înregistrare dublă';

export const duplicateRules = rulesOf({
  'DUB-001': {
    finds: 'Facturi de cumpărare care apar de mai multe ori.',
    needs: 'documents',
    category: 'Facturi dublate',
    law: recordedTwice,
    allClear: { title: 'Nu s-au detectat facturi dublate' },
  },
  'DUB-002': {
    finds: 'Facturi de vânzare care apar de mai multe ori.',
    needs: 'documents',
    category: 'Facturi dublate',
    law: recordedTwice,
  },
});

/** DUB-001 and DUB-002: an invoice, known by number, partner and date, is recorded once. */
export async function verifyFacturiDublate(run: Run): Promise<void> {
  const purchases = await repeatedInvoices(run, 'purchase');
  const sales = await repeatedInvoices(run, 'sales');
  const suppliers = purchases.length > 0 ? await run.books.suppliers.names() : noNames;
  const customers = sales.length > 0 ? await run.books.customers.names() : noNames;
  report(run, duplicateRules['DUB-001'], {
    findings: purchases.map(({ invoice_no, partner_id, invoice_date, count, value }) => {
      return {
        title: text`Factura cumpărare ${invoice_no} - ${counted(count, 'apariție', 'apariții')}`,
        details:
          markup`Factura ${invoice_no} de la furnizor ${named(suppliers.get(partner_id ?? ''), partner_id || '?')} din data ${invoice_date || '?'} apare ` +
          markup`de ${counted(count, 'dată', 'ori')} (același număr, furnizor și dată). Risc de deducere dublă TVA și cheltuieli. ` +
          markup`Valoare estimată: ${value} RON.`,
        found: value,
        subject: { kind: 'purchase', code: invoice_no },
      };
    }),
    allClear: sales.length === 0 && {
      details: 'Nicio factură de cumpărare sau vânzare nu apare de mai multe ori',
    },
  });
  report(run, duplicateRules['DUB-002'], {
    findings: sales.map(({ invoice_no, partner_id, invoice_date, count }) => ({
      title: text`Factura vânzare ${invoice_no} - ${counted(count, 'apariție', 'apariții')}`,
      details:
        markup`Factura ${invoice_no} de la client ${named(customers.get(partner_id ?? ''), partner_id || '?')} din data ${invoice_date || '?'} apare ` +
        markup`de ${counted(count, 'dată', 'ori')} (același număr, client și dată). ` +
        'Risc de declarare dublă a veniturilor și TVA colectată.',
      subject: { kind: 'sales', code: invoice_no },
    })),
  });
}

const noNames = new Map<string, string>();

interface Invoice {
  invoice_no: string;
  partner_id: string | null;
  invoice_date: string | null;
}

/** Those of which several copies are left: one below zero takes another back. */
async function repeatedInvoices(run: Run, kind: keyof typeof invoiceKinds) {
  const { invoices, partner } = invoiceKinds[kind];
  // Most numbers occur once, which the index on numbers tells without reading an invoice.
  const repeated = await run.db.all<Invoice & { count: number }>(
    `SELECT invoice_no, ${partner} AS partner_id, invoice_date, COUNT(*) AS count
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
  return repeated
    .map((invoice) => {
      const own = copies.get(keyOf(invoice)) ?? [];
      const reversals = own.filter(({ value }) => value < 0).length;
      return { ...invoice, count: invoice.count - 2 * reversals, value: sumOf(own, 'value') };
    })
    .filter(({ count }) => count > 1);
}

/** Each copy with what its lines come to; one without lines is none. */
async function copiesOf({ db, importId, books }: Run, kind: keyof typeof invoiceKinds, repeated: Invoice[]) {
  const { invoices, partner } = invoiceKinds[kind];
  const copies: (Invoice & { value: number })[] = [];
  for (const part of slicesOf([...new Set(repeated.map(({ invoice_no }) => invoice_no))], 500)) {
    const found = await db.all<Invoice & { id: number }>(
      `SELECT id, invoice_no, ${partner} AS partner_id, invoice_date FROM ${invoices}
       WHERE import_id = ? AND invoice_no IN (${placeholders(part)})`,
      [importId, ...part],
    );
    const totals = await books[kind === 'sales' ? 'sales' : 'purchases'].totalsOf(found.map(({ id }) => id));
    for (const { id, ...copy } of found) {
      const total = totals.get(id);
      if (total) copies.push({ ...copy, value: total.base });
    }
  }
  return copies;
}

function keyOf({ invoice_no, partner_id, invoice_date }: Invoice): string {
  return JSON.stringify([invoice_no, partner_id, invoice_date]);
}
