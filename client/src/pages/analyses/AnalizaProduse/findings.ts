/*
 * Turns the product analysis into tables that can be shown as they are: titles, notes and headings
 * are fixed Romanian text, and figures become formatted cells. Each exported builder takes one
 * branch of the analysis and maps its lists to rows, mostly through rowsOf, with signed colouring
 * the percentages that can fall below zero. Margins come back as one finding even when empty,
 * while opportunities and alerts pass through withRows, which drops findings without rows. Nothing
 * is calculated or filtered by value here, so the limits named in the notes are only words and
 * must be kept in step with the analysis itself.
 */
import type { ProductAnalysis } from '../../../../../contract/analyses/products.ts';
import { shortMonthText } from '../../../../../contract/months.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';
import { formatAmountRo } from '../../../ui/index.ts';
import { amount, percent } from './texts.ts';

/** A short table of what was found, with what it means. */
export interface Finding {
  icon?: string;
  /**
   * Also fixed text, so it can tell the findings of one list apart.
   */
  title: string;
  note: string;
  /** On the right of the title. */
  sum?: string;
  /**
   * The length and order here must match the cells of each row; the types do not check this, so a
   * column added alone shifts the figures under wrong headings.
   */
  columns: FindingColumn[];
  rows: FindingRow[];
}

interface FindingColumn {
  label: string;
  /** Figures stand on the right. */
  figure?: true;
}

/** The cells in the order of the columns; the first is the product's name. */
export interface FindingRow {
  /**
   * Plain strings and numbers carry no judgement; a Toned cell brings its own status, independent
   * of that of the row.
   */
  cells: (string | number | Toned)[];
  /**
   * Set by margins alone; rows made by rowsOf leave it out.
   */
  status?: ResultStatus;
}

/**
 * A cell whose text is already formatted, with the status that says whether it is good or bad
 * news.
 */
export interface Toned {
  text: string;
  status: ResultStatus;
}

/**
 * Short forms for the two kinds of column: text leaves the figure flag out altogether, since its
 * type allows true or nothing.
 */
const text = (label: string): FindingColumn => ({ label });
const figure = (label: string): FindingColumn => ({ label, figure: true });
/**
 * Builds rows from cells alone. A list whose rows need a status has to be mapped by hand, as
 * margins does.
 */
const rowsOf = <T>(list: T[], cells: (one: T) => FindingRow['cells']): FindingRow[] =>
  list.map((one) => ({ cells: cells(one) }));
/**
 * The plus sign is added to whole percentages only: 25 with 0 decimals gets a plus, 25 with 1
 * decimal does not. Zero has no sign and counts as ok, and anything below zero is eroare.
 */
const signed = (value: number, decimals: 0 | 1): Toned => ({
  text: `${value > 0 && decimals === 0 ? '+' : ''}${percent(value, decimals)}`,
  status: value < 0 ? 'eroare' : 'ok',
});

/**
 * A negative markup marks both its own cell, through signed, and the whole row. A markup of
 * exactly 0 leaves the row without a status and its cell ok. The finding is returned without
 * passing withRows, so a caller can get it with no rows and has to cope with that.
 */
export function margins({ marja }: ProductAnalysis): Finding {
  return {
    title: 'Marje estimate',
    note: 'Produse regăsite atât la achiziții cât și la vânzări (după descrierea liniei) — marja estimativă = preț mediu de vânzare vs. preț mediu de achiziție.',
    columns: [
      text('Produs'),
      figure('Preț mediu achiziție'),
      figure('Preț mediu vânzare'),
      figure('Marjă'),
      figure('Valoare vânzări'),
    ],
    rows: marja.map((one) => ({
      cells: [
        one.name,
        amount(one.avgBuy),
        amount(one.avgSell),
        signed(one.markupPct, 1),
        amount(one.salesAmount),
      ],
      status: one.markupPct < 0 ? 'eroare' : undefined,
    })),
  };
}

/**
 * The order of the array is the order of the result, less the findings that have no rows. The
 * total of the savings is taken from the analysis and not added up from the rows, and it
 * disappears with its finding when economii is empty. Savings are always toned ok, whatever their
 * amount.
 */
export function opportunities({ oportunitati }: ProductAnalysis): Finding[] {
  const { economii, totalEconomii, clientiPierduti, singleSourcing } = oportunitati;
  return withRows([
    {
      icon: '💰',
      title: 'Economii potențiale la achiziții',
      sum: `${amount(totalEconomii)} RON`,
      note: 'Același produs cumpărat de la mai mulți furnizori la prețuri diferite — cât s-ar fi economisit cumpărând tot volumul la prețul mediu al celui mai ieftin furnizor.',
      columns: [
        text('Produs'),
        text('Furnizorul cel mai ieftin'),
        figure('Preț minim'),
        figure('Preț plătit (mediu)'),
        figure('Economie'),
      ],
      rows: rowsOf(economii, (one) => [
        one.name,
        one.minSupplier,
        amount(one.minPrice),
        amount(one.avgPaid),
        { text: amount(one.saving), status: 'ok' },
      ]),
    },
    {
      icon: '👋',
      title: 'Clienți pierduți pe produs',
      note: 'Clienți care cumpărau un produs în mod repetat (≥2 luni) și nu au mai apărut în ultimele 2 luni ale perioadei analizate.',
      columns: [
        text('Produs'),
        text('Client'),
        figure('Luni active'),
        text('Ultima achiziție'),
        figure('Valoare istorică'),
      ],
      rows: rowsOf(clientiPierduti, (one) => [
        one.name,
        one.partner,
        one.monthsActive,
        shortMonthText(one.lastLuna),
        amount(one.amount),
      ]),
    },
    {
      icon: '🔗',
      title: 'Dependență de un singur furnizor',
      note: 'Produse semnificative (≥5.000 RON) cumpărate exclusiv de la un singur furnizor — risc de aprovizionare și poziție slabă de negociere.',
      columns: [text('Produs'), text('Furnizor unic'), figure('Valoare achiziții')],
      rows: rowsOf(singleSourcing, (one) => [one.name, one.supplier, amount(one.amount)]),
    },
  ]);
}

