import { lookup } from 'node:dns/promises';
import { BlockList } from 'node:net';

/**
 * The address of a host that a user has named. Fails for this computer and its network: whoever may try
 * hosts there learns what runs on them, and speaks to services that trust their neighbours.
 */
export async function outsideAddress(host: string): Promise<string> {
  const { address, family } = await lookup(host, { verbatim: false });
  if (ownNetwork.check(address, family === 6 ? 'ipv6' : 'ipv4')) {
    throw new Error(`${host} se află în rețeaua internă a serviciului`);
  }
  return address;
}

const ownNetwork = new BlockList();
for (const [address, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
] as const) {
  ownNetwork.addSubnet(address, prefix);
}
for (const [address, prefix] of [
  ['::', 127],
  ['fc00::', 7],
  ['fe80::', 10],
] as const) {
  ownNetwork.addSubnet(address, prefix, 'ipv6');
}
