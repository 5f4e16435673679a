import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { folder, startApplication } from './application.ts';
import { holdingFiles } from './holdingFiles.ts';

/**
 * Milliseconds that another account waits at most while one imports such files and opens a page of them. The server has as much
 * memory as its operators are told to give it; where a file ends it, that is for ever.
 */
export async function measureHolding(environment: Record<string, string>): Promise<{ heldWait: number }> {
  let longest = 0;
  for (const { what, xml, page } of holdingFiles) {
    const path = join(folder, 'holding.xml');
    writeFileSync(path, xml());
    // One address may send only so many requests to a server.
    const application = await startApplication({
      ...environment,
      NODE_OPTIONS: '--max-old-space-size=1500',
    });
    const open = async (path: string) => (await application.call(0, path)).arrayBuffer();
    const waiting = application.longestWaitDuring(async () => {
      const importId = await application.upload(path);
      const refused = await application.reached(importId, 'done').then(
        () => false,
        () => true,
      );
      // A server that has ended refuses nothing.
      if (refused) await open('imports');
      else if (page) await open(`imports/${importId}/${page}`);
    });
    const waited = await waiting.catch((error: unknown) => {
      console.error(error);
      return Infinity;
    });
    await application.stop();
    console.log(`  ${what}: ${waited.toFixed(0)} ms`);
    longest = Math.max(longest, waited);
  }
  return { heldWait: longest };
}
