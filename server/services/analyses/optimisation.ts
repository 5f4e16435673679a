/*
 * Suggests topics an accountant can raise with the owners of a firm, drawn from the balances and
 * turnovers of one import. All the data is gathered first into a single situation; the measures
 * then read it without further queries, and each returns one idea or nothing. Legal limits are
 * looked up for the last day of the period, so an old import is judged by the limits of its own
 * time. The ideas come back sorted by urgency.
 */
import type { OptimisationIdea, OptimisationIdeas } from '../../../contract/analyses/figures.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { romanianDate } from '../../../contract/calendar.ts';
import { getDatabase } from '../../config/database.ts';
import { inForce, legalLimits } from '../../data/legalLimits.ts';
import { fmtNum, round2 } from '../../utils/money.ts';
import { chartOfPeriod, figuresOfPeriod, isGuarantee, openBooks, periodOfImport } from '../books/index.ts';
import { wholeImport } from '../books/record.ts';
import { leaseInstalments } from '../corelatii/checks/risk/leasing.ts';
import { ifItIsPaid, paysProfitTax } from '../corelatii/checks/risk/profitTax.ts';
import { figure, percent } from '../corelatii/texts.ts';
import { balanceSheetOf, profitToShare } from '../statements/balanceSheet.ts';
import { purposeOf } from '../corelatii/purpose.ts';

/** What an accountant may talk over with the owners, as the balances and turnovers of an import suggest it. */
export async function optimisationIdeas(importId: number): Promise<OptimisationIdeas> {
  const file = await wholeImport(importId, { needs: 'ledger' });
  const situation = await situationOf(file);
  // A measure without an idea returns undefined, which becomes an empty list here and disappears.
  const ideas = measures.flatMap((measure) => measure(situation) ?? []);
  return {
    company: file.company_name,
    perioada: file.perioada,
    profit: situation.profit,
    venituri: situation.revenue,
    cheltuieli: situation.expenses,
    numar_idei: ideas.length,
    idei: ideas.sort((a, b) => priorities.indexOf(a.prioritate) - priorities.indexOf(b.prioritate)),
  };
}

/**
 * The position is the rank used for sorting, so the most pressing has to stand first. Ideas of
 * equal priority keep the order of the measures.
 */
const priorities: OptimisationIdea['prioritate'][] = ['urgentă', 'ridicată', 'medie', 'informativă'];

/**
 * Derived from what situationOf returns, so a field added there is at once available to the
 * measures.
 */
type Situation = Awaited<ReturnType<typeof situationOf>>;

/**
 * Collects in one place what the measures need, with the signs already settled: held is positive
 * for a debit balance, owed for a credit balance, spent for a cost.
 */
async function situationOf(file: ImportRow) {
  const period = await periodOfImport(file);
  // The fallback matters because this day also selects the legal limits, and an empty one would
  // select none sensibly.
  const lastDay = period.lastDay || romanianDate();
  const books = openBooks(file.id);
  // Taken off the balance of 167 below, so that guarantees do not pass for leasing: 60,000 owed on
  // 167 with 5,000 of guarantees leaves 55,000 leased.
  const guarantees = (await chartOfPeriod(period)).filter(isGuarantee);
  // Prefixes overlap on purpose: 1 takes in 101, 121, 15 and 16, and 642 takes in 6421. The
  // measures subtract one from the other, so both have to be asked for. Accounts missing from
  // these lists are refused by the types of held, owed and spent.
  const { revenue, expenses, result, balances, turnover } = await figuresOfPeriod(period, {
    balances: ['1', '101', '121', '15', '16', '167', '457', '461', '463', '5311'],
    turnover: ['612', '641', '642', '6421'],
  });
  return {
    revenue,
    expenses,
    profit: result,
    months: period.months.length || 12,
    lastDay,
    /** Closing balances: what an account holds, and what it owes. */
    held: (account: keyof typeof balances) => round2(balances[account].sfd - balances[account].sfc),
    // The same balance as held with the sign turned: a debit balance of 300 is held as 300 and
    // owed as -300.
    owed: (account: keyof typeof balances) => round2(balances[account].sfc - balances[account].sfd),
    // Debit less credit, so a cost that was reversed in the period lowers what was spent.
    spent: (account: keyof typeof turnover) => round2(turnover[account].debit - turnover[account].credit),
    leased: round2(
      balances['167'].sfc -
        balances['167'].sfd -
        guarantees.reduce((sum, { sfc, sfd }) => sum + sfc - sfd, 0),
    ),
    instalments: await leaseInstalments({ db: getDatabase(), importId: file.id, books }),
    toShare: profitToShare(await balanceSheetOf(period), lastDay),
    profitTax: await paysProfitTax({ books }),
    purpose: purposeOf(file.company_name, balances['101']),
  };
}

