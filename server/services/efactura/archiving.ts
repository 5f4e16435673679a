/*
 * Takes the listed messages of one company one at a time: those already in efactura_invoices are
 * skipped, invoices are downloaded, stored and read, and what comes of it is recorded as a row. A
 * failed download is put off and handed back with the time it first failed; the times of earlier
 * runs come in with the firm and decide when waiting ends. Refusals that outlast the wait are
 * settled after the loop, once it is known whether this run fetched anything. Files are written
 * before their rows, so a row that finds no company may leave a file to remove.
 */
import type { FirmSync } from '../../../contract/efactura.ts';
import { OutsideError } from '../../base/outside/httpClient.ts';
import { getDatabase } from '../../config/database.ts';
import { isoTime } from '../../utils/clock.ts';
import { cutText } from '../../utils/cutText.ts';
import { isDuplicateKey, messageOf, toldMessage } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { placeholders } from '../../utils/lists.ts';
import { slicesInTurns } from '../../utils/longLists.ts';
import { downloadMessage, RefusedToken, type Message } from './anafMessages.ts';
import { day, failedDownloadsOf, type CoverageOfFirm, type FailedDownloads } from './coverage.ts';
import { archiveMessage, invoiceXmlIn, removeArchived } from './efacturaArchive.ts';
import { LostSignature, type Access } from './signatures.ts';
import { parseUblInvoice } from './ublInvoice.ts';

interface Firm extends CoverageOfFirm {
  id: number;
  user_id: number;
}

interface Archived {
  result: FirmSync;
  /** For the next run; null when every message is archived. */
  failed: FailedDownloads | null;
  /** Why the first download failed. */
  failure: string;
}

/** Downloads and records what the archive does not have yet, in the order listed. */
export async function archiveNewMessages(
  firm: Firm,
  cif: string,
  messages: Message[],
  access: Access,
): Promise<Archived> {
  const result = { cif, found: messages.length, new: 0, skipped: 0, errors: 0 };
  const known = await archivedIds(firm.user_id, cif, messages);
  const before = failedDownloadsOf(firm)?.since ?? {};
  // Infinity gives way to the first `putOff`, which also counts an error; without errors the whole
  // object is dropped for null, so Infinity is not handed on.
  const failed: FailedDownloads = { from: Infinity, since: {} };
  let failure = '';
  /** Nobody answers any more, or nobody this signature: the rest is not asked for. */
  let isOver = false;
  let isAnyFetched = false;
  let lockedInARow = 0;
  /** Refused for so long that they are given up, unless it is the signature that is refused. */
  const locked: Message[] = [];

  for (const message of messages) {
    if (message.id === '') continue;
    if (known.has(keyOf(message))) {
      result.skipped += 1;
      continue;
    }
    // Marked before the download, so an id listed twice is tried once and counted as skipped the
    // second time, even when the first try was put off.
    known.add(keyOf(message));
    let file = {};
    if (isInvoice(message)) {
      try {
        // Thrown to share the catch below: the message is put off like a failed one, but neither
        // logged nor counted as a refusal.
        if (isOver) throw unasked;
        file = await fetchInvoice(firm.user_id, message, access);
        isAnyFetched = true;
        lockedInARow = 0;
      } catch (error) {
        const isLocked = error instanceof RefusedToken;
        if (error !== unasked) {
          console.error(`[eFactura] download ${message.id} (cif ${cif}):`, messageOf(error));
          failure ||= toldMessage(error);
          // Only refusals without a break count. A fetched invoice or another kind of failure
          // starts again at 0; the twentieth in a row ends the downloads, while the loop goes on
          // to record messages that need none.
          lockedInARow = isLocked ? lockedInARow + 1 : 0;
          isOver = lockedInARow === 20 || endsRun(error);
        }
        // A service that is away, or a lost signature, says nothing about this one message.
        const isOwn = error !== unasked && !isAway(error) && !(error instanceof LostSignature);
        // A first failure has no earlier time, so its age is about 0 and it is put off. One that
        // first failed eight days ago passes the 7 days and goes on to be recorded without a file,
        // or to `locked` when it was refused.
        if (!isOwn || Date.now() - sinceOf(message) < patience) {
          putOff(message);
          continue;
        }
        if (isLocked) {
          locked.push(message);
          continue;
        }
      }
    }
    await add({ ...rowOf(message), ...file });
  }
  // One fetched invoice shows that the signature works, so the refusal concerns these messages and
  // they are recorded without files. With none fetched it may be the signature, and they wait for
  // another run.
  for (const message of locked) {
    if (isAnyFetched) await add(rowOf(message));
    else putOff(message);
  }
  return { result, failed: result.errors > 0 ? failed : null, failure };

  function sinceOf({ id }: Message): number {
    return before[id] ?? Date.now();
  }

  function putOff(message: Message): void {
    result.errors += 1;
    // Keeps the time of the first failure, not of this one; otherwise the wait would start afresh
    // with each run and never end.
    failed.since[message.id] = sinceOf(message);
    failed.from = Math.min(failed.from, createdAt(message));
  }

  async function add(row: MessageRow): Promise<void> {
    const recorded = await record(firm, cif, row);
    // Ends the whole run by rejecting `archiveNewMessages`, so the counts and postponed downloads
    // collected so far are not returned.
    if (recorded === 'firm gone') throw new Error('Firma nu mai este în lista de sincronizare');
    result[recorded] += 1;
    await turnOfEventLoop();
  }
}

