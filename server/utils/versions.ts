import { createHash } from 'node:crypto';

/**
 * Of what is worked out once and stored. The number is raised by hand when the code comes to say something else of the
 * same file; the tables that it reads change the version by themselves. It fits the integer columns that keep it.
 */
export function versionOf(raisedByHand: number, ...tables: (readonly unknown[])[]): number {
  const fingerprint = createHash('sha256').update(JSON.stringify(tables)).digest().readUIntBE(0, 3);
  return raisedByHand * 2 ** 24 + fingerprint;
}
