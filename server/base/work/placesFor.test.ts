/*
 * Tests the order in which `placesFor` lets work in, refuses it and takes back its places. Work
 * hangs on gates, so that a test decides when places come free, and short pauses let the queue
 * settle before the log is compared. Where turns or limits matter, the work runs under `asCaller`,
 * because both count by caller.
 */
import { describe, expect, it } from 'vitest';
import { Refusal } from '../../utils/refusal.ts';
import { asCaller } from './caller.ts';
import { placesFor } from './placesFor.ts';

describe('the queue with a few places', () => {
  it('lets work in by turns and tells whoever waits its position', async () => {
    const places = placesFor(2);
    const log: string[] = [];
    const jobs = ['a', 'b', 'c', 'd'].map((name) => {
      const gate = new Gate();
      const done = places.use(
        async () => {
          log.push(`${name} in`);
          await gate.opened;
          if (name === 'b') throw new Error('b failed');
          return name;
        },
        { onWait: (position) => log.push(`${name} waits ${position}`) },
      );
      return { gate, done };
    });
    const [a, b, c, d] = jobs as [(typeof jobs)[0], (typeof jobs)[0], (typeof jobs)[0], (typeof jobs)[0]];
    await settled();
    // Positions are told while `use` is being called, but work starts only after an await: so the
    // waits of c and d come before a and b, which had places at once.
    expect(log).toEqual(['c waits 1', 'd waits 2', 'a in', 'b in']);

    b.gate.open();
    await expect(b.done).rejects.toThrow('b failed');
    await settled();
    // Failed work frees its place too. The new position of d is told before c, already let in,
    // gets to run.
    expect(log.slice(4)).toEqual(['d waits 1', 'c in']);

    for (const job of [a, c, d]) job.gate.open();
    expect(await Promise.all([a.done, c.done, d.done])).toEqual(['a', 'c', 'd']);
  });

  it('gives the place of work that only waits to the next, who gives it back first', async () => {
    const places = placesFor(1);
    const log: string[] = [];
    const service = new Gate();
    const inside = new Gate();
    const first = places.use(async () => {
      await places.away(() => service.opened);
      log.push('first back');
    });
    const second = places.use(async () => {
      log.push('second in');
      await inside.opened;
    });
    const third = places.use(async () => log.push('third in'));
    await settled();
    expect(log).toEqual(['second in']);
    service.open();
    await settled();
    // Rank 'back' puts the first ahead of the third in the queue, but drives nobody out: it waits
    // until the second has ended.
    expect(log).toEqual(['second in']);
    inside.open();
    await Promise.all([first, second, third]);
    expect(log).toEqual(['second in', 'first back', 'third in']);
  });

  it('lets users take turns, however much one of them has sent', async () => {
    const places = placesFor(2);
    const log: string[] = [];
    const positions = new Map<string, number>();
    const gate = new Gate();
    const work = (name: string) =>
      asCaller(name.charCodeAt(0), () =>
        places.use(
          async () => {
            log.push(name);
            await gate.opened;
            await settled();
          },
          { onWait: (position) => positions.set(name, position) },
        ),
      );
    const all = ['a1', 'a2', 'a3', 'a4', 'b1', 'c1', 'b2'].map(work);
    await settled();
    // These are the last positions told. With a1 and a2 let in, a has taken turn 2, so a3 gets
    // turn 3 and a4 turn 4; b1 and c1 join at the current turn 2, and b2 gets 3. Thus a3, first
    // told 1, ends up behind b1 and c1.
    expect(Object.fromEntries(positions)).toEqual({ b1: 1, c1: 2, a3: 3, b2: 4, a4: 5 });
    gate.open();
    await Promise.all(all);
    expect(log).toEqual(['a1', 'a2', 'b1', 'c1', 'a3', 'b2', 'a4']);
  });

  it('lets in first who may go before others, and no caller more often than he may', async () => {
    const places = placesFor(3, { each: 2 });
    const log: string[] = [];
    const gate = new Gate();
    const work = (name: string) => {
      const rank = name.endsWith('!') ? 'early' : 'usual';
      const own = () => gate.opened.then(settled);
      return asCaller(name.slice(0, 1), () => places.use(() => (log.push(name), own()), { rank }));
    };
    const all = ['a1', 'a2', 'a3', 'b1', 'b2', 'c1', 'a4!', 'd1!'].map(work);
    await settled();
    // The third place goes to b1, since a already holds the two that `each` allows.
    expect(log).toEqual(['a1', 'a2', 'b1']);
    gate.open();
    await Promise.all(all);
    // Rank counts before turns, so a4! goes ahead although a has had two places. Among the usual
    // ones c1 has turn 2, a3 and b2 have turn 3.
    expect(log.slice(3)).toEqual(['a4!', 'd1!', 'c1', 'a3', 'b2']);
  });

  it('refuses the one who has the most waiting when too many wait, and forgets who has left', async () => {
    const places = placesFor(1, { waiting: 4 });
    const log: string[] = [];
    const gate = new Gate();
    const left = new AbortController();
    const work = (name: string) => {
      const gone = name === 'b1' ? left.signal : undefined;
      const told = asCaller(name.slice(0, 1), () =>
        places.use(async () => (await gate.opened, 'served'), { gone }),
      );
      return told.then(
        (end) => log.push(`${name} ${end}`),
        (error: unknown) => log.push(`${name} ${error instanceof Refusal ? error.status : String(error)}`),
      );
    };
    const all = ['x1', 'a1', 'a2', 'a3', 'b1', 'c1', 'a4'].map(work);
    await settled();
    // One works and four may wait. When c1 comes as the fifth, a has three waiting and loses its
    // latest, a3; then a4 makes it three again and is itself refused.
    expect(log).toEqual(['a3 503', 'a4 503']);
    left.abort('left');
    await settled();
    all.push(work('d1'));
    gate.open();
    await Promise.all(all);
    // With b1 gone three wait, so d1 fits in without a refusal. It joins at turn 1, which puts it
    // before a2 with turn 2.
    expect(log.slice(2)).toEqual([
      'b1 left',
      'x1 served',
      'a1 served',
      'c1 served',
      'd1 served',
      'a2 served',
    ]);
  });

  it('loses no place when the work ends before what it waited for', async () => {
    const places = placesFor(1);
    const service = new Gate();
    let waiting: Promise<void> | undefined;
    await places.use(async () => {
      // Not awaited on purpose: the work ends while its place is given away, so `use` has nothing
      // left to give back.
      waiting = places.away(() => service.opened);
    });
    service.open();
    await waiting;
    let most = 0;
    let now = 0;
    const work = async () => {
      most = Math.max(most, (now += 1));
      await settled();
      now -= 1;
    };
    await Promise.all([places.use(work), places.use(work)]);
    // Had the late return of `away` freed the place a second time, both would be inside together
    // and this would be 2.
    expect(most).toBe(1);
  });
});

class Gate {
  open: () => void = () => undefined;
  /**
   * Must stay below `open`: the promise sets `open` while it is being constructed, and a default
   * initialised afterwards would overwrite it.
   */
  opened = new Promise<void>((resolve) => (this.open = resolve));
}

/**
 * A timer fires only after the pending promise callbacks have run, so whatever can go on without a
 * gate has done so by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));
