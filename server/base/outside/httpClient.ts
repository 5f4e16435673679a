import { Readable } from 'node:stream';
import { settings } from '../../config/settings.ts';
import { codeOf } from '../../utils/errors.ts';

export interface OutsideRequest {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE';
  headers?: Record<string, string>;
  /** An object or a list goes out as JSON. */
  body?: string | Uint8Array | URLSearchParams | object;
  /** Milliseconds until the call is given up; every call has one. */
  timeout: number;
  /** The most bytes that are taken, 20 MB when not given. */
  sizeLimit?: number;
  /** Stops the call; it then fails with the signal's own reason, which is no failure of the service. */
  signal?: AbortSignal;
  /** What users know the service by; its host when not given. */
  service?: string;
}

export interface OutsideReply {
  status: number;
  ok: boolean;
  headers: Headers;
  bytes: Buffer;
  readonly text: string;
  /** The body as JSON; fails with an OutsideError when it is none. */
  json(): unknown;
}

export interface OutsideDownload {
  headers: Headers;
  /** Fails with an OutsideError when the rest does not come. Whoever does not read it destroys it. */
  body: Readable;
}

export type OutsideFailure =
  /** Its address is not set: nobody was asked. */
  | 'unset'
  | 'unreachable'
  /** Nothing came in time. */
  | 'late'
  /** The answer broke off. */
  | 'cut'
  /** An answer came, but not what was asked for. */
  | 'unusable'
  /** Silent too often in this run: nobody was asked. */
  | 'given up';

/** A service that did not answer, or not with what was asked. The message is for users and names the service. */
export class OutsideError extends Error {
  readonly failure: OutsideFailure;
  /** Such as "ECONNREFUSED". */
  readonly socketCode: string | null;
  readonly status: number | null;
  /** What a refused download came with, as far as it tells why. */
  readonly refusal: string | null;
  /** The log has told of it already. */
  readonly isLogged: boolean;

  constructor(
    message: string,
    details: {
      failure: OutsideFailure;
      socketCode?: string | null;
      status?: number;
      refusal?: string;
      isLogged?: boolean;
      cause?: unknown;
    },
  ) {
    super(message, { cause: details.cause });
    this.name = 'OutsideError';
    // For the log: how the code came to a silent service says nothing of why it is silent.
    this.stack = `${this.name}: ${message}`;
    this.failure = details.failure;
    this.socketCode = details.socketCode ?? null;
    this.status = details.status ?? null;
    this.refusal = details.refusal ?? null;
    this.isLogged = details.isLogged ?? false;
  }
}

/** Trying again would not help, so this is always told in its own words. */
export function isUnset(error: unknown): error is OutsideError {
  return error instanceof OutsideError && error.failure === 'unset';
}

/** Whether nobody answered, or only a gateway in the service's place: the next call would wait in vain as well. */
export function isSilence(error: OutsideError): boolean {
  return error.failure !== 'unusable' || isGatewayFailure(error.status);
}

/** A gateway says with these that the service behind it does not answer. */
export function isGatewayFailure(status: unknown): boolean {
  return [502, 503, 504].includes(Number(status));
}

/**
 * The lowest layer of every call to the outside; services stand on `outsideService`, which paces them.
 * Answers of every status come back; the caller checks status and shape.
 */
export function callOutside(url: string, request: OutsideRequest): Promise<OutsideReply> {
  const exchange = new Exchange(url, request);
  return exchange.inTime(async () => {
    const reply = await exchange.send();
    const pieces: Uint8Array[] = [];
    for await (const piece of exchange.piecesOf(reply)) pieces.push(piece);
    const bytes = Buffer.concat(pieces);
    return {
      status: reply.status,
      ok: reply.ok,
      headers: reply.headers,
      bytes,
      get text() {
        return bytes.toString('utf8');
      },
      json() {
        try {
          return JSON.parse(bytes.toString('utf8')) as unknown;
        } catch (cause) {
          throw exchange.unusable('a trimis altceva decât datele cerute.', reply.status, cause);
        }
      },
    };
  });
}

/** The JSON of an accepted reply. */
export const acceptedJson = (reply: OutsideReply, service: string) => accepted(reply, service).json();

/** The reply if it is a 2xx; any other status is a failure of the service, by the name that users know. */
export function accepted(reply: OutsideReply, service: string): OutsideReply {
  const { status, ok } = reply;
  if (ok) return reply;
  throw new OutsideError(`${service} ${refusalText(status)}`, { failure: 'unusable', status });
}

