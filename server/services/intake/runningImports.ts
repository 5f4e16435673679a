import { importsEnded } from './uploadPipeline.ts';
import { endScans } from './watchedFolder.ts';

/** Fulfilled when nothing is under way that a user who left was promised to find. */
export async function finishImports(): Promise<void> {
  await endScans();
  await importsEnded();
}
