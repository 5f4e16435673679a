import type { RequestHandler, Router } from 'express';
import { authMiddleware } from '../middleware/auth.ts';

/**
 * The routers in the order in which a request is offered to them. A router that does not answer
 * passes the request on to the next; the signed-in router stands last.
 */
export const mounts: Mount[] = [
  { path: '/api/auth', router: async () => (await import('./auth/index.ts')).authRouter },
  { path: '/api/public', router: async () => (await import('./public/index.ts')).publicRouter },
  {
    path: '/api/admin/onrc',
    guard: authMiddleware,
    router: async () => (await import('./adminOnrc/index.ts')).adminOnrcRouter,
  },
  { path: '/api/v1', router: async () => (await import('./externalApi/index.ts')).externalApi },
  { path: '/api/private', router: async () => (await import('./privateApi/index.ts')).privateApi },
  { path: '/api/equillon', router: async () => (await import('./equillonApi/index.ts')).equillonApi },
  { path: '/api/mcp', router: async () => (await import('./mcp/index.ts')).mcpRouter, webOnly: true },
  { path: '/og', router: async () => (await import('./ogImage/index.ts')).ogImage },
  { path: '/api', guard: authMiddleware, router: async () => (await import('./api/index.ts')).apiRouter },
];

export interface Mount {
  path: string;
  /** Loaded only when its turn comes, so that a setting that leaves it out never reads it. */
  router: () => Promise<Router | RequestHandler>;
  guard?: RequestHandler;
  /** Left out in the desktop setting. */
  webOnly?: boolean;
}
