import type { EventStream } from './replies.ts';

/** The AI assistant, below /api. */
export interface AssistantRoutes {
  'POST /ai/chat': EventStream<AiStreamFrame>;
  'POST /imports/:id/raport-narativ-ai': EventStream<AiStreamFrame>;
}

export interface ChatMessage {
  role: 'user' | 'assistant';
  content: string;
}

/** An answer while it is written: its pieces in order, then one "done" or "error". */
export type AiStreamFrame =
  { type: 'delta'; text: string } | { type: 'done'; usage: AiUsage } | { type: 'error'; message: string };

export interface AiUsage {
  input_tokens: number;
  output_tokens: number;
}
