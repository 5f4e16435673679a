import express, { type NextFunction, type Request, type RequestHandler, type Response } from 'express';
import { Refusal } from '../utils/refusal.ts';

/**
 * Reads a JSON body up to this size. Nothing packed is read: a few kilobytes can be packed into gigabytes. Unpacked,
 * a large one can still take twenty times its size in memory, so one is taken apart after the other: those that come at
 * once would otherwise all be there before the first is answered.
 */
export function readJson(limit: string): RequestHandler {
  const readText = express.text({ type: 'application/json', limit, inflate: false });
  return (request: Request, response: Response, next: NextFunction) => {
    void readText(request, response, (error?: unknown) => {
      const text: unknown = request.body;
      if (error !== undefined || typeof text !== 'string') return next(error);
      const take = () => {
        const body = valueOf(text);
        request.body = body;
        next(body === undefined ? new Refusal(400, 'Cerere cu JSON invalid') : undefined);
      };
      // Nobody who signs in waits for them.
      if (text.length < 10_000) return take();
      latest = latest.then(nextTurn);
      void latest.then(take);
    });
  };
}

let latest = Promise.resolve();
const nextTurn = () => new Promise<void>((resolve) => void setImmediate(resolve));

/** An object or a list; undefined for all else. What cannot be read is quoted nowhere: it may be a password. */
function valueOf(text: string): object | undefined {
  if (text === '') return {};
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' && value !== null ? value : undefined;
  } catch {
    return undefined;
  }
}
