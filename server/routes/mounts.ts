import type { RequestHandler, Router } from 'express';

/**
 * The routers in the order in which a request is offered to them. A router that does not answer
 * passes the request on to the next; the signed-in router stands last.
 */
export const mounts: Mount[] = [
];

export interface Mount {
  path: string;
  /** Loaded only when its turn comes, so that a setting that leaves it out never reads it. */
  router: () => Promise<Router | RequestHandler>;
  guard?: RequestHandler;
  /** Left out in the desktop setting. */
  webOnly?: boolean;
}
