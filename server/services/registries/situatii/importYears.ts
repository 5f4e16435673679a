/*
 * Runs the import year by year and file by file, one after another, and reports on the console.
 * `filesOfYear` names the files and `loadFile` stores each. Errors stop at two levels: a file is
 * tried three times and then counts as 0, while a year whose list cannot be had is logged and the
 * next one begins.
 */
import { outsidePause } from '../../../base/outside/outsideService.ts';
import { messageOf } from '../../../utils/errors.ts';
import { type DataFile, filesOfYear } from './catalogue.ts';
import { loadFile } from './load.ts';

/** "2021-2023 2022" are three years, in order. */
export function yearsOf(words: string[]): number[] {
  const years = words.flatMap((word) => {
    // "2022" leaves `to` equal to `from`, one year; "2021-2023" gives a length of 3. A range
    // written backwards gives none.
    const [from, to = from] = word.split('-').map(Number);
    if (!from || !to || !/^\d{4}(-\d{4})?$/.test(word)) throw new Error(`Nu este un an: ${word}`);
    return Array.from({ length: Math.max(0, to - from + 1) }, (_, place) => from + place);
  });
  // The default sort compares as text, which suits numbers of four digits.
  return [...new Set(years)].sort();
}

/** The statements of every entity of the country, as published for these years. A year or file that fails is named. */
export async function importYears(years: number[]): Promise<void> {
  const started = performance.now();
  for (const year of years) {
    console.log(`=== ${year}`);
    try {
      let total = 0;
      for (const file of await filesOfYear(year)) total += await importFile(year, file);
      console.log(`  total ${year}: ${total} firme`);
    } catch (error) {
      console.log(`  EROARE — ${messageOf(error)}`);
    }
  }
  console.log(`Gata în ${Math.round((performance.now() - started) / 1000)} s`);
}

async function importFile(year: number, file: DataFile): Promise<number> {
  const name = `  [${file.base}] ${file.tip}`;
  for (let attempt = 1; attempt <= 3; attempt += 1) {
    if (attempt > 1) await outsidePause(5000);
    try {
      // Can be repeated after a failure halfway: rows already stored are replaced by entity and
      // year.
      const count = await loadFile(year, file);
      console.log(`${name}: ${count} firme`);
      return count;
    } catch (error) {
      console.log(`${name} încercarea ${attempt} eșuată — ${messageOf(error)}`);
    }
  }
  console.log(`${name} ABANDONAT după 3 încercări`);
  return 0;
}
