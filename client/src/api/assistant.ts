import type { AiStreamFrame, AssistantRoutes, ChatMessage } from '../../../contract/assistant.ts';
import { tokenToSend } from '../stores/session.ts';
import { endpointOf, type Id } from './endpoints.ts';
import { bearer, serverSilent } from './http.ts';

/** Whoever reads an answer gets its pieces as they arrive, and may stop it. */
interface Reader {
  onText: (text: string) => void;
  signal?: AbortSignal;
}

export interface Question {
  importId: Id | null;
  messages: ChatMessage[];
  pageContext?: string | null;
}

/** Answers of the AI assistant. They fail with what to tell the user; a refused sign-in ends no page here. */
export const assistant = {
  ask: (question: Question, reader: Reader) =>
    readAnswer('POST /ai/chat', { ...reader, body: question }, (status) =>
      status ? `Eroare server: ${status}` : 'Eroare la comunicarea cu asistentul AI.',
    ),
  writeNarrative: (id: Id, reader: Reader) =>
    readAnswer(
      'POST /imports/:id/raport-narativ-ai',
      { ...reader, id },
      () => 'Eroare la generarea analizei',
    ),
};

export class AssistantRefusal extends Error {
  /** The user has first to choose a provider and give a key. */
  readonly noAiAccount: boolean;

  constructor(message: string, noAiAccount = false) {
    super(message);
    this.noAiAccount = noAiAccount;
  }
}

/** `otherwise` tells of a status that came without words, or of an answer that broke off. */
async function readAnswer(
  route: keyof AssistantRoutes,
  { onText, signal, body, ...values }: Reader & { body?: object; id?: Id },
  otherwise: (status?: number) => string,
): Promise<void> {
  const { method, path } = endpointOf(route, values);
  const reply = await fetch(`/api${path}`, {
    method,
    headers: { 'Content-Type': 'application/json', Authorization: bearer(tokenToSend()) },
    body: body && JSON.stringify(body),
    signal,
  }).catch(() => {
    throw new AssistantRefusal(serverSilent);
  });
  if (!reply.ok) {
    const told = (await reply.json().catch(() => ({}))) as { error?: string; noAiAccount?: boolean };
    throw new AssistantRefusal(told.error || otherwise(reply.status), told.noAiAccount);
  }
  let isWhole = false;
  try {
    for await (const frame of framesOf(reply)) {
      if (frame.type === 'delta') onText(frame.text);
      else if (frame.type === 'error') throw new AssistantRefusal(frame.message || otherwise());
      else isWhole = true;
    }
  } catch (failure) {
    throw failure instanceof AssistantRefusal ? failure : new AssistantRefusal(otherwise());
  }
  // A line that is cut closes as quietly as one that has said everything.
  if (!isWhole) throw new AssistantRefusal(otherwise());
}

async function* framesOf(reply: Response): AsyncGenerator<AiStreamFrame> {
  const reader = reply.body?.getReader();
  const decoder = new TextDecoder();
  let rest = '';
  while (reader) {
    const { done, value } = await reader.read();
    if (done) return;
    const lines = (rest + decoder.decode(value, { stream: true })).split('\n');
    rest = lines.pop() ?? '';
    for (const line of lines) {
      if (line.startsWith('data: ')) yield JSON.parse(line.slice('data: '.length)) as AiStreamFrame;
    }
  }
}
