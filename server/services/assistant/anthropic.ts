import type Anthropic from '@anthropic-ai/sdk';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import type { AiUsage } from '../../../contract/assistant.ts';
import { aiProviders } from '../../../contract/aiModels.ts';
import { OutsideError } from '../../base/outside/httpClient.ts';
import { outsideService } from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import type { Chat } from './chat.ts';
import { cutAnswer, refusedBy, toldFailure } from './failures.ts';

const { name } = aiProviders.anthropic;
const service = outsideService({ name, address: () => settings.outside.anthropic, timeout: 180_000 });

/** The provider pauses a long turn with searches in it; the next request goes on with the same answer. */
const mostRequests = 5;

/** Answers with the help of the provider's own search of the web. */
export async function streamChatAnthropic(chat: Chat): Promise<AiUsage> {
  const { model, maxTokens, system, signal, onDelta } = chat;
  const client = await getAnthropicClient(chat.key);
  const messages: Anthropic.MessageParam[] = [...chat.messages];
  const usage = { input_tokens: 0, output_tokens: 0 };
  try {
    for (let request = 1; request <= mostRequests; request += 1) {
      const stream = client.messages.stream(
        { model, max_tokens: maxTokens, system, messages, tools: [webSearchToolForModel(model)] },
        { signal },
      );
      stream.on('text', (text) => onDelta(text));
      const message = await stream.finalMessage();
      usage.input_tokens += message.usage.input_tokens;
      usage.output_tokens += message.usage.output_tokens;
      if (message.stop_reason === 'max_tokens') onDelta(cutAnswer);
      if (message.stop_reason !== 'pause_turn') break;
      messages.push({ role: 'assistant', content: message.content });
    }
  } catch (error) {
    throw await failureOf(error);
  }
  return usage;
}

/** Models without the filtering of results refuse the newer tool. */
export function webSearchToolForModel(model: string) {
  const filters = /opus-4-[678]|sonnet-4-6/.test(model);
  const type = filters ? ('web_search_20260209' as const) : ('web_search_20250305' as const);
  return { type, name: 'web_search' as const };
}

/** Whoever never asks the provider has its memory for other things. */
const library = async () => (await import('@anthropic-ai/sdk')).default;

/** The library reads the stream; the request goes out as all others do. */
async function getAnthropicClient(apiKey: string): Promise<Anthropic> {
  const Anthropic = await library();
  return new Anthropic({
    apiKey,
    authToken: null,
    webhookKey: null,
    baseURL: service.address || 'http://unset.invalid',
    maxRetries: 0,
    fetch: async (url, { headers, body, signal } = {}) => {
      const { 'user-agent': _, ...sent } = Object.fromEntries(new Headers(headers));
      const reply = await service.download(`${new URL(String(url)).pathname}`, {
        method: 'POST',
        headers: sent,
        body: String(body),
        signal: signal ?? undefined,
      });
      return new Response(Readable.toWeb(reply.body) as ReadableStream<Uint8Array<ArrayBuffer>>, {
        headers: { 'Content-Type': reply.headers.get('Content-Type') ?? '' },
      });
    },
  });
}

/** The library wraps what went wrong. */
async function failureOf(error: unknown): Promise<unknown> {
  const { APIError } = await library();
  for (let cause = error; cause instanceof Error; cause = cause.cause) {
    if (cause instanceof OutsideError) return toldFailure(name, cause);
    // An error in the middle of the stream.
    if (cause instanceof APIError && cause.error) return refusedBy(name, cause.error, cause.status);
  }
  return new OutsideError(`${name} a întrerupt răspunsul. Încercați din nou în câteva minute.`, {
    failure: 'cut',
    cause: error,
  });
}
