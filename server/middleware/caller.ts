import type { NextFunction, Request, Response } from 'express';
import { ipKeyGenerator } from 'express-rate-limit';
import { whileWanted } from '../base/outside/outsideService.ts';
import { asCaller } from '../base/work/caller.ts';
import { Refusal } from '../utils/refusal.ts';

/** From where a request comes; whoever has one address of the newer kind has a whole range, which counts as one. */
export function callerAddress(request: Request): string {
  return ipKeyGenerator(request.ip ?? '');
}

/** The work of a request is its address's, until a guard knows the account. */
export function noteCaller(request: Request, _response: Response, next: NextFunction): void {
  asCaller(callerAddress(request), next);
}

/** What a visitor has asked of services outside is given up when the visitor leaves. */
export function endWithCaller(_request: Request, response: Response, next: NextFunction): void {
  const caller = new AbortController();
  response.once('close', () => {
    if (!response.writableFinished) caller.abort(hasLeft());
  });
  whileWanted(caller.signal, next);
}

/** What his work then fails with: nobody hears it, and it is no failure. */
export const hasLeft = () => new Refusal(400, 'Cererea a fost întreruptă');
