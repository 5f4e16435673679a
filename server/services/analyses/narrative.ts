/*
 * Writes a Romanian report on one import: its figures, a comparison with an earlier period, costs,
 * invoices, VAT, money, check results and a conclusion. The figures of the period and the counted
 * check results are fetched once and handed to functions that each return one section as text. An
 * empty text means there is nothing to say, and the section is then left out. The same amounts
 * also go out as plain numbers beside the sentences.
 */
import type { NarrativeReport } from '../../../contract/analyses/figures.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { counted } from '../../../contract/counts.ts';
import { decodeXmlReferences } from '../../../contract/xmlReferences.ts';
import { isoTime, shownTime } from '../../utils/clock.ts';
import { groupedBy } from '../../utils/lists.ts';
import { fmtWhole, round2 } from '../../utils/money.ts';
import {
  chartOfPeriod,
  hasFigures,
  figuresOfPeriod,
  importAsPeriod,
  openBooks,
  periodOfImport,
  periodsBeside,
  type FirmPeriod,
  type InvoiceKind,
  type PeriodFigures,
} from '../books/index.ts';
import { wholeImport } from '../books/record.ts';
import { countedKinds, type CountedKind } from '../corelatii/resultCounts.ts';
import { isHighRisk } from '../corelatii/rules/categories.ts';
import { earningsOf, type Earnings } from './earnings.ts';
import { firstFindings } from './findings.ts';
import { purposeOf } from '../corelatii/purpose.ts';
import { countsOf } from './riskScore.ts';

/** An import told in sentences. */
export async function narrativeReport(importId: number): Promise<NarrativeReport> {
  const file = await wholeImport(importId, { checked: true, needs: 'ledger' });
  const { company_name: company, cui, perioada } = file;
  const period = await periodOfImport(file);
  // The prefixes asked for here are the only ones that held accepts, so another balance in the
  // report has to be added to this list first.
  const figures = await figuresOfPeriod(period, { balances: ['101', '401', '411', '512', '531'] });
  const { revenue, expenses, result, vat, balances } = figures;
  // Closing debit less closing credit: positive for what the firm has, negative for what it owes.
  const held = (account: keyof typeof balances) => round2(balances[account].sfd - balances[account].sfc);
  const money = { casa: held('531'), banca: held('512') };
  // A debt to suppliers is a credit balance, so its sign is turned. Subtracting from 0 gives a
  // plain 0 for an empty account, where a minus sign would give -0.
  const partners = { clienti: held('411'), furnizori: 0 - held('401') };
  const kinds = await countedKinds(importId);
  const { erori, avertismente } = countsOf(kinds);
  // A firm with another purpose gets null for its earnings below, and the conclusion then says
  // nothing of a loss.
  const isToEarn = purposeOf(company, balances['101']) === 'profit';

  // The order here is the order in the report. The sections are worked out one after another, as
  // every await holds up the next.
  const sections = [
    ['Prezentare generală', overview(file, figures)],
    ['Comparație cu perioada anterioară', await comparison(file, figures)],
    ['Structura cheltuielilor', await costStructure(period, expenses)],
    ['Activitate facturare', await invoicing(period, partners)],
    ['Situația TVA', aboutVat(vat)],
    ['Trezorerie', aboutMoney(money)],
    ['Rezultatele verificărilor', await aboutChecks(file, kinds)],
    ['Concluzie', conclusion(file, kinds, isToEarn ? await earningsOf(file, period) : null)],
  ] as const;
  // Drops the sections without text, such as the comparison when no earlier period is found.
  const sectiuni = sections
    .filter(([, text]) => text !== '')
    .map(([titlu, continut]) => ({ titlu, continut }));
  const now = new Date();
  return {
    titlu: `Raport narativ — ${company ?? ''}`,
    subtitlu: `CUI ${cui ?? ''} • Perioada ${written(perioada)}`,
    data_generare: shownTime(now),
    sectiuni,
    company,
    cui,
    perioada,
    generated_at: isoTime(now),
    paragraphs: sectiuni.map(({ titlu, continut }) => ({ titlu, text: continut })),
    metrics: {
      venituri: revenue,
      cheltuieli: expenses,
      profit: result,
      tvaColectat: vat.collected,
      tvaDeductibil: vat.deductible,
      tvaDePlata: vat.due,
      ...money,
      ...partners,
      erori,
      avertismente,
    },
  };
}

