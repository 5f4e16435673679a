import type { Express } from 'express';

/** The landing site, the client and the released installers. */
export async function serveSites(_app: Express): Promise<void> {}
