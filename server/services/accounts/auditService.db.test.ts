/*
 * Checks the audit log against a real, migrated database: what one entry stores, that a failed
 * write stays inside logAction, and how entries are filtered by day and action and then paged. The
 * tests share one user and one table, so the first empties the table for the second.
 */
import { beforeAll, expect, it, vi } from 'vitest';
import { createUser } from '../../../test/fixtures/importFixture.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { getAuditLog, logAction } from './auditService.ts';

const db = getDatabase();
let userId: number;

beforeAll(async () => {
  await migrate();
  userId = await createUser(db);
});

it('notes an action, with null for what is empty, and never fails its caller', async () => {
  const failure = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // The id 0, the empty details and the missing address should all be stored as null.
  await logAction(userId, 'export_zip', 'import', 0, '', undefined);
  // No user has this id; the write fails, is logged once and leaves no row, yet the call resolves.
  await logAction(-1, 'of nobody');
  expect(failure).toHaveBeenCalledExactlyOnceWith('[AuditLog Error]', expect.any(String));
  expect(await db.all('SELECT * FROM audit_log')).toEqual([
    {
      id: expect.any(Number),
      user_id: userId,
      action: 'export_zip',
      entity_type: 'import',
      entity_id: null,
      details: null,
      ip_address: null,
      created_at: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/),
    },
  ]);
  // The totals below count every entry of this user, so none may remain from this test.
  await db.exec('DELETE FROM audit_log');
});

it('pages the entries of whole days, the newest first', async () => {
  // May begins and ends at 21:00 by UTC.
  const times = ['2024-04-30 20:59:59', '2024-04-30 21:00:00', '2024-05-31 20:59:59', '2024-05-31 21:00:00'];
  // Only the second entry is an upload, under the `_multi` name, so that the filter on
  // `upload_saft` below has to find it.
  await db.bulkInsert(
    'audit_log',
    ['user_id', 'action', 'created_at'],
    times.map((time, i) => [userId, i === 1 ? 'upload_saft_multi' : 'edit_firma', time]),
  );
  const may = { startDate: '2024-05-01', endDate: '2024-05-31' };
  const timesOf = async (filters: Parameters<typeof getAuditLog>[1]) => {
    const { rows, ...counts } = await getAuditLog(userId, filters);
    return { times: rows.map((row) => row.created_at), ...counts };
  };
  // The first time lies one second before May and the last exactly on its excluded end, so two of
  // the four remain.
  expect(await timesOf(may)).toEqual({
    times: [times[2], times[1]],
    total: 2,
    page: 1,
    limit: 50,
    totalPages: 1,
  });
  expect(await timesOf({ ...may, action: 'upload_saft' })).toMatchObject({ times: [times[1]] });
  // Newest first, three entries fill page one and the oldest is left for page two: 4 entries by 3
  // make 2 pages.
  expect(await timesOf({ page: 2, limit: 3 })).toMatchObject({ times: [times[0]], total: 4, totalPages: 2 });
  // A page past the end has no rows but still tells the true totals.
  expect(await timesOf({ page: 9 })).toMatchObject({ times: [], total: 4, totalPages: 1 });
  expect(await getAuditLog(await createUser(db))).toMatchObject({ rows: [], total: 0, totalPages: 0 });
});
