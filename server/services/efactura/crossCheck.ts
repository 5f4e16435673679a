/*
 * Compares the invoices booked in an audit file with the e-invoices archived for its company and
 * reports what either side lacks and where amounts differ. `compareWithEInvoices` asks for the
 * file, `reportOn` checks account, company and coverage, and `compare` pairs the two sides, sales
 * first and then purchases. The results gather in one `Run`, and the closing line depends on what
 * is already in it, so it must come last. An invoice without counterpart is an error or a warning
 * where nothing explains it, and an info where late arrival, coverage or its kind may.
 */
import { addDays, daysBetween, isDate, withShownDays } from '../../../contract/calendar.ts';
import { cuiCanonic, firmCode } from '../../../contract/companyCodes.ts';
import type { EfacturaRow } from '../../../contract/efactura.ts';
import type { VerificationResult } from '../../../contract/results.ts';
import { getDatabase } from '../../config/database.ts';
import { inForce, legalLimits } from '../../data/legalLimits.ts';
import { halfDeducted } from '../../data/taxCodes.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { addTo, groupedBy, placeholders } from '../../utils/lists.ts';
import { slicesInTurns } from '../../utils/longLists.ts';
import { round2 } from '../../utils/money.ts';
import { hasDocuments, openBooks, periodsOf, prefixCondition, type Books } from '../books/index.ts';
import { report, type Notice } from '../corelatii/report.ts';
import { efacturaRules as rules } from '../corelatii/rules/efactura.ts';
import { enrichResultsWithTips } from '../corelatii/suggestions.ts';
import { counted, markup, optional } from '../corelatii/texts.ts';
import { archiveOf, endedText, lackOf, standingOf, type Archive, type Standing } from './archiveKnowledge.ts';
import { invoicesInFile, invoicesOfDays, type InvoiceInFile } from './bookedInvoices.ts';
import { fileToCompare, type FileToCompare } from './comparisons.ts';
import type { CoverageOfFirm } from './coverage.ts';
import {
  amountsAgree,
  matchColumns,
  matchInTurns,
  type AmountDifference,
  type EInvoice,
} from './invoiceMatching.ts';
import { sharedText, withNumbers } from './missingTexts.ts';

export const CATEGORIA = rules['EF-OK'].category;

/** Holds an audit file against the company's archived e-invoices; null when there is nothing to compare. */
export async function compareWithEInvoices(importId: number): Promise<VerificationResult[] | null> {
  const file = await fileToCompare(importId);
  if (!file) return null;
  const results: VerificationResult[] = [];
  await reportOn(file, { results });
  // The sign tells which side has more.
  for (const result of results) {
    const { valoare_asteptata: expected, valoare_gasita: found } = result;
    // Null means that the result has no amounts, while 0 is an amount: an e-invoice of 300 lei
    // that the file lacks has 300 and 0 and gives 300.
    result.diferenta = expected === null || found === null ? null : round2(expected - found);
  }
  enrichResultsWithTips(results);
  return results;
}

/**
 * In place of a comparison that has failed: what the one before it found stays, but not its all-clear, of which nobody
 * knows now whether it holds.
 */
export function failedComparison(earlier: VerificationResult[]): VerificationResult[] {
  const title = 'Corelare e-Factura — nereușită';
  // The notice of an earlier failure is known by its title, so `title` serves here and in the new
  // notice. Without this filter repeated failures would pile up their notices.
  const kept = earlier.filter(({ status, regula }) => status !== 'ok' && regula !== title);
  const run: Run = { results: [] };
  const shown = kept.length > 0 ? ' Până atunci rămân rezultatele comparării dinainte.' : '';
  report(run, rules['EF-000'], {
    findings: {
      status: 'avertisment',
      title,
      details: `Facturile din fișier nu au putut fi comparate cu cele din e-Factura, din cauza unei erori a aplicației. Compararea se reia la următoarea sincronizare.${shown}`,
    },
  });
  return [...run.results, ...kept];
}

/** The company whose e-invoices an import needs, if it can be synchronised. */
export async function firmToSync(importId: number): Promise<ListedFirm | null> {
  const file = await fileToCompare(importId);
  const firm = file && (await isConnected(file.userId)) && (await listedFirm(file));
  // `firm` can be null, false or undefined by now; all of these end as null, as does a company
  // whose synchronisation has ended.
  return firm && firm.enabled ? firm : null;
}

