/*
 * Defines the columns of the bulk check's result table and how a row becomes the content of each
 * cell. Every column has a show function that takes the whole row and returns a Shown, a plain
 * description without markup. Small builders such as plain, badge and lei make these, and ofFirm
 * wraps the columns that must stay blank for an invalid code. isKnown separates a missing figure
 * from a real zero throughout.
 */
import type { BulkCheckRow, BulkField } from '../../../../../contract/bulkCheck.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';
import { withShownDays } from '../../../../../contract/calendar.ts';
import { dayText } from '../../../parts/company/tradeRegister.ts';
import { formatNumberRo } from '../../../ui/index.ts';
import { isKnown, zoneKey } from './filters.ts';

/** What stands in a cell: a text, on a badge or in a colour where it says how things are. */
export interface Shown {
  text: string;
  badge?: boolean;
  /**
   * Works with or without a badge: profit and trend set it on bare text.
   */
  status?: ResultStatus;
  title?: string;
  /** In small after the text. */
  small?: string;
  /** Too long for a column: one line, and all of it as a tooltip. */
  long?: boolean;
}

export interface BulkColumn {
  key: string;
  label: string;
  /**
   * The catalogue entry that the column belongs to. Two columns may share one, as both VAT columns
   * do, and the ANAF and ONRC states have none.
   */
  field?: BulkField;
  /** Beside the name on a phone. */
  phone?: 'first';
  show: (row: BulkCheckRow) => Shown;
}

const nothing: Shown = { text: '—' };
/**
 * Null, undefined and an empty text all become the dash, but 0 stays "0" because the fallback is
 * applied after the conversion to text.
 */
const plain = (text: string | number | null | undefined): Shown => ({ text: String(text ?? '') || '—' });
const long = (text: string | undefined): Shown => ({ ...plain(text), long: true });
const badge = (text: string, status?: ResultStatus): Shown => ({ text, badge: true, status });
/**
 * An unknown amount gives the bare dash and drops the small text too, so no year stands beside a
 * missing turnover.
 */
const lei = (amount: number | undefined, small?: string): Shown =>
  isKnown(amount) ? { text: `${formatNumberRo(amount)} lei`, small } : nothing;
/**
 * Zero counts as good; only a figure below it is marked.
 */
const sign = (figure: number): ResultStatus => (figure < 0 ? 'eroare' : 'ok');

/** Nothing is told of a code that stands for no company. */
const ofFirm = (show: BulkColumn['show']) => (row: BulkCheckRow) => (row._invalid ? nothing : show(row));
/**
 * An undefined value reads as "Nu". Without a third argument that "Nu" is plain text, for columns
 * where not having the feature is nothing to point out.
 */
const flag = (isSet: boolean | undefined, yes: ResultStatus, no?: ResultStatus) =>
  isSet ? badge('Da', yes) : no ? badge('Nu', no) : plain('Nu');

