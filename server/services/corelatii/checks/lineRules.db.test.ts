/*
 * Puts more rules to the journal than the bits of one number can hold, and expects the findings of
 * the right rules in their order.
 */
import { beforeAll, expect, test } from 'vitest';
import { auditFile } from '../../../../test/fixtures/auditFile.ts';
import { rowsOf } from '../../../../test/fixtures/checkResults.ts';
import { migrate } from '../../../migrate/index.ts';
import { applyRules, type LineRule } from './lineRules.ts';

beforeAll(migrate);

test('every rule is asked, however many there are', async () => {
  const codes = Array.from({ length: 70 }, (_, i) => `R-${i}`);
  // At 31 conditions a column, 70 rules fill three columns. Every seventh asks for 401 and 604 at
  // once and stays silent, so a parameter bound to the wrong rule would show. `once` leaves one
  // row per rule.
  const rules = codes.map((code, i): LineRule => ({
    rule: { code, category: 'Jurnal', finds: 'Nimic' },
    journal: {
      where: "account_id = ? AND debit_amount > 0 AND account_id = '604'",
      parameters: [i % 7 === 0 ? '401' : '604'],
      once: ['account_id'],
      finding: ({ account_id }) => ({ details: account_id }),
    },
  }));
  const rows = await rowsOf({ check: (run) => applyRules(run, rules) }, auditFile());
  expect(rows.map(([code]) => code)).toEqual(codes.filter((_, i) => i % 7 !== 0));
});
