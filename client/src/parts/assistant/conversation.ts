import { onScopeDispose, reactive } from 'vue';
import type { ChatMessage } from '../../../../contract/assistant.ts';
import { assistant, type Question } from '../../api/assistant.ts';

export type Conversation = ReturnType<typeof useConversation>;

/** A talk with the assistant. It goes with the page; an answer that nobody waits for any more is stopped. */
export function useConversation({
  last,
  about,
  refusal = () => '',
}: {
  /** How many of the latest messages the assistant is told again. */
  last: number;
  about: () => Omit<Question, 'messages'>;
  /** Why nothing can be asked just now. */
  refusal?: () => string;
}) {
  const talk = reactive({
    messages: [] as ChatMessage[],
    /** The answer so far. */
    answer: '',
    state: 'idle' as 'idle' | 'waiting' | 'answering',
    error: '',
    ask,
    clear,
  });
  let reading: AbortController | undefined;
  onScopeDispose(() => reading?.abort());
  return talk;

  /** Whether the question is on its way. */
  function ask(text: string): boolean {
    const content = text.trim();
    if (!content || talk.state !== 'idle') return false;
    talk.error = refusal();
    if (talk.error) return false;
    talk.messages.push({ role: 'user', content });
    void answerLatest();
    return true;
  }

  async function answerLatest() {
    const own = (reading = new AbortController());
    talk.state = 'waiting';
    talk.answer = '';
    const onText = (text: string) => {
      if (own.signal.aborted) return;
      talk.state = 'answering';
      talk.answer += text;
    };
    try {
      const messages = talk.messages.slice(-last);
      await assistant.ask({ ...about(), messages }, { onText, signal: own.signal });
      if (own.signal.aborted) return;
      if (talk.answer) talk.messages.push({ role: 'assistant', content: talk.answer });
    } catch (failure) {
      if (own.signal.aborted) return;
      talk.error = failure instanceof Error ? failure.message : String(failure);
      talk.messages.pop();
    }
    talk.state = 'idle';
    talk.answer = '';
  }

  function clear() {
    reading?.abort();
    Object.assign(talk, { messages: [], answer: '', state: 'idle', error: '' });
  }
}