/** Each gives at most one idea. */
const measures: ((situation: Situation) => OptimisationIdea | undefined)[] = [
  mealTickets,
  excessiveCash,
  interimDividends,
  leasing,
  taxLoss,
  equity,
  sundryDebtors,
];

/**
 * The amount is rounded before the test, so 1200.001 counts as whole and is written without
 * decimals.
 */
const lei = (amount: number) => (Number.isInteger(round2(amount)) ? figure(round2(amount)) : fmtNum(amount));

/**
 * Suggests meal tickets to a firm that pays salaries but shows no tickets. The wording depends on
 * its tax: only where a profit tax is paid, or may be, are the tickets called deductible.
 */
function mealTickets({ spent, months, profitTax, lastDay }: Situation): OptimisationIdea | undefined {
  const salaries = spent('641');
  // Tickets stand on 6422, or on 642 itself.
  const tickets = round2(spent('642') - spent('6421'));
  // Any remainder on 642 beyond 6421 counts as tickets already given, even a negative one. Both
  // amounts are rounded, so the comparison with 0 is exact.
  if (salaries <= 0 || tickets !== 0) return;
  // The headcount is only estimated, at 4000 of salaries a month for each employee: 96,000 over 12
  // months is 8,000 a month, so 2. Small sums would round to 0, hence the minimum of 1.
  const employees = Math.max(1, Math.round(salaries / months / 4000));
  const most = inForce(legalLimits.mealTicket, lastDay) ?? 0;
  // Twelve months of 22 days at the highest ticket value: 2 employees at 40 a day come to 21,120 a
  // year.
  const perYear = `~${lei(employees * 12 * 22 * most)} RON/an`;
  // Whoever pays a tax on turnover deducts nothing from it.
  const isDeducted = profitTax !== 'no';
  // Between 'yes' and 'no' the tax is uncertain, and the text then adds the condition that it is
  // paid.
  const deducted = isDeducted
    ? `deductibile integral la calculul impozitului pe profit${profitTax === 'yes' ? '' : `${ifItIsPaid(profitTax)},`} și `
    : '';
  return {
    categorie: isDeducted ? 'Cheltuieli deductibile' : 'Regim fiscal',
    titlu: 'Acordare tichete de masă angajaților',
    icon: '🍽️',
    prioritate: 'ridicată',
    impact:
      profitTax === 'yes'
        ? `${perYear} cheltuială deductibilă suplimentară`
        : `${perYear} pentru angajați, fără CAS`,
    detalii: `Aveți cheltuieli cu salariile (641) de ${lei(salaries)} RON dar nu aveți tichete de masă (6422). Tichetele de masă (max ${most} RON/zi) sunt ${deducted}scutite de CAS și contribuția asiguratorie de muncă; sunt însă supuse impozitului pe venit (10%) și CASS (10%) în sarcina angajatului.`,
    referinta: 'Legea 165/2018 — Tichete de masă; Cod Fiscal art.76 alin.(4) lit.a)',
    actiune: 'Contactați un operator de tichete (Sodexo, Edenred, Up România) pentru implementare.',
  };
}

function excessiveCash({ held }: Situation): OptimisationIdea | undefined {
  const cash = held('5311');
  // Exactly 50,000 still gives no idea; above 200,000 the priority rises.
  if (cash <= 50_000) return;
  // The interest is reckoned at 6% of the whole balance: 100,000 in cash shows about 6,000 a year.
  return {
    categorie: 'Cash-flow',
    titlu: 'Sold numerar excesiv — oportunitate depozit bancar',
    icon: '🏦',
    prioritate: cash > 200_000 ? 'ridicată' : 'medie',
    impact: `~${lei(cash * 0.06)} RON/an venituri din dobânzi potențiale`,
    detalii: `Soldul casei (5311) este de ${lei(cash)} RON. Un sold atât de mare în numerar nu generează randament. Constituirea unui depozit bancar ar genera venituri din dobânzi. De asemenea, un sold mare în numerar crește riscul de control fiscal (indiciu de neevidențiere a tuturor încasărilor).`,
    referinta: 'OMFP 1802/2014 — Principiul prudenței; Analiza cash-flow',
    actiune: 'Evaluați depunerea sumelor excedentare la bancă într-un depozit la termen.',
  };
}

