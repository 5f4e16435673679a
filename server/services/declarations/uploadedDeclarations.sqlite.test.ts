/*
 * Measures how many partner checks run at once when three declarations of one user are verified
 * together. The D394 check is replaced by a counter, so no registry is asked.
 */
import { beforeAll, expect, it, vi } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { verifyDeclaration } from './uploadedDeclarations.ts';

let [checking, most] = [0, 0];
vi.mock(import('./d394Verify.ts'), () => ({
  async verifyD394() {
    checking += 1;
    most = Math.max(most, checking);
    // Gives way while still counted; otherwise each check would end before the next one began, and
    // the peak would stay at 1.
    await turnOfEventLoop();
    checking -= 1;
    return [];
  },
}));

beforeAll(migrate);

it.each([
  ['short lists of partners side by side', 100, 3],
  ['long ones, which take much memory, one after the other', 300_000, 1],
])('checks %s', async (_case, partners, together) => {
  const db = getDatabase();
  const userId = await createUser(db);
  const ids = [];
  for (let i = 0; i < 3; i += 1) {
    const { lastInsertRowid } = await db.run(
      `INSERT INTO d394_imports (user_id, filename, data_import, status, cui, luna, an, tip_declaratie, total_parteneri)
       VALUES (?, 'd.xml', '', 'imported', '12345674', 3, 2025, 'D394', ?)`,
      [userId, partners],
    );
    ids.push(lastInsertRowid);
  }
  // The peak outlives a case, so the 3 of the first would spoil the second.
  most = 0;
  await Promise.all(ids.map(verifyDeclaration));
  expect(most).toBe(together);
});
