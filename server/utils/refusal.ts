import type { NextFunction, Request, Response } from 'express';

/** A request turned down: the sentence for the user, its status, and what else the reply carries. */
export class Refusal extends Error {
  readonly status: number;
  readonly details: Record<string, string>;

  constructor(status: number, message: string, details: Record<string, string> = {}) {
    super(message);
    this.name = 'Refusal';
    this.status = status;
    this.details = details;
  }
}

/** The last stage of a router whose routes throw refusals; other failures go on to the host. */
export function answerRefusal(
  error: unknown,
  _request: Request,
  response: Response,
  next: NextFunction,
): void {
  if (error instanceof Refusal) {
    response.status(error.status).json({ error: error.message, ...error.details });
  } else next(error);
}
