import { aiProviders } from '../../../contract/aiModels.ts';
import type { AiUsage, ChatMessage } from '../../../contract/assistant.ts';
import { settings } from '../../config/settings.ts';
import { messageOf } from '../../utils/errors.ts';
import { streamChatAnthropic } from './anthropic.ts';
import { isReasoning } from './chat.ts';
import { gatherImportContext } from './importContext.ts';
import { OPENAI_COMPAT_PROVIDERS, streamChatOpenAI } from './openAi.ts';
import { offeredModel, takeServerAnswer, withinBounds } from './serverAnswers.ts';
import { namedRules } from './namedRules.ts';
import { buildSystemPrompt } from './systemPrompt.ts';

export { OPENAI_COMPAT_PROVIDERS };

export interface ChatRequest {
  /** Who asks; with the server's key only so often. */
  userId: number;
  /** Of the import that the talk is about. */
  summary: () => Promise<string>;
  /** Oldest first; the last one is the question. */
  messages: ChatMessage[];
  userApiKey?: string | null;
  provider?: string | null;
  model?: string | null;
  pageContext?: string | null;
  /** The answer's length, 2048 when not given. */
  maxTokens?: number;
  /** Ends the answer when nobody reads it any more. */
  signal?: AbortSignal;
  /** The next piece of the answer's text. */
  onDelta(text: string): void;
  onDone(usage: AiUsage): void;
  onError(error: Error): void;
}

/** One answer: its pieces, then either `onDone` or `onError`. */
export async function streamChat(request: ChatRequest): Promise<void> {
  const { signal, onDelta, onDone, onError } = request;
  let usage: AiUsage;
  try {
    const { provider, ...account } = accountOf(request);
    const system = buildSystemPrompt(await contextOf(request));
    const chat = { ...account, system, signal, onDelta };
    usage =
      provider === 'anthropic' ? await streamChatAnthropic(chat) : await streamChatOpenAI(provider, chat);
  } catch (error) {
    onError(error instanceof Error ? error : new Error(messageOf(error)));
    return;
  }
  onDone(usage);
}

/**
 * Who answers, with whose key and to what. The user's own key goes before the server's, which is nobody else's, and
 * with which the operator says how much is answered.
 */
function accountOf({ userId, userApiKey, provider: asked, maxTokens = 2048, ...request }: ChatRequest) {
  const provider = asked || 'anthropic';
  if (!isProvider(provider)) throw new Error(`Provider AI necunoscut: ${provider}`);
  const { name, defaultModel, models } = aiProviders[provider];
  const serverKey = provider === 'anthropic' || provider === 'openai' ? settings.aiKeys[provider] : null;
  const key = userApiKey || serverKey;
  if (!key) {
    throw new Error(`Nicio cheie API ${name} configurată. Adaugă cheia ta în selectorul de model.`);
  }
  const wanted = request.model || defaultModel;
  const model = userApiKey ? wanted : offeredModel(provider, wanted);
  const messages = fromFirstQuestion(userApiKey ? request.messages : withinBounds(request.messages));
  if (!userApiKey) takeServerAnswer(userId, name);

  const thinksFirst = isReasoning(model) || models.some(({ id, thinksFirst }) => id === model && thinksFirst);
  return { provider, key, model, messages, maxTokens: thinksFirst ? Math.max(8192, maxTokens) : maxTokens };
}

function isProvider(name: string): name is keyof typeof aiProviders {
  return Object.hasOwn(aiProviders, name);
}

/** The latest messages of a long conversation may begin with an answer, which some providers refuse. */
function fromFirstQuestion(messages: ChatMessage[]): ChatMessage[] {
  const first = messages.findIndex(({ role }) => role === 'user');
  return first < 0 ? messages : messages.slice(first);
}

async function contextOf({ summary, pageContext, messages }: ChatRequest): Promise<string> {
  const about = [await summary(), pageContext ?? ''];
  // "Cum o corectez pe a doua?" speaks of a code that an answer or the summary has named.
  const said = (by: ChatMessage['role']) =>
    messages.flatMap(({ role, content }) => (role === by ? [content] : [])).reverse();
  const rules = namedRules([...said('user'), ...said('assistant'), ...about]);
  return [rules, ...about]
    .filter(Boolean)
    .map((part) => `\n\n---\n\n${part}`)
    .join('');
}

/** What the assistant is given of an import; nothing where that fails. */
export async function summaryOf(importId: number): Promise<string> {
  try {
    return await gatherImportContext(importId);
  } catch (error) {
    console.error('[AI Assistant]', 'Context gathering error:', messageOf(error));
    return '';
  }
}
