import type {
  AnafAnswer,
  AnafBlock,
  AnafCashVat,
  AnafEntry,
  AnafInactivity,
  AnafStatusText,
  AnafVatPeriod,
  AnafVatRegistration,
} from '../../../contract/anaf.ts';
import { extractValidRoCui } from '../../../contract/companyCodes.ts';
import { OutsideError } from '../../base/outside/httpClient.ts';
import { asLongRun } from '../../base/outside/outsideService.ts';
import { runInBackground } from '../../base/work/background.ts';
import { withShownDays } from '../../utils/clock.ts';
import { isLogged, messageOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { slicesOf } from '../../utils/lists.ts';
import { getCached, hasMirror, upsertBatch } from './anafCache/index.ts';
import { BATCH_SIZE, queryAnafRaw } from './anafService.ts';

/*
 * The standing of companies at the tax authority. Everybody who needs it asks here.
 */

export { extractCui, extractValidRoCui, isValidRoCui } from '../../../contract/companyCodes.ts';
export { queryAnafRaw };

/** A partner of an import or a declaration, as the caller keeps it. */
export interface AnafPartner {
  supplier_id: unknown;
}

/** What the service says of one code, and the caller's partners who carry it. */
export interface AnafSupplierStatus<Partner> {
  cui: string;
  suppliers: Partner[];
  denumire?: string;
  adresa?: string;
  stare?: string;
  statusRO_e_Factura?: boolean;
  scpTVA?: boolean;
  dataInceputTVA?: string;
  dataSfarsitTVA?: string;
  mesajTVA?: string;
  /** All registrations for VAT, of which the three lines before tell the newest. */
  perioadeTVA?: AnafVatPeriod[];
  statusTvaIncasare?: boolean;
  dataInceputTvaInc?: string;
  dataSfarsitTvaInc?: string;
  statusInactiv?: boolean;
  dataInactivare?: string;
  dataReactivare?: string;
  dataPublicare?: string;
  statusSplitTVA?: boolean;
}

export interface AnafSupplierCheck<Partner> {
  found: AnafSupplierStatus<Partner>[];
  notFound: { cui: string; suppliers: Partner[] }[];
  /** Codes that were asked in vain, and why; those of which only older answers are known, too. */
  errors: { batch: string[]; error: string }[];
}

/**
 * The service's answer as of a date ("YYYY-MM-DD"). While it is down, what the mirror last knew; `noFallback`
 * is for those who need the live answer or none.
 */
export async function queryAnaf(
  cuiList: readonly (string | number)[],
  dataInterogare: string,
  { noFallback = false } = {},
): Promise<AnafAnswer> {
  if (noFallback || !hasMirror()) return queryAnafRaw(cuiList, dataInterogare);
  try {
    const answer = await queryAnafRaw(cuiList, dataInterogare);
    runInBackground('ANAF', () => upsertBatch(cuiList, answer, dataInterogare));
    return answer;
  } catch (error) {
    const cached = error instanceof OutsideError ? await lastKnown(cuiList, error) : null;
    if (!cached) throw error;
    return cached;
  }
}

async function lastKnown(
  cuiList: readonly (string | number)[],
  failure: OutsideError,
): Promise<AnafAnswer | null> {
  try {
    const cached = await getCached(cuiList);
    if (cached.found.length + cached.notFound.length === 0) return null;
    // A long run may have thousands of calls left when it gives the service up: nobody is asked, and nothing is new.
    if (failure.failure !== 'given up' && !isLogged(failure)) {
      const counts = `${cached.found.length} găsite, ${cached._missing.length} fără date`;
      console.warn(`[ANAF] live indisponibil (${failure.message}); folosesc cache local (${counts})`);
    }
    return cached;
  } catch (error) {
    console.warn('[ANAF] fallback cache eșuat:', messageOf(error));
    return null;
  }
}

/**
 * Asks about a list of partners, each code once. An audit file marks legal persons with "00" before their
 * code, and only those are asked about; `skipSaftPrefix` is for identifiers that are plain codes.
 */
export async function checkSuppliers<Partner extends AnafPartner>(
  suppliers: readonly Partner[],
  dataInterogare: string,
  onProgress?: (done: number, total: number) => void,
  { skipSaftPrefix = false, forPage = false } = {},
): Promise<AnafSupplierCheck<Partner>> {
  // By number: the service answers 123453 for 0123453.
  const byCode = new Map<number, { cui: string; suppliers: Partner[] }>();
  for (const slice of slicesOf(suppliers, 5000)) {
    for (const supplier of slice) {
      const cui = codeOf(supplier, skipSaftPrefix);
      if (!cui) continue;
      const known = byCode.get(Number(cui));
      if (known) known.suppliers.push(supplier);
      else byCode.set(Number(cui), { cui, suppliers: [supplier] });
    }
    await turnOfEventLoop();
  }
  const suppliersOf = (cui: number) => byCode.get(Number(cui))?.suppliers ?? [];

  const check: AnafSupplierCheck<Partner> = { found: [], notFound: [], errors: [] };
  let done = 0;
  await inBulk(byCode.size, forPage, async () => {
    for (const slice of slicesOf([...byCode.values()], BATCH_SIZE)) {
      const batch = slice.map(({ cui }) => cui);
      done += batch.length;
      onProgress?.(done, byCode.size);
      // A service that has been given up refuses thousands of slices without a pause.
      await turnOfEventLoop();
      try {
        const answer = await queryAnaf(batch, dataInterogare);
        for (const entry of answer.found) {
          const cui = entry.date_generale?.cui ?? 0;
          check.found.push({ cui: String(cui), suppliers: suppliersOf(cui), ...flatStatus(entry) });
        }
        for (const cui of answer.notFound) {
          // It may have been founded since.
          if ((answer._days?.[cui] ?? dataInterogare) < dataInterogare) continue;
          check.notFound.push({ cui: String(cui), suppliers: suppliersOf(cui) });
        }
        if (answer._missing?.length) {
          const error = 'ANAF nu răspunde, iar despre aceste coduri nu există date salvate.';
          check.errors.push({ batch: answer._missing, error });
        }
        check.errors.push(...olderAnswers(answer, dataInterogare));
      } catch (error) {
        if (!(error instanceof OutsideError)) throw error;
        check.errors.push({ batch, error: error.message });
      }
    }
  });
  return check;
}

/** Lists are asked behind single lookups; what a page waits for, only where one call does not tell all of it. */
export function inBulk<T>(codes: number, forPage: boolean, work: () => Promise<T>): Promise<T> {
  return forPage && codes <= BATCH_SIZE ? work() : asLongRun(work);
}

/** What a list must say of codes for which the mirror has answered: of another day than it was asked for. */
export function olderAnswers(
  { _days: days = {}, _missing: missing = [] }: AnafAnswer,
  dataInterogare: string,
): { batch: string[]; error: string }[] {
  const older = Object.entries(days).filter(([cui, day]) => day !== dataInterogare && !missing.includes(cui));
  const [oldest] = older.map(([, day]) => day).sort();
  if (!oldest) return [];
  const error = `ANAF nu răspunde; s-au folosit ultimele date știute, cele mai vechi din ${withShownDays(oldest)}.`;
  return [{ batch: older.map(([cui]) => cui), error }];
}

function codeOf({ supplier_id: id }: AnafPartner, skipSaftPrefix: boolean): string | null {
  if (typeof id !== 'string') return null;
  if (skipSaftPrefix) return extractValidRoCui(id);
  return id.startsWith('00') ? extractValidRoCui(id.slice(2)) : null;
}

function flatStatus(entry: AnafEntry): Omit<AnafSupplierStatus<unknown>, 'cui' | 'suppliers'> {
  const general = entry.date_generale;
  const vat = entry.inregistrare_scop_Tva;
  const [period] = vat?.perioade_TVA ?? [];
  const cashVat = entry.inregistrare_RTVAI;
  const inactivity = entry.stare_inactiv;
  return {
    denumire: general?.denumire,
    adresa: general?.adresa,
    stare: general?.stare_inregistrare,
    statusRO_e_Factura: general?.statusRO_e_Factura,
    scpTVA: vat?.scpTVA,
    dataInceputTVA: period?.data_inceput_ScpTVA,
    dataSfarsitTVA: period?.data_sfarsit_ScpTVA,
    mesajTVA: period?.mesaj_ScpTVA,
    perioadeTVA: vat?.perioade_TVA,
    statusTvaIncasare: cashVat?.statusTvaIncasare,
    dataInceputTvaInc: cashVat?.dataInceputTvaInc,
    dataSfarsitTvaInc: cashVat?.dataSfarsitTvaInc,
    statusInactiv: inactivity?.statusInactivi,
    dataInactivare: inactivity?.dataInactivare,
    dataReactivare: inactivity?.dataReactivare,
    dataPublicare: inactivity?.dataPublicare,
    statusSplitTVA: entry.inregistrare_SplitTVA?.statusSplitTVA,
  };
}

/**
 * From when on a company counts as inactive: not before its publication in the register of inactive
 * taxpayers, so that earlier invoices stay deductible.
 */
export function effectiveInactiveDate(
  inactivity: Pick<AnafInactivity, 'dataInactivare' | 'dataPublicare'> | null | undefined,
): string | null {
  return latest([inactivity?.dataInactivare, inactivity?.dataPublicare]) || null;
}

/** With `laData` it is told as of that date. */
export function formatTvaStatus(
  scopTva: AnafVatRegistration | null | undefined,
  laData?: string,
): AnafStatusText {
  let periods = (scopTva?.perioade_TVA ?? []).map((period) => ({
    start: dateOf(period.data_inceput_ScpTVA),
    end: dateOf(period.data_sfarsit_ScpTVA),
  }));
  if (laData) {
    periods = periods
      .filter(({ start }) => start <= laData)
      .sort((one, other) => other.start.localeCompare(one.start));
  }
  if (scopTva?.scpTVA === true) return since(periods[0]?.start);
  const ended = latest(periods.map(({ end }) => end).filter((end) => !laData || end <= laData));
  return { status: false, text: ended ? `NU — radiat din ${ended}` : 'NU — Niciodată' };
}

export function formatTvaIncasareStatus(rtvai: AnafCashVat | null | undefined): AnafStatusText {
  const start = dateOf(rtvai?.dataInceputTvaInc);
  const end = dateOf(rtvai?.dataSfarsitTvaInc) || dateOf(rtvai?.dataAnulareTvaInc);
  if (rtvai?.statusTvaIncasare === true) return since(start);
  if (end) return { status: false, text: `NU — până la ${end}` };
  return { status: false, text: start ? 'NU' : 'NU — Niciodată' };
}

export function formatInactivStatus(inactiv: AnafInactivity | null | undefined): AnafStatusText {
  if (inactiv?.statusInactivi !== true) return { status: false, text: 'NU' };
  return since(effectiveInactiveDate(inactiv));
}

/** The one rule by which a registration state is judged: 1 active, 0 not, null when none is given. */
export function anafStareActiva(stareInregistrare: string | null | undefined): 0 | 1 | null {
  const state = (stareInregistrare ?? '').trim();
  if (state === '') return null;
  // Active states have many wordings, such as a resumed activity.
  return /RADI|INACTIV|SUSPEND|DIZOLV|LICHID|ANULAT/i.test(state) ? 0 : 1;
}

export function buildAnafBlock(entry: AnafEntry, laData?: string): AnafBlock {
  const general: Partial<NonNullable<AnafEntry['date_generale']>> = entry.date_generale ?? {};
  const vat = formatTvaStatus(entry.inregistrare_scop_Tva, laData);
  const inactivity = formatInactivStatus(entry.stare_inactiv);
  return {
    cui: general.cui ?? null,
    denumire: general.denumire || null,
    adresa: general.adresa || null,
    nr_reg_com: general.nrRegCom || null,
    telefon: general.telefon || null,
    cod_postal: general.codPostal || null,
    cod_caen: general.cod_CAEN || null,
    data_inregistrare: general.data_inregistrare || null,
    stare_inregistrare: general.stare_inregistrare || null,
    forma_juridica: general.forma_juridica || null,
    forma_organizare: general.forma_organizare || null,
    forma_proprietate: general.forma_de_proprietate || null,
    organ_fiscal: general.organFiscalCompetent || null,
    iban: general.iban || null,
    act_autorizare: general.act || null,
    platitor_tva: vat.status,
    tva: vat.text,
    tva_la_incasare: formatTvaIncasareStatus(entry.inregistrare_RTVAI).text,
    split_tva: entry.inregistrare_SplitTVA?.statusSplitTVA === true,
    inactiv: inactivity.status,
    stare_inactivitate: inactivity.text,
    ro_e_factura: general.statusRO_e_Factura == null ? null : Boolean(general.statusRO_e_Factura),
    sediu_social: entry.adresa_sediu_social ?? null,
    domiciliu_fiscal: entry.adresa_domiciliu_fiscal ?? null,
  };
}

function since(date: string | null | undefined): AnafStatusText {
  return { status: true, text: date ? `DA — din ${date}` : 'DA' };
}

/** "YYYY-MM-DD", or nothing. */
function dateOf(text: string | null | undefined): string {
  return (text ?? '').trim().slice(0, 10);
}

function latest(dates: (string | undefined)[]): string {
  return dates.map(dateOf).sort().at(-1) ?? '';
}