/** A message that is refused for so long is recorded without a file, and holds nothing up any longer. */
const patience = 7 * day;
/**
 * One shared object, recognised by identity in the catch.
 */
const unasked = new Error('unasked');

/** When it was created; from the earliest time on where the message does not say. */
function createdAt({ data_creare }: Message): number {
  // "202509051430" becomes 5 September 2025, 14:30 in the server's time zone; the month is lowered
  // by one because Date counts from 0. A text that does not open with twelve digits gives 0.
  const [, ...parts] = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)/.exec(data_creare) ?? [];
  const [year = 0, month = 1, date, hours, minutes] = parts.map(Number);
  return parts.length > 0 ? new Date(year, month - 1, date, hours, minutes).getTime() : 0;
}

function isInvoice({ directie }: Message): boolean {
  return directie === 'primita' || directie === 'emisa';
}

function isAway(error: unknown): boolean {
  return error instanceof OutsideError && error.failure !== 'unusable';
}

/**
 * Narrower than `isAway`: after other outages the next message is still tried.
 */
function endsRun(error: unknown): boolean {
  if (error instanceof LostSignature) return true;
  return error instanceof OutsideError && ['given up', 'unset'].includes(error.failure);
}

/**
 * Cut to the length of the anaf_id column, so that a long id still matches what was stored of it.
 */
function keyOf({ id }: Message): string {
  return cutText(id, 40) ?? '';
}

async function archivedIds(userId: number, cif: string, messages: Message[]): Promise<Set<string>> {
  const known = new Set<string>();
  for await (const slice of slicesInTurns(messages.map(keyOf))) {
    const rows = await getDatabase().all<{ anaf_id: string }>(
      `SELECT anaf_id FROM efactura_invoices WHERE user_id = ? AND cif = ? AND anaf_id IN (${placeholders(slice)})`,
      [userId, cif, ...slice],
    );
    for (const { anaf_id } of rows) known.add(anaf_id);
  }
  return known;
}

/** The columns and how many characters each takes: MySQL refuses longer texts. */
const lengths = {
  anaf_id: 40,
  id_solicitare: 40,
  directie: 10,
  data_mesaj: 30,
  detalii: 16_000,
  invoice_number: 100,
  issue_date: 30,
  partner_cif: 20,
  partner_name: 255,
  currency: 10,
  file_path: 255,
};

type MessageRow = Record<keyof typeof lengths, string | null> & {
  total_fara_tva: number;
  total_tva: number;
  total: number;
};

/**
 * What is known without the file. The partner is the issuer of a received invoice and the buyer of
 * a sent one: "cif_emitent=123" in `detalii` of a received one gives "123". What `fetchInvoice`
 * finds is laid over this.
 */
