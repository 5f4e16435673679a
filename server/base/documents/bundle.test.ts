/*
 * Checks that an archive stops at the document during which its caller leaves.
 */
import { expect, test } from 'vitest';
import { bundle } from './bundle.ts';

test('nothing more is made for a caller who has gone', async () => {
  const caller = new AbortController();
  const made: string[] = [];
  const documents = ['a.pdf', 'b.pdf'].map((name) => ({
    name,
    make: () => {
      made.push(name);
      // Leaves while the first is being made: it is not handed on, and the second is never begun.
      caller.abort();
      return Buffer.from(name);
    },
  }));
  const read = async () => {
    for await (const { name } of bundle(documents, { gone: caller.signal })) made.push(`${name} sent`);
  };
  await expect(read()).rejects.toThrow('aborted');
  expect(made).toEqual(['a.pdf']);
});
