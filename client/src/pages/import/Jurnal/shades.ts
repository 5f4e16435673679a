import type { JournalLine } from '../../../../../contract/importViews.ts';

/**
 * The shade of every journal line, so that the lines of one entry read as one: entries take the four
 * shades in turn as they come into view, and keep theirs on later pages and in searches.
 */
export function entryShades() {
  const turns = new Map<number, number>();
  return {
    see(lines: JournalLine[]): void {
      for (const { tranzactie_id } of lines) {
        if (!turns.has(tranzactie_id)) turns.set(tranzactie_id, turns.size);
      }
    },
    of: ({ tranzactie_id }: JournalLine): number => (turns.get(tranzactie_id) ?? 0) % 4,
  };
}
