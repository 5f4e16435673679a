import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { folders } from '../../server/config/folders.ts';

export const manualFolder = join(folders.templates, 'manual');

/** What each section quotes from the screen, by its number. */
export function quotedLabels(chapter: number): Map<string, string[]> {
  const file = readdirSync(manualFolder).find(
    (name) => name.startsWith(`${chapter}-`) && name.endsWith('.md'),
  );
  if (!file) return new Map();
  const text = readFileSync(join(manualFolder, file), 'utf8');
  const sections = text.split(/^## /m).map((section, place): [string, string[]] => {
    const number = place === 0 ? String(chapter) : (/^[\d.]+/.exec(section)?.[0] ?? '?').replace(/\.$/, '');
    return [number, [...section.matchAll(/„([^”]+)”/g)].map(([, label]) => plain(label!))];
  });
  return new Map(sections);
}

/** Labels are compared without regard to how their lines break. */
export function plain(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}
