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
]);

/** Writes every stored date-time of a JSON reply as ISO text with Z. */
export function replyTimes(key: string, value: unknown): unknown {
  return typeof value === 'string' && timeColumns.has(key) ? isoFromDatabase(value) : value;
}
