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

const local = new BlockList();
local.addSubnet('0.0.0.0', 8);
local.addSubnet('127.0.0.0', 8);
local.addSubnet('169.254.0.0', 16);
local.addSubnet('::', 127, 'ipv6');
local.addSubnet('fe80::', 10, 'ipv6');
