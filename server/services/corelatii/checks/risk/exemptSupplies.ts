/*
 * Sums the exempt supplies to EU customers, has VIES check the VAT numbers of the customers with
 * the highest totals, and reports a finding for each number that comes back invalid. The sums come
 * from the sales lines, the numbers and names from the customer register. The lookup was written
 * for suppliers, so customers are put into its shape and come back grouped under the number they
 * share.
 */
import { importPlaces } from '../../../../base/work/places.ts';
import { round2 } from '../../../../utils/money.ts';
import { checkEuSuppliers } from '../../../registries/viesApi.ts';
import { markup, named, placeholders, report, rulesOf, text, type Run } from '../shared.ts';

export const exemptSupplyRules = rulesOf({
  'VCL-001': {
    finds: 'Livrări intracomunitare scutite către clienți cu un cod de TVA invalid în VIES.',
    needs: 'documents',
    category: 'Verificare VIES',
    status: 'avertisment',
    law: 'Cod Fiscal art.294 alin.(1) lit.a); Directiva 2006/112/CE art.138',
  },
});

/** Supplies to other EU states that are exempt where the customer has a valid VAT number. */
const SCUTITE_IC = ['310301', '310303', '310306', '310307'];

/** VCL-001: the customers with the largest exempt supplies have numbers that VIES knows. */
export async function verifyViesClientiScutiti(run: Run): Promise<void> {
  const customers = await exemptCustomers(run);
  // Books without such supplies end here, before VIES is asked or anything is reported.
  if (customers.length === 0) return;
  const { invalid } = await importPlaces.away(() => checkEuSuppliers(customers));
  report(run, exemptSupplyRules['VCL-001'], {
    findings: invalid.map(({ fullVat, suppliers }) => {
      // Several customers may stand under one number. The first lends its name and code to the
      // finding, and the default covers an empty list.
      const [{ name, supplier_id } = { name: '', supplier_id: '' }] = suppliers;
      // Signs are dropped customer by customer, so totals of 200 and -300 under one number make
      // 500.
      const total = round2(suppliers.reduce((sum, customer) => sum + Math.abs(customer.total), 0));
      return {
        title: text`Livrări IC scutite către client cu cod de TVA INVALID în VIES: ${name || fullVat}`,
        details:
          markup`Ați aplicat scutirea pentru livrări/prestări intracomunitare către ${named(name, fullVat)}, ` +
          markup`în valoare de ${total} RON, dar codul de TVA al clientului NU este valid în VIES. ` +
          'Scutirea cere codul valabil de TVA al beneficiarului — fără el, TVA-ul devine datorat în România. ' +
          'Verificați codul (poate fi invalidat recent) și păstrați dovada verificării.',
        found: total,
        subject: { kind: 'customer', code: supplier_id },
      };
    }),
  });
}

/** In the shape in which VIES is asked about partners. */
interface ExemptCustomer {
  supplier_id: string;
  name: string;
  registration_number: string;
  total: number;
}

async function exemptCustomers({ db, importId, books }: Run): Promise<ExemptCustomer[]> {
  const totals = new Map<string, number>();
  for await (const sums of books.sales.slices<{ customer: string; total: number }>({
    select: 'invoice.customer_id AS customer, SUM(line.base) AS total',
    where: `line.tax_code IN (${placeholders(SCUTITE_IC)})
      AND line.account_id NOT LIKE '4%' AND invoice.customer_id <> ''`,
    groupBy: 'invoice.customer_id',
    parameters: SCUTITE_IC,
  })) {
    // A customer that turns up in more than one slice has its partial sums added: 400 and then 250
    // make 650.
    for (const { customer, total } of sums) totals.set(customer, (totals.get(customer) ?? 0) + total);
  }
  // Ten customers at most go to VIES, by signed total, so those with more returns than supplies
  // come last.
  const largest = [...totals].sort(([, one], [, other]) => other - one).slice(0, 10);
  if (largest.length === 0) return [];
  const ids = largest.map(([customer]) => customer);
  // MAX with GROUP BY gives one number per customer, even if the register holds several rows.
  const rows = await db.all<{ id: string; code: string }>(
    `SELECT customer_id AS id, MAX(registration_number) AS code FROM customers
     WHERE import_id = ? AND customer_id IN (${placeholders(ids)}) GROUP BY customer_id`,
    [importId, ...ids],
  );
  const codes = new Map(rows.map(({ id, code }) => [id, code]));
  const names = await books.customers.names();
  return largest.map(([customer, total]) => ({
    supplier_id: customer,
    name: names.get(customer) ?? '',
    registration_number: codes.get(customer) ?? '',
    total,
  }));
}
