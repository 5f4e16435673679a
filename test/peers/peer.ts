import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';

/** How a service outside misbehaves. */
export type PeerFault =
  /** Takes the request and never answers. */
  | 'silent'
  /** The right answer, `slowness` milliseconds late. */
  | 'slow'
  /** The right answer, but not before `release` is called. */
  | 'held'
  /** 429, as to somebody who asks too often. */
  | 'too many'
  /** 500 with a page of HTML. */
  | 'error page'
  /** 200 with a page of HTML, as a hotel's network or a proxy sends. */
  | 'welcome page'
  /** 200 with an object that tells of an error. */
  | 'error object'
  /** The right answer up to its middle, then the line is cut. */
  | 'half'
  /** The line is cut before any answer. */
  | 'closed';

/** A request as the stand-in's data sees it; `params` are the parts that its route names with a colon. */
export interface Asked {
  method: string;
  path: string;
  params: Record<string, string>;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  body: string;
  /** The body as JSON; an empty object when there is none. */
  json: Record<string, unknown>;
  /** When it came, in milliseconds. */
  at: number;
}

/** Status 200 when none is given; one of the three bodies. */
export interface Answer {
  status?: number;
  headers?: Record<string, string>;
  json?: unknown;
  text?: string;
  bytes?: Uint8Array;
}

/**
 * A stand-in for a service outside, on loopback: its data is a table from "GET /company/:id" to the answer.
 * `fault` holds for every request until it is taken back, `nextFaults` for one request each.
 */
export async function startPeer(
  routes: Record<string, (asked: Asked) => Answer | Promise<Answer>>,
  port = 0,
) {
  const held: (() => void)[] = [];
  const peer = {
    url: '',
    fault: null as PeerFault | null,
    nextFaults: [] as (PeerFault | null)[],
    slowness: 300,
    /** Every request so far, oldest first. */
    asked: [] as Asked[],
    /** How many requests ended before they had their whole answer. */
    brokenOff: 0,
    /** Lets all held answers go, and holds no more. */
    release(): void {
      if (peer.fault === 'held') peer.fault = null;
      for (const go of held.splice(0)) go();
    },
    close: () => new Promise<void>((resolve) => server.close(() => resolve()).closeAllConnections()),
  };
  const table = Object.entries(routes).map(([route, answer]) => {
    const [method, path = ''] = route.split(' ');
    const pattern = path.replace(/[.()]/g, '\\$&').replace(/:(\w+)/g, '(?<$1>[^/]+)');
    return { method, pattern: new RegExp(`^${pattern}$`), answer };
  });
  // A server that was busy for some seconds still finds its connection open.
  const server = createServer(
    { keepAliveTimeout: 65_000 },
    (request, response) => void serve(request, response),
  );
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve));
  peer.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return peer;

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const at = performance.now();
    response.once('close', () => {
      if (!response.writableFinished) peer.brokenOff += 1;
    });
    const url = new URL(request.url ?? '/', peer.url);
    const { method = 'GET', headers } = request;
    const body = await text(request);
    const route = table.find((line) => line.method === method && line.pattern.test(url.pathname));
    const params = { ...route?.pattern.exec(url.pathname)?.groups };
    const asked = { method, path: url.pathname, params, query: url.searchParams, headers, body, at };
    const whole: Asked = { ...asked, json: jsonOf(body) };
    peer.asked.push(whole);

    const fault = peer.nextFaults.length > 0 ? peer.nextFaults.shift() : peer.fault;
    if (fault === 'silent') return;
    if (fault === 'closed') return void request.socket.destroy();
    if (fault === 'slow') await delay(peer.slowness);
    if (fault === 'held') await new Promise<void>((go) => held.push(go));
    const answer = (fault && faultyAnswers[fault]) ??
      (await route?.answer(whole)) ?? { status: 404, json: { error: 'Necunoscut' } };
    const bytes = bytesOf(answer);
    const type = answer.json === undefined ? 'text/html; charset=utf-8' : 'application/json';
    response.writeHead(answer.status ?? 200, {
      'Content-Type': type,
      'Content-Length': bytes.length,
      ...answer.headers,
    });
    if (fault === 'half') {
      response.write(bytes.subarray(0, bytes.length / 2), () => setImmediate(() => response.destroy()));
    } else response.end(bytes);
  }
}

const faultyAnswers: Partial<Record<PeerFault, Answer>> = {
  'too many': { status: 429, headers: { 'Retry-After': '1' }, json: { error: 'Too many requests' } },
  'error page': { status: 500, text: '<html><h1>500 Internal Server Error</h1></html>' },
  'welcome page': { text: '<html><h1>Bine ați venit</h1></html>' },
  'error object': { json: { cod: 500, message: 'Internal error' } },
};

function bytesOf({ json, text = '', bytes }: Answer): Buffer {
  return Buffer.from(bytes ?? (json === undefined ? text : JSON.stringify(json)));
}

function jsonOf(body: string): Record<string, unknown> {
  try {
    return JSON.parse(body) as Record<string, unknown>;
  } catch {
    return {};
  }
}
