/*
 * Shows the pages of chapter 2, among them the list of recent imports. One scene changes an
 * import's status in the database for a moment to bring up a state that the sample data does not
 * have.
 */
import { getDatabase } from '../../../server/config/database.ts';
import type { Scene, Walk } from '../scene.ts';

/** As a stop of the server leaves an import that it cannot finish. */
const interrupt = async ({ page, world }: Walk) => {
  await getDatabase().run("UPDATE imports SET status = 'error' WHERE id = ?", [
    world.imports['services-08']!,
  ]);
  await page.reload();
  await page.getByText('întrerupt').waitFor();
  // The page keeps showing what it has loaded, while the row is 'verified' again for whatever
  // reads it next.
  await getDatabase().run("UPDATE imports SET status = 'verified' WHERE id = ?", [
    world.imports['services-08']!,
  ]);
};

export const scenes: Scene[] = [
  { sections: ['2', '2.3'], at: '/app/' },
  {
    sections: ['2.1', '2.2', '2.4'],
    at: '/app/dashboard-saft',
    picture: '2-importuri',
    frame: ['.card:has-text("Importuri recente"):has(table)'],
  },
  { sections: ['2.2'], at: '/app/dashboard-saft', press: [interrupt] },
  { sections: ['2.3'], at: '/app/d394' },
];
