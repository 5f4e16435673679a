/*
 * Lays down which lines the printed balance sheet and profit-and-loss account have, in what order,
 * and which rows of the full statements feed each of them. The balance sheet lines are written out
 * with their printed numbers, while those of the profit-and-loss account get theirs from
 * `F20_ROWS` once, when the module loads. No amounts are held here: the drawing code walks the
 * lines from top to bottom, takes a bare text as a section heading and adds up the `rows` of the
 * others. Two numberings therefore run side by side, the printed one in `rd` and in the labels,
 * and that of the full statement in `rows`.
 */
import { F20_ROWS } from '../../f20Rows.ts';

/** A row of a printed form. */
export interface FormRow {
  /**
   * The number as printed, kept as text because it may have a leading zero or a letter, as "06a"
   * has. It is not used to look up an amount; that goes by `rows`. Printed row 04 of the balance
   * sheet, for instance, reads row 25 of the full statement, so changing one of the two numbers
   * does not move the other.
   */
  rd: string;
  label: string;
  /** The rows of the full statement that it adds up; one below zero it takes off. */
  rows: number[];
  /**
   * Marks a line as a total for the drawing code and has no part in the sum. A total line needs
   * its own `rows` like any other, because the lines above it are not added up for it. Left out,
   * it counts as an ordinary line.
   */
  total?: boolean;
  /**
   * Marks a line as a detail of the one it stands under, such as the wages and the social
   * insurance below the personnel costs. The parent does not gather its amount from these lines:
   * it reads row 17, and they read rows 18 and 19.
   */
  indented?: boolean;
}

/** A text alone heads the rows after it. */
export type FormLine = string | FormRow;

