/*
 * Sorts typed company codes into malformed ones, which are rejected at once, and well-formed ones,
 * which are asked of ANAF in batches that share one date. The rows that come back are then filled
 * in place: first the trade register's fields, then the firm's age, then the financial figures if
 * they are wanted. `results` and `firms` hold the same row objects, so whatever is written to a
 * firm shows in the reply. A batch or a source that fails adds an entry to `errors` and the work
 * goes on with the rest.
 */
import type { AnafEntry } from '../../../contract/anaf.ts';
import {
  registerStateOf,
  type BulkCheckReply,
  type BulkCheckRow,
  type BulkEntry,
  type BulkTradeRegister,
} from '../../../contract/bulkCheck.ts';
import { isValidRoCui, typedCui } from '../../../contract/companyCodes.ts';
import type { OnrcBatchEntry } from '../../../contract/tradeRegister.ts';
import { asLongRun, noteFailure } from '../../base/outside/outsideService.ts';
import { romanianDate } from '../../utils/clock.ts';
import { toldMessage } from '../../utils/errors.ts';
import { groupedBy, slicesOf } from '../../utils/lists.ts';
import { effectiveInactiveDate, olderAnswers, queryAnaf } from '../registries/anafApi.ts';
import { BATCH_SIZE } from '../registries/anafService.ts';
import { canVerifyPartners, verifyCuiBatch } from '../registries/onrcDb.ts';
import { addFinancials } from './bulkFinancials.ts';

/**
 * What the registries say of a list of codes: first those that are none, then the others as they were answered.
 * The signal ends the work, which can take minutes.
 */
export function checkInBulk(
  entries: BulkEntry[],
  wantsFinancials: boolean,
  signal: AbortSignal,
): Promise<BulkCheckReply> {
  return asLongRun(async () => {
    const errors: BulkCheckReply['errors'] = [];
    const today = romanianDate();
    // A code that cannot be read keeps the text as it was typed, so that its rejected row can
    // still be recognised. An empty date becomes today here, before the grouping, so such entries
    // share batches with those that name today.
    const asked = entries.map(({ cui: written, data }) => {
      const cui = typedCui(written);
      return { cui: cui ?? written, data: data || today, isCode: isValidRoCui(cui) };
    });
    const results = asked
      .filter(({ isCode }) => !isCode)
      .map(({ cui, data }) => rejected(cui, 'CIF incorect', data));

    const codes = asked.filter(({ isCode }) => isCode);
    // One query carries a single date, so the codes are grouped by date before they are cut into
    // slices. If BATCH_SIZE were 100, 150 codes for one day and 3 for another would take three
    // queries: 100, 50 and 3.
    for (const [date, group] of groupedBy(codes, ({ data }) => data)) {
      for (const slice of slicesOf(group, BATCH_SIZE)) {
        signal.throwIfAborted();
        const batch = slice.map(({ cui }) => cui);
        try {
          // What was last known of a company says nothing of an earlier day.
          const answer = await queryAnaf(batch, date, { noFallback: date !== today });
          const { found, notFound, _missing: missing = [], _days: days = {} } = answer;
          // A code with a day of its own in the answer is shown with that day, the others with the
          // date that was asked for. An entry without a code gives NaN as the key, finds nothing
          // and so falls back to the date too.
          const dayOf = (cui: number | undefined) => days[Number(cui)] ?? date;
          results.push(...found.map((entry) => rowOf(entry, dayOf(entry.date_generale?.cui))));
          results.push(...notFound.map((cui) => rejected(String(cui), 'CIF inexistent', dayOf(cui))));
          // These codes get no row in `results`, only this entry. The codes are joined by bare
          // commas because the workbook splits them at the comma to make rows for them.
          if (missing.length > 0) {
            const error = 'ANAF nu răspunde, iar despre aceste coduri nu există date salvate.';
            errors.push({ batch: missing.join(','), error });
          }
          for (const { batch, error } of olderAnswers(answer, date)) {
            errors.push({ batch: batch.join(','), error });
          }
        } catch (error) {
          // An abort during the query also lands here. It has to be thrown on, or it would be
          // reported as one failed batch. Any other error costs this batch only.
          signal.throwIfAborted();
          errors.push({ batch: batch.join(','), error: toldMessage(error) });
        }
      }
    }

    // Leaves out the malformed codes and those unknown to ANAF, so neither the trade register nor
    // the financial service is asked about them.
    const firms = results.filter(({ _invalid }) => !_invalid);
    errors.push(...(await addTradeRegister(results, firms)));
    for (const firm of firms) {
      // Must come after addTradeRegister, which supplies the preferred date. When that is absent
      // or empty, the date from ANAF is used; when neither can be read, the field stays unset.
      const age = yearsSince(firm.onrc_data_inmatriculare || firm.data_inregistrare);
      if (age !== null) firm.vechime_ani = age;
    }
    if (wantsFinancials) errors.push(...(await addFinancials(firms, signal)));
    return { results, errors, total: results.length };
  }, signal);
}

/**
 * `_invalid` is what keeps such a row out of `firms`. The flags are false only because the row
 * type wants them; the workbook shows a dash instead of "Nu" for these rows.
 */
function rejected(cui: string, status: 'CIF incorect' | 'CIF inexistent', date: string): BulkCheckRow {
  return {
    cui,
    denumire: '',
    adresa: '',
    stare_inregistrare: '',
    scpTVA: false,
    tva_la_incasare: false,
    inactiv_fiscal: false,
    _invalid: true,
    _status: status,
    data_interogare: date,
  };
}