/** What a list is checked for comes first: addresses and states would push it out of the window. */
export const bulkColumns: BulkColumn[] = [
  {
    key: 'scpTVA',
    label: 'TVA',
    field: 'stare_tva',
    phone: 'first',
    show: ofFirm(({ scpTVA }) => flag(scpTVA, 'ok', 'eroare')),
  },
  {
    key: 'tva_la_incasare',
    label: 'TVA încasare',
    field: 'stare_tva',
    show: ofFirm(({ tva_la_incasare }) => flag(tva_la_incasare, 'avertisment')),
  },
  {
    key: 'inactiv_fiscal',
    label: 'Inactiv',
    field: 'inactivitate',
    phone: 'first',
    show: ofFirm(({ inactiv_fiscal }) => flag(inactiv_fiscal, 'eroare', 'ok')),
  },
  { key: 'stare_inregistrare', label: 'Stare ANAF', show: anafState },
  { key: 'onrc_stare', label: 'Stare ONRC', show: ofFirm(registerState) },
  {
    key: 'adresa',
    label: 'Domiciliu fiscal',
    field: 'domiciliu_fiscal',
    // No ofFirm here: a missing address becomes the dash through plain anyway.
    show: ({ adresa }) => long(adresa),
  },
  {
    key: 'onrc_sediu',
    label: 'Sediu social (ONRC)',
    field: 'sediu_social',
    show: ({ onrc_sediu }) => long(onrc_sediu),
  },
  { key: 'cod_CAEN', label: 'CAEN', field: 'caen_principal', show: ({ cod_CAEN }) => plain(cod_CAEN) },
  {
    key: 'caen_autorizate',
    label: 'CAEN autorizate',
    field: 'caen_autorizate',
    show: ({ caen_autorizate }) => long(caen_autorizate),
  },
  {
    key: 'forma_juridica',
    label: 'Formă juridică',
    field: 'forma_juridica',
    show: ({ forma_juridica }) => long(forma_juridica),
  },
  {
    key: 'reprezentanti',
    label: 'Reprezentanți',
    field: 'reprezentanti',
    show: ({ reprezentanti }) => long(reprezentanti),
  },
  { key: 'nrRegCom', label: 'Nr. Reg. Com.', field: 'nr_reg_com', show: ({ nrRegCom }) => plain(nrRegCom) },
  {
    key: 'data_inregistrare',
    label: 'Data înreg. ANAF',
    field: 'data_inregistrare',
    show: ({ data_inregistrare }) => plain(dayText(data_inregistrare)),
  },
  {
    key: 'organ_fiscal',
    label: 'Organ fiscal',
    field: 'organ_fiscal',
    show: ({ organ_fiscal }) => long(organ_fiscal),
  },
  {
    key: 'ro_efactura',
    label: 'RO e-Factura',
    field: 'ro_efactura',
    show: ofFirm(({ ro_efactura }) => flag(ro_efactura, 'ok')),
  },
  {
    key: 'onrc_judet',
    label: 'Județ / Localitate',
    field: 'judet_localitate',
    // Empty parts go first, so a county without a locality gets no stray comma.
    show: ({ onrc_localitate, onrc_judet }) =>
      plain([onrc_localitate, onrc_judet].filter(Boolean).join(', ')),
  },
  {
    key: 'vechime_ani',
    label: 'Vechime',
    field: 'vechime',
    // Tested with isKnown rather than for truth, so that a firm of 0 years still shows its age.
    show: ({ vechime_ani }) => plain(isKnown(vechime_ani) ? `${vechime_ani} ani` : ''),
  },
  {
    key: 'cifra_afaceri',
    label: 'Cifra afaceri',
    field: 'cifra_afaceri',
    show: ({ cifra_afaceri, cifra_afaceri_an: year }) => lei(cifra_afaceri, year ? `(${year})` : undefined),
  },
  {
    key: 'profit_pierdere',
    label: 'Profit/Pierdere',
    field: 'profit_pierdere',
    show: ({ profit_pierdere: result }) =>
      isKnown(result)
        ? { text: `${result < 0 ? '−' : ''}${formatNumberRo(Math.abs(result))} lei`, status: sign(result) }
        : nothing,
  },
  { key: 'capitaluri', label: 'Capitaluri', field: 'capitaluri', show: ({ capitaluri }) => lei(capitaluri) },
  {
    key: 'nr_salariati',
    label: 'Salariați',
    field: 'nr_salariati',
    show: ({ nr_salariati }) => plain(nr_salariati),
  },
  { key: 'datorii', label: 'Datorii', field: 'datorii', show: ({ datorii }) => lei(datorii) },
  {
    key: 'venituri_totale',
    label: 'Venituri / Cheltuieli',
    field: 'venituri_cheltuieli',
    // Expenses hang on the income: when only they are unknown the small text reads "chelt: —", and
    // when the income is unknown the whole cell is a dash.
    show: ({ venituri_totale, cheltuieli_totale }) =>
      lei(venituri_totale, `chelt: ${lei(cheltuieli_totale).text}`),
  },
  {
    key: 'marja_profit',
    label: 'Marjă %',
    field: 'marja_profit',
    show: ({ marja_profit: margin }) =>
      isKnown(margin) ? { text: `${formatNumberRo(margin)}%`, status: sign(margin) } : nothing,
  },
  { key: 'grad_indatorare', label: 'Îndatorare %', field: 'grad_indatorare', show: debtRatio },
  {
    key: 'risc_financiar',
    label: 'Risc',
    field: 'risc_financiar',
    // A missing or unlisted colour finds no status, and the level then stands on a neutral badge.
    show: ({ risc_financiar: level, risc_financiar_color: colour = '' }) =>
      level ? badge(level, riskStatus[colour]) : nothing,
  },
  { key: 'ca_trend_pct', label: 'Trend CA', field: 'trend_ca', show: trend },
  {
    key: 'scor_z_altman',
    label: 'Scor Z',
    field: 'altman',
    // zoneKey gives an empty text when no zone is named; the score is then coloured as in the grey
    // zone.
    show: ({ scor_z_altman: score, scor_z_zona }) =>
      isKnown(score) ? badge(formatNumberRo(score), zoneStatus[zoneKey(scor_z_zona) || 'gri']) : nothing,
  },
];

/**
 * This and zoneStatus may stand below the columns because show functions read them only when
 * called, after the module has loaded. Calling one while the module loads would fail.
 */
const riskStatus: Record<string, ResultStatus> = {
  success: 'ok',
  danger: 'eroare',
  warning: 'avertisment',
};
const zoneStatus = { pericol: 'eroare', gri: 'avertisment', sigura: 'ok' } as const;

/**
 * Not wrapped in ofFirm, since for a code that failed this cell is where the reason shows: any
 * status other than "ok" becomes the badge's text.
 */
function anafState({ _status: status, stare_inregistrare }: BulkCheckRow): Shown {
  if (status === 'ok') return plain(withShownDays(stare_inregistrare));
  return badge(status, status === 'CIF incorect' ? 'eroare' : 'avertisment');
}

function registerState(row: BulkCheckRow): Shown {
  const { onrc_stare: state, onrc_is_active: isActive, onrc_has_negative: isNegative } = row;
  // Absent when the trade register did not answer.
  if (state === undefined) return nothing;
  // Null or empty means that the register was asked and has no such firm, which differs from the
  // undefined above.
  if (!state) return { text: '', small: 'negăsită ONRC' };
  // A negative state outweighs an active one, so a firm that is both gets "eroare".
  return badge(state, isNegative ? 'eroare' : isActive ? 'ok' : 'avertisment');
}

function debtRatio({ grad_indatorare: ratio }: BulkCheckRow): Shown {
  if (!isKnown(ratio)) return nothing;
  // A ratio below zero is not shown as a number, since it would read as very little debt; the
  // badge and its tooltip give the cause instead.
  if (ratio >= 0) return plain(`${formatNumberRo(ratio)}%`);
  return { ...badge('Risc', 'eroare'), title: 'Capitaluri proprii negative — firmă decapitalizată' };
}

/**
 * The arrow and colour follow the direction given with the row, not the sign of the change. Any
 * direction other than up or down leaves the percentage plain.
 */
function trend({ ca_trend_pct: change, ca_trend_dir: direction }: BulkCheckRow): Shown {
  if (!isKnown(change)) return nothing;
  const text = `${formatNumberRo(change)}%`;
  if (direction === 'up') return { text: `▲ ${text}`, status: 'ok' };
  return direction === 'down' ? { text: `▼ ${text}`, status: 'eroare' } : plain(text);
}
