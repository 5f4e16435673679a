import type { AiProvider } from '../../../contract/account.ts';
import { aiProviders } from '../../../contract/aiModels.ts';
import type { ChatMessage } from '../../../contract/assistant.ts';
import { Refusal } from '../../utils/refusal.ts';

/*
 * The operator pays for what the server's own keys answer: the models that the application offers, to conversations
 * of a usual length, and for each account only so many answers an hour.
 */

/** The usual model stands in for any other, as the assistant's page shows it. */
export function offeredModel(provider: AiProvider, wanted: string): string {
  const { models, defaultModel } = aiProviders[provider];
  return models.some(({ id }) => id === wanted) ? wanted : defaultModel;
}

/** Twelve messages with long answers among them, or the dossier of a report. */
const mostCharacters = 60_000;
/** What the provider counts for a message besides its text. */
const ofEachMessage = 20;

/** The latest messages; earlier ones are left out where there is no room for them. */
export function withinBounds(messages: ChatMessage[]): ChatMessage[] {
  let room = mostCharacters;
  const kept = messages.toReversed().findIndex(({ content }) => (room -= content.length + ofEachMessage) < 0);
  if (kept === 0) {
    throw new Refusal(
      400,
      'Întrebarea este prea lungă pentru cheia comună. Adaugă cheia ta API în pagina Asistent AI sau pune o întrebare mai scurtă.',
    );
  }
  return kept < 0 ? messages : messages.slice(-kept);
}

const perHour = 30;
const hour = 3600_000;

/** When each account got its latest ones. */
const given = new Map<number, number[]>();

export function takeServerAnswer(userId: number, provider: string): void {
  const since = Date.now() - hour;
  for (const [user, times] of given) if ((times.at(-1) ?? 0) <= since) given.delete(user);
  const recent = (given.get(userId) ?? []).filter((time) => time > since);
  if (recent.length >= perHour) {
    throw new Refusal(
      429,
      `Ai primit deja ${perHour} de răspunsuri în ultima oră cu cheia comună. Adaugă cheia ta API ${provider} în pagina Asistent AI sau revino mai târziu.`,
    );
  }
  given.set(userId, [...recent, Date.now()]);
}