/**
 * Any section of the answer may be absent; its texts then become empty and its flags false. The
 * comparisons with `true` keep other values from passing as a yes.
 */
function rowOf(entry: AnafEntry, date: string): BulkCheckRow {
  const general = entry.date_generale;
  const vat = entry.inregistrare_scop_Tva;
  // Only the first listed VAT period reaches the row.
  const [period] = vat?.perioade_TVA ?? [];
  const cashVat = entry.inregistrare_RTVAI;
  const inactivity = entry.stare_inactiv;
  return {
    cui: String(general?.cui ?? ''),
    denumire: general?.denumire || '',
    adresa: general?.adresa || '',
    stare_inregistrare: general?.stare_inregistrare || '',
    cod_CAEN: general?.cod_CAEN || '',
    nrRegCom: general?.nrRegCom || '',
    data_inregistrare: general?.data_inregistrare || '',
    organ_fiscal: general?.organFiscalCompetent || '',
    forma_juridica: general?.forma_juridica || '',
    scpTVA: vat?.scpTVA === true,
    data_inceput_tva: period?.data_inceput_ScpTVA || '',
    data_sfarsit_tva: period?.data_sfarsit_ScpTVA || '',
    mesaj_tva: period?.mesaj_ScpTVA || '',
    tva_la_incasare: cashVat?.statusTvaIncasare === true,
    data_start_tva_inc: cashVat?.dataInceputTvaInc || '',
    data_end_tva_inc: cashVat?.dataAnulareTvaInc || '',
    inactiv_fiscal: inactivity?.statusInactivi === true,
    data_inactivare: effectiveInactiveDate(inactivity) ?? '',
    data_inactivare_decizie: inactivity?.dataInactivare || '',
    data_publicare_inactiv: inactivity?.dataPublicare || '',
    data_reactivare: inactivity?.dataReactivare || '',
    split_tva: entry.inregistrare_SplitTVA?.statusSplitTVA === true,
    ro_efactura: general?.statusRO_e_Factura === true,
    _status: 'ok',
    data_interogare: date,
  };
}

/** Where the trade register does not answer, its fields stay away, so that nobody takes a firm for unknown. */
async function addTradeRegister(
  results: BulkCheckRow[],
  firms: BulkCheckRow[],
): Promise<BulkCheckReply['errors']> {
  // Where none is set up, nobody expects its answer.
  if (firms.length === 0 || !canVerifyPartners()) return [];
  try {
    const entries = await verifyCuiBatch(firms.map(({ cui }) => cui));
    const byCode = new Map(entries.map((entry) => [entry.cui, entry]));
    // Runs over the rejected rows too. A row without an entry gets the empty fields, which is not
    // the same as the fields being absent after a failed call; the workbook tells the two apart.
    // One code asked for two dates has two rows, and both are filled from the same entry.
    for (const row of results) Object.assign(row, registered(byCode.get(row.cui)));
    return [];
  } catch (error) {
    noteFailure('[Verificare Bulk ONRC enrichment]', error);
    const told = 'Registrul comerțului nu răspunde: starea, sediul și reprezentanții de acolo lipsesc.';
    return [{ batch: firms.map(({ cui }) => cui).join(','), error: told }];
  }
}

/**
 * An entry that is not marked as found counts the same as no entry: its texts and lists come out
 * empty.
 */
function registered(entry: OnrcBatchEntry | undefined): BulkTradeRegister {
  const firm = entry?.found ? entry : null;
  const { caen = [], reprezentanti = [] } = firm ?? {};
  const joined = (texts: string[]) => texts.filter(Boolean).join(', ');
  return {
    ...registerStateOf(firm),
    onrc_sediu: firm?.sediu ?? '',
    caen_autorizate: joined(caen.map(({ cod }) => cod)),
    caen_autorizate_list: caen,
    reprezentanti: joined(reprezentanti.map(({ nume }) => nume)),
    reprezentanti_list: reprezentanti,
    onrc_cod_inmatriculare: firm?.cod_inmatriculare ?? '',
    onrc_data_inmatriculare: firm?.data_inmatriculare ?? '',
    onrc_judet: firm?.judet ?? '',
    onrc_localitate: firm?.localitate ?? '',
  };
}

/** Whole years since a date that reads year-month-day or day/month/year; null for any other text. */
export function yearsSince(date: string | undefined, now = Date.now()): number | null {
  const day = parseRegDate(date ?? '');
  // Counts in average years of 365.25 days. From 10 March 2015 to 12 March 2025 there are 3655
  // days, which is 10.007 years and gives 10. A date in the future gives 0, not a negative age.
  return day === null ? null : Math.max(0, Math.floor((now - day) / (365.25 * 86_400_000)));
}

/**
 * Neither pattern is anchored at its end, so a time after the date is ignored. Dots are accepted
 * as well as slashes: "07.05.2019" becomes Date.UTC(2019, 4, 7), as months count from 0 there.
 * Other text gives null.
 */
function parseRegDate(text: string): number | null {
  const iso = /^(\d{4})-(\d\d?)-(\d\d?)/.exec(text.trim());
  if (iso) return Date.UTC(Number(iso[1]), Number(iso[2]) - 1, Number(iso[3]));
  const romanian = /^(\d\d?)[/.](\d\d?)[/.](\d{4})/.exec(text.trim());
  return romanian && Date.UTC(Number(romanian[3]), Number(romanian[2]) - 1, Number(romanian[1]));
}