/** One month once: "9/2025". */
const written = (perioada: string | null) => [...new Set((perioada ?? '').split(' - '))].join(' – ');
const lei = (amount: number) => `${fmtWhole(amount)} RON`;
/**
 * The sign is lost, so the sentence around it has to say which way things went: -12.34 becomes
 * "12,3%".
 */
const percent = (value: number) => `${Math.abs(value).toFixed(1).replace('.', ',')}%`;
/**
 * Conditions can stand directly among the parts: a false or empty one leaves no double space
 * behind.
 */
const sentences = (...parts: (string | false)[]) => parts.filter(Boolean).join(' ');

function overview({ company_name, cui, perioada }: ImportRow, { revenue, expenses, result }: PeriodFigures) {
  // The margin is formatted here and not by percent, because it must keep its minus: a result of
  // -30 on revenue of 200 reads "-15,0%". Without revenue there is nothing to divide by and the
  // margin is left out.
  const margin =
    revenue > 0 ? ` (marjă netă: ${((result / revenue) * 100 + 0).toFixed(1).replace('.', ',')}%)` : '';
  const outcome = `${result >= 0 ? 'un profit' : 'o pierdere'} de ${lei(Math.abs(result))}${margin}`;
  return `În perioada ${written(perioada)}, compania ${company_name ?? ''} (CUI: ${cui ?? ''}) a înregistrat venituri totale de ${lei(revenue)} și cheltuieli de ${lei(expenses)}, rezultând ${outcome}.`;
}

/** With the latest earlier period of the same length: a month is no measure for a quarter. */
async function comparison(file: ImportRow, now: PeriodFigures): Promise<string> {
  // Days are compared as text, which works because year, month and day stand in that order.
  const { months, firstDay } = importAsPeriod(file);
  // A quarter that came later must not stand in place of the months before this one.
  const periods = await periodsBeside(
    file,
    (other) => hasFigures(other) && importAsPeriod(other).lastDay < firstDay,
  );
  // The choice among imports above does not look at length, so the number of months is checked
  // here on the whole periods. Taking the last match gives the latest one only as long as the
  // periods come in order of time.
  const earlier = periods.findLast(
    (period) => period.months.length === months.length && period.lastDay < firstDay,
  );
  // A first period, or one with only longer or shorter ones before it, gets no comparison at all.
  if (!earlier) return '';
  const before = await figuresOfPeriod(earlier);
  const [revenue, expenses] = [
    changeOf(before.revenue, now.revenue),
    changeOf(before.expenses, now.expenses),
  ];
  // Both bounds are strict and apply to the rounded change: exactly 20 earns no remark, 20.1 does.
  // A null change, with nothing to measure against, gets none either.
  const remark =
    revenue !== null && revenue > 20
      ? ' — o creștere semnificativă'
      : revenue !== null && revenue < -20
        ? ' — un declin îngrijorător'
        : '';
  // Counts in percentage points and only when costs really rose: revenue up 5 and expenses up 16
  // gives the warning, revenue down 30 and expenses down 5 does not.
  const costsRunAhead = revenue !== null && expenses !== null && expenses > 0 && expenses - revenue > 10;
  return sentences(
    `Față de perioada anterioară (${written(earlier.imports[0].perioada)}), ${moved('veniturile', revenue)}${remark}.`,
    `${capital(moved('cheltuielile', expenses))}.`,
    costsRunAhead && '⚠️ Atenție: cheltuielile au crescut mai rapid decât veniturile.',
  );
}

