/*
 * Checks the API client from the outside: what it sends, how it treats refusals and failures, and
 * which addresses it builds. The network is replaced by an axios adapter that records each request
 * in `requests`, runs `meanwhile` and then gives `answer`, so a test sets these variables before
 * it calls. Sign-in state lives in the browser storage and page changes go to the `assign` mock.
 * `beforeEach` resets all of this, because the tests share the one `apiHttp` instance.
 */
import { AxiosError, type InternalAxiosRequestConfig } from 'axios';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { Download } from '../../../contract/replies.ts';
import { withBrowserStorage } from '../../../test/setup/browserStorage.ts';
import { followOtherWindows, storeUser } from '../stores/session.ts';
import { apiClient } from './client.ts';
import { apiHttp } from './http.ts';
import { requestsTo } from './requests.ts';

withBrowserStorage();
// The session module lives as long as the test file, so the user of one test is taken away before
// the next begins.
afterEach(() => {
  storeUser(null);
  vi.unstubAllGlobals();
});

let requests: InternalAxiosRequestConfig[];
/**
 * `'none'` stands for a server that never replies; an object is a reply with any status, also a
 * refusing one.
 */
let answer: { status: number; data: unknown } | 'none';
/** What happens in the browser while the server thinks. */
let meanwhile: () => void;
const assign = vi.fn();

beforeEach(() => {
  requests = [];
  answer = { status: 200, data: {} };
  meanwhile = () => {};
  assign.mockClear();
  standOn('/app/upload');
  localStorage.setItem('token', 'now');
  localStorage.setItem('user', '{"role":"user"}');
  // The adapter is the last step of axios, so the interceptors of `apiHttp` still run and the
  // recorded config is what would have been sent. `meanwhile` runs between sending and answering,
  // which lets a test change the token under a pending request.
  apiHttp.defaults.adapter = async (config) => {
    requests.push(config);
    meanwhile();
    if (answer === 'none') throw new AxiosError('Network Error', AxiosError.ERR_NETWORK, config);
    const response = { ...answer, statusText: '', headers: {}, config };
    // Axios leaves the judgement of the status to its adapter, so this one must reject by itself;
    // without the check a 401 would resolve.
    if (answer.status < 400) return response;
    throw new AxiosError('Request failed', undefined, config, undefined, response);
  };
});

/**
 * Replaces the whole `window`, so only `location` can be read from it until a test stubs more.
 */
function standOn(pathname: string): void {
  vi.stubGlobal('window', { location: { pathname, assign } });
}

function address(): string {
  return apiHttp.getUri(requests.at(-1));
}

/**
 * One missing entry is enough to count as signed out.
 */
const signedIn = () => [localStorage.getItem('token'), localStorage.getItem('user')].every(Boolean);

it('ends the sign-in when the server refuses the token, and still tells the caller', async () => {
  answer = { status: 401, data: { error: 'Token invalid sau expirat' } };
  await expect(apiClient.getImports()).rejects.toMatchObject({ response: { status: 401 } });
  expect(signedIn()).toBe(false);
  expect(assign).toHaveBeenCalledExactlyOnceWith('/app/login');
});

it('leaves the sign-in and password pages in place', async () => {
  answer = { status: 401, data: {} };
  for (const page of ['/app/login', '/app/reset-password/x']) {
    standOn(page);
    await expect(apiClient.getImports()).rejects.toThrow();
  }
  expect([signedIn(), assign.mock.calls.length]).toEqual([false, 0]);

  // A path that only begins like the sign-in page is sent there all the same. The sign-in is
  // already gone by now, so this also shows that a refusal without one still redirects.
  standOn('/app/login-help');
  await expect(apiClient.getImports()).rejects.toThrow();
  expect(assign).toHaveBeenCalledOnce();
});

it('keeps the sign-in when only a password was refused, or a token that is no longer in use', async () => {
  answer = { status: 401, data: { error: 'Parola curentă este incorectă' } };
  // A 401 here is about the password that was typed, and the option tells the client not to take
  // it for a refused token.
  const refused = apiClient.put('/auth/change-password', {}, { refusalKeepsSignIn: true });
  await expect(refused).rejects.toThrow();

  // The request leaves with `now`, and `newer` is stored before the 401 arrives. The refusal
  // concerns the old token and must not end the newer sign-in.
  meanwhile = () => localStorage.setItem('token', 'newer');
  await expect(apiClient.getImports()).rejects.toThrow();
  expect([signedIn(), assign.mock.calls.length]).toEqual([true, 0]);

  // Ended already: the sign-in page is on its way, or there and being filled in.
  meanwhile = () => localStorage.removeItem('token');
  await expect(apiClient.getImports()).rejects.toThrow();
  expect(assign).not.toHaveBeenCalled();
});

it('sends nothing in the name of somebody who has signed in in another window', async () => {
  const reload = vi.fn();
  // Holds the listener that `followOtherWindows` registers; `change` then calls it as the browser
  // would after another window has written to the storage.
  let hear = (_change: { key: string }) => {};
  const addEventListener = (_name: string, listener: typeof hear) => (hear = listener);
  vi.stubGlobal('window', { location: { reload }, addEventListener });
  const change = (id: number, token: string) => {
    localStorage.setItem('token', token);
    localStorage.setItem('user', JSON.stringify({ id, name: token }));
    hear({ key: 'user' });
  };
  const sent = async () => {
    await apiClient.getImports();
    return [requests.at(-1)?.headers.Authorization, reload.mock.calls.length];
  };
  localStorage.setItem('user', '{"id":1}');
  followOtherWindows();
  change(1, 'a new token of the same person');
  expect(await sent()).toEqual(['Bearer a new token of the same person', 0]);
  // From id 1 to id 2 it is another person, so the page must reload; the new token above belonged
  // to the same id and was simply taken over.
  change(2, 'of another');
  expect(reload).toHaveBeenCalledOnce();
  // The request goes out without a token, and the attempt asks for a second reload.
  expect(await sent()).toEqual([undefined, 2]);
});

