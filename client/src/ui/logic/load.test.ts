/*
 * Drives `useLoad` through late, failed, premature and repeated requests, and checks what the
 * reader would see after each. Every test runs it in an effect scope of its own, because stopping
 * that scope is what makes outstanding replies count as outdated. Replies are either held back
 * until the test releases them or taken in order from a list.
 */
import { effectScope } from 'vue';
import { expect, it } from 'vitest';
import { useLoad } from './load.ts';

/** A request whose replies come when the test says so. */
function slowServer() {
  // Keyed by what was asked: asking the same again replaces the entry, so `answer` then settles
  // the newer request.
  const waiting = new Map<string, { reply: () => void; fail: (error: unknown) => void }>();
  const request = (what: string) =>
    new Promise<string>((resolve, reject) =>
      waiting.set(what, { reply: () => resolve(`răspuns ${what}`), fail: reject }),
    );
  return { request, answer: (what: string) => waiting.get(what) };
}

/**
 * A timer runs after the pending promise callbacks, so the whole chain of awaits behind a reply is
 * done by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

it('shows the reply of the latest request, whichever arrives last', async () => {
  const scope = effectScope();
  const { request, answer } = slowServer();
  const { data, loading, error, load } = scope.run(() => useLoad(request)) ?? expect.fail();

  // Not awaited, since the promise stays open until the test itself replies.
  void load('1');
  void load('2');
  answer('2')?.reply();
  await settled();
  expect([data.value, loading.value]).toEqual(['răspuns 2', false]);
  answer('1')?.reply();
  await settled();
  expect(data.value).toBe('răspuns 2');

  void load('3');
  void load('4');
  // The failure of an outdated request leaves no error and does not end the loading, which now
  // belongs to request 4.
  answer('3')?.fail(new Error('prea târziu'));
  await settled();
  expect([error.value, loading.value]).toEqual([null, true]);

  // Stopping the scope makes request 4 outdated too; the data were already emptied when 3 was
  // asked with another parameter.
  scope.stop();
  answer('4')?.reply();
  await settled();
  expect(data.value).toBeUndefined();
});

it('keeps what was there when a request fails, and says why in the words of the server', async () => {
  // One entry for each call below, in order: `load`, three times `reload`, then `refresh`.
  const replies: (() => Promise<string>)[] = [
    () => Promise.resolve('date'),
    () =>
      Promise.reject(Object.assign(new Error('404'), { response: { data: { error: 'Import negăsit' } } })),
    () => Promise.reject(new Error('Serverul nu a răspuns.')),
    () => Promise.resolve('din nou'),
    () => Promise.reject(new Error('Serverul nu a răspuns.')),
  ];
  const scope = effectScope();
  const { data, error, load, reload, refresh } =
    scope.run(() => useLoad(() => replies.shift()?.() ?? expect.fail())) ?? expect.fail();

  await load();
  await reload();
  expect([data.value, error.value]).toEqual(['date', 'Import negăsit']);
  await reload();
  expect([data.value, error.value]).toEqual(['date', 'Serverul nu a răspuns.']);

  // The successful reload clears the old error. The refresh then fails while `loading` is false,
  // so it only returns false and leaves data and error alone.
  await reload();
  expect([await refresh(), data.value, error.value]).toEqual([false, 'din nou', null]);
  scope.stop();
});

it('asks again by itself for what cannot be answered yet, as long as somebody wants it', async () => {
  // Replaced each time `passed` is called, so `pass()` ends the wait that began last.
  let pass = () => {};
  const tooEarly = () =>
    Promise.reject(
      Object.assign(new Error('409'), { passed: () => new Promise<void>((resolve) => (pass = resolve)) }),
    );
  let asked = 0;
  const replies = [tooEarly, () => Promise.resolve('întreg'), tooEarly];
  const scope = effectScope();
  const { data, loading, error, load, refresh } =
    scope.run(() => useLoad(() => replies[asked++]?.() ?? expect.fail())) ?? expect.fail();
  void load();
  await settled();
  expect([data.value, loading.value, error.value]).toEqual([undefined, true, null]);
  pass();
  await settled();
  expect([data.value, loading.value]).toEqual(['întreg', false]);

  // This refresh comes too early as well, yet the earlier reply stays in view and nothing counts
  // as loading.
  void refresh();
  await settled();
  expect([data.value, loading.value]).toEqual(['întreg', false]);
  scope.stop();
  // The wait ends after the scope has stopped, so no fourth request follows.
  pass();
  await settled();
  expect(asked).toBe(3);
});

it('shows nothing of an earlier question beside a later one, which alone is asked again', async () => {
  const scope = effectScope();
  const { request, answer } = slowServer();
  const { data, error, load, reload } = scope.run(() => useLoad(request)) ?? expect.fail();
  void load('octombrie');
  answer('octombrie')?.reply();
  await settled();

  // The old reply goes at once, before the new request has any answer.
  void load('noiembrie');
  expect(data.value).toBeUndefined();
  answer('noiembrie')?.fail(new Error('oprit'));
  await settled();
  expect([data.value, error.value]).toEqual([undefined, 'oprit']);
  void reload();
  answer('noiembrie')?.reply();
  await settled();
  expect([data.value, error.value]).toEqual(['răspuns noiembrie', null]);
  scope.stop();
});
