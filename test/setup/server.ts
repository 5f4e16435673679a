export interface ApiReply {
  status: number;
  /** The JSON reply, or the text of any other. */
  body: unknown;
}

/** The real server, and a way to ask it as a client does. */
export async function startTestServer() {
  const { startServer } = await import('../../server/index.ts');
  const { PORT } = await startServer();
  const base = `http://localhost:${PORT}`;
  let callers = 0;

  async function ask(
    method: 'GET' | 'POST' | 'PUT' | 'DELETE',
    path: string,
    { token, body }: { token?: string; body?: unknown } = {},
  ): Promise<ApiReply> {
    callers += 1;
    const reply = await fetch(base + path, {
      method,
      headers: {
        // Every request from an address of its own, so that no rate limit adds them up.
        'X-Forwarded-For': `10.0.${callers >> 8}.${callers & 255}`,
        ...(token ? { Authorization: `Bearer ${token}` } : {}),
        ...(body === undefined ? {} : { 'Content-Type': 'application/json' }),
      },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    const isJson = reply.headers.get('content-type')?.includes('json');
    return { status: reply.status, body: isJson ? await reply.json() : await reply.text() };
  }
  return { base, ask };
}
