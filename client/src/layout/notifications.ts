/*
 * Gives a notification its icon and a short age, both worked out from the record alone.
 */
import type { Notification } from '../../../contract/account.ts';
import { readDateTime } from '../ui/logic/format.ts';

const icons: Partial<Record<string, string>> = {
  anaf_alert: '🚨',
  ticket_reply: '💬',
  report_saved: '⭐',
  system: 'ℹ️',
};

export function notificationIcon({ type }: Pick<Notification, 'type'>): string {
  // Types without an icon of their own get the bell.
  return icons[type] ?? '🔔';
}

/** "Acum", then whole minutes, hours and days: "59m", "3h", "2z". */
export function notificationAge(createdAt: string | null, now = Date.now()): string {
  const moment = readDateTime(createdAt);
  if (!moment) return '';
  const minutes = Math.floor((now - moment.getTime()) / 60_000);
  // A moment slightly ahead of this clock gives negative minutes and also lands here.
  if (minutes < 1) return 'Acum';
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.floor(minutes / 60);
  // Days are the largest unit: 25 hours give "1z", 400 days "400z".
  return hours < 24 ? `${hours}h` : `${Math.floor(hours / 24)}z`;
}
