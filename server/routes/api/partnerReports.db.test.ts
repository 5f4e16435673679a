/*
 * Checks over HTTP the supplier and customer reports, the details behind one partner, who may see
 * them, and the list of partners that close at zero. One import, built before the tests, serves
 * nearly all of them. Its partners share invoice numbers and payment references, so that a mix-up
 * would show in the sums. The tests find a supplier's code by name in the report and then ask for
 * its details. One test changes stored lines of the shared import, which matters to any test added
 * after it.
 */
import { beforeAll, describe, expect, it } from 'vitest';
import type {
  CustomerReportRow,
  PartnerDetails,
  SupplierReportRow,
} from '../../../contract/partnerReports.ts';
import { auditFile, credit, debit } from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';

const db = getDatabase();
let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
let token: string;
let importId: number;
let userId: number;

/** Two suppliers with invoices of the same number, one of them on two accounts; payments that share a reference. */
beforeAll(async () => {
  ({ ask } = await startTestServer());
  const file = auditFile();
  // A second account for the same supplier gives the report a second row for it.
  file.supplier('Papetărie SRL', { account_id: '408' });
  file.supplier('Fără Facturi SRL');
  for (const [supplier, amount] of [
    ['Papetărie SRL', 100],
    ['Hârtie & Co', 200],
  ] as const) {
    const lines = [{ account_id: '604', amount }];
    file.purchase({ supplier, invoice_no: '77', invoice_date: '2025-03-28', lines });
    const paid = { payment_ref_no: 'OP&1', transaction_date: '2025-03-29' };
    // Both payments carry the same reference and date and half the net amount: 50 to the first
    // supplier, 100 to the second. Only the supplier tells them apart.
    file.pay({ supplier, amount: amount / 2, ...paid, description: `Avans & rest ${amount}` });
  }
  // One invoice written in two pieces: it must come out as 300 net and 357 with 19% VAT.
  for (const amount of [100, 200]) {
    const lines = [{ account_id: '704', amount }];
    file.sale({ customer: 'Librăria Veche SRL', invoice_no: '9', invoice_date: '2025-03-05', lines });
  }
  // The credit note comes with its own entry, the sides turned: 40 and 7.6 debited against 47.6
  // credited.
  const returned = { account_id: '704', amount: 40, debit_credit_indicator: 'D' };
  file.sale({
    customer: 'Librăria Veche SRL',
    invoice_no: '10',
    invoice_date: '2025-03-06',
    lines: [returned],
    entry: [debit('704', 40), debit('4427', 7.6), credit('4111', 47.6)],
  });
  const imported = await importFixture(db, file);
  ({ importId, userId } = imported);
  token = generateToken({ id: userId, email: 'ana@exemplu.ro', role: 'user' });
});

/**
 * Checks the status before handing out the body, so that a refused request fails here and not
 * later in a comparison of figures.
 */
async function read<T>(path: string): Promise<T> {
  const { status, body } = await ask('GET', `/api/imports/${importId}${path}`, { token });
  expect(status).toBe(200);
  return body as T;
}

async function supplierCode(name: string): Promise<string> {
  const suppliers = await read<SupplierReportRow[]>('/furnizori-raport');
  return suppliers.find((supplier) => supplier.name === name)?.supplier_id ?? '';
}