interface ListedFirm extends CoverageOfFirm {
  id: number;
  /** 0 once its synchronisation has ended. */
  enabled: number;
  cif: string;
}

/**
 * Reads all companies of the user and compares in code, since `cif` may be stored in another form
 * than the file's code and an equality in SQL would miss it.
 */
async function listedFirm({ userId, code }: FileToCompare): Promise<ListedFirm | undefined> {
  const firms = await getDatabase().all<ListedFirm>('SELECT * FROM efactura_firms WHERE user_id = ?', [
    userId,
  ]);
  return firms.find(({ cif }) => firmCode(cif) === code);
}

async function isConnected(userId: number): Promise<boolean> {
  return (await getDatabase().get('SELECT id FROM efactura_conturi WHERE user_id = ?', [userId])) !== null;
}

interface Run {
  results: VerificationResult[];
}

/**
 * Ends at the first obstacle with a single waiting notice, so that no invoice is called missing
 * before there is an archive to miss it from.
 */
async function reportOn(file: FileToCompare, run: Run): Promise<void> {
  const { userId, code, start, end } = file;
  const waiting = (details: string) => report(run, rules['EF-000'], { findings: { details } });
  if (!(await isConnected(userId))) {
    return waiting(
      'Contul nu este conectat la SPV. Conectează-te din pagina e-Factura; corelarea va rula automat după prima sincronizare.',
    );
  }
  const firm = await listedFirm(file);
  if (!firm) {
    return waiting(
      markup`CIF-ul ${code} nu este încă în lista de sincronizare e-Factura. Apasă „Sincronizează acum” în pagina e-Factura: firma intră singură în listă, iar corelarea va rula automat după sincronizare.`,
    );
  }
  const archive = archiveOf(firm);
  if (!archive) {
    return waiting(
      markup`Firma ${code} nu a fost încă sincronizată cu SPV. ` +
        (firm.enabled ? 'Corelarea va rula automat după prima sincronizare.' : endedText),
    );
  }
  const lack = lackOf(archive, start, end);
  if (lack) report(run, rules['EF-000'], { findings: lack });
  // A lack that takes in the whole period ends here with its notice; a partial one is reported and
  // the comparison still runs. `isWhole` is undefined when nothing is lacking, which lets it run
  // too.
  if (!lack?.isWhole) await compare(file, firm, archive, run);
}

/** The two directions, with the words and rules of each. */
const directions = {
  sales: {
    missingInSaft: rules['EF-001'],
    missingInEfactura: rules['EF-002'],
    difference: rules['EF-003'],
    outside: rules['EF-004'],
    recent: rules['EF-005'],
    towards: 'către',
    among: 'vânzare',
  },
  purchase: {
    missingInSaft: rules['EF-101'],
    missingInEfactura: rules['EF-102'],
    difference: rules['EF-103'],
    outside: rules['EF-104'],
    recent: rules['EF-105'],
    towards: 'de la',
    among: 'achiziție',
  },
} as const;

type Kind = keyof typeof directions;

