/*
 * Lays down the rows of the profit-and-loss account as data: which accounts feed a row and with
 * which sign, or which other rows it adds and subtracts. Nothing is computed here; totals refer to
 * rows by their number, so a changed number must be followed through every total that uses it.
 * Profit and loss rows come in pairs that hold the same difference both ways round. Row 62 starts
 * from rows 55 and 54 themselves, so that a gross profit of 100 with taxes of 120 gives a net loss
 * of 20. The finished list passes once through withOthers, which adds the catch-all rules.
 */
import type { StatementRow } from './statementRows.ts';

/** Where an account goes that no row names: the longest beginning decides. */
const others: Record<number, string> = { 10: '7', 30: '6', 43: '76', 50: '66', 60: '69' };

/** The profit-and-loss account, in the order and with the row numbers of the official form. */
export const F20_ROWS: StatementRow[] = withOthers([
  { rd: 1, label: 'Cifra de afaceri netă (rd. 02+03-04+05+06)', total: [2, 3, 5, 6], subtractRows: [4] },
  {
    rd: 2,
    label: 'Producția vândută (ct. 701+702+703+704+705+706+708)',
    sign: 'C',
    accounts: ['701', '702', '703', '704', '705', '706', '708'],
  },
  { rd: 3, label: 'Venituri din vânzarea mărfurilor (ct. 707)', sign: 'C', accounts: ['707'] },
  { rd: 4, label: 'Reduceri comerciale acordate (ct. 709)', sign: 'D', accounts: ['709'] },
  {
    rd: 5,
    label:
      'Venituri din dobânzi înregistrate de entitățile care au ca activitate principală leasingul (ct. 766*)',
    sign: 'C',
    special: 'skip',
  },
  {
    rd: 6,
    label: 'Venituri din subvenții de exploatare aferente cifrei de afaceri nete (ct. 7411)',
    sign: 'C',
    accounts: ['7411'],
  },
  {
    rd: 7,
    label: 'Venituri aferente costului producției în curs de execuție (ct. 711+712) Sold C',
    sign: 'C',
    accounts: ['711', '712'],
    forceSign: 'C',
  },
  {
    rd: 8,
    label: 'Venituri aferente costului producției în curs de execuție (ct. 711+712) Sold D',
    sign: 'D',
    accounts: ['711', '712'],
    forceSign: 'D',
  },
  {
    rd: 9,
    label: 'Producția realizată de entitate pentru scopurile sale proprii (ct. 721+722)',
    sign: 'C',
    accounts: ['721', '722'],
  },
  {
    rd: 10,
    label: 'Alte venituri din exploatare (ct. 758+7417+7815)',
    sign: 'C',
    accounts: ['758', '7417', '7815'],
  },
  {
    rd: 11,
    label: 'VENITURI DIN EXPLOATARE - TOTAL (rd. 01+07-08+09+10)',
    total: [1, 7, 9, 10],
    subtractRows: [8],
  },
  {
    rd: 12,
    label: 'Cheltuieli cu materiile prime și consumabile (ct. 601+602+603+/-608)',
    sign: 'D',
    accounts: ['601', '602', '603', '608'],
  },
  { rd: 13, label: 'Alte cheltuieli materiale (ct. 604+606+608*)', sign: 'D', accounts: ['604', '606'] },
  { rd: 14, label: 'Alte cheltuieli externe (cu energie și apă) (ct. 605)', sign: 'D', accounts: ['605'] },
  { rd: 15, label: 'Cheltuieli privind mărfurile (ct. 607)', sign: 'D', accounts: ['607'] },
  { rd: 16, label: 'Reduceri comerciale primite (ct. 609)', sign: 'C', accounts: ['609'] },
  { rd: 17, label: 'Cheltuieli cu personalul (rd. 18+19)', total: [18, 19] },
  {
    rd: 18,
    label: 'Cheltuieli cu salariile (ct. 641+642+643+644)',
    sign: 'D',
    accounts: ['641', '642', '643', '644'],
  },
  {
    rd: 19,
    label: 'Cheltuieli cu asigurările și protecția socială (ct. 645+646)',
    sign: 'D',
    accounts: ['645', '646'],
  },
  {
    rd: 20,
    label: 'Ajustări de valoare privind imobilizările corporale și necorporale (rd. 21 - 22)',
    total: [21],
    subtractRows: [22],
  },
  { rd: 21, label: 'Cheltuieli (ct. 6811+6813+6817)', sign: 'D', accounts: ['6811', '6813', '6817'] },
  { rd: 22, label: 'Venituri (ct. 7813+7815*)', sign: 'C', accounts: ['7813'] },
  {
    rd: 23,
    label: 'Ajustări de valoare privind activele circulante (rd. 24 - 25)',
    total: [24],
    subtractRows: [25],
  },
  { rd: 24, label: 'Cheltuieli (ct. 654+6814+6818)', sign: 'D', accounts: ['654', '6814', '6818'] },
  { rd: 25, label: 'Venituri (ct. 754+7814+7818)', sign: 'C', accounts: ['754', '7814', '7818'] },
  { rd: 26, label: 'Alte cheltuieli de exploatare (rd. 27 la 30)', total: [27, 28, 29, 30] },
  {
    rd: 27,
    label:
      'Cheltuieli privind prestațiile externe (ct. 611+612+613+614+615+616+617+618+621+622+623+624+625+626+627+628)',
    sign: 'D',
    accounts: [
      '611',
      '612',
      '613',
      '614',
      '615',
      '616',
      '617',
      '618',
      '621',
      '622',
      '623',
      '624',
      '625',
      '626',
      '627',
      '628',
    ],
  },
  { rd: 28, label: 'Cheltuieli cu alte impozite, taxe (ct. 635)', sign: 'D', accounts: ['635'] },
  { rd: 29, label: 'Cheltuieli cu protecția mediului (ct. 652)', sign: 'D', accounts: ['652'] },
  {
    rd: 30,
    label: 'Cheltuieli cu despăgubiri, donații, activele cedate (ct. 658)',
    sign: 'D',
    accounts: ['658'],
  },
  { rd: 31, label: 'Ajustări privind provizioanele (rd. 32 - 33)', total: [32], subtractRows: [33] },
  { rd: 32, label: 'Cheltuieli (ct. 6812)', sign: 'D', accounts: ['6812'] },
  { rd: 33, label: 'Venituri (ct. 7812)', sign: 'C', accounts: ['7812'] },
  {
    rd: 34,
    label: 'CHELTUIELI DE EXPLOATARE - TOTAL (rd. 12+13+14+15-16+17+20+23+26+31)',
    total: [12, 13, 14, 15, 17, 20, 23, 26, 31],
    subtractRows: [16],
  },
  { rd: 35, label: 'PROFITUL DIN EXPLOATARE (rd. 11-34)', total: [11], subtractRows: [34], profitOnly: true },
  { rd: 36, label: 'PIERDEREA DIN EXPLOATARE (rd. 34-11)', total: [34], subtractRows: [11], lossOnly: true },
  {
    rd: 37,
    label: 'Venituri din interese de participare (ct. 7611+7612+7613)',
    sign: 'C',
    accounts: ['7611', '7612', '7613'],
  },
  { rd: 38, label: 'din care: veniturile obținute de la entitățile afiliate', sign: 'C', special: 'skip' },
  {
    rd: 39,
    label: 'Venituri din alte investiții și împrumuturi, parte din active imobilizate (ct. 7615)',
    sign: 'C',
    accounts: ['7615'],
  },
  { rd: 40, label: 'din care: veniturile obținute de la entitățile afiliate', sign: 'C', special: 'skip' },
  { rd: 41, label: 'Venituri din dobânzi (ct. 766*)', sign: 'C', accounts: ['766'] },
  { rd: 42, label: 'din care: veniturile obținute de la entitățile afiliate', sign: 'C', special: 'skip' },
  {
    rd: 43,
    label: 'Alte venituri financiare (ct. 762+764+765+767+768+7615*)',
    sign: 'C',
    accounts: ['762', '764', '765', '767', '768'],
  },
  { rd: 44, label: 'VENITURI FINANCIARE - TOTAL (rd. 37+39+41+43)', total: [37, 39, 41, 43] },
  {
    rd: 45,
    label: 'Ajustări de valoare privind imobilizările financiare (rd. 46-47)',
    total: [46],
    subtractRows: [47],
  },
  { rd: 46, label: 'Cheltuieli (ct. 686)', sign: 'D', accounts: ['686'] },
  { rd: 47, label: 'Venituri (ct. 786)', sign: 'C', accounts: ['786'] },
  { rd: 48, label: 'Cheltuieli privind dobânzile (ct. 666*)', sign: 'D', accounts: ['666'] },
  { rd: 49, label: 'din care: în relația cu entitățile afiliate', sign: 'D', special: 'skip' },
  {
    rd: 50,
    label: 'Alte cheltuieli financiare (ct. 663+664+665+667+668)',
    sign: 'D',
    accounts: ['663', '664', '665', '667', '668'],
  },
  { rd: 51, label: 'CHELTUIELI FINANCIARE - TOTAL (rd. 45+48+50)', total: [45, 48, 50] },
  { rd: 52, label: 'PROFITUL FINANCIAR (rd. 44-51)', total: [44], subtractRows: [51], profitOnly: true },
  { rd: 53, label: 'PIERDEREA FINANCIARĂ (rd. 51-44)', total: [51], subtractRows: [44], lossOnly: true },
  { rd: 54, label: 'VENITURI TOTALE (rd. 11+44)', total: [11, 44] },
  { rd: 55, label: 'CHELTUIELI TOTALE (rd. 34+51)', total: [34, 51] },
  { rd: 56, label: 'PROFITUL BRUT (rd. 54-55)', total: [54], subtractRows: [55], profitOnly: true },
  { rd: 57, label: 'PIERDEREA BRUTĂ (rd. 55-54)', total: [55], subtractRows: [54], lossOnly: true },
  { rd: 58, label: 'Impozitul pe profit (ct. 691)', sign: 'D', accounts: ['691'] },
  { rd: 59, label: 'Impozit specific unor activități (ct. 695)', sign: 'D', accounts: ['695'] },
  {
    rd: 60,
    label: 'Alte impozite neprezentate la elementele de mai sus (ct. 698)',
    sign: 'D',
    accounts: ['698'],
  },
  {
    rd: 61,
    label: 'PROFITUL NET (rd. 56-58-59-60)',
    total: [56],
    subtractRows: [58, 59, 60],
    profitOnly: true,
  },
  {
    rd: 62,
    label: 'PIERDEREA NETĂ (rd. 57+58+59+60)',
    total: [55, 58, 59, 60],
    subtractRows: [54],
    lossOnly: true,
  },
]);

