import type { OutsideReply } from '../../base/outside/httpClient.ts';
import { asRecord } from '../../utils/records.ts';

/** A JSON object of the tax authority, whatever its status; for anything else the words that it says to a reader. */
export function plainAnswer(reply: OutsideReply): Record<string, unknown> | string {
  try {
    const answer = asRecord(JSON.parse(reply.text));
    if (answer) return answer;
  } catch {
    // A page about maintenance, most often.
  }
  return reply.text
    .slice(0, 20_000)
    .replace(/<(style|script|title)\b[^]*?<\/\1>|<[^>]*>/gi, ' ')
    .replace(/\s+/g, ' ')
    .trim();
}
