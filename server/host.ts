import cors from 'cors';
import express, { type Express, type NextFunction, type Request, type Response } from 'express';
import helmet from 'helmet';
import { isSameSecret } from './base/secrets.ts';
import { settings } from './config/settings.ts';
import { callLimit } from './middleware/callLimit.ts';
import { beginInTurn, limitArrival } from './middleware/arrival.ts';
import { noteCaller } from './middleware/caller.ts';
import { bodiesUpTo } from './middleware/jsonBodies.ts';
import { logFailure } from './routes/frame/failures.ts';
import type { Mount } from './routes/mounts.ts';
import { cookieIn } from './utils/cookies.ts';
import { toldMessage } from './utils/errors.ts';
import { Refusal } from './utils/refusal.ts';
import { replyValue } from './utils/replies.ts';

/** The application with the stages that every request passes. */
export function createHost() {
  const app = express();
  app.set('trust proxy', 1);
  app.set('json replacer', replyValue);

  app.use(beginInTurn, noteCaller);
  app.use(
    helmet({
      contentSecurityPolicy: false,
      crossOriginResourcePolicy: { policy: settings.desktop ? 'same-origin' : 'cross-origin' },
      crossOriginEmbedderPolicy: false,
      // Map tile servers refuse requests without a referrer.
      referrerPolicy: { policy: 'strict-origin-when-cross-origin' },
    }),
  );
  app.use(keepTokensPrivate);
  // The local server of the desktop setting can read the user's files: no other origin may ask it.
  app.use(settings.desktop ? answerOwnNames : cors());
  if (settings.windowKey) app.use(answerOwnWindow(settings.windowKey));

  app.use(limitArrival);
  app.use('/api/', keepOutOfCaches);
  app.use('/api/', generalLimit());
  app.use(forgetBody);
  return app;
}

/** Offers requests to a router. Its guard refuses strangers before a word of theirs is read. */
export function offerTo(router: express.RequestHandler, app: Express, { path, guard }: Mount): void {
  const stages = guard ? [guard, bodiesUpTo(1_000_000)] : [bodiesUpTo(100_000)];
  app.use(path, ...stages, router);
}

/** The last stage: answers every refusal, and what else went wrong in a route or stage. */
export function answerError(error: unknown, request: Request, response: Response, _next: NextFunction): void {
  const refusal = refusalOf(error);
  if (!refusal || response.headersSent) logFailure('Error', error, request);
  // A connection that is kept open keeps it, and its trace whatever list of the body it was found in.
  if (error instanceof Error) error.stack = '';
  if (refusal && !response.headersSent) {
    // They tell of another limit, of which much may remain.
    if (refusal.status === 429) for (const name of limitHeaders) response.removeHeader(name);
    response.status(refusal.status).json({ error: refusal.message, ...refusal.details });
    return;
  }
  if (response.headersSent) {
    // Nobody may take for whole what has been sent so far.
    request.socket.destroy();
    return;
  }
  if (error instanceof Error && 'code' in error && error.code === 'LIMIT_FILE_SIZE') {
    response.status(413).json({ error: 'Fișierul este prea mare' });
    return;
  }
  response.status(500).json({ error: toldMessage(error) || 'Eroare internă' });
}

const limitHeaders = ['Policy', 'Limit', 'Remaining', 'Reset'].map((name) => `RateLimit-${name}`);

function refusalOf(error: unknown): Refusal | null {
  if (error instanceof Refusal) return error;
  // A path with a broken escape, such as "%E0": no route has seen the request.
  if (error instanceof URIError) return new Refusal(400, 'Adresă invalidă');
  return null;
}

/** A site can point its own name at this computer; its pages then count as the server's own. */
function answerOwnNames(request: Request, response: Response, next: NextFunction): void {
  if (/^(localhost|127\.0\.0\.1)(:\d+)?$/i.test(request.headers.host ?? '')) next();
  else response.status(403).json({ error: 'Acces interzis' });
}

/** Other users of this computer reach the server too, with accounts of their own. */
function answerOwnWindow(key: string) {
  return (request: Request, response: Response, next: NextFunction): void => {
    if (isSameSecret(cookieIn(request.headers.cookie, 'corvanta_window'), key)) next();
    else response.status(403).json({ error: 'Acces interzis' });
  };
}

function keepTokensPrivate(request: Request, response: Response, next: NextFunction): void {
  if ('token' in request.query) {
    response.set({ 'Referrer-Policy': 'no-referrer', 'Cache-Control': 'no-store' });
  }
  next();
}

/** A connection that is kept open keeps its latest request. */
function forgetBody(request: Request, response: Response, next: NextFunction): void {
  response.once('finish', () => (request.body = undefined));
  next();
}

/** Whoever comes to this browser after a sign-out finds no names and amounts. Public images say otherwise themselves. */
function keepOutOfCaches(_request: Request, response: Response, next: NextFunction): void {
  response.set('Cache-Control', 'no-store');
  next();
}

/** High: one action makes dozens of calls, and an office shares one address. */
function generalLimit() {
  return callLimit({
    windowMs: 15 * 60 * 1000,
    limit: 2000,
    // AI services ask for all their users from a few addresses: that router counts by key.
    skip: ({ path }) => /^\/mcp\/?$/i.test(path),
    message: 'Prea multe cereri. Încercați din nou în câteva minute.',
  });
}