/** In percent, to one decimal; none where there was nothing before. */
function changeOf(before: number, now: number): number | null {
  // Multiplying by 1000 before rounding and dividing by 10 after it keeps one decimal: from 800 to
  // 1000 gives 250, then 25.
  if (before > 0) return Math.round(((now - before) / before) * 1000) / 10;
  // A base of zero or below gives no meaningful percentage. Two equal amounts still count as
  // unchanged, so 0 before and 0 now reads as constant.
  return before === now ? 0 : null;
}

/**
 * Gives a clause that starts in lower case, so that it can stand inside a sentence; comparison
 * passes it through capital where it opens one.
 */
function moved(what: string, change: number | null): string {
  if (change === null) return `${what} nu au cu ce se compara`;
  if (change === 0) return `${what} au rămas constante`;
  return `${what} au ${change > 0 ? 'crescut' : 'scăzut'} cu ${percent(change)}`;
}

const capital = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/**
 * Ranks the cost groups of the period by amount and names the five largest with their share of
 * expenses. Amounts come from the turnovers of the period's imports, names from its chart of
 * accounts.
 */
async function costStructure(period: FirmPeriod, expenses: number): Promise<string> {
  const names = new Map((await chartOfPeriod(period)).map((one) => [one.account_id, one.description]));
  const turnovers = [];
  for (const { id } of period.imports) {
    // Closing entries credit the cost accounts with what was spent, so with them included debit
    // less credit would come to nothing.
    turnovers.push([...(await openBooks(id).turnoverWithoutClosing.byAccount())]);
  }
  // An account found in several imports of the period stands here once for each; the grouping
  // below adds them up. Sorting by account settles which of two equal groups comes first, since
  // the later sort by amount leaves ties as they are.
  const accounts = turnovers
    .flat()
    .filter(([account]) => account.startsWith('6'))
    .map(([account, { debit, credit }]) => ({ account, amount: debit - credit }))
    .sort((a, b) => (a.account < b.account ? -1 : 1));
  // The first three digits make a group: 6022 and 6028 both fall under 602.
  const groups = [...groupedBy(accounts, ({ account }) => account.slice(0, 3))]
    .map(([group, members]) => {
      // An account of the group speaks for it only where it holds all of it.
      const moved = members.filter(({ amount }) => round2(amount) !== 0);
      // Names are tried in turn: the group's own in the chart, that of the single account with an
      // amount, the fixed list below. An empty description counts as none, and if all fail the
      // text falls back on "Grupa" and the number.
      const name =
        names.get(group) || (moved.length === 1 && names.get(moved[0]?.account ?? '')) || groupNames[group];
      return {
        name: name ? decodeXmlReferences(name) : `Grupa ${group}`,
        amount: round2(members.reduce((sum, { amount }) => sum + amount, 0)),
      };
    })
    .filter(({ amount }) => amount > 0)
    .sort((a, b) => b.amount - a.amount);
  const [largest] = groups;
  // Leaves the section out when no group has a positive amount, and keeps the shares below from
  // being divided by zero or a negative total.
  if (!largest || expenses <= 0) return '';
  const list = groups
    .slice(0, 5)
    .map(
      ({ name, amount }, i) =>
        `${i + 1}. ${name} — ${lei(amount)} (${percent((amount / expenses) * 100)} din cheltuieli)`,
    );
  // The groups are in falling order, so testing the first is enough: no other could exceed half if
  // it does not.
  return sentences(
    `Principalele categorii de cheltuieli sunt: ${list.join('; ')}.`,
    largest.amount > expenses / 2 &&
      `⚠️ Categoria "${largest.name}" reprezintă peste 50% din cheltuielile totale — concentrare ridicată.`,
  );
}

/** For groups whose accounts alone stand in the chart. */
const groupNames: Record<string, string> = {
  602: 'Cheltuieli cu materialele consumabile',
  605: 'Cheltuieli privind utilitățile',
  642: 'Cheltuieli cu avantajele în natură și tichetele acordate salariaților',
  645: 'Cheltuieli privind asigurările și protecția socială',
  658: 'Alte cheltuieli de exploatare',
  665: 'Cheltuieli din diferențe de curs valutar',
  681: 'Cheltuieli cu amortizările, provizioanele și ajustările',
};

