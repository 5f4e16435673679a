import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import { Client as EarlierClient } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport as EarlierTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';

const who = { name: 'test', version: '1' };

/** The official clients of both generations of the protocol, connected with a key as AI services do. */
export async function connectClients(base: string, key: string) {
  const address = new URL(`${base}/api/mcp?api_key=${key}`);
  const current = new Client(who, { versionNegotiation: { mode: 'auto' } });
  await current.connect(new StreamableHTTPClientTransport(address));
  const earlier = new EarlierClient(who);
  await earlier.connect(new EarlierTransport(address) as Parameters<typeof earlier.connect>[0]);
  return { current, earlier };
}

/** Calls one tool; gives its text, and its value where that is JSON. */
export async function callTool(client: Pick<Client, 'callTool'>, name: string, input = {}) {
  const reply = await client.callTool({ name, arguments: input });
  const [content] = reply.content as { text: string }[];
  const text = content?.text ?? '';
  const isJson = /^[[{]/.test(text);
  return { text, isError: reply.isError === true, value: isJson ? JSON.parse(text) : null };
}
