/*
 * Runs the widget counter against a migrated database and looks at the rows it leaves. The counter
 * returns before its work is done, so the tests poll the table instead of awaiting the call. Each
 * test starts with an empty table.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { migrate } from '../../migrate/index.ts';
import { recordWidgetEvent } from './widgetTracker.ts';

const stored = () => getDatabase().all('SELECT * FROM widget_installs ORDER BY id');

beforeAll(migrate);

beforeEach(async () => {
  await getDatabase().run('DELETE FROM widget_installs');
});

test('counts loads and searches of each embedding site', async () => {
  const page = 'https://WWW.Cabinet-Popa.ro:8443/contact?de=la';
  recordWidgetEvent({ headers: { referer: page } });
  // The row has to exist before the next events, so that the search below updates it instead of
  // meeting an empty table.
  await expect.poll(stored).toHaveLength(1);
  const [first] = await stored();
  expect(first).toMatchObject({ domain: 'www.cabinet-popa.ro', hits: 1, searches: 0, last_url: page });
  expect(first?.first_seen).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/);

  // At 628 characters it is longer than the 500 that are kept.
  const longAddress = `https://www.cabinet-popa.ro/${'a'.repeat(600)}`;
  // The referer goes before the origin, so this search counts for the first site and alt.ro gets
  // only the next one.
  recordWidgetEvent({ headers: { referer: longAddress, origin: 'https://alt.ro' } }, 'search');
  recordWidgetEvent({ headers: { origin: 'https://alt.ro' } }, 'search');
  await expect.poll(stored).toMatchObject([
    { domain: 'www.cabinet-popa.ro', hits: 1, searches: 1, last_url: longAddress.slice(0, 500) },
    { domain: 'alt.ro', hits: 0, searches: 1 },
  ]);
});

test('takes no more new sites a day than there can be', async () => {
  const now = new Date().toISOString().slice(0, 19).replace('T', ' ');
  const sites = Array.from({ length: 100 }, (_, i) => [`${i}.ro`, now, now]);
  await getDatabase().bulkInsert('widget_installs', ['domain', 'first_seen', 'last_seen'], sites);
  // Only a site not yet in the table reaches this query, so the first call recorded is that of
  // inventat.ro; 7.ro is done after its update. Its hits end at 2 after one load, as the column
  // starts at 1 when the insert leaves it out.
  const counting = vi.spyOn(getDatabase(), 'get');
  recordWidgetEvent({ headers: { referer: 'https://inventat.ro/' } });
  recordWidgetEvent({ headers: { referer: 'https://7.ro/' } });
  await expect.poll(stored).toContainEqual(expect.objectContaining({ domain: '7.ro', hits: 2 }));
  // The other one is settled too before the next test begins.
  await expect.poll(() => counting.mock.settledResults[0]?.type).toBe('fulfilled');
  counting.mockRestore();
  expect(await stored()).toHaveLength(100);
});

test('counts nothing without a foreign site behind the request', async () => {
  settings.publicBaseUrl = 'https://corvanta.test';
  for (const referer of [
    undefined,
    'fără adresă',
    'http://localhost:3000/widget-instalare',
    'http://127.0.0.1/',
    'https://corvanta.test/',
    'https://www.corvanta.test/',
    'https://app.corvanta.test/',
  ]) {
    recordWidgetEvent({ headers: { referer } });
  }
  // Marks the end: once this site has its row, it must be the only one, so none of the addresses
  // above was counted.
  recordWidgetEvent({ headers: { referer: 'https://martor.ro/' } });
  await expect.poll(stored).toHaveLength(1);
  expect(await stored()).toMatchObject([{ domain: 'martor.ro' }]);
});