/**
 * Tells the number and total of sales and purchase invoices over all imports of the period, then
 * the open balances. Balances of zero or on the opposite side are not mentioned.
 */
async function invoicing(
  { imports }: FirmPeriod,
  { clienti, furnizori }: { clienti: number; furnizori: number },
): Promise<string> {
  const ids = imports.map(({ id }) => id);
  const [sales, purchases] = [await invoiced(ids, 'sales'), await invoiced(ids, 'purchase')];
  // Only exactly one takes the singular; zero goes with the plural.
  const sold = sales.count === 1 ? 'A fost emisă' : 'Au fost emise';
  const bought = purchases.count === 1 ? 'a fost înregistrată' : 'au fost înregistrate';
  return sentences(
    `${sold} ${counted(sales.count, 'factură', 'facturi')} de vânzare (total: ${lei(sales.total)}) și ${bought} ${counted(purchases.count, 'factură', 'facturi')} de achiziție (total: ${lei(purchases.total)}).`,
    clienti > 0 && `Soldul creanțelor (clienți): ${lei(clienti)}.`,
    furnizori > 0 && `Datorii furnizori: ${lei(furnizori)}.`,
  );
}

/** What is to be paid for them; credit notes count against the others. */
async function invoiced(importIds: number[], kind: InvoiceKind): Promise<{ count: number; total: number }> {
  // Gathers across imports and slices. Distinct counts may be added up only because no invoice is
  // split between two slices; otherwise it would count twice.
  const sum = { count: 0, total: 0 };
  for (const books of importIds.map(openBooks)) {
    // An invoice is in one part whole.
    for await (const parts of books[kind === 'sales' ? 'sales' : 'purchases'].slices<typeof sum>({
      select: 'COUNT(DISTINCT line.invoice_id) AS count, SUM(line.owed) AS total',
      groupBy: 'line.import_id',
    })) {
      // Because of the GROUP BY, a slice without lines gives no row, where a bare aggregate would
      // give one with a null sum.
      for (const { count, total } of parts) {
        sum.count += count;
        sum.total += total;
      }
    }
  }
  // Rounded once at the end, so that the roundings of single slices do not add up.
  return { count: sum.count, total: round2(sum.total) };
}

function aboutVat({ collected, deductible, due }: PeriodFigures['vat']): string {
  // The rounded amount decides, as the text shows whole lei: -0.4 is worded as 0 to pay and not as
  // 0 to recover.
  const settled =
    Math.round(due) < 0
      ? `TVA de recuperat: ${lei(-due)} — atenție, sumele de recuperat pot declanșa verificări ANAF.`
      : `TVA de plată: ${lei(due)}.`;
  return `TVA colectat: ${lei(collected)}, TVA deductibil: ${lei(deductible)}. ${settled}`;
}

function aboutMoney({ casa, banca }: { casa: number; banca: number }): string {
  // The cash warning needs a positive bank balance: with 500 in cash and 0 or an overdraft at the
  // bank it stays silent. Negative cash is reported whatever the bank holds.
  return sentences(
    `Sold casă: ${lei(casa)}, sold bancă: ${lei(banca)}.`,
    casa > banca &&
      banca > 0 &&
      '⚠️ Soldul de casă este mai mare decât cel bancar — posibil semnal de atenție pentru ANAF.',
    casa < 0 && '❌ Sold de casă negativ — imposibil din punct de vedere contabil!',
  );
}

async function aboutChecks(file: ImportRow, kinds: CountedKind[]): Promise<string> {
  const { total } = countsOf(kinds);
  // With no check results the whole section is left out, even if the comparison with declarations
  // found errors.
  if (total === 0) return '';
  const declared = file.comparison_errors ?? 0;
  // Joined by a line break and not by sentences, because the findings may end in a bulleted list.
  return [
    await aboutFindings(file, kinds),
    declared > 0 && `❌ Comparația cu declarațiile depuse are ${counted(declared, 'eroare', 'erori')}.`,
  ]
    .filter(Boolean)
    .join('\n');
}

