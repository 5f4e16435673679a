/*
 * Checks the logic behind the page frame without mounting a component: plain functions get fixed
 * inputs, and their results are compared with worked-out values. Times are passed in as `now`, so
 * results do not hang on the clock. Two tests stub the global `isDesktopShell` to see what the
 * desktop program gets. The turns test needs an effect scope of its own, since `useTurn` cleans up
 * when its scope ends.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { effectScope } from 'vue';
import type { SafeUser } from '../../../contract/account.ts';
import { withBrowserStorage } from '../../../test/setup/browserStorage.ts';
import { whatsNewEntries } from '../content/whatsNew.ts';
import { markSeen, unseenQueue } from './announcements.ts';
import { breadcrumbTrail } from './breadcrumbs.ts';
import { renderChangelogMarkdown } from './changelog.ts';
import { currentImportId, periodText } from '../parts/import/currentImport.ts';
import { folderCheckText } from './folderCheck.ts';
import { sideMenu } from './menu.ts';
import { notificationAge } from './notifications.ts';
import { newsCardPlace, tourCardPlace } from './spotlight.ts';
import { useTurn } from './turns.ts';
import { isUpdateShown, noUpdate, releaseNoteLines, updateEvents, type UpdateState } from './updates.ts';

withBrowserStorage();
// Without this the stub from the menu test would last into the announcements test, which first
// counts four entries as a browser sees them.
afterEach(() => vi.unstubAllGlobals());

it('takes an id from the address only where it is an import', () => {
  expect(currentImportId('/import/42/balanta', '42', '7')).toBe('42');
  // This address has an `id` too, but a firm's, so the import opened last wins.
  expect(currentImportId('/firme/42', '42', '7')).toBe('7');
  expect(currentImportId('/firme/42', '42', '')).toBe('');
  expect([periodText('1/2025 - 3/2025'), periodText('/ - /'), periodText(null)]).toEqual([
    '1/2025 – 3/2025',
    '',
    '',
  ]);
});

it('leaves out of the menu what the desktop program lacks', () => {
  // A function, because the menu is filtered at the time of the call and must be built again after
  // the stub.
  const settings = () =>
    sideMenu(false)
      .find(({ title }) => title === 'Configurare')
      ?.entries.map(({ route }) => route);
  expect(settings()).toEqual(['Setari', 'ApiIntegrare', 'AuditLog']);
  vi.stubGlobal('isDesktopShell', true);
  expect(settings()).toEqual(['Setari', 'AuditLog']);
});

it.each([
  ['Balanta', { id: '42' }, ['Acasă /', 'Import /import/42', 'Balanță /import/42/balanta']],
  [
    'PartenerDetalii',
    { cui: '230' },
    ['Acasă /', 'Monitorizare Parteneri /monitorizare', 'Partener 230 /partener/230'],
  ],
  ['AdminOnrc', {}, ['Administrare /admin', 'Admin ONRC /admin/onrc']],
  ['Dashboard', {}, ['Acasă /']],
  ['PortofoliuClienti', {}, []],
])('knows the way to %s', (name, params, trail) => {
  // Label and address are joined into one string, which keeps the table above readable.
  expect(breadcrumbTrail({ name, params }).map(({ label, to }) => `${label} ${to}`)).toEqual(trail);
});

it('keeps the cards of tour and news inside the window', () => {
  const window = { width: 1000, height: 700 };
  const box = { left: 900, top: 650, width: 80, height: 30 };
  // To the right the card would start at 900 + 80 + 18 = 998; the window allows 1000 - 430 - 16 =
  // 554. The top drops from 650 to 700 - 420 - 16 = 264.
  expect(tourCardPlace(box, 'right', 420, window)).toEqual({ left: 554, top: 264, width: 430 });
  expect(tourCardPlace(box, 'left', 420, window)).toEqual({ left: 452, top: 264, width: 430 });
  // A narrow window shrinks the card to 390 - 2 * 16 = 358, which leaves 16 as the only possible
  // left edge.
  expect(tourCardPlace(box, 'bottom', 420, { width: 390, height: 700 })).toEqual({
    left: 16,
    top: 264,
    width: 358,
  });
  // Left is held at 1000 - 380 - 12 = 608, top at 700 - 340 = 360.
  expect(newsCardPlace(box, window)).toEqual({ left: 608, top: 360, width: 380 });
});

const user = { id: 1, created_at: '2025-01-01 00:00:00' } as SafeUser;
const ids = (entries: { id: string }[]) => entries.map((entry) => entry.id);

it('announces what is new to this user, and nothing to a new account', () => {
  const now = new Date('2026-07-12T00:00:00Z').getTime();
  expect(unseenQueue(user, now)).toHaveLength(4);
  markSeen(user, whatsNewEntries.slice(0, 2));
  expect(ids(unseenQueue(user, now))).toEqual(ids(whatsNewEntries.slice(2)));

  const newcomer = { ...user, id: 2, created_at: '2026-07-10 00:00:00' };
  expect(unseenQueue(newcomer, now)).toEqual([]);
  // Thirty days later there is still nothing, so the silence is no mere grace period for new
  // accounts.
  expect(unseenQueue(newcomer, now + 30 * 86_400_000)).toEqual([]);

  vi.stubGlobal('isDesktopShell', true);
  // A fresh id, so that what user 1 has already seen does not lower the count.
  expect(unseenQueue({ ...user, id: 3 }, now)).toHaveLength(3);
});

it('reads notification times without a zone as UTC', () => {
  // Half a minute, 59 minutes and 25 hours before this moment. Read as local time at UTC+3, the
  // first would give "3h".
  const now = new Date('2025-06-10T12:00:00Z').getTime();
  const ages = ['2025-06-10 11:59:30', '2025-06-10T11:01:00.000Z', '2025-06-09 11:00:00', null];
  expect(ages.map((createdAt) => notificationAge(createdAt, now))).toEqual(['Acum', '59m', '1z', '']);
});

it('tells of a folder run only when it did something', () => {
  const texts = [
    { processedCount: 2, pendingCount: 1, errorCount: 0 },
    { processedCount: 0, pendingCount: 0, errorCount: 2 },
    { processedCount: 1, errorCount: 1 },
    { processedCount: 0, pendingCount: 3, errorCount: 0 },
    { skipped: true, processedCount: 2 },
  ].map(folderCheckText);
  // A zero count of checked files is still written out beside errors, while zero pending is
  // dropped. Pending files alone are no news.
  expect(texts).toEqual([
    '2 declarații verificate, 1 în așteptare',
    '0 declarații verificate, 2 erori',
    '1 declarație verificată, 1 eroare',
    '',
    '',
  ]);
});

it('shows the update dialog when there is news, and lets a download finish', () => {
  const away = (state: UpdateState) => ({ ...state, dismissed: true });
  const available = updateEvents.available(noUpdate, { version: '2.0.0', releaseNotes: '' });
  const downloading = updateEvents.progress(away(available), { percent: 41.6 });
  const states = [
    noUpdate,
    available,
    away(available),
    updateEvents.error(away(available)),
    downloading,
    updateEvents.downloaded(downloading, { version: '2.0.0' }),
    updateEvents.error(noUpdate),
  ];
  // A failure after the dialog was put away stays hidden, but a download shows despite
  // `dismissed`, and its completion clears that flag.
  expect(states.map(isUpdateShown)).toEqual([false, true, false, false, true, true, true]);
  expect(downloading.percent).toBe(42);
  expect(releaseNoteLines('## Nou\n\n  - **Balanță**\r\n* două')).toEqual(['Balanță', 'două']);
});

it('renders the light markup of the changelog', () => {
  expect(renderChangelogMarkdown('## 1.9\n- **Balanță** — coloane `noi`\n- alta\n\n\n---')).toBe(
    '<h3>1.9</h3>\n<ul><li><strong>Balanță</strong> — coloane <code>noi</code></li>\n<li>alta</li></ul><br><br><hr>',
  );
});

it('shows one window at a time, and none in place of a question that is being answered', () => {
  const scope = effectScope();
  const [news, invitation, firstSync] = scope.run(() => [
    useTurn('news'),
    useTurn('invitation'),
    useTurn('firstSync'),
  ])!;
  // The index of the window on view, or -1 for none.
  const shown = () => [news, invitation, firstSync].map((one) => one!.shown.value).indexOf(true);
  const seen = [shown()];
  for (const [turn, wanted] of [
    [news, true],
    [firstSync, true],
    [invitation, true],
    [firstSync, false],
    [invitation, false],
  ] as const) {
    turn!.wanted.value = wanted;
    // Must be read after every change: the current turn is computed lazily from its previous
    // value, so a skipped reading would forget which question was open.
    seen.push(shown());
  }
  // `firstSync` displaces the news, then keeps its place although the more urgent `invitation`
  // arrives; that one follows once `firstSync` is done, and the news returns last.
  expect(seen).toEqual([-1, 0, 2, 2, 1, 0]);
  scope.stop();
  // A late wish from a scope that has ended must not take a turn, or it would block the others
  // with nothing to show.
  firstSync!.wanted.value = true;
  expect([news, firstSync].map((one) => one!.wanted.value)).toEqual([false, false]);
});
