/*
 * Checks the byte accounting of `bodyRoom`: first one body that grows piece by piece, then callers
 * who compete for the same room.
 */
import { expect, it } from 'vitest';
import { bodyRoom } from './bodyRoom.ts';

it('keeps what has arrived in one buffer, however small its pieces are', () => {
  const room = bodyRoom(1000);
  const body = room.hold('ana', 300, () => undefined);
  for (let i = 0; i < 300; i += 1) {
    body.add(Buffer.from(String(i % 10)));
    // The buffer grows through 1, 4, 16, 64 and 256 bytes to 300, where the limit cuts the
    // fourfold growth off.
    expect(room.taken).toBeLessThanOrEqual(Math.min(300, 4 * (i + 1)));
  }
  expect(body.content().toString()).toBe('0123456789'.repeat(30));
  body.release();
  body.release();
  expect(room.taken).toBe(0);
});

it('takes the oldest body from whoever holds the most', () => {
  const room = bodyRoom(100);
  const lost: string[] = [];
  const hold = (caller: string, name: string, length: number) => {
    const body = room.hold(caller, 100, () => lost.push(name));
    body.add(Buffer.alloc(length));
    return body;
  };
  hold('ana', 'her only one', 40);
  hold('flood', 'first', 20);
  hold('flood', 'second', 20).release();
  const third = hold('flood', 'third', 30);
  expect(lost).toEqual([]);
  // That makes 110 bytes: flood holds 50 of them against ana's 40, so flood pays.
  hold('new', 'small', 20);
  expect(lost).toEqual(['first']);
  // Growing from 30 to 100 bytes takes the room to 160, and flood loses the very body that grew.
  third.add(Buffer.alloc(20));
  expect([lost, room.taken]).toEqual([['first', 'third'], 60]);
});
