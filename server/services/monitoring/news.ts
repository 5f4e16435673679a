import { getDatabase, type Statements } from '../../config/database.ts';

/** What the notification of a run says. */
export interface NoticeText {
  type: string;
  title: string;
  /** For so many news. */
  message: (news: number) => string;
}

/**
 * One notification for each user in a run, which counts up as his news are kept. Both happen at once, so that a run
 * which is cut off has told all that it leaves behind.
 */
export function newsOfRun({ type, title, message }: NoticeText) {
  const told = new Map<number, { id: number; news: number }>();
  return {
    /** How many news each user has. */
    counts: () => [...told].map(([userId, { news }]) => [userId, news] as const),
    /** Nothing is told of what `write` answers false about. */
    async keep(userId: number, write: (statements: Statements) => Promise<unknown>): Promise<void> {
      const before = told.get(userId);
      const news = (before?.news ?? 0) + 1;
      const id = await getDatabase().runTransaction(async (statements) => {
        if ((await write(statements)) === false) return null;
        if (before) {
          await statements.run('UPDATE notifications SET message = ? WHERE id = ?', [
            message(news),
            before.id,
          ]);
          return before.id;
        }
        const notice = await statements.run(
          "INSERT INTO notifications (user_id, type, title, message, link) VALUES (?, ?, ?, ?, '/monitorizare')",
          [userId, type, title, message(news)],
        );
        return notice.lastInsertRowid;
      });
      if (id !== null) told.set(userId, { id, news });
    },
  };
}