function refusalText(status: number): string {
  if (status === 429) return `primește prea multe cereri (HTTP 429). ${tryLater}`;
  if (status >= 500) return `nu răspunde (HTTP ${status}). ${tryLater}`;
  return `a refuzat cererea (HTTP ${status}).`;
}

/** A large reply, piece by piece. The time-out holds for its beginning and for each piece; only a 2xx is a download. */
export async function downloadOutside(url: string, request: OutsideRequest): Promise<OutsideDownload> {
  const exchange = new Exchange(url, request);
  const reply = await exchange.inTime(() => exchange.send());
  if (!reply.ok) {
    const refusal = await exchange.beginningOf(reply);
    exchange.stop();
    const { status } = reply;
    throw new OutsideError(`${exchange.service} a refuzat descărcarea (HTTP ${status}).`, {
      failure: 'unusable',
      status,
      refusal,
    });
  }
  const pieces = exchange.piecesOf(reply, (read) => exchange.inTime(read));
  const body = Readable.from(pieces, { objectMode: false });
  body.once('close', () => exchange.stop());
  return { headers: reply.headers, body };
}

class Exchange {
  private readonly url: string;
  private readonly request: OutsideRequest;
  readonly service: string;
  private readonly end = new AbortController();
  private answered = false;

  constructor(url: string, request: OutsideRequest) {
    this.url = url;
    this.request = request;
    this.service = request.service ?? new URL(url).host;
  }

  stop(): void {
    this.end.abort();
  }

  async send(): Promise<Response> {
    const { method = 'GET', headers, body, signal } = this.request;
    const json = isData(body);
    const reply = await fetch(this.url, {
      method,
      headers: {
        'User-Agent': 'Corvanta/1.0',
        ...(json ? { 'Content-Type': 'application/json' } : {}),
        ...headers,
      },
      body: json ? JSON.stringify(body) : (body as RequestInit['body']),
      signal: signal ? AbortSignal.any([this.end.signal, signal]) : this.end.signal,
    });
    this.answered = true;
    return reply;
  }

  async *piecesOf(
    reply: Response,
    reading: <T>(read: () => Promise<T>) => Promise<T> = (read) => read(),
  ): AsyncGenerator<Uint8Array> {
    const reader = reply.body?.getReader();
    const limit = this.request.sizeLimit ?? 20 * megabyte;
    let size = 0;
    while (reader) {
      const { done, value } = await reading(() => reader.read());
      if (done) return;
      size += value.length;
      if (size > limit) {
        this.stop();
        const most = Math.max(1, Math.round(limit / megabyte));
        throw this.unusable(`a trimis un răspuns mai mare de ${most} MB.`, reply.status);
      }
      yield value;
    }
  }

  /** As much as comes of a text that nobody depends on. */
  async beginningOf(reply: Response): Promise<string> {
    const pieces: Uint8Array[] = [];
    let size = 0;
    try {
      for await (const piece of this.piecesOf(reply, (read) => this.inTime(read))) {
        pieces.push(piece);
        size += piece.length;
        if (size > 16_384) break;
      }
    } catch {
      this.request.signal?.throwIfAborted();
    }
    return Buffer.concat(pieces).toString('utf8');
  }

  /** Gives up when the work takes longer than the time-out; whatever goes wrong in it is told as the service's failure. */
  async inTime<T>(work: () => Promise<T>): Promise<T> {
    const late = new DOMException('No answer in time', 'TimeoutError');
    const timer = setTimeout(
      () => this.end.abort(late),
      this.request.timeout * settings.outside.timeoutScale,
    );
    try {
      return await work();
    } catch (cause) {
      this.request.signal?.throwIfAborted();
      if (cause instanceof OutsideError) throw cause;
      if (cause === late) {
        const details = { failure: 'late', socketCode: 'ETIMEDOUT', cause } as const;
        throw new OutsideError(`${this.service} nu a răspuns în timp util. ${tryLater}`, details);
      }
      const [failure, told] = this.answered
        ? (['cut', 'a întrerupt răspunsul.'] as const)
        : (['unreachable', 'nu răspunde.'] as const);
      const socketCode = codeOf(cause);
      throw new OutsideError(`${this.service} ${told} ${tryLater}`, { failure, socketCode, cause });
    } finally {
      clearTimeout(timer);
    }
  }

  unusable(told: string, status: number, cause?: unknown): OutsideError {
    return new OutsideError(`${this.service} ${told}`, { failure: 'unusable', status, cause });
  }
}

const megabyte = 1024 * 1024;
const tryLater = 'Încercați din nou în câteva minute.';

function isData(body: OutsideRequest['body']): body is object {
  return typeof body === 'object' && !(body instanceof Uint8Array) && !(body instanceof URLSearchParams);
}
