/*
 * Fetches the manual over HTTP from its two addresses, the user's own with a token in the query
 * and the public one without, and compares what arrives.
 */
import { expect, test } from 'vitest';
import { startTestServer } from '../../../test/setup/server.ts';
import { generateToken } from '../../base/tokens.ts';
import { getDatabase } from '../../config/database.ts';
import { createUser } from '../../../test/fixtures/importFixture.ts';

test('the manual opens in the browser, with the token in its address and without an account', async () => {
  const { base } = await startTestServer();
  const token = generateToken({ id: await createUser(getDatabase()), email: 'ana@exemplu.ro', role: 'user' });
  // Without a token the user's own address stays shut.
  expect((await fetch(`${base}/api/manual/pdf`)).status).toBe(401);

  const replies = [`/api/manual/pdf?token=${token}`, '/api/public/manual/pdf'].map(async (path) => {
    const reply = await fetch(base + path);
    expect(Object.fromEntries(reply.headers)).toMatchObject({
      'content-type': 'application/pdf',
      'content-disposition': expect.stringMatching(/^inline; filename="Manual_Corvanta.pdf"/) as string,
    });
    return Buffer.from(await reply.arrayBuffer());
  });
  const [own, open] = await Promise.all(replies);
  // The closing mark of a PDF shows that the document arrived whole.
  expect(own?.subarray(-6).toString()).toBe('%%EOF\n');
  // A missing reply counts as empty and so cannot pass as equal.
  expect(own?.equals(open ?? Buffer.alloc(0))).toBe(true);
});
