/*
 * Walks through an upload for chapter 3, from choosing files to the summary of their verification.
 * The files come from the samples folder, whose names are read once, when the module loads.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Scene, Walk } from '../scene.ts';
import { samples } from '../world.ts';

/**
 * Keeps only names ending in .xml or .pdf. README.md in the same folder thus stays out, and a
 * scene of 3.2 chooses it alone, as a file of another kind.
 */
const sampleFiles = readdirSync(samples)
  .filter((name) => /\.(xml|pdf)$/.test(name))
  .map((name) => join(samples, name));
const chooseSamples = ({ page }: Walk) => page.locator('input[type=file]').first().setInputFiles(sampleFiles);
/** Wide tables end with the button that removes a file. */
const narrow = ({ page }: Walk) => page.setViewportSize({ width: 1150, height: 1000 });
/**
 * The link appears when the import is done, which may outlast an ordinary wait, hence up to 60
 * seconds.
 */
const untilVerified = ({ page }: Walk) => page.getByText('Vezi Verificările').waitFor({ timeout: 60_000 });

export const scenes: Scene[] = [
  {
    sections: ['3.1'],
    at: '/app/upload',
    press: [narrow, chooseSamples],
    picture: '3-fisiere',
    frame: ['text=Fișiere selectate', 'role=table', 'text=Adaugă fișiere'],
    marks: ['text=Fișiere selectate', 'text=Importă și Verifică'],
    width: 900,
  },
  {
    sections: ['3.2'],
    at: '/app/upload',
    press: [({ page }) => page.locator('input[type=file]').first().setInputFiles(join(samples, 'README.md'))],
  },
  {
    sections: ['3.2', '3.3'],
    by: 'newcomer',
    at: '/app/upload',
    press: [chooseSamples, 'Importă și Verifică', untilVerified],
    picture: '3-rezumat',
    frame: ['.card:has-text("Corelații declarații")'],
    width: 800,
  },
  { sections: ['3.3'], at: '/app/import/:sample/verificari', press: ['Corelații Declarații'] },
];