async function compare(file: FileToCompare, firm: ListedFirm, archive: Archive, run: Run): Promise<void> {
  const books = openBooks(file.id);
  const booked = {
    sales: await invoicesInFile(books, 'sales'),
    purchase: await invoicesInFile(books, 'purchase'),
  };
  // The booked invoices have to be read first, because their dates decide how far back the archive
  // is searched.
  const sent = await archivedInvoices(file, firm, [...booked.sales, ...booked.purchase]);
  const sizes = [sent.sales, sent.purchase, booked.sales, booked.purchase].map(({ length }) => length);
  console.log(`[eFactura verify] import ${file.id}, ${file.code}, ${file.start} – ${file.end}:`, ...sizes);

  // The count of late purchases and the numbers of those booked later, gathered over the loop for
  // the closing text, which must not count them as found in this file.
  let explained = 0;
  const bookedLater: string[] = [];
  for (const kind of ['sales', 'purchase'] as const) {
    const { missingInSaft, differences, missingInEfactura } = await matchInTurns(sent[kind], booked[kind], {
      ownNumbers: kind === 'sales',
    });
    // Those of neighbouring periods belong into other files, as may those of a segment.
    const inPeriod = file.isSegment ? [] : missingInSaft.filter(isInPeriod);
    // For sales no later file is searched: one that its own period lacks is reported even if the
    // next month has it.
    const missing = kind === 'purchase' ? await notBookedLater(inPeriod, file) : inPeriod;
    // Membership goes by identity, so `notBookedLater` has to give back the very objects it was
    // given. Copies would all be taken for booked later and vanish from the report.
    const isMissing = new Set(missing);
    for (const invoice of inPeriod) if (!isMissing.has(invoice)) bookedLater.push(invoice.invoice_number);
    explained += reportMissingInSaft(run, kind, missing, file);
    const wrong = kind === 'purchase' ? await withoutCars(books, differences) : differences;
    report(run, directions[kind].difference, {
      findings: wrong.map((difference) => differenceNotice(kind, difference)),
    });
    reportMissingInEfactura(run, kind, missingInEfactura, archive, file, sent.unread);
  }

  const issued = sent.sales.filter(isInPeriod).length;
  const received = sent.purchase.filter(isInPeriod).length;
  const unread = unreadIn(file, sent.unread);
  if (unread.length > 0) {
    const text =
      '[factură din SPV a|facturi din SPV au] ajuns în arhivă fără conținut, deci nu se știe dacă [este înregistrată|sunt înregistrate].';
    const title = 'Facturi din e-Factura al căror conținut nu a putut fi citit';
    report(run, rules['EF-000'], { findings: { title, details: withNumbers(unread, text) } });
  }
  // Worked out before the closing line is added. Unread invoices are asked for separately because
  // their notice is an info, which by itself would not prevent the all-clear.
  const isClean = unread.length === 0 && run.results.every(({ status }) => status === 'info');
  // A segment gets the plain counts instead: what it lacks was passed over above, so an all-clear
  // would claim more than was checked.
  if (isClean && !file.isSegment) {
    report(run, rules['EF-OK'], {
      allClear: { details: allClearText(issued, received, explained, bookedLater) },
    });
  } else {
    const sales = counted(booked.sales.length, 'vânzare', 'vânzări');
    const purchases = counted(booked.purchase.length, 'achiziție', 'achiziții');
    const sentText = `${issued} ${issued === 1 ? 'emisă' : 'emise'} / ${received} ${received === 1 ? 'primită' : 'primite'}`;
    report(run, rules['EF-SUM'], {
      findings: { details: `e-Factura: ${sentText} în perioadă · SAF-T: ${sales} / ${purchases}.` },
    });
  }
}

type Difference = AmountDifference<ArchivedInvoice, InvoiceInFile>;

/** Many programs write only the half of the VAT on a company car that is deducted. */
async function withoutCars(books: Books, differences: Difference[]): Promise<Difference[]> {
  const halves = new Map<number, number>();
  for await (const some of slicesInTurns(differences)) {
    for await (const rows of books.purchases.slices<{ id: number; vat: number }>({
      select: 'line.invoice_id AS id, SUM(line.vat) AS vat',
      where: `${prefixCondition('line.tax_code', halfDeducted)} AND line.invoice_id IN (${placeholders(some)})`,
      parameters: some.map(({ booked }) => booked.id),
      groupBy: 'line.invoice_id',
    })) {
      for (const { id, vat } of rows) halves.set(id, vat);
    }
  }
  return differences.filter(({ eInvoice, booked }) => {
    const half = halves.get(booked.id);
    // Adds the deducted half a second time: with 142.5 booked of 285, 142.5 + 142.5 agrees with
    // the e-invoice and the difference is dropped. With 100 booked, 200 still disagrees and it
    // stays, as does an invoice without such a line.
    return !half || !amountsAgree(eInvoice, { ...booked, tax: booked.tax + half });
  });
}

/** An invoice of June may come in July, and is then booked with that month, which also tells where the sums differ. */
async function notBookedLater(
  missing: ArchivedInvoice[],
  { userId, code, start, end }: FileToCompare,
): Promise<ArchivedInvoice[]> {
  if (missing.length === 0) return missing;
  const later = (await periodsOf(userId, code, hasDocuments)).filter(({ firstDay }) => firstDay > end);
  const imports = later.flatMap((period) => period.imports);
  const booked = await invoicesOfDays(imports, 'purchase', [start, end]);
  // An invoice booked later with another sum does not count as missing here; its amounts are left
  // to the comparison of that later file.
  return (await matchColumns(missing, booked)).missingInSaft;
}