/** The abridged balance sheet. */
export const f10Lines: FormLine[] = [
  'A. ACTIVE IMOBILIZATE',
  {
    rd: '01',
    label: 'I. IMOBILIZĂRI NECORPORALE (ct.201+203+205+206+2071+4094 +208-280-290 - 4904)',
    rows: [7],
  },
  {
    rd: '02',
    label:
      'II. IMOBILIZĂRI CORPORALE (ct.211+212+213+214+215+216+217+223+224 +227+231+235+4093-281-291-2931-2935 - 4903)',
    rows: [17],
  },
  { rd: '03', label: 'III. IMOBILIZĂRI FINANCIARE (ct.261+262+263+265+267* - 296*)', rows: [24] },
  { rd: '04', label: 'ACTIVE IMOBILIZATE - TOTAL (rd. 01 + 02 + 03)', rows: [25], total: true },
  'B. ACTIVE CIRCULANTE',
  {
    rd: '05',
    label:
      'I. STOCURI (ct.301+302+303+321+322+/-308+323+326+327+328+331+332 +341+345+346+347+/-348+351+354+356+357+358+361+/-368+371+/-378 +381+/-388+4091-391-392-393-394-395-396-397-398 - din ct.4428 - 4901)',
    rows: [30],
  },
  {
    rd: '06a',
    label:
      'II. CREANȚE 1. (ct.267*-296*+4092+411+413+418+425+4282+431**+436**+437**+4382 +441**+4424+din ct.4428**+444**+445+446**+447**+4482+451**+453** +456**+4582+461+4662+473** - 491 - 495 - 496 - 4902 +5187)',
    rows: [36, -301],
  },
  {
    rd: '06b',
    label: '2. Creanțe reprezentând dividende repartizate în cursul exercițiului financiar (ct. 463)',
    rows: [301],
  },
  { rd: '06', label: 'TOTAL (rd. 06a + 06b)', rows: [36], total: true },
  {
    rd: '07',
    label: 'III. INVESTIȚII PE TERMEN SCURT (ct.501+505+506+507+din ct.508*+5113+5114-591-595-596-598+5187*)',
    rows: [39],
  },
  { rd: '08', label: 'IV. CASA ȘI CONTURI LA BĂNCI (ct.5112+512+531+532+541+542+581)', rows: [40] },
  { rd: '09', label: 'V. CHELTUIELI ÎN AVANS (ct.471)', rows: [42] },
  {
    rd: '10',
    label: 'ACTIVE CIRCULANTE - TOTAL (rd. 05+06+07+08+09)',
    rows: [30, 36, 39, 40, 42],
    total: true,
  },
  'C. DATORII: SUMELE CARE TREBUIE PLĂTITE ÎNTR-O PERIOADĂ DE PÂNĂ LA UN AN',
  {
    rd: '11',
    label:
      'DATORII PE TERMEN SCURT (ct.161+1621+1622+1624+1625+1626+1627 +1628+163+1681+1682+1683+1684+1685+1686+1687+169+2691+2692 +2693+401+403+404+405+408+419+421+423+424+426+427+4281 +431***+436***+437***+4381+441***+4423+din ct.4428***+444*** +446***+447***+4481+4483+4485+451****+453****+455+456****+457 +4581+462+4661+467+473***+509+5186+5191+5192+5193+5194+5195+5196+5197+5198)',
    rows: [51],
  },
  'D. ACTIVE CIRCULANTE NETE / DATORII CURENTE NETE',
  { rd: '12', label: 'Active circulante nete / datorii curente nete (rd. 10 - 11 - 17)', rows: [52] },
  'E. TOTAL ACTIVE MINUS DATORII CURENTE',
  { rd: '13', label: 'Total active minus datorii curente (rd. 04 + 12)', rows: [53], total: true },
  'F. DATORII: SUMELE CARE TREBUIE PLĂTITE ÎNTR-O PERIOADĂ MAI MARE DE UN AN',
  {
    rd: '14',
    label: 'DATORII PE TERMEN LUNG (aceleași conturi ca rd. 11, pentru sumele cu scadența > 1 an)',
    rows: [62],
  },
  'G. PROVIZIOANE',
  { rd: '15', label: 'Provizioane (ct. 151)', rows: [63] },
  'H. VENITURI ÎN AVANS',
  { rd: '16', label: 'Subvenții pentru investiții (ct. 475)', rows: [64] },
  { rd: '17', label: 'Venituri înregistrate în avans (ct. 472+478)', rows: [65] },
  { rd: '18', label: 'Fond comercial negativ (ct. 2075)', rows: [68] },
  'I. CAPITAL ȘI REZERVE',
  { rd: '19', label: 'I. Capital subscris vărsat (ct. 1012)', rows: [69] },
  { rd: '20', label: 'II. Capital subscris nevărsat (ct. 1011)', rows: [70] },
  { rd: '21', label: 'III. Patrimoniul regiei (ct. 1015+1016+1017+1018)', rows: [71] },
  { rd: '22', label: 'IV. Prime de capital (ct. 104)', rows: [73] },
  { rd: '23', label: 'V. Rezerve din reevaluare (ct. 105)', rows: [74] },
  {
    rd: '24',
    label:
      'VI. Rezerve și alte elemente de capitaluri proprii (ct. 103+1061+1063+1064+1065+1068+107-109+141-149)',
    rows: [75, 76, 77, -83, 84, -85],
  },
  { rd: '25', label: 'Profitul sau pierderea reportat(ă) — sold C (ct. 117)', rows: [78] },
  { rd: '26', label: 'Profitul sau pierderea reportat(ă) — sold D (ct. 117)', rows: [79] },
  { rd: '27', label: 'Profitul exercițiului financiar — sold C (ct. 121)', rows: [80] },
  { rd: '28', label: 'Pierderea exercițiului financiar — sold D (ct. 121)', rows: [81] },
  { rd: '29', label: 'Repartizarea profitului (ct. 129)', rows: [82] },
  { rd: '30', label: 'CAPITALURI — TOTAL (rd.19+20+21+22+23+24+25-26+27-28-29)', rows: [86], total: true },
  { rd: '31', label: 'CAPITALURI PROPRII (rd. 13 - 14 - 15 - 16 - 18)', rows: [87], total: true },
];

