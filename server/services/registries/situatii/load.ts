/*
 * Brings one published file into `sf_situatii`. It is downloaded to a temporary path, read line by
 * line, brought to common figures by `normalise`, and written in batches together with the names
 * of the firms. Each batch is stored by itself, so an error midway leaves the earlier ones in the
 * table until a new load replaces them.
 */
import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { getDatabase, type Value } from '../../../config/database.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { type DataFile, readLabels } from './catalogue.ts';
import { normalise, type Values } from './figures.ts';
import { namesOfFirms } from './names.ts';

/**
 * This order rules both the placeholders and the values in `store`. `cui` and `an` must stay
 * first, since `replacing` skips two columns as the key.
 */
const columns = [
  'cui',
  'an',
  'tip',
  'caen',
  'denumire',
  'judet',
  'cifra_afaceri',
  'venituri_totale',
  'cheltuieli_totale',
  'profit_net',
  'active_total',
  'datorii',
  'capitaluri',
  'nr_salariati',
  'raw',
];
type Statement = Record<string, Value> & { cui: number };

/**
 * With 15 columns a full batch binds 15,000 values in one statement, and databases limit that
 * number.
 */
const batchSize = 1000;

/** Stores a published file; what the year knew of these entities before is replaced. Answers how many there were. */
export async function loadFile(year: number, file: DataFile): Promise<number> {
  const labels = await readLabels(file);
  const path = join(tmpdir(), `corvanta-sf-${randomUUID()}`);
  try {
    await download(file.url, path);
    let batch: Statement[] = [];
    let count = 0;
    for await (const row of rowsOf(path)) {
      const { cui, caen, values } = row;
      // Keeps every code that has a value, also those `normalise` has no column for;
      // `indicatorsOf` reads them back.
      const raw = JSON.stringify(Object.fromEntries([...values].filter(([, value]) => value !== null)));
      batch.push({ cui, an: year, tip: file.tip, caen, ...normalise(file.tip, values, labels), raw });
      count += 1;
      if (batch.length < batchSize) continue;
      await store(batch);
      batch = [];
    }
    // What is left over: of 2,500 rows the loop stores 2,000 and this the last 500.
    await store(batch);
    // An error page is a file too.
    if (count === 0) throw new Error('fișierul nu conține nicio firmă');
    return count;
  } finally {
    // With `force` a download that never made the file does not hide its own error behind a second
    // one.
    await rm(path, { force: true });
  }
}

/** Files of hundreds of megabytes: curl goes on where the network broke. */
async function download(url: string, path: string): Promise<void> {
  const retries = ['--retry', '5', '--retry-delay', '3', '--retry-all-errors', '--max-time', '600'];
  // curl speaks other schemes too, such as file:, so both the address and its redirects are held
  // to these two.
  const onlyWeb = ['--proto', '=http,https', '--proto-redir', '=http,https'];
  await promisify(execFile)('curl', [
    '--silent',
    '--show-error',
    '--fail',
    '--location',
    ...retries,
    ...onlyWeb,
    '--output',
    path,
    '--url',
    url,
  ]);
}

async function* rowsOf(path: string): AsyncGenerator<{ cui: number; caen: number | null; values: Values }> {
  let separator = '';
  let codes: string[] = [];
  let caenPlace = 1;
  for await (const line of createInterface({
    input: createReadStream(path, 'latin1'),
    crlfDelay: Infinity,
  })) {
    if (line.trim() === '') continue;
    if (separator === '') {
      // The header alone decides: semicolons count only where it has no comma.
      separator = line.includes(';') && !line.includes(',') ? ';' : ',';
      codes = line.split(separator).map((code) => code.trim().toUpperCase());
      // The first column is taken as `cui` whatever its heading, and the second as the CAEN code
      // unless the header names another.
      if (codes.includes('CAEN')) caenPlace = codes.indexOf('CAEN');
      continue;
    }
    const fields = line.split(separator).map(wholeNumber);
    const [cui] = fields;
    // Skips rows whose first field has no digits or is 0.
    if (!cui) continue;
    const values: Values = new Map();
    for (const [place, code] of codes.entries()) {
      if (place > 0 && place !== caenPlace) values.set(code, fields[place] ?? null);
    }
    yield { cui, caen: fields[caenPlace] ?? null, values };
  }
}

function wholeNumber(field: string): number | null {
  // "RO 123" gives 123; a field without digits, or with a hyphen in the middle, gives null.
  const digits = field.replace(/[^\d-]/g, '');
  const number = Number(digits);
  return digits === '' || Number.isNaN(number) ? null : number;
}

async function store(batch: Statement[]): Promise<void> {
  if (batch.length === 0) return;
  const names = await namesOfFirms(batch.map(({ cui }) => cui));
  const values = batch.flatMap((statement) => {
    // Later spreads win: a name found replaces the null, and where none is found the null reaches
    // `COALESCE` in `replacing`.
    const named: Record<string, Value> = {
      denumire: null,
      judet: null,
      ...statement,
      ...names.get(statement.cui),
    };
    return columns.map((column) => named[column] ?? null);
  });
  const rows = batch.map(() => `(${columns.map(() => '?').join(', ')})`).join(', ');
  // Where a `cui` comes twice in a batch, the later row wins.
  await getDatabase().run(
    `INSERT INTO sf_situatii (${columns.join(', ')}) VALUES ${rows} ${replacing()}`,
    values,
  );
  await turnOfEventLoop();
}

/** A name once known outlives a load that finds none. */
function replacing(): string {
  const isMysql = getDatabase()._type === 'mysql';
  // For SQLite `tip` becomes "tip = excluded.tip", and `denumire` "denumire =
  // COALESCE(excluded.denumire, sf_situatii.denumire)".
  const changes = columns.slice(2).map((column) => {
    const given = isMysql ? `VALUES(${column})` : `excluded.${column}`;
    const isKept = column === 'denumire' || column === 'judet';
    return `${column} = ${isKept ? `COALESCE(${given}, sf_situatii.${column})` : given}`;
  });
  const start = isMysql ? 'ON DUPLICATE KEY UPDATE' : 'ON CONFLICT (cui, an) DO UPDATE SET';
  return `${start} ${changes.join(', ')}`;
}
