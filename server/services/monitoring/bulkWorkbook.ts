/*
 * Turns the rows of a bulk check into a workbook with a sheet of results and, where something went
 * unanswered, a second sheet with the reasons. The list of columns at the end decides order,
 * headings and which choice each column belongs to. Each result cell is read through one function
 * that lets only text and numbers pass, then coloured red if the row's status is neither empty nor
 * "OK". The rows may lack any field, so the helpers tell an absent value from an empty one.
 */
import type { BulkCheckReply, BulkCheckRow, BulkField } from '../../../contract/bulkCheck.ts';
import {
  sheetOf,
  type Cell,
  type CellValue,
  type Column,
  type Workbook,
} from '../../base/documents/workbook.ts';
import { anafStareActiva } from '../registries/anafApi.ts';

/**
 * The status is widened to any text because withoutRow gives its rows one of its own,
 * "Neverificat".
 */
type Row = Partial<Omit<BulkCheckRow, '_status'>> & { _status?: string };
type Unanswered = BulkCheckReply['errors'];
type FieldColumn = Column<Row> & { field?: BulkField };

/**
 * The rows of a bulk check as its page holds them, with the fields that were chosen; all without a choice. What nobody
 * answered stands on a sheet of its own, and each code that has no row for it gets one.
 */
export function bulkWorkbook(
  rows: Row[],
  fields: readonly string[] | null,
  unanswered: Unanswered = [],
): Workbook {
  // Columns without a field, such as the code and the status, are kept whatever was chosen. An
  // empty list is a choice too and leaves just those, while null keeps all. One field can bring
  // several columns: "stare_tva" brings five.
  const chosen = columns.filter(({ field }) => !field || !fields || fields.includes(field));
  return {
    sheets: [
      sheetOf(
        'Rezultate verificare',
        chosen.map((column) => ({
          ...column,
          // Takes the place of the column's own `value`, which the spread above has just copied,
          // and reads the original through valueIn.
          value: (row: Row): Cell => {
            const value = valueIn(row, column);
            // An empty status, as on a row that came without one, is not treated as a problem.
            // Empty cells stay bare since there is nothing to colour.
            if (['', 'OK'].includes(statusOf(row)) || value === null || value === '') return value;
            return { value, colour: '#dc2626', ...(column.format && { format: column.format }) };
          },
        })),
        [...rows, ...withoutRow(rows, unanswered)],
        { header },
      ),
      ...(unanswered.length > 0
        ? [sheetOf('Informații neaflate', reasonColumns, unanswered, { header })]
        : []),
    ],
  };
}

const header = { bold: true, colour: '#ffffff', fill: '#2563eb', size: 11 } as const;

/**
 * Sets a space after each comma, so that a long list of codes can be read and wrapped.
 */
const reasonColumns: Column<Unanswered[number]>[] = [
  { header: 'Motiv', value: 'error', width: 80 },
  { header: 'CUI-uri', value: ({ batch }) => batch.replaceAll(',', ', '), width: 60 },
];

/** Of codes that are named only where something could not be found out. */
export function withoutRow(rows: Row[], unanswered: Unanswered): Row[] {
  // The sets make sure that a code gets at most one added row. With a row for 12 and the batches
  // "12,34" and "34,56", rows are added for 34 and 56. An empty batch splits into one empty text,
  // which the filter drops.
  const known = new Set(rows.map(({ cui }) => cui));
  const codes = new Set(unanswered.flatMap(({ batch }) => batch.split(',')));
  return [...codes]
    .filter((cui) => cui !== '' && !known.has(cui))
    .map((cui) => ({ cui, _status: 'Neverificat', _invalid: true }));
}

function valueIn(row: Row, { value }: FieldColumn): CellValue {
  // A column names either a function of the row or a key in it. Flags, lists and absent fields
  // become null, an empty cell.
  const found: unknown = typeof value === 'function' ? value(row) : row[value as keyof Row];
  return typeof found === 'string' || typeof found === 'number' ? found : null;
}