/**
 * The lines still lack `rd`, which is filled in below from the row that each one reads. Every line
 * here reads exactly one row, and the lookup depends on the first entry being a positive row
 * number. The formulas in the labels cite printed numbers, not those in `rows`: the total of
 * operating revenues reads row 11, yet the label of the operating profit calls it 16. Not every
 * row of the full statement is listed; 38, 40, 42 and 49 are passed over.
 */
const resultLines: (string | Omit<FormRow, 'rd'>)[] = [
  '1. CIFRA DE AFACERI NETĂ',
  { label: 'Cifra de afaceri netă (rd. 02+03-04+05+06)', rows: [1], total: true },
  { label: 'Producția vândută (ct. 701+702+703+704+705+706+708)', rows: [2] },
  { label: 'Venituri din vânzarea mărfurilor (ct. 707)', rows: [3] },
  { label: 'Reduceri comerciale acordate (ct. 709)', rows: [4] },
  { label: 'Venituri din dobânzi — leasing (ct. 766*)', rows: [5] },
  { label: 'Venituri din subvenții expl. aferente CA (ct. 7411)', rows: [6] },
  '2. VENITURI ȘI CHELTUIELI DIN EXPLOATARE',
  { label: 'Venituri aferente costului producției — sold C (ct. 711+712)', rows: [7] },
  { label: 'Venituri aferente costului producției — sold D (ct. 711+712)', rows: [8] },
  { label: 'Producția realizată pentru scopuri proprii (ct. 721+722)', rows: [9] },
  { label: 'Alte venituri din exploatare (ct. 725+741*+751+755+758+7815)', rows: [10] },
  {
    label: 'VENITURI DIN EXPLOATARE - TOTAL (rd.01+07-08+09+10+11+12+13)',
    rows: [11],
    total: true,
  },
  { label: 'Cheltuieli cu materiile prime și consumabile (ct. 601+602+603+/-608)', rows: [12] },
  { label: 'Alte cheltuieli materiale (ct. 604+606+608*)', rows: [13] },
  { label: 'Alte cheltuieli externe (energie, apă) (ct. 605)', rows: [14] },
  { label: 'Cheltuieli privind mărfurile (ct. 607)', rows: [15] },
  { label: 'Reduceri comerciale primite (ct. 609)', rows: [16] },
  '3. CHELTUIELI CU PERSONALUL',
  { label: 'Cheltuieli cu personalul (rd. 23+24)', rows: [17], total: true },
  { label: 'Cheltuieli cu salariile (ct. 641+642+643+644)', rows: [18], indented: true },
  {
    label: 'Cheltuieli cu asigurările și protecția socială (ct. 645+646)',
    rows: [19],
    indented: true,
  },
  '4. AJUSTĂRI DE VALOARE',
  { label: 'Ajustări privind imobilizările corp. și necorp. (rd. 26-27)', rows: [20] },
  { label: 'Cheltuieli (ct. 6811+6813+6817)', rows: [21], indented: true },
  { label: 'Venituri (ct. 7813+7815*)', rows: [22], indented: true },
  { label: 'Ajustări privind activele circulante (rd. 29-30)', rows: [23] },
  { label: 'Cheltuieli (ct. 654+6814+6818)', rows: [24], indented: true },
  { label: 'Venituri (ct. 754+7814+7818)', rows: [25], indented: true },
  '5. ALTE CHELTUIELI DE EXPLOATARE',
  { label: 'Alte cheltuieli de exploatare (rd. 32 la 37)', rows: [26], total: true },
  {
    label:
      'Cheltuieli privind prestațiile externe (ct. 611+612+613+614+615+616+617+618+621+622+623+624+625+626+627+628)',
    rows: [27],
    indented: true,
  },
  { label: 'Cheltuieli cu alte impozite, taxe (ct. 635)', rows: [28], indented: true },
  { label: 'Cheltuieli cu protecția mediului (ct. 652)', rows: [29], indented: true },
  {
    label: 'Cheltuieli cu despăgubiri, donații, activele cedate (ct. 658)',
    rows: [30],
    indented: true,
  },
  { label: 'Ajustări privind provizioanele (rd. 40-41)', rows: [31] },
  { label: 'Cheltuieli (ct. 6812)', rows: [32], indented: true },
  { label: 'Venituri (ct. 7812)', rows: [33], indented: true },
  {
    label: 'CHELTUIELI DE EXPLOATARE - TOTAL (rd.17+18+19+20-21+22+25+28+31+39)',
    rows: [34],
    total: true,
  },
  '6. REZULTATUL DIN EXPLOATARE',
  { label: 'PROFITUL DIN EXPLOATARE (rd. 16-42)', rows: [35], total: true },
  { label: 'PIERDEREA DIN EXPLOATARE (rd. 42-16)', rows: [36], total: true },
  '7. VENITURI FINANCIARE',
  { label: 'Venituri din interese de participare (ct. 7611+7612+7613)', rows: [37] },
  { label: 'Venituri din alte investiții și împrumuturi (ct. 7615)', rows: [39] },
  { label: 'Venituri din dobânzi (ct. 766*)', rows: [41] },
  { label: 'Alte venituri financiare (ct. 762+764+765+767+768)', rows: [43] },
  { label: 'VENITURI FINANCIARE - TOTAL (rd.45+47+50)', rows: [44], total: true },
  '8. CHELTUIELI FINANCIARE',
  { label: 'Ajustări privind imobilizările financiare (rd. 54-55)', rows: [45] },
  { label: 'Cheltuieli (ct. 686)', rows: [46], indented: true },
  { label: 'Venituri (ct. 786)', rows: [47], indented: true },
  { label: 'Cheltuieli privind dobânzile (ct. 666*)', rows: [48] },
  { label: 'Alte cheltuieli financiare (ct. 663+664+665+667+668)', rows: [50] },
  { label: 'CHELTUIELI FINANCIARE - TOTAL (rd. 53+56+58)', rows: [51], total: true },
  '9. REZULTATUL FINANCIAR',
  { label: 'PROFITUL FINANCIAR (rd. 52-59)', rows: [52], total: true },
  { label: 'PIERDEREA FINANCIARĂ (rd. 59-52)', rows: [53], total: true },
  '10. REZULTATUL TOTAL',
  { label: 'VENITURI TOTALE (rd. 16+52)', rows: [54], total: true },
  { label: 'CHELTUIELI TOTALE (rd. 42+59)', rows: [55], total: true },
  { label: 'PROFITUL BRUT (rd. 62-63)', rows: [56], total: true },
  { label: 'PIERDEREA BRUTĂ (rd. 63-62)', rows: [57], total: true },
  { label: 'Impozitul pe profit (ct. 691)', rows: [58] },
  { label: 'Impozit specific unor activități (ct. 695)', rows: [59] },
  { label: 'Alte impozite (ct. 698)', rows: [60] },
  { label: 'PROFITUL NET (rd. 64-66-304-68)', rows: [61], total: true },
  { label: 'PIERDEREA NETĂ (rd. 65+66+304+68)', rows: [62], total: true },
];

/** The profit-and-loss account, which has no shorter form beside this balance sheet. */
export const f20Lines: FormLine[] = resultLines.map((line) => {
  // Headings go through untouched, at their place among the rows, since they have neither a number
  // nor amounts.
  if (typeof line === 'string') return line;
  // Only the first entry decides the printed number. A line that added up several rows would be
  // numbered after the first of them, and one that began with a row to take off would find no
  // match, as the comparison is with the signed number.
  const row = F20_ROWS.find(({ rd }) => rd === line.rows[0]);
  // The official number wins where the row has one; otherwise its own number is printed. Padding
  // brings 7 to "07" and leaves "16" or a number of three digits as it is. The row has to exist in
  // `F20_ROWS`: without a match the text "undefined" would stand as the number, with no error
  // raised.
  return { ...line, rd: (row?.official ?? String(row?.rd)).padStart(2, '0') };
});
