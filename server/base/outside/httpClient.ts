import { codeOf, messageOf } from '../../utils/errors.ts';

export interface OutsideRequest {
  method?: 'GET' | 'POST' | 'PUT' | 'DELETE';
  headers?: Record<string, string>;
  /** An object goes out as JSON. */
  body?: string | Uint8Array | URLSearchParams | object;
  /** Milliseconds until the call is given up; every call has one. */
  timeout: number;
}

export interface OutsideReply {
  status: number;
  ok: boolean;
  headers: Headers;
  bytes: Buffer;
  text: string;
  /** The body as JSON; fails with an OutsideError when it is none. */
  json(): unknown;
}

/** A service that did not answer, or not with what was asked. `socketCode` is such as "ECONNREFUSED". */
export class OutsideError extends Error {
  readonly socketCode: string | null;
  readonly status: number | null;

  constructor(
    message: string,
    details: { socketCode?: string | null; status?: number | null; cause?: unknown } = {},
  ) {
    super(message, { cause: details.cause });
    this.name = 'OutsideError';
    this.socketCode = details.socketCode ?? null;
    this.status = details.status ?? null;
  }
}

/** The one way to the services outside. Answers of every status come back; the caller checks status and shape. */
export async function callOutside(url: string, request: OutsideRequest): Promise<OutsideReply> {
  const host = new URL(url).host;
  const json = isPlainObject(request.body);
  try {
    const reply = await fetch(url, {
      method: request.method ?? 'GET',
      headers: {
        'User-Agent': 'Corvanta/1.0',
        ...(json ? { 'Content-Type': 'application/json' } : {}),
        ...request.headers,
      },
      body: json ? JSON.stringify(request.body) : (request.body as RequestInit['body']),
      signal: AbortSignal.timeout(request.timeout),
    });
    const bytes = Buffer.from(await reply.arrayBuffer());
    const text = bytes.toString('utf8');
    return {
      status: reply.status,
      ok: reply.ok,
      headers: reply.headers,
      bytes,
      text,
      json() {
        try {
          return JSON.parse(text) as unknown;
        } catch (cause) {
          throw new OutsideError(`${host} nu a răspuns cu JSON`, { status: reply.status, cause });
        }
      },
    };
  } catch (cause) {
    if (cause instanceof DOMException && cause.name === 'TimeoutError') {
      throw new OutsideError(`${host} nu a răspuns în timp util`, { socketCode: 'ETIMEDOUT', cause });
    }
    throw new OutsideError(`${host}: ${messageOf(cause)}`, { socketCode: codeOf(cause), cause });
  }
}

function isPlainObject(body: OutsideRequest['body']): body is object {
  return typeof body === 'object' && !(body instanceof Uint8Array) && !(body instanceof URLSearchParams);
}