/** What is wrong with the code, or else with the firm. */
function statusOf({ _status: status, inactiv_fiscal: isInactive, stare_inregistrare }: Row): string {
  const state = String(stare_inregistrare ?? '');
  if (status !== 'ok') return String(status ?? '');
  // The registration text is looked at before the inactive flag, so a firm that is both struck off
  // and inactive reads "Radiat".
  if (/RADI/i.test(state)) return 'Radiat';
  if (/SUSPEND/i.test(state)) return 'Suspendat';
  // Only a 0 from anafStareActiva counts as inactive; any other result leaves the firm "OK" unless
  // its flag is set.
  return isInactive || anafStareActiva(state) === 0 ? 'Inactiv' : 'OK';
}

/**
 * Three cases: a dash when the register was not heard or the code was rejected, "negăsită ONRC"
 * when it answered but the state is empty, and otherwise the state itself.
 */
function stateOf({ _invalid: isRejected, onrc_stare: state }: Row): string {
  // Absent when the trade register did not answer.
  return isRejected || state === undefined ? '—' : state || 'negăsită ONRC';
}

/**
 * Makes the cell function for one flag. On a row that was not rejected, an absent flag reads "Nu".
 */
const yesOrNo = (field: 'scpTVA' | 'tva_la_incasare' | 'inactiv_fiscal' | 'ro_efactura') => (row: Row) =>
  row._invalid ? '—' : row[field] === true ? 'Da' : 'Nu';

/**
 * Gives both the reader and the format, to be spread into a column. An absent amount leaves the
 * cell empty, while a real 0 is shown as 0; a value that is no number also becomes 0.
 */
const money = (
  field:
    'cifra_afaceri' | 'profit_pierdere' | 'capitaluri' | 'datorii' | 'venituri_totale' | 'cheltuieli_totale',
) => ({
  value: ({ _invalid: isRejected, [field]: amount }: Row) =>
    isRejected || amount === undefined || amount === null ? null : Number(amount) || 0,
  format: 'whole',
});

/**
 * The ratio is debts over equity, so it falls below zero when equity does: debts of 500 on equity
 * of -200 give -250. Such a percentage says little, so a word stands in its place.
 */
function debtRatio({ _invalid: isRejected, grad_indatorare: ratio }: Row): CellValue {
  if (isRejected || ratio === undefined || ratio === null) return null;
  return ratio < 0 ? 'Risc' : ratio;
}

/**
 * The order here is the order on the sheet. A new column needs a `field` if the user's choice is
 * to govern it; without one it appears in each workbook.
 */
