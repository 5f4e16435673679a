/*
 * Turns the findings of an import's checks into events and lays them out by day, with those that
 * have no day in a list of their own. Findings are read by severity up to a limit, then joined
 * with the documents that they name, from which an event takes its day, amount and partner. The
 * totals in the summary are counted apart from the events read, so they stay whole when the list
 * is cut.
 */
import { isDate } from '../../../contract/calendar.ts';
import type { AuditTimeline, TimelineEvent } from '../../../contract/analyses/findings.ts';
import type { ResultStatus, StoredResult } from '../../../contract/results.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { groupedBy } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import { wholeImport } from '../books/record.ts';
import { countedKinds } from '../corelatii/resultCounts.ts';
import { documentsOf, type DocumentKind, type Subject } from './documents.ts';
import { firstFindings, impactOf } from './findings.ts';
import { countsOf } from './riskScore.ts';
import { citedIn } from './citations.ts';

const mostEvents = 5000;

/** The findings of an import on the days of the documents that they speak of. */
export async function auditTimeline(importId: number): Promise<AuditTimeline> {
  const { company_name, cui, perioada } = await wholeImport(importId, { checked: true, needs: 'books' });
  const counts = countsOf(await countedKinds(importId));
  const impact = await impactOf(importId);
  const events = await readEvents(importId);

  const dated = events.filter(({ data }) => data !== null);
  // Days are written year first, so comparing them as text puts them in order of time.
  const days = [...groupedBy(dated, ({ data }) => data ?? '')]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([data, ofDay]) => ({
      data,
      count: ofDay.length,
      erori: having(ofDay, 'eroare'),
      avertismente: having(ofDay, 'avertisment'),
      events: ofDay,
    }));
  // `total_events` may exceed `evenimente_afisate`, while the days with problems are counted from
  // the events read.
  return {
    company: company_name,
    cui,
    perioada,
    summary: {
      total_events: counts.total - counts.ok,
      evenimente_afisate: events.length,
      erori: counts.erori,
      avertismente: counts.avertismente,
      impact_total: round2(impact.erori + impact.avertismente),
      zile_cu_probleme: days.filter(({ erori, avertismente }) => erori + avertismente > 0).length,
    },
    timeline: days,
    undated: events
      .filter(({ data }) => data === null)
      .sort((a, b) => ranks.indexOf(a.status) - ranks.indexOf(b.status)),
  };
}

/**
 * Serves twice: as the order of reading, which decides what the limit cuts, and as the order of
 * events without a day.
 */
const ranks: ResultStatus[] = ['eroare', 'avertisment', 'info'];

const having = (events: TimelineEvent[], wanted: ResultStatus) =>
  events.filter(({ status }) => status === wanted).length;

/** By category and rule; of too many, errors stay. */
async function readEvents(importId: number): Promise<TimelineEvent[]> {
  const findings: Finding[] = [];
  for (const status of ranks) {
    // The room that is left: after 4,990 errors, ten warnings are read and no 'info'.
    const most = mostEvents - findings.length;
    if (most === 0) break;
    findings.push(...(await firstFindings(importId, { status, most })));
    await turnOfEventLoop();
  }
  // Reading went status by status, so the order by category has to be made afterwards. A finding
  // without a rule code sorts as if its code were empty.
  findings.sort(
    (a, b) => compare(a.categorie, b.categorie) || compare(a.cod_regula ?? '', b.cod_regula ?? ''),
  );

  // A subject stored with the finding goes before any cited in its text; the text is searched only
  // when there is none.
  const subjects = new Map<Finding, Subject[]>(
    findings.map((finding) => [finding, finding.subject ? [finding.subject] : citedIn(finding.detalii)]),
  );
  // Asked once for all findings together, not once for each.
  const documents = await documentsOf(importId, [...subjects.values()].flat());
  return findings.map((finding) => eventOf(finding, subjects.get(finding) ?? [], documents));
}

type Finding = StoredResult & { detalii: string };

function eventOf(
  finding: Finding,
  subjects: Subject[],
  documents: Awaited<ReturnType<typeof documentsOf>>,
): TimelineEvent {
  const { id, categorie, regula, cod_regula, status, detalii, diferenta } = finding;
  const event: TimelineEvent = {
    id,
    categorie,
    regula,
    cod_regula,
    status,
    detalii,
    diferenta,
    valoare_asteptata: finding.valoare_asteptata,
    valoare_gasita: finding.valoare_gasita,
    referinta_legala: finding.referinta_legala,
    data: null,
    suma: null,
    partener: null,
    tip_partener: null,
    factura: null,
    cont: null,
    tranzactie: null,
  };
  // The first subject that knows a day, an amount or a partner settles it; for account,
  // transaction and invoice codes the last one stands.
  for (const subject of subjects) {
    const code = decodeXmlReferences(subject.code);
    // Set before the lookup, so an account is named even when no document is found for it.
    if (subject.kind === 'account') event.cont = code;
    const found = documents(subject);
    if (!found) continue;
    if (subject.kind === 'transaction') event.tranzactie = code;
    if (invoiceKinds.includes(subject.kind)) event.factura = code;
    event.data ??= found.date;
    // Unlike the day, an amount of 0 gives way to that of a later subject.
    event.suma ||= found.amount;
    if (!event.partener && found.partner) {
      event.partener = found.partner.name;
      event.tip_partener = found.partner.kind;
    }
  }
  event.data ??= dayInTitle(regula);
  // With no amount from a document, the difference stands in without its sign.
  if (!event.suma && diferenta) event.suma = Math.abs(diferenta);
  return event;
}

const invoiceKinds: DocumentKind[] = ['purchase', 'sales'];

/** Cash is counted day by day: its findings are about an account, and name the day. */
function dayInTitle(title: string): string | null {
  // A title ending in " la 05.03.2025" gives 2025-03-05. Without a match the parts are undefined,
  // and the text made of them is no date.
  const [, day, month, year] = / la (\d\d)\.(\d\d)\.(\d{4})$/.exec(title) ?? [];
  const date = `${year}-${month}-${day}`;
  return isDate(date) ? date : null;
}

const compare = (one: string, other: string) => (one < other ? -1 : one > other ? 1 : 0);
