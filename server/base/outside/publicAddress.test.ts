import { expect, it } from 'vitest';
import { isNearby } from './publicAddress.ts';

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