const columns: FieldColumn[] = [
  { header: 'CUI', value: 'cui', width: 14 },
  { header: 'Status', value: statusOf, width: 18 },
  { header: 'Denumire', value: 'denumire', width: 35, names: true },
  { header: 'Stare ANAF', value: 'stare_inregistrare', width: 22 },
  { header: 'Stare ONRC', value: stateOf, width: 22 },
  { field: 'caen_principal', header: 'Cod CAEN principal', value: 'cod_CAEN', width: 16 },
  { field: 'caen_autorizate', header: 'Coduri CAEN autorizate (ONRC)', value: 'caen_autorizate', width: 36 },
  { field: 'forma_juridica', header: 'Formă juridică', value: 'forma_juridica', width: 22 },
  { field: 'sediu_social', header: 'Sediu social (ONRC)', value: 'onrc_sediu', width: 40 },
  { field: 'domiciliu_fiscal', header: 'Domiciliu fiscal (ANAF)', value: 'adresa', width: 40 },
  { field: 'stare_tva', header: 'Plătitor TVA', value: yesOrNo('scpTVA'), width: 14 },
  { field: 'stare_tva', header: 'Început TVA', value: 'data_inceput_tva', width: 14, format: 'date' },
  { field: 'stare_tva', header: 'Sfârșit TVA', value: 'data_sfarsit_tva', width: 14, format: 'date' },
  { field: 'stare_tva', header: 'Mesaj TVA', value: 'mesaj_tva', width: 30 },
  { field: 'stare_tva', header: 'TVA la încasare', value: yesOrNo('tva_la_incasare'), width: 16 },
  { field: 'inactivitate', header: 'Inactiv fiscal', value: yesOrNo('inactiv_fiscal'), width: 14 },
  {
    field: 'inactivitate',
    header: 'Data inactivare (efectivă)',
    value: 'data_inactivare',
    width: 22,
    format: 'date',
  },
  {
    field: 'inactivitate',
    header: 'Data inactivare (decizie)',
    value: 'data_inactivare_decizie',
    width: 22,
    format: 'date',
  },
  {
    field: 'inactivitate',
    header: 'Data publicare registru',
    value: 'data_publicare_inactiv',
    width: 22,
    format: 'date',
  },
  { field: 'inactivitate', header: 'Data reactivare', value: 'data_reactivare', width: 16, format: 'date' },
  { field: 'reprezentanti', header: 'Reprezentanți', value: 'reprezentanti', width: 40 },
  { field: 'nr_reg_com', header: 'Nr. Reg. Comerț', value: 'nrRegCom', width: 18 },
  {
    field: 'data_inregistrare',
    header: 'Data înregistrare ANAF',
    value: 'data_inregistrare',
    width: 18,
    format: 'date',
  },
  { field: 'organ_fiscal', header: 'Organ fiscal', value: 'organ_fiscal', width: 30 },
  { field: 'ro_efactura', header: 'RO e-Factura', value: yesOrNo('ro_efactura'), width: 14 },
  { field: 'judet_localitate', header: 'Județ', value: 'onrc_judet', width: 18 },
  { field: 'judet_localitate', header: 'Localitate', value: 'onrc_localitate', width: 22 },
  { field: 'vechime', header: 'Vechime firmă (ani)', value: 'vechime_ani', width: 16, format: 'whole' },
  { field: 'cifra_afaceri', header: 'Cifra de afaceri (lei)', width: 20, ...money('cifra_afaceri') },
  { field: 'cifra_afaceri', header: 'An bilanț', value: 'cifra_afaceri_an', width: 12 },
  { field: 'profit_pierdere', header: 'Profit/Pierdere net (lei)', width: 22, ...money('profit_pierdere') },
  { field: 'capitaluri', header: 'Total capitaluri (lei)', width: 22, ...money('capitaluri') },
  { field: 'nr_salariati', header: 'Nr. mediu salariați', value: 'nr_salariati', width: 16, format: 'whole' },
  { field: 'datorii', header: 'Total datorii (lei)', width: 20, ...money('datorii') },
  { field: 'venituri_cheltuieli', header: 'Venituri totale (lei)', width: 20, ...money('venituri_totale') },
  {
    field: 'venituri_cheltuieli',
    header: 'Cheltuieli totale (lei)',
    width: 20,
    ...money('cheltuieli_totale'),
  },
  {
    field: 'marja_profit',
    header: 'Marjă profit netă (%)',
    value: 'marja_profit',
    width: 18,
    format: 'whole',
  },
  { field: 'grad_indatorare', header: 'Grad îndatorare (%)', value: debtRatio, width: 18, format: 'whole' },
  { field: 'risc_financiar', header: 'Risc financiar', value: 'risc_financiar', width: 16 },
  { field: 'trend_ca', header: 'Trend cifră afaceri (%)', value: 'ca_trend_pct', width: 20, format: 'whole' },
  { field: 'altman', header: 'Scor Z Altman', value: 'scor_z_altman', width: 16 },
  { field: 'altman', header: 'Zonă risc (Altman)', value: 'scor_z_zona', width: 18 },
  { header: 'Data interogare', value: 'data_interogare', width: 14, format: 'date' },
];
