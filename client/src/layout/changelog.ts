/** The light markup of the desktop application's own changelog, as HTML. */
export function renderChangelogMarkdown(text: string): string {
  return replacements.reduce((html, [pattern, replacement]) => html.replace(pattern, replacement), text);
}

/**
 * The order counts: list items must exist before neighbouring ones are wrapped in a list, and
 * blank lines are replaced last because the earlier rules rely on line starts and ends.
 */
const replacements: [RegExp, string][] = [
  [/^### (.+)$/gm, '<h4>$1</h4>'],
  [/^## (.+)$/gm, '<h3>$1</h3>'],
  [/^# (.+)$/gm, '<h2>$1</h2>'],
  [/^- \*\*(.+?)\*\* — (.+)$/gm, '<li><strong>$1</strong> — $2</li>'],
  [/^- (.+)$/gm, '<li>$1</li>'],
  [/\*\*(.+?)\*\*/g, '<strong>$1</strong>'],
  [/`(.+?)`/g, '<code>$1</code>'],
  [/^---$/gm, '<hr>'],
  [/(?:<li>.*<\/li>(?:\n(?=<li>))?)+/g, '<ul>$&</ul>'],
  [/\n{2,}/g, '<br><br>'],
];
