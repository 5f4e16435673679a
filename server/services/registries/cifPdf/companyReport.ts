/*
 * Gathers what is known of one company from the tax authority, its filed statements and the trade
 * register into a single object for drawing. The tax authority is asked first, and a company it
 * does not find ends the report with a refusal. The statements and the register are then read at
 * the same time. Both receive the same list of unanswered sources and add a sentence to it when
 * they fail, so the report can go on without them. Risk and Altman scores are computed from the
 * filed years at the end.
 */
import type { AnafEntry } from '../../../../contract/anaf.ts';
import type { AltmanYear, BilantIndicators, FinancialRisk } from '../../../../contract/bilant.ts';
import {
  leadersOf,
  type OnrcCaen,
  type OnrcConnectedPerson,
  type OnrcFirmaDetail,
  type OnrcReprezentantLegal,
} from '../../../../contract/tradeRegister.ts';
import { noteFailure } from '../../../base/outside/outsideService.ts';
import { currentYear, romanianDate, withShownDays } from '../../../utils/clock.ts';
import { Refusal } from '../../../utils/refusal.ts';
import {
  anafStareActiva,
  formatInactivStatus,
  formatTvaIncasareStatus,
  formatTvaStatus,
  queryAnaf,
} from '../anafApi.ts';
import {
  calculateAltmanZScore,
  evaluateFinancialRisk,
  extractIndicators,
  getBilantMultiYear,
} from '../bilantApi.ts';
import { getCompanyConnections, getFirmaByCui } from '../onrcDb.ts';

/** What the report of a company is drawn from. */
export interface CompanyReport {
  company: Company;
  /**
   * Null both when the register lacks the firm and when it could not be read; in the second case
   * unanswered has a sentence about it.
   */
  register: RegisterSummary | null;
  /**
   * Null also when none of the people has another firm.
   */
  connections: ConnectionsSummary | null;
  /** The years that were filed, oldest first. */
  years: BilantIndicators[];
  risk: FinancialRisk;
  /**
   * Years without a score are left out, so this list can be shorter than years.
   */
  altman: AltmanYear[];
  /** A sentence for each source that did not answer. */
  unanswered: string[];
}

/** As the tax authority has it; a missing text is "-". */
export interface Company {
  name: string;
  /**
   * The tax authority's own code, or the one asked for when its entry has none.
   */
  code: string;
  state: string;
  isVatPayer: boolean;
  isOnCashVat: boolean;
  /** Whether its state is one of an active company; null when none is given. */
  isActive: boolean | null;
  /**
   * Read from the entry's own inactivity record, not derived from isActive; the two can differ.
   */
  isInactive: boolean;
  hasEInvoices: boolean;
  /**
   * Pairs in the order they are listed; the VAT period is missing when the entry has none.
   */
  details: [label: string, value: string][];
}

export interface RegisterSummary {
  office: string;
  number: string;
  since: string | null;
  form: string | null;
  /** Of the register, such as "2026.06". */
  month: string | null;
  state: string;
  standing: Standing;
  people: OnrcReprezentantLegal[];
  activities: OnrcCaen[];
}

export type Standing = 'active' | 'negative' | 'other';

export type ConnectedFirm = OnrcConnectedPerson['firme'][number];

export interface ConnectionsSummary {
  /**
   * Distinct firms, counted before the list is cut to 15.
   */
  firmCount: number;
  personCount: number;
  negativeCount: number;
  /** The first of them, those in a negative state before the others. */
  firms: ConnectedFirm[];
}

export async function companyReport(cui: string): Promise<CompanyReport> {
  // The days are optional in the answer; the empty default lets the lookup below work without
  // them.
  const { found, _days: days = {} } = await queryAnaf([cui], romanianDate());
  // Programs know this status; that somebody has typed another number is no failure for the log.
  if (!found[0]) throw new Refusal(500, `CUI-ul ${cui} nu a fost găsit în baza ANAF.`);
  // The days are keyed by the code as a number, so the text is converted first. A day found here
  // means the data is from an earlier answer.
  const lastKnown = days[Number(cui)];
  const unanswered = lastKnown
    ? [`ANAF nu a răspuns: datele sale sunt cele din ${withShownDays(lastKnown)}.`]
    : [];
  // Both calls push into the same array, so their sentences stand in the order in which the
  // failures turn up, after the one about ANAF. The array is complete once both have finished.
  const [years, registered] = await Promise.all([filedYears(cui, unanswered), registerOf(cui, unanswered)]);
  return {
    company: companyOf(found[0], cui),
    ...registered,
    years,
    risk: evaluateFinancialRisk(years),
    altman: (calculateAltmanZScore(years) ?? []).filter(({ zScore }) => zScore !== null),
    unanswered,
  };
}

/**
 * Flattens the nested entry. Its parts may be missing, hence the optional steps, and flags are
 * true only for an explicit true.
 */