/** Of those received, some are `late` for this file, and others were found in that of a later period. */
function allClearText(issued: number, received: number, late: number, bookedLater: string[]): string {
  if (issued + received === 0) return 'Arhiva e-Factura nu are facturi din această perioadă.';
  // The two deductions do not overlap, since late ones are counted after those booked later were
  // taken out. With 3 received and 1 late, 2 are found.
  const found = received - late - bookedLater.length;
  const here =
    issued > 1 && found > 1
      ? `Toate cele ${counted(issued, 'factură emisă', 'facturi emise')} și ${found} primite din e-Factura au corespondent în SAF-T, fără diferențe de sume.`
      : `Facturile din e-Factura (emise: ${issued}, primite: ${found}) au corespondent în SAF-T, fără diferențe de sume.`;
  const text =
    '[factură primită este înregistrată într-o perioadă ulterioară, unde i se verifică și suma|facturi primite sunt înregistrate în perioade ulterioare, unde li se verifică și sumele].';
  const elsewhere = bookedLater.length > 0 ? withNumbers(bookedLater, text) : '';
  if (issued + found > 0) return here + optional(' Încă ', elsewhere);
  return elsewhere || 'Facturile primite din această perioadă au ajuns în SPV după sfârșitul ei.';
}

/* The archive's side. */

interface ArchivedInvoice extends EInvoice, Pick<EfacturaRow, 'id' | 'partner_name' | 'data_mesaj'> {
  total_tva: number;
}

/**
 * An invoice without a readable date is given 183 days and so is not reported as missing from the
 * file, though it still takes part in the matching.
 */
const isInPeriod = ({ daysOutside }: ArchivedInvoice) => daysOutside === 0;

/** Whoever's invoice arrived without its content: partner and day of the message. */
type Unread = Map<string, string[]>;

/** Those that may be of the period: an invoice is sent within a week or so. */
function unreadIn({ start, end }: FileToCompare, unread: Unread): string[] {
  // For a period that ends on 31 March, messages up to 7 April count. A message without a day
  // gives an empty text, which sorts before `start` and drops out.
  const latest = addDays(end, 7);
  return [...unread].flatMap(([partner, days]) =>
    days
      .filter((day) => day >= start && day <= latest)
      .map((day) => `${partner ? `CIF ${partner}` : 'partener necunoscut'} din ${withShownDays(day)}`),
  );
}

/** All that any of the booked invoices could be: some are booked months later. */
async function archivedInvoices(file: FileToCompare, firm: ListedFirm, booked: InvoiceInFile[]) {
  const { start, end } = file;
  const dates = booked.map(({ invoice_date }) => invoice_date ?? '').filter(isDate);
  // Takes the period's first day, or the oldest booked date if that is earlier, and goes 183 days
  // further back. For March 2025 without older bookings that is 30 August 2024, and `latest` is 30
  // September 2025.
  const earliest = addDays(
    dates.reduce((first, date) => (date < first ? date : first), start),
    -183,
  );
  const latest = addDays(end, 183);
  const found = {
    sales: [] as ArchivedInvoice[],
    purchase: [] as ArchivedInvoice[],
    unread: new Map() as Unread,
  };
  const seen = new Set<string>();
  for await (const rows of archivedRows(file, firm)) {
    for (const row of rows) {
      const partner_cif = cuiCanonic(row.partner_cif);
      // A row without a number counts as unread and cannot be matched. It is kept by partner and
      // day, so that it can explain a booked invoice without counterpart.
      if (!row.invoice_number) {
        addTo(found.unread, partner_cif, messageDate(row));
        continue;
      }
      const date = (row.issue_date ?? '').slice(0, 10);
      if (isDate(date) && (date < earliest || date > latest)) continue;
      // Some are sent twice.
      const key = [row.directie, partner_cif, row.invoice_number, date, row.total].join('\0');
      // Date and total are part of the key, so the same number with another sum counts as an
      // invoice of its own. Of equal ones the lowest id stays, as the rows come in that order.
      if (seen.has(key)) continue;
      seen.add(key);
      // Inside the period both distances are zero or less, which gives 0. An invoice of 2 April
      // for a period that ends on 31 March is 2 days outside.
      const daysOutside = !isDate(date) ? 183 : Math.max(0, daysBetween(date, start), daysBetween(end, date));
      // The query admits two directions, so what is not `emisa` is `primita`. The number is
      // written again because the check above has ruled out null, which the type of the spread row
      // does not know.
      found[row.directie === 'emisa' ? 'sales' : 'purchase'].push({
        ...row,
        invoice_number: row.invoice_number,
        partner_cif,
        daysOutside,
      });
    }
  }
  return found;
}

