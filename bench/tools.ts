/*
 * Calls the assistant's tools one after the other for one large import and finds the slowest
 * answer and the longest hold of the event loop. `storeTrade` first adds invoices, balances and
 * e-invoices that agree with each other, so that the tools have something to match. Client and
 * server then talk through a linked pair in memory, so no network time is counted, but the
 * client's own work falls into the hold as well.
 */
import { Client } from '@modelcontextprotocol/client';
import { InMemoryTransport } from '@modelcontextprotocol/server';
import { getDatabase } from '../server/config/database.ts';
import { buildServer } from '../server/services/assistant/mcp/index.ts';
import { ensureDocumentSums } from '../server/services/books/documents/documentSums.ts';
import { busyAccount, companyCode } from './largeImport.ts';
import { longestHoldDuring } from './products.ts';

/** What an AI client asks of one import; each must be answered within a second. `products.ts` knows analiza_produse. */
const calls: [name: string, input: object][] = [
  ['lista_firme', {}],
  ['verificari_firma', {}],
  ['statistica_ue', { trimestru: 1, an: 2025 }],
  ['facturi_spv', {}],
  ['facturi_spv', { luna: '2025-03' }],
  ['balanta_firma', {}],
  ['solduri_parteneri', { tip: 'clienti' }],
  ['note_contabile', {}],
  ['note_contabile', { cont: busyAccount }],
  ['note_contabile', { sumar: false }],
  ['note_contabile', { sumar: false, cont: busyAccount }],
  ['note_contabile', { sumar: false, cont: '4', de_la: '2025-03-10' }],
  ['fisa_cont', { cont: busyAccount }],
  ['fisa_cont', { cont: '4' }],
  ['vechime_creante', { tip: 'clienti' }],
  ['vechime_creante', { tip: 'furnizori' }],
  ['reconciliere_spv_saft', { luna: '2025-03' }],
  ['reconciliere_spv_saft', { luna: '2025-03', directie: 'emisa' }],
  ['reconciliere_spv_saft', { luna: '2025-03', directie: 'primita' }],
  ['tva_sumar', {}],
  ['plati_incasari', {}],
  ['sumar_firma', {}],
];

/** Milliseconds until the slowest tool answers, and that others wait meanwhile; the first call counts. */
export async function measureTools(
  userId: number,
  importId: number,
): Promise<{ tools: number; toolHold: number }> {
  await storeTrade(userId, importId);
  const [ofClient, ofServer] = InMemoryTransport.createLinkedPair();
  // The server connects first, because the client's `connect` sends the opening request of the
  // protocol and waits for its reply.
  await buildServer({ userId, scope: null }).connect(ofServer);
  const client = new Client({ name: 'bench', version: '1' });
  await client.connect(ofClient);
  let tools = 0;
  const toolHold = await longestHoldDuring(async () => {
    for (const [name, input] of calls) {
      const start = performance.now();
      // `lista_firme` is asked without a firm; the other tools are told which one they are to look
      // at.
      const ofFirm = name === 'lista_firme' ? {} : { cui: companyCode };
      const { isError, content } = await client.callTool({ name, arguments: { ...ofFirm, ...input } });
      // A failed tool answers with `isError` and doesn't reject, so without this check a quick
      // failure would count as a fast answer.
      if (isError) throw new Error(`${name}: ${JSON.stringify(content)}`);
      const time = performance.now() - start;
      // Names the slow call and goes on, so that one run shows all that are too slow.
      if (time > 1000) console.error(`${name} ${JSON.stringify(input)}: ${Math.round(time)} ms`);
      tools = Math.max(tools, time);
    }
  });
  await client.close();
  return { tools, toolHold };
}