function companyOf(entry: AnafEntry, cui: string): Company {
  const { date_generale: general, inregistrare_scop_Tva: vat, inregistrare_RTVAI: cashVat } = entry;
  // Three outcomes: null for no known state, 1 for an active one, another value for the rest.
  const active = anafStareActiva(general?.stare_inregistrare);
  const period = vat?.perioade_TVA?.[0];
  // Just the first period is told. An empty start shows as "?", and an empty end means that it
  // still runs, as in "2020-01-01 → prezent".
  const vatPeriod =
    period && `${period.data_inceput_ScpTVA || '?'} → ${period.data_sfarsit_ScpTVA || 'prezent'}`;
  return {
    name: general?.denumire || '-',
    code: String(general?.cui ?? cui),
    state: general?.stare_inregistrare || '-',
    isVatPayer: vat?.scpTVA === true,
    isOnCashVat: cashVat?.statusTvaIncasare === true,
    isActive: active === null ? null : active === 1,
    isInactive: entry.stare_inactiv?.statusInactivi === true,
    hasEInvoices: general?.statusRO_e_Factura === true,
    details: [
      ['Adresa', general?.adresa || '-'],
      ['Registrul Comerțului', general?.nrRegCom || '-'],
      ['Cod CAEN', general?.cod_CAEN || '-'],
      ['Forma juridică', general?.forma_juridica || '-'],
      ['Organ fiscal', general?.organFiscalCompetent || '-'],
      ['Data înregistrare', general?.data_inregistrare || '-'],
      ...(vatPeriod ? [['Perioadă TVA', vatPeriod] as [string, string]] : []),
      ['Înregistrat TVA', formatTvaStatus(vat).text],
      ['TVA la încasare', formatTvaIncasareStatus(cashVat).text],
      ['Contribuabil inactiv', formatInactivStatus(entry.stare_inactiv).text],
    ],
  };
}

async function filedYears(cui: string, unanswered: string[]): Promise<BilantIndicators[]> {
  // Five years with the current one: in 2026 these are 2022 to 2026. This lookup returns silent
  // years as a list where lookUpBilant could throw, so silence costs the report no more than a
  // sentence.
  const { years, aniFaraRaspuns } = await getBilantMultiYear(cui, currentYear() - 4, currentYear());
  if (aniFaraRaspuns.length > 0) {
    unanswered.push(`Serviciul de bilanțuri nu a răspuns pentru: ${aniFaraRaspuns.join(', ')}.`);
  }
  return years.map(extractIndicators);
}

async function registerOf(
  cui: string,
  unanswered: string[],
): Promise<Pick<CompanyReport, 'register' | 'connections'>> {
  // Undefined means that the reading failed; another empty result means that the register has no
  // such firm. Just the first is reported as unanswered, so the two checks below must stay apart.
  const firm = await orNone('ONRC fetch error:', () => getFirmaByCui(cui));
  if (firm === undefined) unanswered.push('Datele din Registrul Comerțului nu au putut fi citite.');
  if (!firm) return { register: null, connections: null };

  // Connections are looked up by registration number, which is known only after the firm was read,
  // so these two calls cannot run side by side.
  const number = firm.current.cod_inmatriculare;
  const found = await orNone('conexiuni fetch error:', () =>
    getCompanyConnections(number, { limitPerPerson: 50 }),
  );
  if (found === undefined) unanswered.push('Conexiunile cu alte firme nu au putut fi citite.');
  // People without other firms are dropped from the list, but the total that came with the answer
  // is passed on as the person count.
  const linked = (found?.persoane ?? []).filter(({ firme }) => firme.length > 0);
  return {
    register: registerSummary(firm),
    connections: linked.length > 0 ? connectionsSummary(linked, found?.total_persoane) : null,
  };

  /** Undefined after a failure: the report goes on without. */
  async function orNone<T>(tag: string, ask: () => Promise<T>): Promise<T | undefined> {
    try {
      // The await is needed: without it a rejected promise would leave the function past the
      // catch.
      return await ask();
    } catch (error) {
      noteFailure(`[cifPdf] ${tag}`, error);
      return undefined;
    }
  }
}

/**
 * The current record is taken out by name, and the rest of the firm goes on to leadersOf.
 */
function registerSummary({ current, ...firm }: OnrcFirmaDetail): RegisterSummary {
  return {
    office: current.adresa_completa,
    number: current.cod_inmatriculare,
    since: current.data_inmatriculare,
    form: current.forma_juridica,
    month: firm.data_export,
    state: current.stare ?? 'stare necunoscută',
    standing: standingOf({ is_active: firm.is_active, is_negative: firm.has_negative_status }),
    people: leadersOf(firm),
    activities: firm.caen,
  };
}

/**
 * The count defaults to the number of people given, which applies when the answer brought no
 * total.
 */
function connectionsSummary(people: OnrcConnectedPerson[], personCount = people.length): ConnectionsSummary {
  const firms = new Map<string, ConnectedFirm>();
  for (const firm of people.flatMap(({ firme }) => firme)) {
    // Two people can share a firm. The first entry for a registration number is kept, so the firm
    // counts once.
    if (!firms.has(firm.cod_inmatriculare)) firms.set(firm.cod_inmatriculare, firm);
  }
  const all = [...firms.values()];
  const negative = all.filter((firm) => firm.is_negative);
  // The counts come from the full list and the cut comes last. Of 20 firms with 3 negative ones,
  // the 3 and then 12 others are listed, while firmCount stays 20.
  return {
    firmCount: all.length,
    personCount,
    negativeCount: negative.length,
    firms: [...negative, ...all.filter((firm) => !firm.is_negative)].slice(0, 15),
  };
}

/** Bad news first: a firm in insolvency is still in operation. */
export function standingOf(firm: { is_active: boolean; is_negative: boolean }): Standing {
  if (firm.is_negative) return 'negative';
  return firm.is_active ? 'active' : 'other';
}
