/*
 * Measures how many checks `verifyDeclaration` lets run at the same time, by putting a counter in
 * place of the D394 check. Two users have three declarations each: with few partners all six
 * overlap, with 300,000 just one per user, so two.
 */
import { beforeAll, expect, it, vi } from 'vitest';
import { createUser } from '../../../../test/fixtures/importFixture.ts';
import { asCaller } from '../../../base/work/caller.ts';
import { getDatabase } from '../../../config/database.ts';
import { migrate } from '../../../migrate/index.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { verifyDeclaration } from './uploadedDeclarations.ts';

let [checking, most] = [0, 0];
vi.mock(import('./d394Verify.ts'), () => ({
  async verifyD394() {
    checking += 1;
    most = Math.max(most, checking);
    // Without this wait each check would end before another could begin, and the peak would stay
    // at 1.
    await turnOfEventLoop();
    checking -= 1;
    return { total: 0, erori: 0, avertismente: 0, ok: 0 };
  },
}));

beforeAll(migrate);

it.each([
  ['short lists of partners side by side', 100, 6],
  ['of long ones, which take hours, one of each account', 300_000, 2],
])('checks %s', async (_case, partners, together) => {
  const db = getDatabase();
  const users = [await createUser(db), await createUser(db)];
  const checks = [];
  for (const userId of [...users, ...users, ...users]) {
    const { lastInsertRowid } = await db.run(
      `INSERT INTO d394_imports (user_id, filename, data_import, status, cui, luna, an, tip_declaratie, total_parteneri)
       VALUES (?, 'd.xml', '', 'imported', '12345674', 3, 2025, 'D394', ?)`,
      [userId, partners],
    );
    checks.push(() => asCaller(userId, () => verifyDeclaration(lastInsertRowid)));
  }
  // The peak outlives a case: the 6 of the first would otherwise hide the 2 of the second.
  most = 0;
  await Promise.all(checks.map((check) => check()));
  expect(most).toBe(together);
});
