import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { read, utils } from '@e965/xlsx';

/**
 * Writes the SQL that fills the explanations of activities from their official workbook. The operator gives it to
 * the trade register's database: `npx tsx server/onrc/generate-caen-notes-sql.ts notes.xlsx [caen_notes.sql]`.
 */
const VERSION = 3;

type Cell = string | number | boolean | null;

const [workbookPath, outputPath = join(import.meta.dirname, 'caen_notes.sql')] = process.argv.slice(2);
if (!workbookPath) throw new Error('Lipsește calea fișierului cu note');

const notes = readRows(workbookPath).slice(7).flatMap(noteOf);
writeFileSync(
  outputPath,
  [
    '-- AUTO-GENERATED — CAEN Rev.3 explanatory notes',
    'SET NAMES utf8mb4;',
    '',
    `CREATE TABLE IF NOT EXISTS onrc_caen_note (
  clasa VARCHAR(10) NOT NULL,
  versiune_caen INT NOT NULL,
  include MEDIUMTEXT,
  include_de_asemenea MEDIUMTEXT,
  exclude MEDIUMTEXT,
  PRIMARY KEY (clasa, versiune_caen)
) ENGINE=InnoDB DEFAULT CHARSET=utf8mb4 COLLATE=utf8mb4_general_ci;`,
    '',
    `DELETE FROM onrc_caen_note WHERE versiune_caen = ${VERSION};`,
    '',
    ...notes,
  ].join('\n'),
);
console.log(`Wrote ${notes.length} INSERTs to ${outputPath}`);

function readRows(path: string): Cell[][] {
  const { Sheets, SheetNames } = read(readFileSync(path));
  const sheet = Sheets[SheetNames[0] ?? ''];
  return sheet ? utils.sheet_to_json<Cell[]>(sheet, { header: 1, defval: null, blankrows: true }) : [];
}

/** Class, name, what it includes, what it also includes, what it excludes. */
function noteOf([cell, , ...texts]: Cell[]): string[] {
  const activity = String(cell ?? '').trim();
  if (!/^\d{4}$/.test(activity)) return [];
  const values = [0, 1, 2].map((i) => sqlText(texts[i] ?? null));
  return [
    `INSERT INTO onrc_caen_note (clasa, versiune_caen, include, include_de_asemenea, exclude) VALUES ('${activity}', ${VERSION}, ${values.join(', ')});`,
  ];
}

function sqlText(cell: Cell): string {
  return cell === null ? 'NULL' : `'${String(cell).replace(/\\/g, '\\\\').replace(/'/g, "''")}'`;
}
