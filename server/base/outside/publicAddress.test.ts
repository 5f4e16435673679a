import { expect, it, vi } from 'vitest';
import { isNearby, publicAddressOf } from './publicAddress.ts';

/** The system's look-ups of names that no name server answers for, none of which ever ends. */
const endless: string[] = [];
vi.mock('node:dns/promises', async (original) => {
  const dns = await original<typeof import('node:dns/promises')>();
  const known: Record<string, string[]> = {
    'mail.exemplu.ro': ['203.0.113.5'],
    'aici.exemplu.ro': ['127.0.0.1'],
  };
  return {
    ...dns,
    lookup: (host: string, options: object) =>
      host.endsWith('.tacut') ? new Promise(() => endless.push(host)) : dns.lookup(host, options),
    Resolver: class {
      resolve4 = (host: string) => known[host] ?? Promise.reject(new Error('ENOTFOUND'));
      resolve6 = () => Promise.reject(new Error('ENODATA'));
    },
  };
});

it.each([
  ['localhost', true],
  ['10.1.2.3', true],
  ['172.31.0.1', true],
  ['192.168.1.9', true],
  ['fd00::1', true],
  ['::ffff:192.168.1.9', true],
  ['172.32.0.1', false],
  ['203.0.113.5', false],
  ['2001:db8::1', false],
  ['nu-exista.invalid', false],
])('%s stands nearby: %s', async (host, nearby) => {
  expect(await isNearby(host)).toBe(nearby);
});

it('lets one name at a time be looked up as the system does it, which may take a thread for long', async () => {
  expect(await publicAddressOf('localhost')).toBeNull();
  const silent = Array.from({ length: 20 }, (_, i) => publicAddressOf(`mail${i}.tacut`));
  // What needs no look-up waits for none.
  expect(
    await Promise.all(['198.51.100.7', 'mail.exemplu.ro', 'aici.exemplu.ro', '::1'].map(publicAddressOf)),
  ).toEqual(['198.51.100.7', '203.0.113.5', null, null]);
  expect(new Set(await Promise.all(silent))).toEqual(new Set([null]));
  expect(endless).toEqual(['mail0.tacut']);
});
