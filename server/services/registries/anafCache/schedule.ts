/*
 * Stores in the table setari whether the nightly synchronisation is on and between which hours it
 * runs, and reckons with that window. Values are kept as text, and an hour passes the same check
 * when read and when written, so a bad one becomes the default, 21 or 6. The window functions take
 * the moment from their caller and compare local hours.
 */
import type { AnafMirrorSettings } from '../../../../contract/tradeRegisterAdmin.ts';
import { getDatabase } from '../../../config/database.ts';

const keys = {
  enabled: ['anaf_sync_enabled', 'Sincronizare ANAF activă (oglindă fallback)'],
  startHour: ['anaf_sync_start_hour', 'Oră început sincronizare ANAF (0-23)'],
  endHour: ['anaf_sync_end_hour', 'Oră sfârșit sincronizare ANAF (0-23)'],
} as const;

export async function getSyncSettings(): Promise<AnafMirrorSettings> {
  const rows = await getDatabase().all<{ key: string; value: string | null }>(
    "SELECT `key`, value FROM setari WHERE `key` IN ('anaf_sync_enabled', 'anaf_sync_start_hour', 'anaf_sync_end_hour')",
  );
  const stored = (name: keyof typeof keys) => rows.find(({ key }) => key === keys[name][0])?.value;
  return {
    enabled: stored('enabled') === '1',
    startHour: hourOf(stored('startHour'), 21),
    endHour: hourOf(stored('endHour'), 6),
  };
}

/** Changes only what is given. */
export async function setSyncSettings(partial: Partial<AnafMirrorSettings>): Promise<AnafMirrorSettings> {
  const { enabled, startHour, endHour } = partial;
  const values = {
    enabled: enabled === undefined ? undefined : enabled ? '1' : '0',
    startHour: startHour === undefined ? undefined : String(hourOf(startHour, 21)),
    endHour: endHour === undefined ? undefined : String(hourOf(endHour, 6)),
  };
  for (const [name, value] of Object.entries(values)) {
    if (value === undefined) continue;
    const [key, description] = keys[name as keyof typeof keys];
    const { changes } = await getDatabase().run('UPDATE setari SET value = ? WHERE `key` = ?', [value, key]);
    // The description is written only with a new row; an update leaves it as it stands.
    if (changes > 0) continue;
    await getDatabase().run('INSERT INTO setari (`key`, value, description) VALUES (?, ?, ?)', [
      key,
      value,
      description,
    ]);
  }
  return getSyncSettings();
}

/**
 * One or two digits up to 23 count: "07" gives 7, while "24", "-1" and a missing value give the
 * fallback.
 */
function hourOf(value: string | number | null | undefined, fallback: number): number {
  const text = String(value ?? '').trim();
  return /^\d{1,2}$/.test(text) && Number(text) <= 23 ? Number(text) : fallback;
}

/** A window that ends at the hour at which it begins is none. */
export function isWithinWindow(now: Date, startHour: number, endHour: number): boolean {
  const hour = now.getHours();
  // From 21 to 6 the window crosses midnight: 23 and 3 are inside, 6 is outside.
  return startHour <= endHour ? startHour <= hour && hour < endHour : startHour <= hour || hour < endHour;
}

export function minutesUntilWindowEnd(now: Date, endHour: number): number {
  const end = new Date(now);
  end.setHours(endHour, 0, 0, 0);
  // At 22:30 with the end at 6, today's 6:00 has passed, so tomorrow's counts: 450 minutes.
  if (end <= now) end.setDate(end.getDate() + 1);
  return Math.max(0, Math.round((end.getTime() - now.getTime()) / 60_000));
}
