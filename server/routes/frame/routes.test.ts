/*
 * Checks the router that `routesOf` builds, by real requests and by types alone. The test starts a
 * server and compares status, body and marking header of four replies. `refused` holds calls that
 * must not compile, so its work is done once the types are checked. Both share one contract and
 * `routes`, which leaves out 'GET /books' so that each use can add its own handler for it.
 */
import type { AddressInfo } from 'node:net';
import express, { type Request, type RequestHandler } from 'express';
import { expect, it } from 'vitest';
import type { Done } from '../../../contract/replies.ts';
import { routesOf, type ReplyWriter, type RequestTo } from './routes.ts';

interface BookRoutes {
  'GET /books/latest': { title: string };
  'GET /books/:id': { title: string };
  'PUT /books/:id': Done;
  'DELETE /books/:id': Done;
  'GET /books': { title: string }[];
}

const showLatest = () => ({ title: 'latest' });
const show = async (request: Request) => ({ title: String(request.params.id) });
/**
 * Naming the route in the request's type ties the handler to that one line: `remove` has the same
 * path values and the same reply, yet is refused there.
 */
const change = async (_: RequestTo<'PUT /books/:id'>): Promise<Done> => ({ success: true });
const remove = async (_: RequestTo<'DELETE /books/:id'>): Promise<Done> => ({ success: true });
/**
 * A returned value would go out with 200, so a 206 shows that the writer itself replied.
 */
const list = (): ReplyWriter<{ title: string }[]> => (response) => void response.status(206).json([]);
const mark: RequestHandler = (_request, response, next) => {
  response.set('X-Marked', 'yes');
  next();
};

const routes = {
  'GET /books/latest': showLatest,
  'GET /books/:id': show,
  'PUT /books/:id': change,
  'DELETE /books/:id': remove,
};

it('answers with what a handler returns, or lets it write', async () => {
  // The last entry of a list is the handler; those before it run as stages.
  const app = express().use(routesOf<BookRoutes>({ ...routes, 'GET /books': [mark, list] }));
  const server = app.listen(0);
  const base = `http://localhost:${(server.address() as AddressInfo).port}`;
  const cases: [string, string, number, unknown][] = [
    ['GET', '/books/latest', 200, { title: 'latest' }],
    ['GET', '/books/7', 200, { title: '7' }],
    ['DELETE', '/books/7', 200, { success: true }],
    ['GET', '/books', 206, []],
  ];
  for (const [method, path, status, body] of cases) {
    const reply = await fetch(base + path, { method });
    expect([path, reply.status, await reply.json()]).toEqual([path, status, body]);
    // A header that was not set reads as null, which shows that the stage of one route does not
    // run for the others.
    expect(reply.headers.get('X-Marked')).toBe(path === '/books' ? 'yes' : null);
  }
  server.close();
});

/** What the compiler must refuse; it complains here when it does not. */
export const refused = () => [
  // @ts-expect-error Another reply.
  routesOf<BookRoutes>({ ...routes, 'GET /books': show }),
  // @ts-expect-error Another reply, which the handler writes itself.
  routesOf<BookRoutes>({ ...routes, 'GET /books/:id': list, 'GET /books': list }),
  // @ts-expect-error The same reply, but the request of another route.
  routesOf<BookRoutes>({ ...routes, 'GET /books': list, 'PUT /books/:id': remove }),
  // @ts-expect-error A route without a handler.
  routesOf<BookRoutes>(routes),
];
