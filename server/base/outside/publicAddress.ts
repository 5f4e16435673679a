import { lookup } from 'node:dns/promises';
import { BlockList } from 'node:net';

/**
 * Where a host that a user names leads; null when that is nowhere, or this machine and its own link.
 * Connect to the address, not to the name, which may lead elsewhere the next time.
 */
export async function publicAddressOf(host: string): Promise<string | null> {
  const found = await lookup(host, { all: true, order: 'ipv4first' }).catch(() => []);
  const isLocal = found.some(({ address, family }) => local.check(address, family === 6 ? 'ipv6' : 'ipv4'));
  return isLocal ? null : (found[0]?.address ?? null);
}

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