describe('the partner reports', () => {
  it('give every record the figures of its partner, whose document numbers others use too', async () => {
    const suppliers = await read<SupplierReportRow[]>('/furnizori-raport');
    // The supplier on two accounts has invoices of 1,000 and 100 and payments of 1,190 and 50, and
    // both its rows repeat the full totals. Matching by number or reference alone would mix in the
    // other supplier's 200 and 100. A supplier without invoices still gets a row of zeros.
    expect(
      suppliers.map((row) => [
        `${row.name} ${row.account_id}`,
        ...[row.cumparari, row.cumparari_note, row.plati_total, row.plati_note],
      ]),
    ).toEqual([
      ['Fără Facturi SRL 401', 0, 0, 0, 0],
      ['Hârtie & Co 401', 200, 1, 100, 1],
      ['Papetărie SRL 401', 1100, 2, 1240, 2],
      ['Papetărie SRL 408', 1100, 2, 1240, 2],
      ['Servicii Contabile SRL 401', 500, 1, 0, 0],
    ]);
    const [customer] = await read<CustomerReportRow[]>('/clienti-raport');
    expect(customer).toMatchObject({
      name: 'Atelier Nord SRL',
      vanzari_note: 1,
      incasari_total: 2380,
      incasari_note: 1,
    });
  });

  it('show what stands behind a partner: invoices, payments, journal lines with their counterparts', async () => {
    const code = await supplierCode('Papetărie SRL');
    const details = await read<PartnerDetails>(`/furnizori/${encodeURIComponent(code)}/detalii`);
    expect(details.facturi.at(-1)).toMatchObject({ invoice_no: '77', baza: 100, total_tva: 19, total: 119 });
    expect(details.plati).toEqual([
      expect.objectContaining({ suma_platita: 1190 }),
      {
        payment_ref_no: 'OP&1',
        transaction_date: '2025-03-29',
        description: 'Avans & rest 100',
        suma_platita: 50,
      },
    ]);
    // The date picks one entry out of the partner's journal. account_id_deb holds the line's own
    // account even when the line is a credit, as 401 shows; account_id_cre holds the other
    // accounts of the entry in text order, so 4426 comes before 604.
    const invoice = details.gle.filter(({ transaction_date }) => transaction_date === '2025-03-28');
    expect(
      invoice.map((line) => [line.account_id_deb, line.account_id_cre, line.suma_d, line.suma_c]),
    ).toEqual([
      ['604', '401,4426', 100, 0],
      ['4426', '401,604', 19, 0],
      ['401', '4426,604', 0, 119],
    ]);
    // An unknown code gives three empty lists and status 200, not an error. The escaped slash
    // stays part of the code and does not split the path.
    expect(await read('/clienti/nimeni%2F1/detalii')).toEqual({ facturi: [], plati: [], gle: [] });
  });

  it('name the first hundred other accounts of an entry, and how many more it has', async () => {
    const file = auditFile();
    const { supplier_id } = file.supplier('Multe Conturi SRL');
    // Accounts 6101 to 6202 at 1 each balance the 102 on 401. Each of the 103 lines has 102
    // others, of which 100 are named and 2 counted.
    const expenses = Array.from({ length: 102 }, (_, n) => String(6101 + n));
    file.post([...expenses.map((account) => debit(account, 1)), credit('401', 102)], { supplier_id });
    // The import goes to the same user, or the token could not read it.
    const imported = await importFixture(db, file, { userId });
    const path = `/api/imports/${imported.importId}/furnizori/${supplier_id}/detalii`;
    const { gle } = (await ask('GET', path, { token })).body as PartnerDetails;
    // For the line on 6101 the list begins with 401 and has room for 99 more, 6102 to 6200. The
    // line on 401 names 6101 to 6200.
    expect(gle.at(0)?.account_id_cre).toBe(`401,${expenses.slice(1, 100).join(',')} … și încă 2`);
    expect(gle.at(-1)?.account_id_cre).toBe(`${expenses.slice(0, 100).join(',')} … și încă 2`);
  });

  it('show an invoice once that the file writes as several; a credit note lessens the sales', async () => {
    const customers = await read<CustomerReportRow[]>('/clienti-raport');
    const customer = customers.find(({ name }) => name === 'Librăria Veche SRL');
    const { facturi } = await read<PartnerDetails>(`/clienti/${customer?.customer_id}/detalii`);
    expect(facturi.map(({ invoice_no, baza, total }) => [invoice_no, baza, total])).toEqual([
      ['9', 300, 357],
      ['10', -40, -47.6],
      ['EX-1010', 2000, 2380],
    ]);
    // 300 - 40 + 2,000 = 2,260; the two pieces of number 9 count as one document, which makes
    // three.
    expect(customer).toMatchObject({ vanzari: 2260, vanzari_note: 3 });
  });

  it('take a journal line whose transaction alone names the partner', async () => {
    const code = await supplierCode('Hârtie & Co');
    const before = await read<PartnerDetails>(`/furnizori/${code}/detalii`);
    // From here on the lines of this supplier can be found only through their transactions.
    await db.run("UPDATE transaction_lines SET supplier_id = '' WHERE import_id = ? AND supplier_id = ?", [
      importId,
      code,
    ]);
    expect((await read<PartnerDetails>(`/furnizori/${code}/detalii`)).gle).toEqual(before.gle);
    // Three lines of the invoice and two of the payment. Without this count two empty lists would
    // pass as equal.
    expect(before.gle).toHaveLength(5);
  });

  it('show themselves only to the owner of the import', async () => {
    const stranger = generateToken({ id: await createUser(db), email: 'x@exemplu.ro', role: 'user' });
    // The owner would get empty lists for a code that nobody has, so the 404 speaks of the import
    // and not of partner 1.
    for (const path of ['furnizori-raport', 'clienti-raport', 'furnizori/1/detalii', 'clienti/1/detalii']) {
      const reply = await ask('GET', `/api/imports/${importId}/${path}`, { token: stranger });
      expect(reply, path).toEqual({ status: 404, body: { error: 'Import negăsit' } });
    }
  });
});

it('a partner goes once into the list of those who close at zero, however the code is written', async () => {
  const add = (cui: unknown, denumire?: string) =>
    ask('POST', '/api/parteneri-sold-zero', { token, body: { cui, denumire } });
  // Outer spaces go, letters become capitals, and the name is cut to 255 characters.
  expect(await add(' ro123456 ', 'x'.repeat(300))).toMatchObject({
    status: 200,
    body: { cui: 'RO123456', denumire: 'x'.repeat(255) },
  });
  expect(await add('IE9825613N')).toMatchObject({ status: 200, body: { cui: 'IE9825613N', denumire: '' } });
  const listed = { status: 409, body: { error: 'Partenerul este deja în listă' } };
  // Neither a missing RO, nor zeros in front, nor a number in place of text, nor a leading "01 "
  // makes a new partner.
  for (const cui of ['123456', '00123456', 123456, '01 IE9825613N']) expect(await add(cui)).toEqual(listed);
  const invalid = { status: 400, body: { error: 'CUI/cod de înregistrare invalid' } };
  for (const cui of ['1', '', undefined, {}, 'x'.repeat(51)]) expect(await add(cui)).toEqual(invalid);

  const list = async () => (await ask('GET', '/api/parteneri-sold-zero', { token })).body as { id: number }[];
  const [foreign, domestic] = await list();
  // A name left out is answered as an empty text when added, but listed as null.
  expect([foreign, domestic]).toMatchObject([{ cui: 'IE9825613N', denumire: null }, { cui: 'RO123456' }]);
  const remove = (as: string) => ask('DELETE', `/api/parteneri-sold-zero/${foreign?.id}`, { token: as });
  const stranger = generateToken({ id: await createUser(db), email: 'y@exemplu.ro', role: 'user' });
  // Removing the entry of someone else is answered with success and changes nothing, which the
  // count of two then proves.
  expect(await remove(stranger)).toEqual({ status: 200, body: { success: true } });
  expect(await list()).toHaveLength(2);
  await remove(token);
  expect(await list()).toEqual([domestic]);
});
