/*
 * Checks where the route guard sends visitors, without mounting a page or navigating. The guard
 * cases write a sign-in state to localStorage, then resolve an address and ask the guard about it
 * until it accepts one. The router serves only to turn addresses and redirects into routes, so the
 * guard is called by hand. The last case looks at the route table alone.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { createMemoryHistory, createRouter } from 'vue-router';
import { withBrowserStorage } from '../../test/setup/browserStorage.ts';
import { clientRoutes, navigationGuard } from './router.ts';

withBrowserStorage();
afterEach(() => vi.unstubAllGlobals());

const router = createRouter({ history: createMemoryHistory(), routes: clientRoutes });

/** Where an address leads, each replacement passing the guard again. */
function landing(path: string): string {
  let target = router.resolve(path);
  // Two addresses that redirect to each other would loop for ever; after five rounds the case
  // fails and names the address it started from.
  for (let turns = 0; turns < 5; turns++) {
    const decision = navigationGuard(target);
    if (decision === true) return target.path;
    target = router.resolve(decision);
  }
  throw new Error(`${path} never settles`);
}

type Visitor = 'signed out' | 'user' | 'admin' | 'token without a record';

function signIn(visitor: Visitor): void {
  // Writes nothing and clears nothing, so this visitor needs storage that is still empty.
  if (visitor === 'signed out') return;
  localStorage.setItem('token', 'a.b.c');
  if (visitor !== 'token without a record') localStorage.setItem('user', JSON.stringify({ role: visitor }));
}

it.each<[Visitor, string, string]>([
  ['signed out', '/', '/login'],
  ['signed out', '/import/5/verificari', '/login'],
  ['signed out', '/nowhere', '/login'],
  ['signed out', '/admin', '/login'],
  ['signed out', '/sso', '/sso'],
  ['signed out', '/onrc/firma/cui/12345674', '/onrc/firma/cui/12345674'],
  ['user', '/login', '/'],
  ['user', '/register', '/'],
  ['user', '/reset-password', '/reset-password'],
  ['user', '/forgot-password', '/forgot-password'],
  ['user', '/sso', '/sso'],
  ['user', '/onrc/caen/6201', '/onrc/caen/6201'],
  ['user', '/admin', '/'],
  ['user', '/admin/onrc', '/'],
  ['user', '/admin/situatii-financiare', '/admin/situatii-financiare'],
  ['user', '/nowhere', '/nowhere'],
  ['admin', '/', '/admin'],
  ['admin', '/login', '/admin'],
  ['admin', '/admin/onrc', '/admin/onrc'],
  ['token without a record', '/upload', '/upload'],
  ['token without a record', '/admin', '/'],
])('a visitor (%s) who opens %s lands on %s', (visitor, path, target) => {
  signIn(visitor);
  expect(landing(path)).toBe(target);
});

it('has no API page inside the desktop shell', () => {
  // Stubbed after the routes were built, so the answer depends on what the guard reads when it is
  // called.
  vi.stubGlobal('isDesktopShell', true);
  signIn('admin');
  expect(landing('/api-integrare')).toBe('/admin');
});

it('hands the page of an import its id as a property', () => {
  const target = router.resolve('/import/42/balanta');
  // With `props` set to true the router passes the params to the page as properties; the id stays
  // text, '42'.
  expect([target.params, target.matched[0]?.props.default]).toEqual([{ id: '42' }, true]);
});
