import express, { type NextFunction, type Request, type RequestHandler, type Response } from 'express';
import { placesFor } from '../base/work/background.ts';
import { Refusal } from '../utils/refusal.ts';

/**
 * Reads a JSON body of at most so many bytes. Nothing packed is read: a few kilobytes can be packed into gigabytes.
 * Taken apart, a large one can still need twenty times its size in memory, and keeps it until it is answered. So only
 * two are at a time; the others wait as the text that they are.
 */
export function readJson(limit: number): RequestHandler {
  const readText = express.text({ type: 'application/json', limit, inflate: false });
  const places = placesFor(2);
  return (request: Request, response: Response, next: NextFunction) => {
    void readText(request, response, (error?: unknown) => {
      const text: unknown = request.body;
      if (error !== undefined || typeof text !== 'string') return next(error);
      const take = () => {
        const body = valueOf(text);
        request.body = body;
        next(body === undefined ? new Refusal(400, 'Cerere cu JSON invalid') : undefined);
      };
      // What people type waits for nobody.
      if (text.length < Math.min(limit / 10, 100_000)) return take();
      void places.use(async () => {
        // Whoever has left meanwhile would never be seen to leave.
        if (response.closed) return;
        const answered = new Promise<void>((resolve) => {
          // A long answer, such as an assistant's, keeps nobody waiting.
          const patience = setTimeout(resolve, 5000).unref();
          response.once('close', () => {
            clearTimeout(patience);
            resolve();
          });
        });
        take();
        await answered;
        await nextTurn();
      });
    });
  };
}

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
