/*
 * Fills the e-invoice tables directly, in one bulk insert of rows computed from their index, so
 * that the same arguments give the same archive on every run.
 */
import type { Database } from '../server/config/database.ts';

/** An archive of that many e-invoices of one company, half of them sent, over two years. */
export async function storeEInvoices(
  db: Database,
  userId: number,
  cif: string,
  count = 50_000,
): Promise<void> {
  await db.run('INSERT INTO efactura_firms (user_id, cif, denumire) VALUES (?, ?, ?)', [
    userId,
    cif,
    'Exemplu Mare SRL',
  ]);
  const start = Date.parse('2024-01-01T08:00:00Z');
  await db.bulkInsert(
    'efactura_invoices',
    [
      ...[
        'user_id',
        'cif',
        'anaf_id',
        'id_solicitare',
        'directie',
        'data_mesaj',
        'invoice_number',
        'issue_date',
      ],
      ...[
        'partner_cif',
        'partner_name',
        'currency',
        'total_fara_tva',
        'total_tva',
        'total',
        'detalii',
        'file_path',
      ],
    ],
    Array.from({ length: count }, (_, n) => {
      // Invoices lie evenly over 730 days: with 50,000 of them, about 21 minutes apart. Times and
      // the ten-digit ids ascend together with n, so the highest id is also the latest message;
      // the first data_mesaj is 202401010800.
      const time = new Date(start + n * (730 / count) * 86_400_000).toISOString();
      const id = String(4_000_000_000 + n);
      return [
        ...[userId, cif, id, `5${id}`, n % 2 ? 'primita' : 'emisa', time.slice(0, 16).replace(/\D/g, '')],
        ...[`F ${n}`, time.slice(0, 10), String(10_000_000 + (n % 900)), `Partenerul ${n % 900} SRL`, 'RON'],
        ...[100, 21, 121, `Factura cu id_incarcare=5${id} emisa de cif_emitent=1`, `${userId}_${id}.zip`],
      ];
    }),
  );
}