/**
 * Reads pages of 5000 rows, each beginning after the last id of the one before, which works
 * because they are ordered by id. Rows may be stored under the canonical code or the firm's own
 * form of it, so both are asked for.
 */
async function* archivedRows(
  { userId, code }: FileToCompare,
  { cif }: ListedFirm,
): AsyncGenerator<EfacturaRow[]> {
  let last = 0;
  for (;;) {
    const rows = await getDatabase().all<EfacturaRow>(
      `SELECT id, directie, data_mesaj, invoice_number, issue_date, partner_cif, partner_name, currency,
         total_fara_tva, total_tva, total
       FROM efactura_invoices WHERE user_id = ? AND cif IN (?, ?) AND id > ? AND directie IN ('emisa', 'primita')
       ORDER BY id LIMIT 5000`,
      [userId, code, cif, last],
    );
    if (rows.length > 0) yield rows;
    await turnOfEventLoop();
    // A short page is the last one. Exactly 5000 rows cost one more query, which comes back empty
    // and is not yielded.
    if (rows.length < 5000) return;
    last = rows.at(-1)?.id ?? 0;
  }
}

function messageDate({ data_mesaj }: Pick<EfacturaRow, 'data_mesaj'>): string {
  // `202504011010` becomes `2025-04-01`, which can be compared as text with the days of a period.
  // What does not begin with eight digits stays as it is, and null becomes empty.
  return (data_mesaj ?? '').replace(/^(\d{4})(\d\d)(\d\d).*$/, '$1-$2-$3');
}

/* What is reported. */

/** Gives how many are left out because they may be booked in the next period. */
function reportMissingInSaft(
  run: Run,
  kind: Kind,
  missing: ArchivedInvoice[],
  { end }: FileToCompare,
): number {
  const { missingInSaft: rule, towards, among } = directions[kind];
  // With a period that ends on 2025-03-31, a purchase whose message is of 2025-04-01 is late.
  // Sales are never treated so.
  const late = kind === 'purchase' ? missing.filter((invoice) => messageDate(invoice) > end) : [];
  report(run, rule, {
    findings: missing
      .filter((invoice) => !late.includes(invoice))
      .map((invoice) => ({
        details: markup`Factura ${invoice.invoice_number} din ${invoice.issue_date} ${towards} ${partnerOf(invoice)} (total ${invoice.total} ${invoice.currency || 'RON'}) există în SPV, dar nu a fost găsită între facturile de ${among} din SAF-T.`,
        expected: invoice.total,
        found: 0,
        subject: { kind: 'eInvoice', code: invoice.invoice_number, id: invoice.id },
      })),
  });
  if (late.length > 0) {
    // The brackets hold the singular and the plural, between which `withNumbers` chooses by the
    // count.
    const text = `[factură primită a ajuns|facturi primite au ajuns] în SPV după ${markup`${end}`}, deci [poate fi înregistrată|pot fi înregistrate] în perioada următoare.`;
    report(run, rule, {
      findings: {
        status: 'info',
        title: 'Facturi primite în e-Factura după sfârșitul perioadei, lipsă din SAF-T',
        details: withNumbers(
          late.map(({ invoice_number }) => invoice_number),
          text,
        ),
      },
    });
  }
  return late.length;
}

function differenceNotice(kind: Kind, { eInvoice, booked, difference, basis }: Difference): Notice {
  const { total, total_fara_tva: net, total_tva: vat, invoice_number: number } = eInvoice;
  // The booked `total` is without VAT and that of the e-invoice includes it, hence the sum.
  // Rounding removes what binary fractions leave over.
  const inFile = round2(booked.total + booked.tax);
  const sides =
    basis === 'net'
      ? markup`bază e-Factura ${net} RON vs bază SAF-T ${booked.total}`
      : markup`total e-Factura ${total} (bază ${net} + TVA ${vat}) RON vs total SAF-T ${inFile} (bază ${booked.total} + TVA ${booked.tax})`;
  return {
    details:
      markup`Factura ${number} ${directions[kind].towards} ${partnerOf(eInvoice)}: ` +
      sides +
      markup` (diferență ${difference}).`,
    expected: basis === 'net' ? net : total,
    found: basis === 'net' ? booked.total : inFile,
    subject: { kind, code: booked.code, id: booked.id },
  };
}

