import { Router, type NextFunction, type Request, type Response } from 'express';
import { ipKeyGenerator } from 'express-rate-limit';
import { asCaller } from '../../base/work/caller.ts';
import { callLimit } from '../../middleware/callLimit.ts';
import { endWithCaller } from '../../middleware/caller.ts';
import { readBody } from '../../middleware/jsonBodies.ts';
import { callerOf } from '../../services/assistant/mcp/clientKeys.ts';
import type { Caller } from '../../services/assistant/mcp/caller.ts';
import { messageOf } from '../../utils/errors.ts';

/** Where AI services read an account's data: each request brings its key, and nothing is kept between two. */
export const mcpRouter = Router();
mcpRouter.use(authenticate, readBody, limitPerKey(), endWithCaller, handleMcpRequest);

type Locals = { caller?: Caller | null };

async function authenticate(request: Request, response: Response<unknown, Locals>, next: () => void) {
  const key = keyOf(request);
  try {
    response.locals.caller = key === null ? null : await callerOf(key);
  } catch (error) {
    failInside(response, error);
    return;
  }
  const { caller } = response.locals;
  if (caller) asCaller(caller.userId, next);
  else next();
}

async function handleMcpRequest(request: Request, response: Response<unknown, Locals>): Promise<void> {
  const { caller } = response.locals;
  if (!caller) {
    refuse(response, 401, -32001, notAuthenticated);
    return;
  }
  if (request.method !== 'POST') {
    refuse(response, 405, -32000, 'Method not allowed: serverul rulează stateless (doar POST).');
    return;
  }
  const log = (error: unknown) => console.error('[MCP]', messageOf(error));
  try {
    const { createMcpHandler, toNodeHandler, buildServer } = await tools();
    // Nobody is told of changes: a client that waits for them would hold its connection for ever.
    const handler = createMcpHandler(() => buildServer(caller), { maxSubscriptions: 0, onerror: log });
    await toNodeHandler(handler)(request, response, request.body);
  } catch (error) {
    failInside(response, error);
  }
}

/** Many servers never see an AI client: these take their memory when the first one comes. */
async function tools() {
  return {
    ...(await import('@modelcontextprotocol/server')),
    ...(await import('@modelcontextprotocol/node')),
    ...(await import('../../services/assistant/mcp/index.ts')),
  };
}

/** The first place that holds a key is the only one that counts. */
function keyOf(request: Request): string | null {
  const bearer = /^Bearer\s+(.*)$/i.exec(request.get('Authorization') ?? '')?.[1]?.trim();
  const key: unknown = bearer || request.get('X-Api-Key') || request.query.api_key;
  return typeof key === 'string' && key.length >= 20 ? key : null;
}

/**
 * Users of one AI service come from the same few addresses, so each account or client has a limit of its own. Every
 * call of a batch counts.
 */
function limitPerKey() {
  const countOne = callLimit({
    windowMs: 15 * 60 * 1000,
    limit: 2000,
    keyGenerator: (request, response) => {
      const { caller } = response.locals as Locals;
      return caller ? `${caller.userId} ${caller.scope ?? ''}` : ipKeyGenerator(request.ip ?? '');
    },
    handler: (_request, response) =>
      refuse(response, 429, -32000, 'Prea multe cereri. Încercați din nou în câteva minute.'),
    validate: { singleCount: false },
  });
  return (request: Request, response: Response, next: NextFunction) => {
    let left = Array.isArray(request.body) ? Math.max(1, request.body.length) : 1;
    const count = (error?: unknown): void => {
      if (error !== undefined || left === 0) return next(error);
      left -= 1;
      void countOne(request, response, count);
    };
    count();
  };
}

function refuse(response: Response, status: number, code: number, message: string): void {
  response.status(status).json({ jsonrpc: '2.0', id: null, error: { code, message } });
}

function failInside(response: Response, error: unknown): void {
  console.error('[MCP]', messageOf(error));
  if (!response.headersSent) refuse(response, 500, -32603, 'Eroare internă');
}

const notAuthenticated =
  'Autentificare eșuată. Trimite cheia API Corvanta (cv_...) ca Authorization: Bearer <cheie>.';