/**
 * Works like opportunities, with one finding per list of alerts. Counts of lines and months go
 * into the cells as plain numbers, whereas money and percentages are formatted first. Tax codes
 * are joined into one cell, so a product with two codes still takes a single row.
 */
export function alerts({ alerts }: ProductAnalysis): Finding[] {
  return withRows([
    {
      icon: '🔻',
      title: 'Vânzare sub costul de achiziție',
      note: 'Preț mediu de vânzare mai mic decât cel de achiziție — risc la control (art. 11 Cod fiscal, tranzacții fără scop economic) sau erori de operare.',
      columns: [
        text('Produs'),
        figure('Preț achiziție'),
        figure('Preț vânzare'),
        figure('Diferență'),
        figure('Valoare vânzări'),
      ],
      rows: rowsOf(alerts.subCost, (one) => [
        one.name,
        amount(one.avgBuy),
        amount(one.avgSell),
        signed(one.diffPct, 1),
        amount(one.salesAmount),
      ]),
    },
    {
      icon: '🏷️',
      title: 'Prețuri preferențiale pe client',
      note: 'Același produs vândut la prețuri care se abat cu ≥20% de la prețul mediu — discounturi netransparente sau posibile prețuri de transfer (verifică dacă clientul e afiliat).',
      columns: [
        text('Produs'),
        text('Client'),
        figure('Preț client'),
        figure('Preț mediu'),
        figure('Abatere'),
        figure('Valoare'),
      ],
      rows: rowsOf(alerts.preturiPreferentiale, (one) => [
        one.name,
        one.partner,
        amount(one.clientPrice),
        amount(one.avgPrice),
        signed(one.devPct, 0),
        amount(one.amount),
      ]),
    },
    {
      icon: '🧾',
      title: 'Cote de TVA diferite pe același produs',
      note: 'Același produs facturat cu coduri de TVA diferite — posibilă eroare de încadrare.',
      columns: [text('Produs'), text('Parte'), text('Coduri TVA'), figure('Valoare')],
      rows: rowsOf(alerts.tvaInconsistent, (one) => [
        one.name,
        one.side,
        one.taxCodes.join(', '),
        amount(one.amount),
      ]),
    },
    {
      icon: '📊',
      title: 'Dispersie mare de preț (vânzări)',
      note: 'Același produs vândut la prețuri foarte diferite în perioadă (factor > 1,5×) — discounturi mari sau erori.',
      columns: [
        text('Produs'),
        figure('Preț minim'),
        figure('Preț maxim'),
        figure('Factor'),
        figure('Valoare'),
      ],
      rows: rowsOf(alerts.dispersie, (one) => [
        one.name,
        amount(one.pmin),
        amount(one.pmax),
        `×${formatAmountRo(one.factor, { decimals: 1 })}`,
        amount(one.amount),
      ]),
    },
    {
      icon: '🎯',
      title: 'Concentrare pe un singur client',
      note: 'Produse vândute în proporție de ≥70% către un singur client — risc de dependență comercială.',
      columns: [text('Produs'), text('Client'), figure('Pondere'), figure('Valoare')],
      rows: rowsOf(alerts.concentrare, (one) => [
        one.name,
        one.partner,
        percent(one.share, 0),
        amount(one.amount),
      ]),
    },
    {
      icon: '↩️',
      title: 'Rată mare de stornări / retururi',
      note: 'Produse cu ≥15% linii stornate — posibile probleme de calitate sau de facturare.',
      columns: [
        text('Produs'),
        figure('Linii stornate'),
        figure('Total linii'),
        figure('Rată'),
        figure('Valoare'),
      ],
      rows: rowsOf(alerts.retururi, (one) => [
        one.name,
        one.negLines,
        one.lines,
        percent(one.rate),
        amount(one.amount),
      ]),
    },
  ]);
}

/**
 * Being a const, it exists only once the module has been evaluated; the functions above may use it
 * because they are called later.
 */
const withRows = (findings: Finding[]) => findings.filter(({ rows }) => rows.length > 0);
/**
 * Counts rows, not findings: two findings with 3 and 4 rows give 7. An empty list gives 0.
 */
export const countOf = (findings: Finding[]) => findings.reduce((sum, { rows }) => sum + rows.length, 0);