function reportMissingInEfactura(
  run: Run,
  kind: Kind,
  missing: InvoiceInFile[],
  archive: Archive,
  file: FileToCompare,
  unread: Unread,
): void {
  const { missingInEfactura: rule, outside, recent, among } = directions[kind];
  // Where no limit is in force at the period's end, 0 leaves purchases without VAT or without any
  // sum as the ones to be excused.
  const limit = inForce(legalLimits.receipt, file.end) ?? 0;
  const groups = groupedBy(missing, (invoice): Standing => {
    const date = invoice.invoice_date ?? '';
    // Without a date the whole period is judged, as nothing tells where in it the invoice belongs.
    const standing = isDate(date) ? standingOf(archive, date) : standingOf(archive, file.start, file.end);
    const mayBeUnread = unread.get(invoice.partner_cif)?.some((day) => day >= date) ?? false;
    // An unread message from the same partner, of the invoice's day or later, may be this very
    // invoice, which then joins the failed downloads instead of being called missing. Standings
    // other than `certain` already carry their own explanation and stay.
    return standing === 'certain' && mayBeUnread ? 'failed' : standing;
  });
  const certain = groupedBy(
    groups.get('certain') ?? [],
    (invoice) => kind === 'purchase' && mayBeReceipt(invoice, limit),
  );
  report(run, rule, { findings: certain.get(false)?.map((invoice) => missingNotice(kind, invoice)) });
  const exempt = certain.get(true);
  if (exempt) {
    const text = `[factură de achiziție|facturi de achiziție] fără TVA sau de cel mult ${counted(limit, 'leu', 'lei')} nu [are|au] corespondent în SPV. [Poate fi un bon fiscal, o asigurare sau un serviciu bancar, care nu se transmite|Pot fi bonuri fiscale, asigurări sau servicii bancare, care nu se transmit] în e-Factura.`;
    report(run, rule, {
      findings: {
        status: 'info',
        title: 'Achiziții fără corespondent în e-Factura, care pot fi scutite de transmitere',
        details: withNumbers(numbersOf(exempt), text),
      },
    });
  }
  for (const [reason, rule, title] of [
    ['before', outside],
    ['gap', outside],
    ['recent', recent],
    ['failed', recent, `Facturi de ${among} necorelabile — descărcări nereușite din SPV`],
  ] as const) {
    // Each reason that occurs gets one line with its invoices together. `before` and `gap` share a
    // rule but are told apart in the text.
    const those = groups.get(reason);
    if (!those) continue;
    const details = sharedText(kind, reason, numbersOf(those), archive);
    report(run, rule, { findings: { title, details } });
  }
}

const numbersOf = (invoices: InvoiceInFile[]) => invoices.map(({ invoice_no }) => invoice_no);

/** Receipts and insurance policies are booked as invoices, too. */
function mayBeReceipt({ total, tax }: InvoiceInFile, limit: number): boolean {
  // With a limit of 500, 900 lei without VAT pass for lack of VAT and 50 lei for their size, while
  // 500 lei with VAT on top pass for neither. `Math.abs` measures a return by its size as well.
  return round2(tax) === 0 || Math.abs(round2(total + tax)) <= limit;
}

function missingNotice(kind: Kind, invoice: InvoiceInFile): Notice {
  const { invoice_no: number, total, tax, code, id } = invoice;
  // The amounts are those without VAT, and the zero stands on opposite sides: a sale of 2000 gives
  // 0 - 2000 = -2000, a purchase of 1000 gives 1000 - 0 = 1000.
  const subject = { kind, code, id };
  return kind === 'sales'
    ? {
        details: markup`Factura ${number} către ${partnerOf(invoice)} (valoare ${total} lei, TVA ${tax} lei) nu are corespondent în mesajele e-Factura ale perioadei. Verifică dacă a fost transmisă în SPV (obligatoriu B2B).`,
        expected: 0,
        found: total,
        subject,
      }
    : {
        details: markup`Factura ${number} de la ${partnerOf(invoice)} (valoare ${total} lei, TVA ${tax} lei) este înregistrată în contabilitate, dar nu există între facturile primite prin SPV. Furnizorul RO era obligat să o transmită în e-Factura — verificați autenticitatea facturii; fără exemplarul din SPV, TVA-ul aferent nu este deductibil (Legea 296/2023).`,
        expected: total,
        found: 0,
        subject,
      };
}

function partnerOf({
  partner_name,
  partner_cif,
}: {
  partner_name: string | null;
  partner_cif: string;
}): string {
  // An empty name falls back to the code just as null does.
  return partner_name || `CIF ${partner_cif}`;
}
