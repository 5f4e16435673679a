/*
 * Fills the table of yearly statements, adds one company with a statement and an import of its
 * own, and then requests that company's valuation as a PDF three times. The rows go straight into
 * the database before the first request, so storing them isn't part of the figure.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { getDatabase, type Value } from '../server/config/database.ts';
import { companyCode } from '../test/fixtures/auditFile.ts';
import type { User } from './questions.ts';

const year = 2024;

/**
 * Milliseconds that a browser waits for the valuation of a company among a million that filed statements for a year,
 * the longest of three requests. Every twentieth has its activity.
 */
export async function measureValuation(base: string, owner: User, companies = 1_000_000): Promise<number> {
  const db = getDatabase();
  const columns = ['cui', 'an', 'tip', 'caen', 'cifra_afaceri', 'profit_net', 'active_total', 'capitaluri'];
  for (let first = 0; first < companies; first += 10_000) {
    // The last batch may be shorter: 25,000 companies make batches of 10,000, 10,000 and 5,000.
    const rows = Array.from({ length: Math.min(10_000, companies - first) }, (_, place): Value[] => {
      const number = first + place;
      const turnover = 2000 + ((number * 7919) % 9_000_000);
      // Profit lies between -10 and 19.9 percent of the turnover. Number 7 has 57,433 and 11.7
      // percent, so 6,720.
      const profit = Math.round(turnover * (((number * 31) % 300) / 1000 - 0.1));
      const activity = number % 20 === 0 ? 4711 : 111 + ((number * 13) % 9500);
      return [1_000_000 + number, year, 'comercial', activity, turnover, profit, turnover, profit];
    });
    await db.bulkInsert('sf_situatii', columns, rows);
  }
  const cui = companyCode(8_000_003);
  // The same code goes into the import below, which ties this statement to the company that is
  // valued; activity 4711 is the one it shares with every twentieth row.
  await db.bulkInsert('sf_situatii', columns, [
    [Number(cui), year, 'comercial', 4711, 3_000_000, 200_000, 900_000, 400_000],
  ]);
  const { lastInsertRowid: importId } = await db.run(
    `INSERT INTO imports (user_id, filename, cui, company_name, data_import, status, total_accounts, period_start,
       period_start_year, period_end, period_end_year)
     VALUES (?, 'f.xml', ?, 'Exemplu de Evaluat SRL', '2026-01-10T08:00:00.000Z', 'verified', 1, 12, 2025, 12, 2025)`,
    [owner.id, cui],
  );
  await db.run(
    "INSERT INTO conturi (import_id, account_id, closing_credit_balance) VALUES (?, '1012', 500000)",
    [importId],
  );
  let longest = 0;
  for (let request = 0; request < 3; request += 1) {
    // A connection that was idle for too long ends now, and not under the request.
    await wait(20);
    const start = performance.now();
    const reply = await fetch(`${base}/api/imports/${importId}/evaluare/pdf`, {
      headers: { Authorization: `Bearer ${owner.token}` },
    });
    await reply.arrayBuffer();
    if (!reply.ok) throw new Error(`Evaluarea: ${reply.status}`);
    // The slowest request counts, so a first one that takes longer isn't averaged away.
    longest = Math.max(longest, Math.round(performance.now() - start));
  }
  return longest;
}
