import { inDesktopShell } from '../api/desktop.ts';
import { whatsNewEntries, type Announcement } from '../content/whatsNew.ts';
import { readJson, type StoredUser } from '../stores/session.ts';
import { readDateTime } from '../ui/logic/format.ts';

/** More than these would be a chore. */
const most = 8;
const week = 7 * 86_400_000;

/** The announcements for this client: the desktop program lacks some pages. */
export function announcements(): Announcement[] {
  return whatsNewEntries.filter((entry) => !(entry.webOnly && inDesktopShell()));
}

/** What to walk through from the start: everything, seen or not. */
export function replayQueue(): Announcement[] {
  return announcements().slice(0, most);
}

/** What a user has not seen yet. To a new account nothing is news: what exists now counts as seen. */
export function unseenQueue(user: StoredUser, now = Date.now()): Announcement[] {
  const seen = seenIds(user);
  const unseen = announcements().filter((entry) => !seen.includes(entry.id));
  const createdAt = readDateTime(user.created_at)?.getTime() ?? 0;
  if (unseen.length > 0 && seen.length === 0 && now - createdAt < week) {
    markSeen(user, unseen);
    return [];
  }
  return unseen.slice(0, most);
}

export function markSeen(user: StoredUser | null, entries: Announcement[]): void {
  const ids = new Set([...seenIds(user), ...entries.map((entry) => entry.id)]);
  localStorage.setItem(seenKey(user), JSON.stringify([...ids]));
}

function seenIds(user: StoredUser | null): unknown[] {
  const stored = readJson(seenKey(user));
  return Array.isArray(stored) ? stored : [];
}

function seenKey(user: StoredUser | null): string {
  return `whatsnewSeen:${user?.id ?? 'guest'}`;
}
