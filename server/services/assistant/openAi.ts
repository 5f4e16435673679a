/*
 * Sends a conversation to one of the providers that share OpenAI's chat format and passes the
 * answer on while it arrives. The response is split into lines, the data lines are parsed, and
 * their text goes to `onDelta` piece by piece; the token counts are returned at the end. Failures
 * of the request and of the stream leave through the same `toldFailure`.
 */
import type { Readable } from 'node:stream';
import { aiProviders } from '../../../contract/aiModels.ts';
import type { AiUsage } from '../../../contract/assistant.ts';
import { OutsideError } from '../../base/outside/httpClient.ts';
import { outsideService, type OutsideService } from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { recordOf, textOf } from '../../utils/records.ts';
import { isReasoning, type Chat } from './chat.ts';
import { cutAnswer, jsonOf, refusedBy, toldFailure } from './failures.ts';

/**
 * Each name must be a key of both `aiProviders` and `settings.outside`, since `serviceOf` looks it
 * up in the two.
 */
type Compatible = 'openai' | 'glm' | 'minimax' | 'deepseek' | 'gemini';

/** The providers that answer as OpenAI does. */
export const OPENAI_COMPAT_PROVIDERS: Record<Compatible, OutsideService> = {
  openai: serviceOf('openai'),
  glm: serviceOf('glm'),
  minimax: serviceOf('minimax'),
  deepseek: serviceOf('deepseek'),
  gemini: serviceOf('gemini'),
};

function serviceOf(provider: Compatible): OutsideService {
  const { name } = aiProviders[provider];
  // The address is a function, so the setting is read when the service asks for it, not when this
  // module loads.
  return outsideService({ name, address: () => settings.outside[provider], timeout: 180_000 });
}

export async function streamChatOpenAI(provider: Compatible, chat: Chat): Promise<AiUsage> {
  const service = OPENAI_COMPAT_PROVIDERS[provider];
  const { key, model, maxTokens, system, messages, signal, onDelta } = chat;
  try {
    const { body } = await service.download('/chat/completions', {
      method: 'POST',
      headers: { Authorization: `Bearer ${key}` },
      body: {
        model,
        messages: [{ role: 'system', content: system }, ...messages],
        [isReasoning(model) ? 'max_completion_tokens' : 'max_tokens']: maxTokens,
        stream: true,
      },
      signal,
    });
    // Without `await` here, a stream that fails midway would bypass the catch below.
    return await readAnswer(service.name, body, onDelta);
  } catch (failure) {
    throw toldFailure(service.name, failure);
  }
}

async function readAnswer(name: string, body: Readable, onDelta: Chat['onDelta']): Promise<AiUsage> {
  const counted = { input_tokens: 0, output_tokens: 0 };
  let end = '';
  for await (const line of linesOf(body)) {
    if (!line.startsWith('data:')) continue;
    const chunk = recordOf(jsonOf(line.slice('data:'.length)));
    if (chunk.error) throw refusedBy(name, chunk);
    // A chunk may come without a choice, for instance with the usage alone; it then adds no text.
    const choice = recordOf(Array.isArray(chunk.choices) ? chunk.choices[0] : null);
    const text = textOf(recordOf(choice.delta).content);
    if (text) onDelta(text);
    // A later chunk without a reason must not erase the one already seen.
    end = textOf(choice.finish_reason) || end;
    if (chunk.usage) {
      const { prompt_tokens, completion_tokens } = recordOf(chunk.usage);
      // Set, not added: where usage is reported as 10 and later as 25, 25 counts. Without any
      // report both stay 0.
      counted.input_tokens = Number(prompt_tokens) || 0;
      counted.output_tokens = Number(completion_tokens) || 0;
    }
  }
  // Without it the stream has broken off, however orderly the connection was closed.
  if (!end) {
    throw new OutsideError(`${name} a întrerupt răspunsul. Încercați din nou în câteva minute.`, {
      failure: 'cut',
    });
  }
  // The token limit ended the answer, so the notice follows as its last piece.
  if (end === 'length') onDelta(cutAnswer);
  return counted;
}

/**
 * Network pieces end anywhere, so the unfinished last line waits in `rest` for the next piece.
 * Decoding by `setEncoding` keeps a Romanian letter whole when its bytes are split between two
 * pieces.
 */
async function* linesOf(body: Readable): AsyncGenerator<string> {
  let rest = '';
  for await (const piece of body.setEncoding('utf8') as AsyncIterable<string>) {
    const lines = (rest + piece).split('\n');
    rest = lines.pop() ?? '';
    yield* lines;
  }
  // The last line may lack its line break; where it is empty, the reader skips it.
  yield rest;
}
