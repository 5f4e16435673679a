import type { Router } from 'express';
import { beforeAll, expect, it, vi } from 'vitest';
import { auditFile } from '../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../test/fixtures/importFixture.ts';
import { startTestServer } from '../../test/setup/server.ts';
import { generateToken } from '../base/tokens.ts';
import { getDatabase } from '../config/database.ts';

/** Fields that routes read from a query or body, so that each of them gets every odd value below. */
const fields =
  `action api_key an auto categorie cif code companyName compact cui currentPassword d394ImportId description
   email enabled filePath folder from host id importId invoice_no limit luna model name newPassword page pass
   password port provider route search sendTo signupSource status theme tip token totpCode type user value`.split(
    /\s+/,
  );

const oddBodies = [
  [],
  ...[{ toString: 1 }, [['1']], -1, 1e300, 'a\u0000b', '\ud83d', 'ș'.repeat(70_000), 2 ** 40, null].map(
    (odd) => Object.fromEntries(fields.map((field) => [field, odd])),
  ),
];
const oddQueries = [
  fields.map((field) => `${field}[a]=1`),
  fields.map((field) => `${field}=1&${field}=2`),
  fields.map((field) => `${field}=-1`),
  fields.map((field) => `${field}=99999999999999999999`),
  fields.map((field) => `${field}=%00`),
].map((pairs) => pairs.filter((pair) => !pair.startsWith('token')).join('&'));
const oddSegments = ['0', '-1', '1e9', '99999999999', '%00', '[object Object]', "'", '%25'];

let ask: Awaited<ReturnType<typeof startTestServer>>['ask'];
let owner: { importId: number; userId: number };

beforeAll(async () => {
  ({ ask } = await startTestServer());
  owner = await importFixture(getDatabase(), auditFile());
});

it.each(['api', 'auth', 'public'] as const)(
  'no route of %s fails over a value of another shape than it expects',
  { timeout: 120_000 },
  async (mount) => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const failures: string[] = [];
    for (const { method, path } of routesOf(await routerOf(mount))) {
      // What changes something gets an account of its own, which may be gone or locked afterwards.
      const id = method === 'GET' ? owner.userId : await createUser(getDatabase());
      const token = generateToken({ id, email: '', role: 'user' });
      const address = (mount === 'api' ? '/api' : `/api/${mount}`) + path;
      const requests: [string, unknown?][] = [
        ...oddQueries.map((query): [string] => [
          `${address.replace(/:\w+/g, String(owner.importId))}?${query}`,
        ]),
        ...(path.includes(':') ? oddSegments.map((odd): [string] => [address.replace(/:\w+/g, odd)]) : []),
        ...(method === 'GET' ? [] : oddBodies.map((body): [string, unknown] => [address, body])),
      ];
      for (const [asked, body] of requests) {
        log.mockClear();
        const { body: reply } = await ask(method, asked, { token, body });
        // The host's own tag: nobody in the route expected this failure.
        const unexpected = log.mock.calls.find(([tag]) => tag === '[Error]');
        if (unexpected || JSON.stringify(reply).includes('Eroare internă')) {
          const sent = (JSON.stringify(body) ?? '').slice(0, 100);
          failures.push(`${method} ${asked} ${sent}: ${log.mock.calls.join(' ').slice(0, 300)}`);
        }
      }
    }
    log.mockRestore();
    expect(failures).toEqual([]);
  },
);

async function routerOf(mount: 'api' | 'auth' | 'public'): Promise<Router> {
  if (mount === 'api') return (await import('./api/index.ts')).apiRouter;
  if (mount === 'auth') return (await import('./auth/index.ts')).authRouter;
  return (await import('./public/index.ts')).publicRouter;
}

function routesOf(router: Router): { method: 'GET' | 'POST' | 'PUT' | 'DELETE'; path: string }[] {
  return router.stack.flatMap(({ route, handle }) => {
    if (!route) return 'stack' in handle ? routesOf(handle as unknown as Router) : [];
    const [method] = Object.keys((route as unknown as { methods: object }).methods);
    return [{ method: method?.toUpperCase() as 'GET', path: route.path }];
  });
}
