import { addDays, startOfDay } from '../../../contract/calendar.ts';
import { readPage } from '../../base/paging.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';

/** Notes what a user did. Nobody waits for it, and it never fails towards its caller. */
export async function logAction(
  userId: number,
  action: string,
  entityType?: string | null,
  entityId?: number | null,
  details?: string | null,
  ipAddress?: string | null,
): Promise<void> {
  try {
    await getDatabase().run(
      `INSERT INTO audit_log (user_id, action, entity_type, entity_id, details, ip_address)
       VALUES (?, ?, ?, ?, ?, ?)`,
      [userId, action, entityType || null, entityId || null, details || null, ipAddress || null],
    );
  } catch (error) {
    console.error('[AuditLog Error]', messageOf(error));
  }
}

export interface AuditEntry {
  id: number;
  user_id: number;
  action: string;
  entity_type: string | null;
  entity_id: number | null;
  details: string | null;
  ip_address: string | null;
  created_at: string;
}

export interface AuditFilters {
  action?: string;
  /** Romanian days, year-month-day, both included. */
  startDate?: string;
  endDate?: string;
  page?: number;
  limit?: number;
}

/** One page of a user's entries, the newest first. */
export function getAuditLog(userId: number, filters: AuditFilters = {}) {
  const { action, startDate, endDate, page = 1, limit = 50 } = filters;
  const conditions = ['user_id = ?'];
  const values: Value[] = [userId];
  const keep = (condition: string, ...more: string[]) => {
    conditions.push(condition);
    values.push(...more);
  };
  // A file that came with others is an upload like any other.
  if (action) keep('action IN (?, ?)', action, `${action}_multi`);
  if (startDate) keep('created_at >= ?', databaseTime(startOfDay(startDate)));
  if (endDate) keep('created_at < ?', databaseTime(startOfDay(addDays(endDate, 1))));
  return readPage<AuditEntry>(
    { page, limit },
    { from: `audit_log WHERE ${conditions.join(' AND ')}`, values, order: 'created_at DESC, id DESC' },
  );
}
