/*
 * Checks that a large declaration waiting in `askingAhead` gives up both its own place and that of
 * its analysis, and that on its return it queues for the declaration's place before it takes an
 * analysis place again.
 */
import { expect, test } from 'vitest';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { analysisPlaces, askingAhead, placesOfLarge } from './places.ts';

test('a large declaration is made while another asks, which then waits for its end and holds nobody up', async () => {
  const { declarations } = placesOfLarge;
  const steps: string[] = [];
  const [answer, all] = [gate(), gate()];
  const asking = declarations.use(() =>
    analysisPlaces.use(async () => {
      await askingAhead(() => answer.opened);
      steps.push('has asked');
    }),
  );
  await declarations.use(async () => {
    answer.open();
    await turnOfEventLoop();
    let inside = 0;
    // Each of these needs all four places of analyses.
    const analyse = () => ((inside += 1) === 4 ? all.open() : undefined, all.opened);
    // Settles only if all four are inside at once: had the asker already taken back its analysis
    // place, three would wait for ever.
    await Promise.all(Array.from({ length: 4 }, () => analysisPlaces.use(analyse)));
    steps.push('is made');
  });
  await asking;
  expect(steps).toEqual(['is made', 'has asked']);
});

function gate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => (open = resolve));
  return { open, opened };
}
