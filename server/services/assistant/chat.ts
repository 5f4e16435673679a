import type { ChatMessage } from '../../../contract/assistant.ts';

/** What a provider needs to answer. */
export interface Chat {
  key: string;
  model: string;
  maxTokens: number;
  system: string;
  messages: ChatMessage[];
  signal?: AbortSignal;
  onDelta(text: string): void;
}

/** OpenAI's "o3-mini" and its like. */
export function isReasoning(model: string): boolean {
  return /^o\d/i.test(model);
}
