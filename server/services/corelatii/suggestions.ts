import type { Results } from './results.ts';
import { TIPS_BY_CODE } from './tips.ts';

/** Appends to every error and warning the causes and remedies of its rule, unless it brought its own. */
export function enrichResultsWithTips(results: Results): void {
  for (const result of results) {
    if (result.status !== 'eroare' && result.status !== 'avertisment') continue;
    const block = tipsByCode(result.cod_regula, result.categorie);
    if (block === '' || result.detalii?.includes('cv-tips')) continue;
    result.detalii = (result.detalii ?? '') + block;
  }
}

/** The block of a rule code, the one written for the category first; "" when there is none. */
export function tipsByCode(codRegula: string | null, categorie?: string | null): string {
  if (!codRegula) return '';
  return blocks.get(`${categorie}:${codRegula}`) ?? blocks.get(codRegula) ?? '';
}

/** What the rows of a collapsible table compare. */
export type TableKind = 'gla' | 'suppliers' | 'customers' | 'bal';

/** The likely causes of the differences in a table, chosen by its kind and by the accounts in it. */
export function buildSuggestions(kind: TableKind, rows: { account_id: string }[]): string {
  const hasAccount = (...prefixes: string[]) =>
    rows.some((row) => prefixes.some((prefix) => row.account_id.startsWith(prefix)));
  if (kind === 'bal') {
    const vat = hasAccount('4423', '4424', '4426', '4427', '4428');
    return suggestionBlock(vat ? [...balanceEquationTips, vatClosingTip] : balanceEquationTips);
  }
  if (kind !== 'gla') return suggestionBlock(partnerTips(kind));
  const tips = accountTips.filter(({ accounts }) => hasAccount(...accounts)).map(({ tip }) => tip);
  return suggestionBlock([...continuityTips, ...tips]);
}

/** Readers that want the details as plain text cut them at the opening tag: a block always comes last. */
export const suggestionStart = '<div class="cv-tips">';

export function suggestionBlock(tips: readonly string[]): string {
  if (tips.length === 0) return '';
  const items = tips.map((tip) => `<li>${tip}</li>`).join('');
  return `${suggestionStart}<div class="cv-tips-title">💡 Posibile cauze și soluții</div><ul>${items}</ul></div>`;
}

/** Written once: a million results may share a block. */
const blocks = new Map(Object.entries(TIPS_BY_CODE).map(([key, tips]) => [key, suggestionBlock(tips)]));

const continuityTips = [
  'Verificați că fișierul SAF-T al lunii precedente este cel <strong>complet și definitiv</strong>, nu un import intermediar, făcut înainte de închiderea lunii.',
  'Notele de regularizare operate retroactiv în luna precedentă, după închiderea lunii curente, îi schimbă soldurile finale: <strong>exportați și importați din nou</strong> fișierul acelei luni.',
];

const accountTips = [
  {
    accounts: ['121'],
    tip: 'La schimbarea anului, <code>121</code> se închide în <code>1171</code>. În ianuarie diferența la 121 este normală, dar trebuie să se regăsească în 1171 cu semn opus.',
  },
  {
    accounts: ['117'],
    tip: 'Căutați în fișa contului <code>117</code> o repartizare de profit (<code>1171 = 129</code>) sau o preluare de pierdere operată luna aceasta și lipsă din fișierul lunii precedente.',
  },
  {
    accounts: ['129'],
    tip: 'Comparați soldul contului <code>129</code> cu hotărârea asociaților privind repartizarea profitului: suma și data la care a fost înregistrată.',
  },
  {
    accounts: ['2'],
    tip: 'La imobilizări, verificați registrul mijloacelor fixe: amortizare recalculată retroactiv, mutări între conturi analitice, o intrare sau o ieșire operată numai într-una dintre luni.',
  },
  {
    accounts: ['3'],
    tip: 'La stocuri, verificați dacă prețul mediu ponderat a fost recalculat după închidere, dacă s-au mutat valori între gestiuni sau analitice și dacă există intrări operate retroactiv.',
  },
  {
    accounts: ['5'],
    tip: 'La trezorerie, confruntați soldul cu <strong>extrasul de cont</strong> și cu <strong>registrul de casă</strong> din ultima zi a lunii precedente: diferențele de aici sunt aproape întotdeauna greșeli de înregistrare.',
  },
  {
    accounts: ['6', '7'],
    tip: 'Conturile de cheltuieli și venituri nu au sold de la o lună la alta: în luna precedentă lipsesc notele de închidere prin <code>121</code>.',
  },
];

function partnerTips(kind: 'suppliers' | 'customers'): string[] {
  const [one, many, code, settling] =
    kind === 'suppliers'
      ? ['furnizorului', 'furnizori', 'SupplierID', '401 = 758']
      : ['clientului', 'clienți', 'CustomerID', '658 = 4111'];
  return [
    `Exportați din nou fișierul SAF-T al lunii precedente: între cele două exporturi s-au operat, probabil, compensări, stornări sau regularizări retroactive la ${many}.`,
    `Verificați dacă s-a schimbat codul intern al ${one} (<code>${code}</code>) de la o lună la alta: cu două coduri, sistemul vede două entități diferite.`,
    `Căutați în jurnal, la partenerii din tabel, regularizări de TVA sau avansuri și decontări care trebuiau să închidă soldul încă din luna precedentă.`,
    `Diferențele <strong>sub 1 leu</strong> sunt rotunjiri de TVA: le puteți ignora sau regla prin <code>${settling}</code>.`,
  ];
}

const balanceEquationTips = [
  'Verificarea urmează ecuația <strong>SI + Rulaj D − Rulaj C = SF</strong> pe fiecare cont.',
  'Cauze frecvente: note contabile neechilibrate, tranzacții importate parțial, erori de paginare la exportul din programul de contabilitate.',
  'Deschideți în jurnal tranzacțiile din această lună ale contului: diferența ar trebui să se regăsească într-o singură înregistrare.',
];

const vatClosingTip =
  'Conturile de TVA se închid la sfârșitul lunii prin <code>4423 = 4424</code> sau <code>4427 = 4426</code>: verificați că nota de închidere există.';
