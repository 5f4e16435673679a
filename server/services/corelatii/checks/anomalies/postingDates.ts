/*
 * Compares the document date of each transaction with the date on which it was entered, and
 * reports entries made too early or more than 90 days late. One pass over the transactions, read
 * in slices, feeds two lists that count all hits but keep only a few examples. Both reports are
 * made after the pass, when the counts are complete. Dates are cut to their calendar part first,
 * so that they compare as plain text.
 */
import { addDays, daysBetween, isDate } from '../../../../../contract/calendar.ts';
import type { ResultSubject } from '../../results.ts';
import { closesMonth } from '../risk/weekends.ts';
import { counted, markup, report, rulesOf, type Run } from '../shared.ts';

const dating = { needs: 'journal', category: 'Datarea înregistrărilor', status: 'avertisment' } as const;

export const postingDateRules = rulesOf({
  'ANT-001': {
    finds: 'Înregistrări introduse în sistem înainte de data documentului.',
    ...dating,
    law: 'Legea 82/1991 art.6 — înregistrare cronologică; practică de audit ISA 240',
    allClear: { title: 'Nicio înregistrare introdusă înaintea documentului' },
  },
  'ANT-002': {
    finds: 'Înregistrări introduse cu o întârziere de peste 90 de zile.',
    ...dating,
    law: 'Legea 82/1991 art.6 — înregistrare cronologică și sistematică',
  },
});

/** Days after which a document is entered late. */
const INTARZIERE = 90;

/** ANT-001 and ANT-002: entries are made after their documents, and soon. */
export async function verifyDatare(run: Run): Promise<void> {
  // The 8 is repeated in the text of ANT-001, which tells how many hits follow the examples; the
  // two must change together.
  const early = listOf(8);
  const late = listOf(6);
  let read = 0;
  for await (const rows of run.books.slices<Dated>({
    select:
      'id AS row_id, transaction_id AS id, description, transaction_date AS document, system_entry_date AS entry',
    from: 'tranzactii',
    where: 'transaction_date IS NOT NULL AND system_entry_date IS NOT NULL',
  })) {
    // Counts every row that has both dates, even those skipped below, as the base for the
    // percentage of late entries.
    read += rows.length;
    for (const row of rows) {
      const [document, entry] = [toYMD(row.document), toYMD(row.entry)];
      // Drops rows with a date in another format, and those entered on the day of the document,
      // which are neither early nor late.
      if (!document || !entry || entry === document) continue;
      // The last day of a month may be a Sunday: what closes it is entered before.
      if (entry < document && closesMonth(row.description) && endsMonth(document)) continue;
      // Exactly 90 days is still in time: a document of 2024-01-01 entered on 2024-03-31 passes,
      // and on 2024-04-01 it is late.
      const kind = entry < document ? early : daysBetween(document, entry) > INTARZIERE ? late : null;
      // The text is passed as a function, so it is built only for the rows kept as examples.
      kind?.add(row, () => markup`${row.id} (doc ${document}, introdus ${entry})`);
    }
  }
  report(run, postingDateRules['ANT-001'], {
    findings: early.count > 0 && {
      title: `${entered(early.count)} în sistem ÎNAINTE de data documentului`,
      details:
        'Data introducerii în sistem (SystemEntryDate) este anterioară datei tranzacției — fizic imposibil pentru ' +
        `un document real; posibilă antedatare a documentelor. Exemple: ${early.examples.join('; ')}` +
        (early.count > 8 ? ` … și încă ${early.count - 8}` : '') +
        '. Poate fi și un artefact al migrării datelor între softuri — verificați.',
      found: early.count,
      subject: early.first,
    },
    allClear: {
      details:
        'Nicio tranzacție cu data introducerii în sistem anterioară datei documentului, în afara notelor de închidere din ' +
        'ultima zi a lunii.',
    },
  });
  // The rounded percent decides the status: 52 of 500 is 10.4%, becomes 10 and stays 'info'. With
  // no rows read it is NaN, but then no finding uses it.
  const percent = Math.round((late.count / read) * 100);
  report(run, postingDateRules['ANT-002'], {
    findings: late.count > 0 && {
      title: `${entered(late.count)} cu peste 90 de zile întârziere`,
      status: percent > 10 ? 'avertisment' : 'info',
      details:
        'Înregistrări introduse în contabilitate la peste 90 de zile de la data documentului ' +
        `(${percent}% din total). Exemple: ${late.examples.join('; ')}. Contabilitatea trebuie condusă cronologic; ` +
        'întârzierile mari cresc riscul de erori și omisiuni.',
      found: late.count,
      subject: late.first,
    },
  });
}

const entered = (count: number) => counted(count, 'tranzacție înregistrată', 'tranzacții înregistrate');

interface Dated {
  /**
   * The database key of the row, as opposed to id, which holds the transaction number from the
   * file. The names match the aliases in the select above.
   */
  row_id: number;
  id: string;
  description: string | null;
  document: string;
  entry: string;
}

/** Counts all and keeps the first few. */
function listOf(most: number) {
  const list = {
    count: 0,
    first: undefined as ResultSubject | undefined,
    examples: [] as string[],
    add({ id, row_id }: Dated, write: () => string) {
      list.count += 1;
      // Only the first hit becomes the subject of the finding; later ones leave it unchanged.
      list.first ??= { kind: 'transaction', code: id, id: row_id };
      if (list.examples.length < most) list.examples.push(write());
    },
  };
  return list;
}

function endsMonth(date: string): boolean {
  // A day is the last of its month when the next is a first: 2024-02-29 leads to 2024-03-01, while
  // 2024-02-28 leads to the 29th. The date is checked before any counting, since the pattern in
  // toYMD lets an impossible day through.
  return isDate(date) && addDays(date, 1).endsWith('-01');
}

/** The calendar date of a date or a date with time. */
function toYMD(text: string): string | undefined {
  return /^\d{4}-\d\d-\d\d/.exec(text)?.[0];
}
