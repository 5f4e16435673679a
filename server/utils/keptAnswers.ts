/**
 * Answers that are asked for again and again, kept for some time; of too many, the first to come goes first.
 *
 *   const cases = keptAnswers<Case[]>({ minutes: 30, most: 200 });
 *   await cases.get(name, () => askTheCourts(name));
 */
export function keptAnswers<T>({ minutes, most }: { minutes: number; most: number }) {
  const answers = new Map<string, { answer: T; until: number }>();
  return {
    /** A failure is not kept. */
    async get(key: string, ask: () => Promise<T>): Promise<T> {
      const known = answers.get(key);
      if (known && Date.now() < known.until) return known.answer;
      const answer = await ask();
      const [oldest] = answers.keys();
      if (!answers.has(key) && answers.size >= most && oldest !== undefined) answers.delete(oldest);
      answers.set(key, { answer, until: Date.now() + minutes * 60_000 });
      return answer;
    },
    clear: () => answers.clear(),
  };
}
