import { Router, type Request, type RequestHandler, type Response } from 'express';
import type { RouteParameters } from 'express-serve-static-core';
import type { Done } from '../../../contract/replies.ts';
import { unlessReplaced, withSources } from '../../base/documents/source.ts';
import { readBody, readsItself } from '../../middleware/jsonBodies.ts';

/**
 * The router of one subject. Its contract names the routes with their replies; each gets the handler
 * that answers it, after any stages of its own. A route that is missing, unknown or answered with
 * something else does not compile. A request goes to the first line that matches.
 */
export function routesOf<Contract extends object>(routes: {
  [Endpoint in keyof Contract]: Route<Endpoint & string, Contract[Endpoint]>;
}): Router {
  const router = Router();
  for (const [endpoint, route] of Object.entries(routes as Record<string, AnyRoute>)) {
    const [method, path] = endpoint.split(' ') as [Method, string];
    const stages = typeof route === 'function' ? [route] : [...route];
    // First, since limits count by what a body says.
    if (method !== 'GET' && !stages.some(readsItself)) stages.unshift(readBody);
    const handler = stages.pop() as AnyHandler;
    // A reader would get half of what has gone meanwhile; whatever else was done is done.
    const answer: AnyHandler =
      method === 'GET' ? (request) => unlessReplaced(() => handler(request)) : handler;
    router[methods[method]](path, ...(stages as RequestHandler[]), answeredBy(answer));
  }
  return router;
}

/**
 * Takes a request and returns the reply, which is sent as JSON, or a function that writes it; a refusal
 * is thrown. A handler that names its route in the request's type fits on no other line.
 */
export type Handler<Endpoint extends string, Reply> = (
  request: RequestTo<Endpoint>,
) => Answer<Reply> | Promise<Answer<Reply>>;

/** The reply of a handler that only does something. */
export const done: Done = { success: true };

export type Answer<Reply> = Reply | ReplyWriter<Reply>;

/** For a reply that is more than a JSON value: a stream, a download, a page, another status. */
export type ReplyWriter<Reply> = (response: Response<Reply>) => unknown;

/** For work that takes minutes: it is told when the caller has gone, and what it then fails with is no failure. */
export function whileConnected<Reply>(work: (gone: AbortSignal) => Promise<Reply>): ReplyWriter<Reply> {
  return async (response) => {
    const caller = new AbortController();
    response.once('close', () => caller.abort());
    try {
      response.json(await work(caller.signal));
    } catch (error) {
      if (!caller.signal.aborted) throw error;
    }
  };
}

/** A request to one route, such as `RequestTo<'GET /imports/:id'>`, with the values of its path. */
export type RequestTo<Endpoint extends string> = Request<RouteParameters<Endpoint>> & {
  /** For the types alone: it tells routes with the same values apart. */
  readonly endpoint?: Endpoint;
};

type Route<Endpoint extends string, Reply> =
  Handler<Endpoint, Reply> | readonly [...stages: RequestHandler[], handler: Handler<Endpoint, Reply>];

type AnyHandler = (request: Request) => unknown;
type AnyRoute = AnyHandler | readonly (RequestHandler | AnyHandler)[];

const methods = { GET: 'get', POST: 'post', PUT: 'put', PATCH: 'patch', DELETE: 'delete' } as const;
type Method = keyof typeof methods;

function answeredBy(handler: AnyHandler): RequestHandler {
  return (request, response) =>
    withSources(async () => {
      const reply = await handler(request);
      if (typeof reply === 'function') await reply(response);
      else response.json(reply);
    });
}
