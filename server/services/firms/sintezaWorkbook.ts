/*
 * Lays the firms' synthesis out as a workbook with one sheet and a row for each firm. The columns
 * name a field or compute a cell from the row; cells that call for attention come back as an
 * object with a colour, the others as a bare value. When registry sources did not answer, a red
 * note above the table says which.
 */
import { monthSpans } from '../../../contract/months.ts';
import type { FirmSynthesis } from '../../../contract/portfolio.ts';
import { sheetOf, type Cell, type Column, type Workbook } from '../../base/documents/workbook.ts';
import type { Sinteza } from './sintezaFirme.ts';

export function sintezaWorkbook({ firme, surse_fara_raspuns: silent }: Sinteza): Workbook {
  // Put above the table only when a source was silent, so the text with an empty list is never
  // shown.
  const note = `Surse fără răspuns: ${silent.join(', ')}. Stările care lipsesc nu spun nimic despre firme.`;
  return {
    sheets: [
      sheetOf('Sinteză firme', columns, firme, {
        header: { bold: true, fill: '#e5e7eb' },
        ...(silent.length > 0 && { above: [[{ value: note, colour: red }]] }),
      }),
    ],
  };
}

const red = '#dc2626';
const amber = '#b45309';

type Row = FirmSynthesis;

const yesOrNo = (field: 'are_salariati' | 'eligibil_dividende') => (row: Row) => (row[field] ? 'Da' : 'Nu');

/** In red where something is wrong. */
function marked(
  field: keyof Row,
  isBad: (row: Row) => boolean,
  { bold = true, format }: { bold?: boolean; format?: 'amount' } = {},
) {
  return (row: Row): Cell => {
    // A cell takes numbers and text; whatever else the field holds, such as a null state, becomes
    // a dash.
    const value = typeof row[field] === 'number' || typeof row[field] === 'string' ? row[field] : '—';
    // A bare value leaves the format to its column, while a marked cell is given its own. That is
    // why money stands both in the call of marked and in the column.
    return isBad(row) ? { value, colour: red, ...(bold && { bold }), ...(format && { format }) } : value;
  };
}

/**
 * Spread into the columns while the module loads, so it must stand above them, as must yesOrNo.
 */
const money = { format: 'amount' } as const;

const columns: Column<Row>[] = [
  { header: 'CUI', value: 'cui', width: 14 },
  { header: 'Firma', value: 'firma', width: 38, names: true },
  { header: 'Ultima lună verificată', value: 'ultima_luna', width: 12 },
  {
    header: 'Stare ANAF',
    value: marked('stare_anaf_label', (row) => ['Inactivă', 'Radiată'].includes(row.stare_anaf_label ?? '')),
    width: 14,
  },
  {
    header: 'Stare ONRC',
    value: marked('stare_onrc_label', (row) => row.stare_onrc_negative),
    width: 22,
  },
  { header: 'Cifra de afaceri YTD', value: 'cifra_afaceri', width: 16, ...money },
  {
    header: 'Luni fără SAF-T',
    value: ({ luni_lipsa }) => monthSpans(luni_lipsa),
    width: 18,
  },
  {
    header: 'Profit / Pierdere (121)',
    value: marked('profit_pierdere', (row) => row.profit_pierdere < 0, { bold: false, ...money }),
    width: 16,
    ...money,
  },
  { header: 'Are salariați', value: yesOrNo('are_salariati'), width: 12 },
  { header: 'Datorii la stat', value: 'datorii_stat', width: 16, ...money },
  {
    header: 'Active nete',
    value: marked('active_nete', (row) => row.active_nete < 0, money),
    width: 16,
    ...money,
  },
  { header: 'Capital social', value: 'capital_social', width: 14, ...money },
  { header: 'Eligibil dividende interimare', value: yesOrNo('eligibil_dividende'), width: 16 },
  { header: 'Sold împrumut asociați (455)', value: 'imprumut_asociati', width: 18, ...money },
  {
    header: 'Sold casă (5311)',
    value: marked('sold_casa', (row) => row.sold_casa_peste_limita || row.sold_casa < 0, money),
    width: 14,
    ...money,
  },
  { header: 'Total activ', value: 'total_activ', width: 16, ...money },
  {
    header: 'Audit obligatoriu',
    value: ({ audit_obligatoriu: value }) => {
      // Red for both limits exceeded, amber for one of the two.
      if (value === 'Da') return { value, colour: red, bold: true };
      return value === 'Posibil' ? { value, colour: amber } : value;
    },
    width: 14,
  },
];