/**
 * Gives the five rows listed in "others" a rule for accounts that no row names, so that an unusual
 * account still lands in the statement. It runs while the module loads, as part of the definition
 * of F20_ROWS. Being a function declaration it may stand below that call, but "others" is a
 * constant and has to stay above it, or loading would fail with a ReferenceError.
 */
function withOthers(rows: StatementRow[]): StatementRow[] {
  // Collected over the whole form and not row by row, because an account named anywhere must not
  // be counted a second time by a catch-all. Total rows and skipped rows have no accounts, hence
  // the empty defaults. The lists count, not the labels: an account mentioned only in a label is
  // not named. 711 and 712 occur twice, since rows 7 and 8 share them, which does no harm in a
  // list of exceptions.
  const named = rows.flatMap(({ accounts = [], subtract = [] }) => [...accounts, ...subtract]);
  // The order and number of the rows stay the same; only the entries with a catch-all are
  // replaced.
  return rows.map((row) => {
    // Looked up by row number, so renumbering a row means changing its key in "others" as well, or
    // the rule would move to another row.
    const from = others[row.rd];
    // Rows without a rule are passed on as the same object, with no "others" property.
    if (!from) return row;
    // Narrower catch-alls take precedence over wider ones. For row 10, which starts from 7, this
    // gives 76, 66 and 69, of which only 76 matters there; for row 43, which starts from 76, it
    // gives nothing. Comparing lengths is enough as long as no two entries of equal length are the
    // same.
    const elsewhere = Object.values(others).filter((other) => other.length > from.length);
    // The exceptions are beginnings of codes of different lengths, full accounts and whole
    // families together. So 7412, which no row names, belongs to row 10 through 7, while 763 is
    // kept out of row 10 by 76 and belongs to row 43. In the same way 671 goes to row 30 and 661
    // to row 50. The row is copied, so the literal passed in stays unchanged.
    return { ...row, others: { from, except: [...named, ...elsewhere] } };
  });
}
