import type { NextFunction, Request, Response } from 'express';
import { whileWanted } from '../base/outside/outsideService.ts';

/** What a visitor has asked of services outside is given up when the visitor leaves. */
export function endWithCaller(_request: Request, response: Response, next: NextFunction): void {
  const caller = new AbortController();
  response.once('close', () => {
    if (!response.writableFinished) caller.abort(new Error('Cererea a fost întreruptă'));
  });
  whileWanted(caller.signal, next);
}