function interimDividends({ profit, held, toShare, lastDay }: Situation): OptimisationIdea | undefined {
  // A balance on 463 or 457, on either side, means dividends are already being shared out, so the
  // idea would come too late.
  const isShared = held('463') !== 0 || held('457') !== 0;
  // The lesser of the two limits what can be paid: with a profit of 80,000 but 30,000 left to
  // share, the tax is worked out on 30,000. A loss makes this negative and ends the measure below.
  const dividends = Math.min(profit, toShare);
  if (dividends <= 10_000 || isShared) return;
  const rate = inForce(legalLimits.dividendTax, lastDay) ?? 0;
  return {
    categorie: 'Cash-flow',
    titlu: 'Distribuire dividende interimare',
    icon: '💰',
    prioritate: 'medie',
    impact: `Profit curent: ${lei(profit)} RON (impozit dividende ${rate}% ~${lei((dividends * rate) / 100)} RON)`,
    detalii: `Firma are un profit de ${lei(profit)} RON în perioadă, iar cu pierderile reportate scăzute îi rămân de repartizat ${lei(toShare)} RON. Activul net nu coboară sub pragul legal. Condițiile legale pentru distribuire de dividende interimare sunt îndeplinite. Distribuirea trimestrială de dividende poate optimiza cash-flow-ul personal al asociaților.`,
    referinta: `Legea 31/1990 art.67^1 — Dividende interimare; Cod Fiscal art.97 — Impozitul pe dividende ${rate}% (${lastDay.slice(0, 4)})`,
    actiune: 'Elaborați situații financiare interimare și convocați AGA pentru decizia de distribuire.',
  };
}

/**
 * Handles two opposite cases: high rents with no leasing, and leasing with instalments but no
 * rents. A firm that has both gets no idea, so at most one is returned.
 */
function leasing({ spent, leased, instalments, profitTax }: Situation): OptimisationIdea | undefined {
  // All that it brings is taken off the profit.
  if (profitTax === 'no') return;
  const rents = spent('612');
  const about = { categorie: 'Cheltuieli deductibile', icon: '🚗' } as const;
  // The leased balance was rounded when it was gathered, which is what makes the test for exactly
  // 0 reliable.
  if (rents > 10_000 && leased === 0) {
    return {
      ...about,
      titlu: 'Evaluare leasing financiar vs operațional',
      prioritate: 'medie',
      impact: `Chirii/redevențe curente: ${lei(rents)} RON`,
      detalii: `Aveți cheltuieli cu chiriile/redevențele (612) de ${lei(rents)} RON fără leasing financiar activ (167). Leasingul financiar permite recunoașterea activului în patrimoniu, deducerea amortizării și a dobânzii, și poate oferi avantaje fiscale diferite față de leasingul operațional, mai ales pentru autoturisme (la care amortizarea se deduce în limita a 1.500 lei/lună).`,
      referinta: 'Cod Fiscal art.25 — Cheltuieli deductibile; OMFP 1802/2014 / IFRS 16 — Leasing',
      actiune:
        'Analizați cu consultantul fiscal dacă trecerea la leasing financiar oferă economii pentru contractele curente.',
    };
  }
  // A balance alone is not enough: without instalments paid in the period nothing shows that the
  // leasing is running.
  if (leased > 10_000 && instalments > 0 && rents === 0) {
    return {
      ...about,
      titlu: 'Evaluare optimizare leasing financiar',
      prioritate: 'informativă',
      impact: `Sold leasing financiar: ${lei(leased)} RON`,
      detalii: `Contul 167 are sold ${lei(leased)} RON, cu rate plătite în perioadă: dacă este leasing financiar activ, asigurați-vă că beneficiați de deducerea integrală a amortizării și a dobânzilor aferente. Pentru autoturisme, verificați dacă amortizarea nu depășește plafonul deductibil de 1.500 lei/lună.`,
      referinta: 'Cod Fiscal art.25 alin.(3) lit.m); OMFP 1802/2014',
      actiune: 'Verificați cu consultantul fiscal deductibilitatea integrală a ratelor de leasing.',
    };
  }
}

function taxLoss({ owed, profitTax, purpose, lastDay }: Situation): OptimisationIdea | undefined {
  // Account 121 has a debit balance at a loss, so owed gives a negative number: -5,000 owed is a
  // loss of 5,000. With a profit this is negative and the next test stops.
  const loss = -owed('121');
  // Whoever pays a tax on turnover has no loss to take off it, and whoever winds up no later profits.
  if (loss <= 1000 || profitTax === 'no' || purpose !== 'profit') return;
  // The number of years depends on the last day of the period, and the title, details and action
  // all use it.
  const years = inForce(legalLimits.lossYears, lastDay) ?? 0;
  return {
    categorie: 'Regim fiscal',
    titlu: `Recuperare pierdere fiscală pe ${years} ani`,
    icon: '📉',
    prioritate: 'ridicată',
    impact: `Pierdere curentă: ${lei(loss)} RON`,
    detalii: `Firma înregistrează o pierdere de ${lei(loss)} RON (cont 121). Pierderea fiscală se poate recupera din profiturile viitoare pe o perioadă de ${years} ani consecutivi, în limita a 70% din profitul impozabil al fiecărui an${ifItIsPaid(profitTax)}. Asigurați-vă că pierderea este declarată corect în D101 și că veți compensa în anii următori pentru a nu pierde dreptul de recuperare.`,
    referinta: `Cod Fiscal art.31 — Pierderi fiscale; Recuperarea pierderii pe ${years} ani`,
    actiune: `Înregistrați pierderea în declarația 101 și monitorizați termenul de ${years} ani pentru compensare.`,
  };
}