/** What the large import lacks: its month, sales, what partners owe and where they are, and the month's e-invoices. */
async function storeTrade(userId: number, importId: number): Promise<void> {
  const db = getDatabase();
  // The invoices and e-invoices stored below are all dated in March 2025, so the import gets that
  // month as its period.
  await db.run(
    `UPDATE imports SET status = 'verified', period_start = 3, period_start_year = 2025, period_end = 3,
       period_end_year = 2025 WHERE id = ?`,
    [importId],
  );
  for (const [partner, side] of [
    ['customer', 'debit'],
    ['supplier', 'credit'],
  ] as const) {
    // Customer C17 gets 10000017, which is also the `partner_cif` of partner 17 on the e-invoices
    // below. This needs partner ids of one letter and a number.
    await db.run(
      `UPDATE ${partner}s SET closing_${side}_balance = 90000, address_country = CASE id % 20 WHEN 0 THEN 'DE' ELSE 'RO' END,
         tax_registration_number = SUBSTR(${partner}_id, 2) + 10000000 WHERE import_id = ?`,
      [importId],
    );
  }
  const numbers = Array.from({ length: 60_000 }, (_, n) => n);
  await db.bulkInsert(
    'sales_invoices',
    ['import_id', 'invoice_no', 'customer_id', 'invoice_date'],
    numbers.map((n) => [importId, `V${n}`, `C${n % 3000}`, day(n)]),
  );
  // The order matters: the row at place n is taken for invoice V{n} below. That holds while these
  // are the only sales invoices of the import.
  const invoices = await db.all<{ id: number }>(
    'SELECT id FROM sales_invoices WHERE import_id = ? ORDER BY id',
    [importId],
  );
  // Three lines of 100 with 21 of tax make 300 and 63, the same as on the issued e-invoice of that
  // number.
  await db.bulkInsert(
    'sales_invoice_lines',
    [
      'import_id',
      'invoice_id',
      'invoice_no',
      'account_id',
      'description',
      'amount',
      'tax_amount',
      'tax_code',
    ],
    invoices.flatMap(({ id }, n) =>
      [1, 2, 3].map((line) => [
        importId,
        id,
        `V${n}`,
        '707',
        `Marfa ${(n * line) % 2000}`,
        100,
        21,
        '310309',
      ]),
    ),
  );
  // The 25,000 issued ones repeat the partner and date of the first sales invoices, while the
  // numbers of the received ones start again after 5,000. For n = 5001 these are 'V 5001' of
  // partner 2001 and 'FV-1' of partner 501.
  await db.bulkInsert(
    'efactura_invoices',
    // prettier-ignore
    ['user_id', 'cif', 'anaf_id', 'directie', 'data_mesaj', 'invoice_number', 'issue_date', 'partner_cif',
      'partner_name', 'currency', 'total_fara_tva', 'total_tva', 'total'],
    numbers.slice(0, 25_000).flatMap((n) =>
      (['emisa', 'primita'] as const).map((directie) => {
        // One side writes a series where the other has the number alone.
        const [number, partner, net] =
          directie === 'emisa'
            ? [`V ${n}`, n % 3000, 300]
            : [`${n % 2 ? 'FV-' : ''}${n % 5000}`, n % 900, 200];
        // Both directions run through the same n, so the direction is part of `anaf_id` to keep it
        // distinct: 'emisa7' and 'primita7'.
        const about = [userId, companyCode, `${directie}${n}`, directie, '202503311000', number, day(n)];
        return [
          ...about,
          String(10_000_000 + partner),
          `Firma ${partner} SRL`,
          'RON',
          net,
          net * 0.21,
          net * 1.21,
        ];
      }),
    ),
  );
  // Its documents were read before it had these.
  await db.run('UPDATE imports SET document_sums = NULL WHERE id = ?', [importId]);
  await ensureDocumentSums(importId);
}

/**
 * 13 and 31 have no common divisor, so 31 numbers in a row meet each day of March once: 5 gives 65
 * % 31 = 3, so 2025-03-04.
 */
const day = (n: number) => `2025-03-${String(1 + ((n * 13) % 31)).padStart(2, '0')}`;
