import type { Chapter } from '../../server/services/support/manualChapters.ts';

/** What each section quotes from the screen, by its number; before the first one the chapter speaks itself. */
export function quotedLabels({ number, blocks }: Chapter): Map<string, Set<string>> {
  const sections = new Map<string, Set<string>>();
  let section = String(number);
  for (const block of blocks) {
    if (block.kind === 'section') section = block.text.split(' ', 1)[0]!;
    const labels = sections.get(section) ?? new Set();
    for (const text of textsOf(block)) {
      for (const [, label] of text.matchAll(/„([^”]+)”/g)) labels.add(plain(label!));
    }
    sections.set(section, labels);
  }
  return sections;
}

function textsOf(block: Chapter['blocks'][number]): string[] {
  if ('text' in block) return [block.text];
  if ('items' in block) return block.items;
  if ('rows' in block) return block.rows.flat();
  return 'caption' in block ? [block.caption] : [];
}

/** Labels are compared without regard to how their lines break. */
export function plain(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}
