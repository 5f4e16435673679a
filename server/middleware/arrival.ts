import { AsyncResource } from 'node:async_hooks';
import { Socket } from 'node:net';
import type { NextFunction, Request, Response } from 'express';
import { asPage, isNoPage } from '../utils/eventLoop.ts';

/** How long headers and a body may take to arrive, in milliseconds. */
export const arrival = { limit: 30_000 };

/**
 * Requests can be sent one behind the other, and a connection that closes tells only the first of them: whatever the
 * others had taken would never be given back. So each begins once the answer before it has been sent.
 */
export function beginInTurn(request: Request, response: Response, next: NextFunction): void {
  const { socket } = request;
  const line = lines.get(socket) ?? { latest: response, waiting: 0 };
  const before = line.latest;
  line.latest = response;
  lines.set(socket, line);
  // A response has the connection once its turn has come.
  if (response.socket || before === response) return next();
  line.waiting += 1;
  if (line.waiting > mostInLine) {
    socket.destroy();
    return;
  }
  const begin = AsyncResource.bind(() => next());
  before.once('finish', () => {
    line.waiting -= 1;
    // It never has it where the answer before was the connection's last.
    if (response.socket && !socket.destroyed) begin();
  });
}

/** Of each connection the latest request, and how many wait behind the one that is being answered. */
const lines = new WeakMap<Socket, { latest: Response; waiting: number }>();
const mostInLine = 100;

/** Gives up a request whose body does not arrive in time, whoever reads it or nobody. */
export function limitArrival(request: Request, _response: Response, next: NextFunction): void {
  const { headers } = request;
  if (headers['content-length'] ?? headers['transfer-encoding']) {
    const timer = setTimeout(() => request.complete || request.socket.destroy(), arrival.limit);
    timers.set(request, timer.unref());
    request.once('close', () => clearTimeout(timer));
    closeAfterBody(request);
  }
  next();
}

/**
 * Many callers read no reply before their whole body is sent, and a connection that closes earlier takes the reply
 * along: they would hear of no refusal, only that it broke. So the rest is read and dropped first.
 */
function closeAfterBody(request: Request): void {
  const { socket } = request;
  const close = () => Socket.prototype.destroySoon.call(socket);
  socket.destroySoon = () => {
    if (request.complete) return close();
    socket.end();
    const timer = setTimeout(() => socket.destroy(), arrival.limit);
    socket.once('close', () => clearTimeout(timer));
    request.once('end', close).resume();
  };
}

/** Imports and jobs give way to requests that are here and not yet answered. */
export function letOthersGiveWay(request: Request, response: Response, next: NextFunction): void {
  response.once('close', () => isNoPage(request));
  asPage(request, next);
}

/** For uploads, once it is known who sends them: a slow line must not cut a large file off. */
export function takeAnyTime(request: Request): void {
  isNoPage(request);
  request.setTimeout(0);
  clearTimeout(timers.get(request));
}

const timers = new WeakMap<Request, NodeJS.Timeout>();
