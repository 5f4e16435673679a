/*
 * Streams a provider's answers to the caller, either for a chat or for a written report on one
 * import. Both handlers check the request and read the user's AI account first, while a refusal
 * can still be an ordinary HTTP error. They then meet in answer, which opens the event stream;
 * from there on, failures reach the reader as error frames.
 */
import type { AiStreamFrame, AssistantRoutes, ChatMessage } from '../../../contract/assistant.ts';
import { analysisPlaces } from '../../base/work/places.ts';
import { noteFailure } from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { readJson } from '../../middleware/jsonBodies.ts';
import { readAiAccount } from '../../services/accounts/aiSettings.ts';
import { streamChat, summaryOf, type ChatRequest } from '../../services/assistant/aiAssistant.ts';
import { narrativeQuestion } from '../../services/assistant/narrative.ts';
import { toldMessage } from '../../utils/errors.ts';
import { recordOf, textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { eventStream } from '../frame/eventStream.ts';
import { fieldsOf } from '../frame/fields.ts';
import { ofImport, ownImport } from '../frame/ownership.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** Answers of the user's AI provider, written while they arrive. */
export const assistantRoutes = routesOf<AssistantRoutes>({
  // Some models read millions of signs, and whoever brings the key decides how many.
  'POST /ai/chat': [readJson(10_000_000), answerQuestion],
  'POST /imports/:id/raport-narativ-ai': ofImport(writeNarrative),
});

async function answerQuestion(request: RequestTo<'POST /ai/chat'>) {
  const { importId, messages, pageContext } = fieldsOf(request);
  const conversation = conversationOf(messages);
  // The import is optional, but a given one must pass the ownership check before its id is used
  // for the summary.
  const id = importId ? await ownImport(request, importId) : null;
  const userId = signedInUser(request).id;
  const account = await readAiAccount(userId);
  return answer('AI Chat Error', {
    ...account,
    userId,
    importId: id,
    messages: conversation,
    pageContext: textOf(pageContext).slice(0, 3000),
  });
}

/**
 * Anything but a list counts as an empty one, and both are refused with the same 400. Only the
 * roles user and assistant are let through, so a caller cannot add a system message.
 */
function conversationOf(messages: unknown): ChatMessage[] {
  const list: unknown[] = Array.isArray(messages) ? messages : [];
  const conversation = list.map((message): ChatMessage => {
    const { role, content } = recordOf(message);
    if ((role !== 'user' && role !== 'assistant') || typeof content !== 'string') throw unreadable();
    return { role, content };
  });
  if (conversation.length === 0) throw unreadable();
  return conversation;
}

const unreadable = () => new Refusal(400, 'Mesaje invalide');

async function writeNarrative(importId: number, request: RequestTo<'POST /imports/:id/raport-narativ-ai'>) {
  const userId = signedInUser(request).id;
  const account = await readAiAccount(userId);
  // The server's key counts here only for users whose provider is Anthropic. The check comes
  // before the question is built, so no analysis place is taken for a report that cannot be
  // written.
  const hasServerKey = account.provider === 'anthropic' && settings.aiKeys.anthropic;
  if (!account.userApiKey && !hasServerKey) {
    throw new Refusal(
      400,
      'Niciun cont AI configurat. Adaugă cheia API a providerului tău în pagina Asistent AI.',
      { noAiAccount: true },
    );
  }
  const content = await analysisPlaces.use(() => narrativeQuestion(importId));
  const messages: ChatMessage[] = [{ role: 'user', content }];
  return answer('Raport narativ AI', { ...account, userId, importId, messages, maxTokens: 4096 });
}

interface Asked extends Omit<ChatRequest, 'summary' | 'signal' | 'onDelta' | 'onDone' | 'onError'> {
  /** The caller's own. */
  importId: number | null;
}

function answer(tag: string, { importId, ...asked }: Asked) {
  return eventStream<AiStreamFrame>((send, left) =>
    streamChat({
      ...asked,
      // Passed as a function, so a place is taken only once streamChat asks for the summary; the
      // wait is tied to the reader's signal.
      summary: async () => (importId ? analysisPlaces.use(() => summaryOf(importId), { gone: left }) : ''),
      signal: left,
      onDelta: (text) => send({ type: 'delta', text }),
      onDone: (usage) => send({ type: 'done', usage }),
      onError(error) {
        // Whoever stops reading ends the answer.
        if (left.aborted) return;
        // A Refusal is told to the reader only; other errors are noted in the log as well.
        if (!(error instanceof Refusal)) noteFailure(`[${tag}]`, error);
        send({ type: 'error', message: toldMessage(error) });
      },
    }),
  );
}