it('speaks Romanian about a failure that the server did not explain', async () => {
  answer = 'none';
  await expect(apiClient.getImports()).rejects.toThrow('Serverul nu a răspuns.');
  // An HTML page from a server in between is not shown to the user, who gets a sentence with the
  // status.
  answer = { status: 502, data: '<html>' };
  await expect(apiClient.getImports()).rejects.toThrow('Serverul a răspuns cu eroarea 502.');
  // Plain text is passed on as it is. `toThrow` looks for a part of the message, so the first
  // sentence is enough.
  answer = { status: 429, data: 'Prea multe cereri. Încercați mai târziu.' };
  await expect(apiClient.getImports()).rejects.toThrow('Prea multe cereri.');
});

it('sends only filters that say something, and codes as one path segment', async () => {
  await apiClient.getVerificari(7, { page: 0, limit: 50, status: '', categorie: 'TVA' });
  // `page: 0` and the empty `status` are dropped, `limit` and `categorie` stay, and the client
  // itself adds `compact`.
  expect(address()).toBe('/api/imports/7/verificari?limit=50&categorie=TVA&compact=true');
  await apiClient.getFisaCont(7, '401/A');
  expect(address()).toBe('/api/imports/7/fisa-cont/401%2FA');
  // Unescaped, the slash would add a step to the path and the `#` would cut off the rest as a
  // fragment.
  await apiClient.getTransactionLines(7, 'NC 1/2025#a');
  expect(address()).toBe('/api/imports/7/jurnal/NC%201%2F2025%23a/lines');
});

it('takes routes, the values of their paths and replies from the contract', async () => {
  const { request, signedUrl } = requestsTo<{
    'GET /firme/:id/cazuri/:nr': { nr: number };
    'GET /firme/:id/pdf': Download;
  }>({ mount: '/probe' });
  answer = { status: 200, data: { nr: 3 } };
  const { data } = await request('GET /firme/:id/cazuri/:nr', { id: 7, nr: 'a/b', query: { an: 2025 } });
  // The addition compiles only because the contract types `nr` as a number: 3 + 1 gives 4. The
  // `nr` of the path is a separate value and may be text.
  expect([data.nr + 1, address()]).toEqual([4, '/api/probe/firme/7/cazuri/a%2Fb?an=2025']);
  expect(signedUrl('GET /firme/:id/pdf', { id: 7 })).toBe('/api/probe/firme/7/pdf?token=now');

  const refused = () => {
    // @ts-expect-error -- there is no such route
    void request('GET /firme/:id/cazuri');
    // @ts-expect-error -- the number is missing
    void request('GET /firme/:id/cazuri/:nr', { id: 7 });
    // @ts-expect-error -- a document is no JSON
    void request('GET /firme/:id/pdf', { id: 7 });
  };
  expect(refused).toBeTypeOf('function');
});

it('waits for deletions and re-verifications however long they take', async () => {
  await Promise.all([apiClient.deleteImport(7), apiClient.reverify(7), apiClient.getSummary(7)]);
  // In axios 0 means no time limit; the ordinary read gives up after 120,000 ms, two minutes.
  expect(requests.map((request) => request.timeout)).toEqual([0, 0, 120_000]);
});

it('builds download addresses with the token of this moment', () => {
  // A bare `+` in a query is commonly read as a blank, so the token must arrive as `a.b%2Bc`.
  localStorage.setItem('token', 'a.b+c');
  expect(apiClient.getSaftPdfUrl(7)).toBe('/api/imports/7/raport/pdf?token=a.b%2Bc');
  expect(apiClient.getSaftPdfUrl(7, 'en')).toBe('/api/imports/7/raport/pdf?lang=en&token=a.b%2Bc');
  expect(apiClient.getExcelFacturiUrl(7, 'sales')).toBe(
    '/api/imports/7/export/facturi?tip=sales&token=a.b%2Bc',
  );
});

it('follows a run until it is done or has failed', () => {
  const streams: { url: string; onmessage: (message: { data: string }) => void; close: () => void }[] = [];
  class Stream {
    url: string;
    onmessage = () => {};
    close = vi.fn();
    constructor(url: string) {
      this.url = url;
      streams.push(this);
    }
  }
  // Each subscription creates its own `Stream`, which lets the test play the server by calling
  // `onmessage`.
  vi.stubGlobal('EventSource', Stream);
  const seen: string[] = [];
  for (const last of ['done', 'error']) {
    apiClient.subscribeProgress(7, (event) => seen.push(event.step));
    const stream = streams.at(-1)!;
    stream.onmessage({ data: '{"step":"import_header","message":""}' });
    expect(stream.close).not.toHaveBeenCalled();
    // An `EventSource` connects again by itself when the server ends the stream, so the client has
    // to close it at the last step, whether that is `done` or `error`.
    stream.onmessage({ data: `{"step":"${last}","message":""}` });
    expect(stream.close).toHaveBeenCalledOnce();
  }
  expect(streams[0]?.url).toBe('/api/upload/progress/7?token=now');
  expect(seen).toEqual(['import_header', 'done', 'import_header', 'error']);
});