async function aboutFindings({ id, comparison_errors }: ImportRow, kinds: CountedKind[]): Promise<string> {
  const { total, erori, avertismente } = countsOf(kinds);
  const all = counted(total, 'verificare automată', 'verificări automate');
  // Neither errors nor warnings. Differences from the filed declarations are counted apart, so the
  // sentence about no anomalies still depends on them.
  if (erori + avertismente === 0) {
    return sentences(
      `✅ ${total === 1 ? 'Singura verificare a' : `Toate cele ${all} au`} trecut cu succes.`,
      !comparison_errors && 'Contabilitatea nu prezintă anomalii semnificative.',
    );
  }
  const found = [
    erori > 0 && counted(erori, 'eroare', 'erori'),
    avertismente > 0 && counted(avertismente, 'avertisment', 'avertismente'),
  ].filter(Boolean);
  // The participle agrees with its noun: "eroare" is feminine, "avertisment" is not. This form is
  // used only when errors and warnings together come to one.
  const one = erori === 1 ? 'A fost identificată' : 'A fost identificat';
  const begun = `${erori + avertismente === 1 ? one : 'Au fost identificate'} ${found.join(' și ')} din ${counted(total, 'verificare efectuată', 'verificări efectuate')}.`;
  if (erori === 0) return `${begun} Nu au fost găsite erori critice.`;
  // The titles are fetched only once there are errors; the reports without any have returned
  // above.
  const errors = (await gravestErrors(id, kinds)).map((title) => `\n• ${title}`);
  // Strictly more than a tenth: 3 errors in 30 checks do not count as many, 4 do.
  const isMuch = erori > total / 10;
  return `${begun} Cele mai importante erori:${errors.join('')}${isMuch ? '\n⚠️ Rata de erori depășește 10% — se recomandă revizuire urgentă.' : ''}`;
}

/** The first three by their codes, those that weigh most in the risk score before the others. */
async function gravestErrors(importId: number, kinds: CountedKind[]): Promise<string[]> {
  const weightOf = ({ categorie }: CountedKind) => (isHighRisk(categorie) ? 1 : 0);
  const codeOf = ({ cod_regula }: CountedKind) => cod_regula ?? '';
  // Filtering makes a new array first, so the sort does not reorder the list that the other
  // sections share. Kinds of equal weight go by code, and a missing code sorts first.
  const ofErrors = kinds
    .filter(({ status }) => status === 'eroare')
    .sort((a, b) => weightOf(b) - weightOf(a) || codeOf(a).localeCompare(codeOf(b)));
  const titles: string[] = [];
  for (const kind of ofErrors) {
    // Asks only for what is still lacking: if the first kind gave two titles, the next is asked
    // for one. At zero the loop ends without another query.
    const most = 3 - titles.length;
    if (most === 0) break;
    const errors = await firstFindings(importId, { ...kind, most });
    titles.push(...errors.map(({ regula }) => regula));
  }
  return titles;
}

function conclusion(
  { risk_score, risk_level, comparison_errors }: ImportRow,
  kinds: CountedKind[],
  earnings: Earnings | null,
): string {
  // Each sentence has its own condition, so the conclusion may come out empty and be dropped. One
  // to five errors bring neither the good verdict nor the urgent advice. A risk score of 0 is
  // still shown, as only null hides it.
  const { total, erori, avertismente } = countsOf(kinds);
  return sentences(
    risk_score !== null &&
      `Scorul de risc fiscal calculat este ${risk_score}/100 (${risk_level ?? 'necunoscut'}).`,
    total > 0 &&
      erori === 0 &&
      !comparison_errors &&
      avertismente < 5 &&
      'Situația financiar-contabilă este în general conformă.',
    erori > 5 && 'Se recomandă corectarea urgentă a erorilor identificate înainte de orice control fiscal.',
    earnings !== null &&
      earnings.revenue > 0 &&
      earnings.result < 0 &&
      `Firma este pe pierdere${earnings.inWhich} — se recomandă analiza cauzelor și măsuri de redresare.`,
  );
}
