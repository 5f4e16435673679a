import { isoFromDatabase } from './clock.ts';

/** The columns that the database keeps as date-times; texts taken from files are never touched. */
const timeColumns = new Set([
  'created_at',
  'updated_at',
  'reset_token_expires',
  'twofa_remind_after',
  'followup_day3_sent_at',
  'followup_day10_sent_at',
  'followup_day30_sent_at',
  'searched_at',
  'first_seen',
  'last_seen',
  'ts',
  'anaf_updated_at',
  'last_check',
  'onrc_last_check',
  'last_digest_sent',
  'processed_at',
  'finished_at',
  'last_login',
  'last_activity',
  'ultima',
]);

/** Uploads are stored under a UUID; in which folder of the server is nobody's business. */
const storedUpload = /^.*[\\/]([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.\w+)$/;

/** For JSON replies and events: every stored date-time as ISO text with Z, and no folder of the server. */
export function replyValue(key: string, value: unknown): unknown {
  if (key === 'file_path' && typeof value === 'string') return value.replace(storedUpload, '$1');
  return typeof value === 'string' && timeColumns.has(key) ? isoFromDatabase(value) : value;
}
