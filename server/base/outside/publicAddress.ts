import { lookup, Resolver } from 'node:dns/promises';
import { BlockList, isIP } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { settings } from '../../config/settings.ts';
import { placesFor } from '../work/placesFor.ts';

/**
 * Where a host that a user names leads; null when that is nowhere, or this machine and its own link.
 * Connect to the address, not to the name, which may lead elsewhere the next time.
 */
export async function publicAddressOf(host: string): Promise<string | null> {
  const found = isIP(host) ? [host] : await addressesOf(host);
  const isLocal = found.some((address) => local.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4'));
  return isLocal ? null : (found[0] ?? null);
}

async function addressesOf(host: string): Promise<string[]> {
  const resolver = new Resolver({ timeout: 2000, tries: 1 });
  const answers = await Promise.allSettled([resolver.resolve4(host), resolver.resolve6(host)]);
  const found = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []));
  return found.length > 0 ? found : lookedUp(host);
}

/**
 * As the system finds names, also those of its own network. All services' names share two threads for that, and a
 * silent name server may keep one for half a minute: users' names take one of them at most, and nobody waits so long.
 */
function lookedUp(host: string): Promise<string[]> {
  const patience = 5000 * settings.outside.timeScale;
  const looking = lookups.use(
    async () => (await lookup(host, { all: true, order: 'ipv4first' })).map(({ address }) => address),
    { gone: AbortSignal.timeout(patience) },
  );
  return Promise.race([looking.catch(() => []), delay(patience, [], { ref: false })]);
}

const lookups = placesFor(1);

/** Whether a host is this computer or stands in a network of its own, which nobody outside can listen to. */
export async function isNearby(host: string): Promise<boolean> {
  const found = await lookup(host, { all: true }).catch(() => []);
  const isInside = ({ address, family }: (typeof found)[number]) =>
    [local, networks].some((list) => list.check(address, family === 6 ? 'ipv6' : 'ipv4'));
  return found.length > 0 && found.every(isInside);
}

const local = new BlockList();
local.addSubnet('0.0.0.0', 8);
local.addSubnet('127.0.0.0', 8);
local.addSubnet('169.254.0.0', 16);
local.addSubnet('::', 127, 'ipv6');
local.addSubnet('fe80::', 10, 'ipv6');

const networks = new BlockList();
networks.addSubnet('10.0.0.0', 8);
networks.addSubnet('172.16.0.0', 12);
networks.addSubnet('192.168.0.0', 16);
networks.addSubnet('fc00::', 7, 'ipv6');
