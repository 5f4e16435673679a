/** The mirror of the tax authority's VAT payers: what it holds, how it is filled at night, and when. */
export { ensureAnafTables, getCached, hasMirror, upsertBatch } from './mirror.ts';
export { getSyncSettings, isWithinWindow, minutesUntilWindowEnd, setSyncSettings } from './schedule.ts';
export { getPendingCuis, getSyncStats, runNightlySync, syncInWindow } from './sync.ts';
