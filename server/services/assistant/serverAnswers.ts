import { Refusal } from '../../utils/refusal.ts';

/** The operator pays for what the server's own keys answer, so each account has only so many answers an hour. */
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
