import type { NextFunction, Request, Response } from 'express';
import { ipKeyGenerator } from 'express-rate-limit';
import { whileWanted } from '../base/outside/outsideService.ts';

/** From where a request comes; whoever has one address of the newer kind has a whole range, which counts as one. */
export function callerAddress(request: Request): string {
  return ipKeyGenerator(request.ip ?? '');
}

/** What a visitor has asked of services outside is given up when the visitor leaves. */
export function endWithCaller(_request: Request, response: Response, next: NextFunction): void {
  const caller = new AbortController();
  response.once('close', () => {
    if (!response.writableFinished) caller.abort(new Error('Cererea a fost întreruptă'));
  });
  whileWanted(caller.signal, next);
}
