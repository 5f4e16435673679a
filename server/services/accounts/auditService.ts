import { addDays, startOfDay } from '../../../contract/calendar.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { readPage } from '../../base/paging.ts';
import { getDatabase, type Value } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';

/**
 * Notes what a user did, and of which firm and month. Nobody waits for it, and it never fails towards its caller.
 */
export async function logAction(
  userId: number,
  action: string,
  entityType?: string | null,
  entityId?: number | null,
  details?: string | null,
  ipAddress?: string | null,
): Promise<void> {
  try {
    const about = [details, await subjectOf(entityType, entityId)].filter(Boolean).join(' — ');
    await getDatabase().run(
      `INSERT INTO audit_log (user_id, action, entity_type, entity_id, details, ip_address)
       VALUES (?, ?, ?, ?, ?, ?)`,
      [userId, action, entityType || null, entityId || null, about || null, ipAddress || null],
    );
  } catch (error) {
    console.error('[AuditLog Error]', messageOf(error));
  }
}

const subjects: Partial<Record<string, string>> = {
  import: 'SELECT company_name AS firm, perioada AS period FROM imports WHERE id = ?',
  d394_import: 'SELECT company_name AS firm, luna AS month, an AS year FROM d394_imports WHERE id = ?',
  firma: 'SELECT denumire AS firm FROM firme WHERE id = ?',
};

/** "Exemplu SRL, 3/2025". It is written down: a file that comes again replaces the one that an entry is about. */
async function subjectOf(entityType?: string | null, entityId?: number | null): Promise<string> {
  const query = subjects[entityType ?? ''];
  if (!query || !entityId) return '';
  const row = await getDatabase().get<Partial<Record<'firm' | 'period', string | null>> & Month>(query, [
    entityId,
  ]);
  const period = row?.month
    ? `${row.month}/${row.year}`
    : [...new Set(row?.period?.split(' - '))].join(' – ');
  return [decodeXmlReferences(row?.firm ?? ''), period].filter(Boolean).join(', ');
}
type Month = Partial<Record<'month' | 'year', number | null>>;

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
