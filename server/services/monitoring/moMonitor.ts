import { cleanCui } from '../../../contract/companyCodes.ts';
import { counted } from '../../../contract/counts.ts';
import { asLongRun, noteFailure, outsidePause } from '../../base/outside/outsideService.ts';
import { placesFor } from '../../base/work/placesFor.ts';
import { singleRuns } from '../../base/work/singleRuns.ts';
import { getDatabase, type Statements, type Value } from '../../config/database.ts';
import { romanianDate } from '../../utils/clock.ts';
import { isDuplicateKey } from '../../utils/errors.ts';
import { placeholders } from '../../utils/lists.ts';
import {
  fetchPdf,
  listPiv,
  parseAnnouncements,
  pdfToPages,
  resolveDoc,
  type MoAnnouncement,
  type MoDocument,
  type MoIssue,
} from '../registries/moPiv.ts';
import { newsOfRun, type NoticeText } from './news.ts';

/** What one run over a day's issues of the Official Gazette, Part IV, has brought. */
export interface MoRun {
  date: string;
  /** Issues processed by this run. */
  numere: number;
  /** New announcements about watched firms. */
  publicatii: number;
  /** Users who have any. */
  useri?: number;
  /** Issues that could not be read, "123/2026"; the next run tries them again. */
  numere_fara_raspuns?: string[];
  note?: string;
}

export interface MoRunOptions {
  /** Also the issues that were processed before, as for firms that have been watched only since. */
  force?: boolean;
  /** The first issues of the day only; 0 for all. */
  limit?: number;
  delayMs?: number;
}

/**
 * An issue is at times completed only on the next day, and a silent morning is made up for by a later one: what has
 * been read already is left out.
 */
export async function runMoDaily(): Promise<MoRun[]> {
  console.log('[Cron] Verificare Monitorul Oficial Partea IV...');
  const now = Date.now();
  const runs: MoRun[] = [];
  let failure: unknown;
  for (let back = 7; back >= 0; back -= 1) {
    const date = romanianDate(new Date(now - back * day));
    try {
      runs.push(await runMoCheck(date));
    } catch (error) {
      noteFailure(`[MO] ${date}:`, error);
      failure = error;
    }
  }
  if (runs.length === 0) throw failure;
  const unread = runs.flatMap(({ numere_fara_raspuns }) => numere_fara_raspuns ?? []);
  if (unread.length > 0 && runs.every(({ numere }) => numere === 0)) {
    throw new Error(`Niciun număr nou din Monitorul Oficial nu a putut fi citit: ${unread.join(', ')}`);
  }
  return runs;
}

/**
 * Puts the announcements of a day, "YYYY-MM-DD", into the index of all firms and into the lists of the
 * users who watch them, and tells these users. Issues take much memory: one run at a time, and who asks for what is
 * being read or waits to be read gets the same.
 */
export function runMoCheck(date: string, options: MoRunOptions = {}): Promise<MoRun> {
  const { force = false, limit = 0 } = options;
  return runs.run(`${date} ${force} ${limit}`, () => places.use(() => checkDay(date, options)));
}

const runs = singleRuns<MoRun>();
const places = placesFor(1);

function checkDay(date: string, { force = false, limit = 0, delayMs = 1200 }: MoRunOptions): Promise<MoRun> {
  return asLongRun(async () => {
    const watchers = await watchersByCode();
    const ofDay = await listPiv(date);
    const issues = limit > 0 ? ofDay.slice(0, limit) : ofDay;
    if (issues.length === 0) {
      return { date, numere: 0, publicatii: 0, note: 'Niciun număr PIV în această zi.' };
    }

    let numere = 0;
    const failed: string[] = [];
    const news = newsOfRun(notice);
    for (const issue of issues) {
      try {
        if (!force && (await isProcessed(issue))) continue;
        const document = await resolveDoc(issue.nr, issue.an);
        if (!document) continue;
        await processIssue({ date, issue, document, watchers, news });
        numere += 1;
      } catch (error) {
        const name = `${issue.nr}/${issue.an}`;
        noteFailure(`[MO] eroare la ${name}:`, error);
        failed.push(name);
      }
      await outsidePause(delayMs);
    }

    const found = news.counts();
    const publicatii = found.reduce((sum, [, count]) => sum + count, 0);
    return { date, numere, publicatii, useri: found.length, numere_fara_raspuns: failed };
  });
}