function rowOf(message: Message): MessageRow {
  const { id, id_solicitare, directie, data_creare, detalii } = message;
  const partner = { primita: /cif_emitent\s*=\s*(\d+)/i, emisa: /cif_beneficiar\s*=\s*(\d+)/i };
  return {
    anaf_id: id,
    id_solicitare,
    directie,
    data_mesaj: data_creare,
    detalii,
    invoice_number: null,
    issue_date: null,
    partner_cif:
      directie === 'primita' || directie === 'emisa' ? (partner[directie].exec(detalii)?.[1] ?? null) : null,
    partner_name: null,
    currency: null,
    file_path: null,
    total_fara_tva: 0,
    total_tva: 0,
    total: 0,
  };
}

/** Whatever opens as a ZIP is kept, also when nobody can read the invoice in it. */
async function fetchInvoice(userId: number, message: Message, access: Access): Promise<Partial<MessageRow>> {
  const archive = await access((token) => downloadMessage(token, message.id));
  // Checked before anything is stored. This plain error counts against the message itself, so
  // after the 7 days it is recorded without a file.
  const xml = await invoiceXmlIn(archive).catch((cause: unknown) => {
    throw new Error('ANAF a trimis altceva decât arhiva ZIP a facturii.', { cause });
  });
  const file_path = await archiveMessage(userId, message.id, archive);
  try {
    return { file_path, ...(xml === null ? {} : await summaryOf(xml, message)) };
  } catch (error) {
    // Not thrown on: the file is already stored, and the message is recorded with it instead of
    // being downloaded again.
    console.error(`[eFactura] invoice ${message.id} not read:`, messageOf(error));
    return { file_path };
  }
}

/**
 * A partner's number or name is added only where the invoice has one, so an empty value does not
 * wipe out the number taken from `detalii`.
 */
async function summaryOf(xml: string, { directie }: Message): Promise<Partial<MessageRow>> {
  const invoice = await parseUblInvoice(xml);
  if (!invoice) return {};
  const partner = directie === 'primita' ? invoice.supplier : invoice.customer;
  return {
    invoice_number: invoice.invoiceNumber,
    issue_date: invoice.issueDate,
    currency: invoice.currency,
    total_fara_tva: invoice.totalFaraTva,
    total_tva: invoice.totalTva,
    total: invoice.total,
    ...(partner.cif && { partner_cif: partner.cif }),
    ...(partner.name && { partner_name: partner.name }),
  };
}

/** Only while its company is on the list: the account may have gone meanwhile, and its files with it. */
async function record(firm: Firm, cif: string, row: MessageRow): Promise<'new' | 'skipped' | 'firm gone'> {
  // One list gives both the column names and the order of the values, which keeps the placeholders
  // in step. A new field in the row needs a column of the same name.
  const columns = Object.keys(row) as (keyof MessageRow)[];
  const values = columns.map((column) => {
    const value = row[column];
    return typeof value === 'string' && column in lengths
      ? cutText(value, lengths[column as keyof typeof lengths])
      : value;
  });
  try {
    // Selecting from efactura_firms makes the check and the insert one statement: when the
    // company's row is gone, nothing is selected and `changes` is 0. A separate check could be
    // outdated by the time of the insert.
    const { changes } = await getDatabase().run(
      `INSERT INTO efactura_invoices (user_id, cif, created_at, ${columns.join(', ')})
       SELECT user_id, ?, ?, ${placeholders(columns)} FROM efactura_firms WHERE id = ?`,
      [cif, isoTime(), ...values, firm.id],
    );
    if (changes > 0) return 'new';
  } catch (error) {
    // The message was recorded after `archivedIds` had looked, for instance by another run.
    if (isDuplicateKey(error)) return 'skipped';
    throw error;
  }
  // The file was stored before the company turned out to be gone. It is removed unless another row
  // of the same user names it.
  if (row.file_path && !(await isReferred(firm.user_id, row.file_path))) await removeArchived(row.file_path);
  return 'firm gone';
}

async function isReferred(userId: number, file: string): Promise<boolean> {
  const row = await getDatabase().get(
    'SELECT id FROM efactura_invoices WHERE user_id = ? AND file_path = ?',
    [userId, file],
  );
  return row !== null;
}
