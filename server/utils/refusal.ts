import { isOwn, messageOf } from './errors.ts';

/** A request turned down: the sentence for the user, its status, and what else the reply carries. The host answers it. */
export class Refusal extends Error {
  readonly status: number;
  readonly details: object;

  constructor(status: number, message: string, details: object = {}) {
    super(message);
    this.name = 'Refusal';
    this.status = status;
    this.details = details;
  }
}

/** For reading what a user has sent: what the reader finds wrong with it is no failure of the server. */
export async function readingFile<T>(read: () => Promise<T>): Promise<T> {
  try {
    return await read();
  } catch (error) {
    throw isOwn(error) && !(error instanceof Refusal) ? new Refusal(400, messageOf(error)) : error;
  }
}
