/*
 * Sends values of unexpected shape to the routes of three routers and collects each unexplained
 * failure, seen either in a reply or in the log. The routes are read from the routers themselves,
 * so a new one is tried without being listed here. They run in slices of twelve at a time, while
 * the requests to one route follow one another. All reading routes share the account and import
 * made in setup, so that their ids point to something real.
 */
import type { Router } from 'express';
import { beforeAll, expect, it, vi } from 'vitest';
import { auditFile } from '../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../test/fixtures/importFixture.ts';
import { startTestServer } from '../../test/setup/server.ts';
import { generateToken } from '../base/tokens.ts';
import { getDatabase } from '../config/database.ts';
import { slicesOf } from '../utils/lists.ts';

/** Fields that routes read from a query or body, so that each of them gets every odd value below. */
const fields =
  `action api_key an auto categorie cif code companyName compact cui currentPassword d394ImportId description
   email enabled filePath folder from host id importId invoice_no limit luna model name newPassword page pass
   password port provider route search sendTo signupSource status theme tip token totpCode type user value`.split(
    /\s+/,
  );

/**
 * The first body is an array; each of the others gives one odd value to all fields at once. The
 * object with its own `toString` throws when turned into a string, and 35,000 times 'ș' takes
 * 70,000 bytes in UTF-8.
 */
const oddBodies = [
  [],
  ...[{ toString: 1 }, [['1']], -1, 1e300, 'a\u0000b', '\ud83d', 'ș'.repeat(35_000), 2 ** 40, null].map(
    (odd) => Object.fromEntries(fields.map((field) => [field, odd])),
  ),
];
/**
 * Each query sets all fields in the same odd way; a field given twice, for instance, arrives as an
 * array. Pairs of the token field are left out.
 */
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
  { timeout: 300_000 },
  async (mount) => {
    // Errors are kept from the console but recorded. The spy is shared by all routes of a slice
    // and cleared before each slice, so a logged error can be pinned to the slice, not to one
    // route, and the message names them all.
    const log = vi.spyOn(console, 'error').mockImplementation(() => undefined);
    const failures: string[] = [];
    const prefix = mount === 'api' ? '/api' : `/api/${mount}`;
    // Several routes at a time: most of it is waiting.
    for (const routes of slicesOf(routesOf(await routerOf(mount)), 12)) {
      log.mockClear();
      const told = await Promise.all(routes.map((route) => failuresOf(prefix, route)));
      failures.push(...told.flat());
      // The host's own tag: nobody in the route expected this failure.
      const unexpected = log.mock.calls.filter(([tag]) => tag === '[Error]');
      const asked = routes.map(({ method, path }) => `${method} ${path}`).join(', ');
      failures.push(...unexpected.map((call) => `${call.join(' ').slice(0, 300)} (one of ${asked})`));
    }
    log.mockRestore();
    // Comparing the whole list shows all failures of a router in one run.
    expect(failures).toEqual([]);
  },
);

/** What a route answers with an unexplained failure. */
async function failuresOf(prefix: string, { method, path }: Route): Promise<string[]> {
  // What changes something gets an account of its own, which may be gone or locked afterwards.
  const id = method === 'GET' ? owner.userId : await createUser(getDatabase());
  const token = generateToken({ id, email: '', role: 'user' });
  const address = prefix + path;
  // A GET route with a parameter gets 5 queries and 8 odd segments, 13 requests; a POST route
  // without one gets 5 queries and 10 bodies, 15 requests. In the queries the parameters hold an
  // existing import id, so that the handler gets past them.
  const requests: [string, unknown?][] = [
    ...oddQueries.map((query): [string] => [`${address.replace(/:\w+/g, String(owner.importId))}?${query}`]),
    ...(path.includes(':') ? oddSegments.map((odd): [string] => [address.replace(/:\w+/g, odd)]) : []),
    ...(method === 'GET' ? [] : oddBodies.map((body): [string, unknown] => [address, body])),
  ];
  const failures: string[] = [];
  for (const [asked, body] of requests) {
    const { body: reply } = await ask(method, asked, { token, body });
    // Only the general message for an internal error counts; a refusal that says what is wrong is
    // a proper answer.
    if (JSON.stringify(reply).includes('Eroare internă')) {
      // Without a body `JSON.stringify` gives undefined, which has no `slice`.
      failures.push(`${method} ${asked} ${(JSON.stringify(body) ?? '').slice(0, 100)}`);
    }
  }
  return failures;
}

interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE';
  path: string;
}

async function routerOf(mount: 'api' | 'auth' | 'public'): Promise<Router> {
  if (mount === 'api') return (await import('./api/index.ts')).apiRouter;
  if (mount === 'auth') return (await import('./auth/index.ts')).authRouter;
  return (await import('./public/index.ts')).publicRouter;
}

function routesOf(router: Router): Route[] {
  // A layer without a route is either a nested router, which is searched in turn, or plain
  // middleware, which adds nothing.
  return router.stack.flatMap(({ route, handle }) => {
    if (!route) return 'stack' in handle ? routesOf(handle as unknown as Router) : [];
    const [method] = Object.keys((route as unknown as { methods: object }).methods);
    return [{ method: method?.toUpperCase() as 'GET', path: route.path }];
  });
}
