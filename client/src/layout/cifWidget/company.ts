/*
 * Prepares a company for the lookup widget: coloured states, labelled facts and a table of yearly
 * figures. The record and the yearly statements are converted independently, so either can be
 * shown without the other. States give a bare yes or no, while the facts on the same subjects
 * borrow the longer texts with dates from the tax status functions. Missing texts become a dash,
 * so the rows keep their places.
 */
import type { AnafLookup } from '../../../../contract/anaf.ts';
import type { BilantIndicators } from '../../../../contract/bilant.ts';
import type { ResultStatus } from '../../../../contract/results.ts';
import { formatDateRo } from '../../ui/index.ts';
import { inactiveStatusText, vatOnCollectionStatusText, vatStatusText } from '../../api/taxStatus.ts';

export interface Company {
  cui: string;
  name: string;
  /**
   * Without a `status` the value has no verdict: a "NU" for VAT is neutral, while a "NU" for
   * inactivity counts as `ok`.
   */
  states: { label: string; value: string; status?: ResultStatus }[];
  facts: [label: string, value: string][];
}

/** A company as the tax authority answers it, or as it was last known while that is silent. */
export function companyOf(entry: Extract<AnafLookup, { found: true }>, searched: string): Company {
  const { date_generale: general, inregistrare_scop_Tva: vat, inregistrare_RTVAI: cashVat } = entry;
  // A missing flag is shown as "NU", and its status is undefined unless the caller names one for
  // that case.
  const yesNo = (value: boolean | undefined, yes: ResultStatus, no?: ResultStatus) => ({
    value: value ? 'DA' : 'NU',
    status: value ? yes : no,
  });
  const state = general?.stare_inregistrare || '-';
  // Takes the first period in the list; its row is left out when there is none.
  const [period] = vat?.perioade_TVA ?? [];
  return {
    cui: String(general?.cui ?? searched),
    name: general?.denumire || '-',
    states: [
      { label: 'Stare', value: state, status: stateLooks[entry.stare_activa ?? 'unknown'] },
      { label: 'TVA', ...yesNo(vat?.scpTVA, 'ok') },
      { label: 'TVA Încasare', ...yesNo(cashVat?.statusTvaIncasare, 'avertisment') },
      { label: 'Inactiv', ...yesNo(entry.stare_inactiv?.statusInactivi, 'eroare', 'ok') },
      { label: 'e-Factura', ...yesNo(general?.statusRO_e_Factura, 'ok') },
    ],
    facts: [
      ...(entry.verificat_la
        ? [['ANAF nu răspunde', `date din ${formatDateRo(entry.verificat_la)}`] as [string, string]]
        : []),
      ['Adresa', general?.adresa || '-'],
      ['Reg. Comerț', general?.nrRegCom || '-'],
      ['CAEN', general?.cod_CAEN || '-'],
      ['Forma juridică', general?.forma_juridica || '-'],
      ['Organ fiscal', general?.organFiscalCompetent || '-'],
      ['Data înregistrare', general?.data_inregistrare || '-'],
      ...(period
        ? [
            [
              'Perioadă TVA',
              `${period.data_inceput_ScpTVA || '?'} → ${period.data_sfarsit_ScpTVA || 'prezent'}`,
            ] as [string, string],
          ]
        : []),
      ['Înregistrat TVA', vatStatusText(vat).text],
      ['TVA la încasare', vatOnCollectionStatusText(cashVat).text],
      ['Contribuabil inactiv', inactiveStatusText(entry.stare_inactiv).text],
    ],
  };
}

/**
 * The lookup replaces only null and undefined with `unknown`, so a state of 0 still reaches
 * `eroare`.
 */
const stateLooks = { 1: 'ok', 0: 'eroare', unknown: undefined } as const;

/**
 * Collects the names of the fields that hold a number or null, so the table below cannot name a
 * field of another type.
 */
type Figure = {
  [Name in keyof BilantIndicators]: BilantIndicators[Name] extends number | null ? Name : never;
}[keyof BilantIndicators];

/**
 * The order here is the order of the rows; `tone` marks profits and losses and is absent
 * elsewhere.
 */
const indicators: [figure: Figure, label: string, tone?: 'good' | 'bad'][] = [
  ['cifraAfaceri', 'Cifra de afaceri'],
  ['venituriTotale', 'Venituri totale'],
  ['cheltuieliTotale', 'Cheltuieli totale'],
  ['profitBrut', 'Profit brut', 'good'],
  ['pierdereBruta', 'Pierdere brută', 'bad'],
  ['profitNet', 'Profit net', 'good'],
  ['pierdereNeta', 'Pierdere netă', 'bad'],
  ['activeImobilizate', 'Active imobilizate'],
  ['activeCirculante', 'Active circulante'],
  ['stocuri', 'Stocuri'],
  ['creante', 'Creanțe'],
  ['casaSiConturi', 'Casa și conturi'],
  ['datorii', 'Datorii'],
  ['capitaluri', 'Capitaluri'],
  ['nrMediuSalariati', 'Nr. mediu salariați'],
];

/** The rows that say something in some year; staff are counted, the rest are lei. */
export function indicatorRows(years: BilantIndicators[]) {
  // Null and 0 both count as saying nothing: a loss of 0 and null drops its row, while null and
  // 1200 keeps it as 0 and 1200. The filled-in 0 keeps the values in step with the years.
  return indicators
    .filter(([figure]) => years.some((year) => year[figure]))
    .map(([figure, label, tone]) => ({
      label,
      unit: figure === 'nrMediuSalariati' ? '' : ' lei',
      values: years.map((year) => year[figure] ?? 0),
      tone,
    }));
}