/**
 * Compares the owners' equity with the share capital. From 75% up there is nothing to say, between
 * the legal limit and 75% it advises watching, and below the limit it warns urgently, unless only
 * this year's loss brings it there.
 */
function equity({ owed, lastDay }: Situation): OptimisationIdea | undefined {
  const capital = owed('101');
  // What provisions and loans hold is not the owners'.
  const own = round2(owed('1') - owed('15') - owed('16'));
  // The limit is a percentage: with 50 in force, a capital of 1,000 needs at least 500.
  const least = (capital * (inForce(legalLimits.netAssets, lastDay) ?? 0)) / 100;
  const limit = `${inForce(legalLimits.netAssets, lastDay)}%`;
  // Without capital there is no ratio to speak of, and the share worked out below would divide by
  // zero.
  if (capital <= 0 || own >= capital * 0.75) return;
  // The limit itself still passes: equity of exactly 500 against 500 is only to be watched.
  if (own >= least) {
    const share = percent(round2((own / capital) * 100));
    return {
      categorie: 'Regim fiscal',
      titlu: 'Capital propriu scăzut — monitorizare',
      icon: '⚠️',
      prioritate: 'medie',
      impact: `Capital propriu: ${lei(own)} RON (${share} din CS)`,
      detalii: `Capitalurile proprii (${lei(own)} RON) sunt la ${share} din capitalul social. Deși nu s-a atins pragul critic de ${limit}, monitorizați evoluția pentru a evita situația de dizolvare obligatorie.`,
      referinta: 'Legea 31/1990 art.153^24',
      actiune:
        'Monitorizați lunar capitalurile proprii și planificați măsuri de recapitalizare dacă trendul este descendent.',
    };
  }
  // The law counts losses that yearly statements have settled.
  const isOfThisYear = lastDay.slice(5, 7) !== '12' && round2(own - Math.min(owed('121'), 0)) >= least;
  // Before December a loss on 121 is added back: equity of 300 with a loss of 400 counts as 700,
  // above a limit of 500, and no warning is given. In a period ending in December the loss counts
  // in full. A profit on 121 is not subtracted, as the minimum with 0 ignores it.
  if (isOfThisYear) return;
  return {
    categorie: 'Regim fiscal',
    titlu: `⚠️ Capital propriu sub ${limit} din capitalul social — risc dizolvare`,
    icon: '🚨',
    prioritate: 'urgentă',
    impact: `Capital propriu: ${lei(own)} RON vs Capital social: ${lei(capital)} RON`,
    detalii: `Capitalurile proprii (${lei(own)} RON) sunt sub ${limit} din capitalul social (${lei(capital)} RON). Conform Legii 31/1990, dacă activul net (capitaluri proprii) scade sub ${limit} din capitalul social, administratorii trebuie să convoace Adunarea Generală pentru a decide: reconstituirea capitalului, reducerea lui, sau dizolvarea societății.`,
    referinta: 'Legea 31/1990 art.153^24 — Obligații administrator; art.228^1 — Cauze de dizolvare',
    actiune:
      'Convocați AGA urgentă. Opțiuni: (1) majorare capital social prin aport, (2) reducere capital social la nivelul activului net, (3) acoperirea pierderilor de către asociați.',
  };
}

function sundryDebtors({ held }: Situation): OptimisationIdea | undefined {
  const debtors = held('461');
  // Both bounds are strict: exactly 10,000 gives no idea, and the priority rises only above
  // 100,000.
  if (debtors <= 10_000) return;
  return {
    categorie: 'Cash-flow',
    titlu: 'Sold ridicat pe debitori diverși (461)',
    icon: '📋',
    prioritate: debtors > 100_000 ? 'ridicată' : 'medie',
    impact: `Sold 461: ${lei(debtors)} RON`,
    detalii: `Contul 461 (Debitori diverși) are un sold debitor de ${lei(debtors)} RON. Acest sold poate indica: avansuri nedecontate, creanțe diverse neîncasate, sau sume care ar trebui reclasificate pe conturi mai specifice (4111 - clienți, 4282 - alte creanțe personal, etc.). La control fiscal, un sold mare pe 461 atrage întrebări despre natura sumelor.`,
    referinta: 'OMFP 1802/2014 — Planul de conturi; Cod Fiscal art.25 — Cheltuieli deductibile',
    actiune:
      'Analizați compoziția soldului 461 și reclasificați sumele pe conturile corespunzătoare. Încasați creanțele vechi sau constituiți ajustări pentru depreciere.',
  };
}
