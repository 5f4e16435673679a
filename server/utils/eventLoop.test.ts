/*
 * Checks how `turnOfEventLoop` shares the event loop between pages, imports and other requests, by
 * timing ten turns or counting the turns that pass meanwhile. Open pages are recorded for the
 * whole module, not per server, so a page left unanswered in one test would slow down imports in
 * the next.
 */
import type { AddressInfo } from 'node:net';
import express, { type Express } from 'express';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { importPlaces } from '../base/work/places.ts';
import { letOthersGiveWay } from '../middleware/arrival.ts';
import { eventStream } from '../routes/frame/eventStream.ts';
import { turnOfEventLoop } from './eventLoop.ts';

let app: Express;
let base = '';
let close = () => {};

/** Each test adds routes of its own. */
beforeEach(() => {
  // The middleware goes in first, so the routes that tests add later are all behind it.
  app = express().use(letOthersGiveWay);
  const server = app.listen(0);
  base = `http://localhost:${(server.address() as AddressInfo).port}`;
  close = () => void server.close();
});
// Wrapped, because `close` is replaced before each test; passed directly, it would remain the
// empty function from above.
afterEach(() => close());

/** How long 10 turns take, in milliseconds. */
async function tenTurns(): Promise<number> {
  const started = performance.now();
  for (let turn = 0; turn < 10; turn += 1) await turnOfEventLoop();
  return performance.now() - started;
}
const turns = () => importPlaces.use(tenTurns);

/** Whoever gives way takes longer each time; of others a busy machine asks as much only now and then. */
const soon = 100;
/** Within the time for which a page is waited for. */
const patience = { timeout: 4000 };

test('an import gives way to a page until it is answered, and gets on all the same', async () => {
  let answer = () => {};
  const arrived = new Promise<void>((resolve) => {
    app.get('/page', (_request, response) => {
      answer = () => void response.end();
      resolve();
    });
  });
  const reply = fetch(`${base}/page`);
  // Until the handler has run, the page may not be counted yet and the import would have nothing
  // to wait for.
  await arrived;
  // Ten turns with ten waits of 2 ms make 200 ms; the factor 0.9 lowers the bound to 180 for
  // inexact timers.
  expect(await turns()).toBeGreaterThan(10 * 10 * 2 * 0.9);
  // The page is still open here: work outside an import does not wait for it.
  await expect.poll(tenTurns, patience).toBeLessThan(soon);
  answer();
  await (await reply).text();
  await expect.poll(turns, patience).toBeLessThan(soon);
});

test('nor a stream of events nor the request that waits for the import itself holds it up', async () => {
  app.get('/events', (_request, response) =>
    eventStream(async (send) => {
      send({ took: await turns() });
    })(response),
  );
  // This request counts as a page until it starts the import. If it still did afterwards, the
  // import would wait for the very request that waits for it.
  app.get('/check', async (_request, response) => void response.json({ took: await turns() }));
  for (const path of ['/events', '/check']) {
    const took = async () => {
      const text = await (await fetch(base + path)).text();
      // One pattern reads both the event and the JSON. Without a match the result is NaN, which is
      // not below the limit, so the poll tries again.
      return Number(/"took":([\d.]+)/.exec(text)?.[1]);
    };
    await expect.poll(took).toBeLessThan(soon);
  }
});

test('a page lets others have one turn at a time, long work several', async () => {
  const given = async () => {
    let turns = 0;
    let isOver = false;
    const count = () => {
      turns += 1;
      // Puts itself in line again at every turn, so `turns` tells how many went by; without the
      // flag it would never stop.
      if (!isOver) setImmediate(count);
    };
    setImmediate(count);
    await turnOfEventLoop();
    isOver = true;
    return turns;
  };
  app.get('/turns', async (_request, response) => void response.json(await given()));
  expect(await (await fetch(`${base}/turns`)).json()).toBeLessThanOrEqual(2);
  expect(await importPlaces.use(given)).toBeGreaterThanOrEqual(8);
});

test('parts of a page that are read side by side go on one after the other, with room between them', async () => {
  app.get('/parts', async (_request, response) => {
    let turn = 0;
    const count = () => {
      turn += 1;
      // The limit ends the counting even if a part never comes back.
      if (turn < 20) setImmediate(count);
    };
    setImmediate(count);
    const parts = [1, 2, 3].map(async () => {
      await turnOfEventLoop();
      return turn;
    });
    response.json(await Promise.all(parts));
  });
  const turns = (await (await fetch(`${base}/parts`)).json()) as number[];
  // Parts resumed in the same turn would read the same number, so three different ones prove that
  // each had a turn of its own.
  expect(new Set(turns).size).toBe(3);
});
