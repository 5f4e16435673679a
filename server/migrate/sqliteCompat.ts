import { getDatabase } from '../config/database.ts';

/** MySQL's forms in table definitions and default rows, and what SQLite says instead; in this order. */
const conversions: [RegExp, string][] = [
  [/INT\s+AUTO_INCREMENT\s+PRIMARY\s+KEY/gi, 'INTEGER PRIMARY KEY AUTOINCREMENT'],
  [/\s+ON\s+UPDATE\s+NOW\(\)/gi, ''],
  [/\bDEFAULT\s+NOW\(\)/gi, 'DEFAULT CURRENT_TIMESTAMP'],
  [/\bUNIQUE\s+KEY\s+\w+\s*\(/gi, 'UNIQUE ('],
  [/\bINSERT\s+IGNORE\b/gi, 'INSERT OR IGNORE'],
  [/\bDECIMAL\(\d+,\d+\)/gi, 'REAL'],
];

/** The statement as the open database understands it. */
export function sqliteCompat(statement: string): string {
  if (getDatabase()._type === 'mysql') return statement;
  return conversions.reduce((text, [form, instead]) => text.replace(form, instead), statement);
}