interface Watcher {
  user_id: number;
  company_name: string | null;
}

interface IssueRun {
  date: string;
  issue: MoIssue;
  document: MoDocument;
  watchers: Map<string, Watcher[]>;
  news: ReturnType<typeof newsOfRun>;
}

async function watchersByCode(): Promise<Map<string, Watcher[]>> {
  const partners = await getDatabase().all<Watcher & { cui: string }>(
    'SELECT user_id, cui, company_name FROM monitorizare_parteneri ORDER BY id',
  );
  const byCode = new Map<string, Watcher[]>();
  for (const { cui, ...watcher } of partners) {
    const code = cleanCui(cui);
    if (code !== '') byCode.set(code, [...(byCode.get(code) ?? []), watcher]);
  }
  return byCode;
}

/** Marked only when everything is written, so that a later run completes what this one could not. */
async function processIssue({ date, issue, document, watchers, news }: IssueRun): Promise<void> {
  const { doc, subfolder, pageUrl } = document;
  const announcements = parseAnnouncements(await pdfToPages(await fetchPdf(doc, subfolder, { pageUrl })));
  for (const announcement of announcements) {
    for (const cui of announcement.cuis) {
      const company_name = `${announcement.firma} ${announcement.forma}`.trim();
      const row = rowOf(announcement, cui, { date, issue, document });
      await unlessThere(() => insert('mo_anunturi', { ...row, company_name: company_name.slice(0, 255) }));
      for (const { user_id, company_name } of watchers.get(cui) ?? []) {
        const publication = { ...row, user_id, company_name };
        await unlessThere(() =>
          news.keep(user_id, (statements) => insert('mo_publicatii', publication, statements)),
        );
      }
    }
  }
  const processed = { ...issue, data_mo: date, anunturi: announcements.length };
  await unlessThere(() => insert('mo_numere_procesate', processed));
}

/** What both tables hold, cut to their columns. */
function rowOf(
  { page, tipAct, nrHotarare, dataAct, ref, excerpt }: MoAnnouncement,
  cui: string,
  { date, issue, document }: Pick<IssueRun, 'date' | 'issue' | 'document'>,
) {
  const nr_hotarare = nrHotarare?.slice(0, 20) ?? null;
  const ref_publicare = ref?.slice(0, 40) ?? null;
  const place = ref_publicare ?? `${page}-${nr_hotarare ?? ''}`;
  return {
    cui,
    nr_mo: issue.nr.slice(0, 20),
    an: issue.an.slice(0, 8),
    data_mo: date,
    doc: document.doc.slice(0, 40),
    subfolder: document.subfolder.slice(0, 40),
    page,
    tip_act: tipAct,
    nr_hotarare,
    data_act: dataAct,
    ref_publicare,
    excerpt,
    dedup_key: [cui, issue.nr, issue.an, place].join('|').slice(0, 140),
  };
}

async function insert(
  table: string,
  row: Record<string, Value>,
  statements: Statements = getDatabase(),
): Promise<void> {
  const columns = Object.keys(row);
  await statements.run(
    `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${placeholders(columns)})`,
    Object.values(row),
  );
}

/** A row that an earlier run has written stays as it is. */
async function unlessThere(write: () => Promise<unknown>): Promise<void> {
  try {
    await write();
  } catch (error) {
    if (!isDuplicateKey(error)) throw error;
  }
}

async function isProcessed({ nr, an }: MoIssue): Promise<boolean> {
  const row = await getDatabase().get('SELECT id FROM mo_numere_procesate WHERE nr = ? AND an = ?', [nr, an]);
  return row !== null;
}

const notice: NoticeText = {
  type: 'mo_alert',
  title: 'Apariție în Monitorul Oficial',
  message: (count) =>
    `${counted(count, 'publicație nouă', 'publicații noi')} în Monitorul Oficial Partea a IV-a pentru firmele monitorizate.`,
};

const day = 24 * 60 * 60 * 1000;
