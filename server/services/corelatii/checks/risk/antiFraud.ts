/*
 * Weighs a company's ledger against legal limits and rough ratios, and hands what stands out to
 * report under the AFR rules. The main routine loads the account sums and the period and passes
 * them to the plain checks, which compare a few accounts and give report either a finding or an
 * empty result. Bank fees are judged line by line instead: reversed fees are counted first, then
 * the large ones are read in slices and matched against that count. Two groups of checks can also
 * be run on their own, so they load sums and period for themselves. Sponsorship is measured on the
 * year's turnover, not on the account sums.
 */
import { inForce, legalLimits, newerLaw } from '../../../../data/legalLimits.ts';
import { round2 } from '../../../../utils/money.ts';
import {
  figure,
  markup,
  optional,
  percent,
  prefixCondition,
  report,
  rulesOf,
  text,
  type Run,
} from '../shared.ts';
import { accountSums, periodOf, type AccountSums, type Period } from '../figures.ts';
import { verifyCompanyLaw, verifyShareCapital } from './companyLaw.ts';
import { verifyDividendTax } from './dividendTax.ts';
import { verifyInterimDividends } from './interimDividends.ts';
import { ifItIsPaid, paysProfitTax, sponsorshipLimit } from './profitTax.ts';
import { yearTurnover } from './yearLimits.ts';

/**
 * Spread into the rules that compare balances or turnovers of accounts, here or through antiFraud.
 * AFR-009 goes without it, as its findings are single ledger lines.
 */
const ofWhole = { needs: 'whole ledger' } as const;
const antiFraud = { ...ofWhole, category: 'Alerte antifrauda', status: 'avertisment' } as const;
const fraudAnalysis = 'Analiză risc antifrauda';

/**
 * A rule without a title here gets one from its finding, because that title carries an account, an
 * amount or the kind of limit. A new rule needs a title in one of the two places.
 */
export const antiFraudRules = rulesOf({
  'AFR-001': {
    finds: 'Sold al casei peste plafonul legal.',
    ...antiFraud,
    law: `${legalLimits.cashDesk.law} - Plafonul de casă`,
  },
  'AFR-002': {
    finds: 'Firmă pe pierdere, creditată cu sume mari.',
    ...antiFraud,
    title: 'Creditări semnificative cu pierdere contabilă',
    law: 'Analiză risc fiscal',
  },
  'AFR-003': {
    finds: 'Achiziții de marfă mult mai mari decât vânzările.',
    ...antiFraud,
    title: 'Achiziții marfă semnificativ mai mari decât vânzările',
    law: fraudAnalysis,
  },
  'AFR-004': { finds: 'Sume mari rămase în curs de clarificare (473).', ...antiFraud, law: 'OMFP 1802/2014' },
  'AFR-005': {
    finds: 'Sume mari de încasat de la debitori diverși (461).',
    ...antiFraud,
    title: 'Sold debitori semnificativ (461)',
    law: fraudAnalysis,
  },
  'AFR-006': {
    finds: 'Rezerve legale sub pragul minim cerut de lege.',
    ...ofWhole,
    category: 'Alerte',
    status: 'avertisment',
    title: 'Rezervele legale sunt sub pragul minim',
    law: `${legalLimits.legalReserve.law} - Fondul de rezervă`,
  },
  'AFR-007': {
    finds: 'Venituri din vânzarea mărfurilor fără descărcarea gestiunii.',
    ...ofWhole,
    category: 'Alerte contabile',
    status: 'avertisment',
    title: 'Venituri din vânzarea mărfurilor fără descărcare gestiune',
    law: 'OMFP 1802/2014 - Contabilitatea stocurilor',
  },
  'AFR-009': {
    finds: 'Comisioane bancare neobișnuit de mari față de încasări.',
    category: 'Tranzacții suspecte',
    status: 'avertisment',
    law: 'Verificare manuală recomandată',
  },
  'AFR-013': {
    finds: 'Sponsorizări peste limita deductibilă.',
    ...ofWhole,
    category: 'Alerte fiscale',
    status: 'avertisment',
    law: 'Art.25 alin.4 lit.i Cod Fiscal — Cheltuieli de sponsorizare',
  },
});

/** AFR-001 to AFR-015: what an inspector's risk analysis looks at, the companies act, taxes on what owners get. */
export async function verifyAlerteAntifrauda(run: Run): Promise<void> {
  const sums = await accountSums(run.books);
  const period = await periodOf(run);
  verifyCashDesk(run, sums, period);
  verifyLoans(run, sums);
  verifyGoods(run, sums);
  verifyUnclear(run, sums);
  verifyReserve(run, sums, period);
  verifyDischarge(run, sums);
  // Gets just the run, unlike its neighbours: it is exported to be called alone too, and then has
  // no sums or period at hand. The same holds for verifyAlerteFiscale below.
  await verifyAlerteLegea31(run);
  await verifyBankFees(run);
  await verifyAlerteFiscale(run);
  verifyShareCapital(run, sums, period);
}

/*
 * Two that look at earlier months, too. Each is all of its category, which is judged anew when such a month comes.
 */

/** AFR-008, AFR-010 and AFR-011 */
export async function verifyAlerteLegea31(run: Run): Promise<void> {
  const sums = await accountSums(run.books);
  await verifyInterimDividends(run, sums);
  verifyCompanyLaw(run, sums, await periodOf(run));
}

/** AFR-013 and AFR-014 */
export async function verifyAlerteFiscale(run: Run): Promise<void> {
  const sums = await accountSums(run.books);
  const period = await periodOf(run);
  await verifySponsorship(run, sums, period);
  await verifyDividendTax(run, sums, period);
}

/** AFR-001: no more in the cash desk than the law allows. */
function verifyCashDesk(run: Run, { accountsOn }: AccountSums, { end }: Period): void {
  const most = inForce(legalLimits.cashDesk, end);
  // With no ceiling in force at the end of the period there is nothing to compare with, so the
  // rule reports nothing, not even an empty list.
  if (most === undefined) return;
  // Each cash account is held against the ceiling by itself, by its closing debit balance. A
  // balance equal to the ceiling passes. The law is looked up for the same date as the ceiling, so
  // the two belong together.
  report(run, antiFraudRules['AFR-001'], {
    findings: accountsOn('5311')
      .filter(({ sfd }) => sfd > most)
      .map(({ account_id, sfd }) => ({
        title: text`Sold casă peste plafonul legal: cont ${account_id}`,
        details:
          markup`Cont ${account_id}: sold final ${sfd} RON. Plafonul legal este ${figure(most)} RON. ` +
          'Depuneți excedentul în cont în max 2 zile lucrătoare.',
        law: newerLaw(legalLimits.cashDesk, end),
        expected: most,
        found: sfd,
        subject: { kind: 'account', code: account_id },
      })),
  });
}

/** AFR-002: owners lend much to a company that loses money. */
function verifyLoans(run: Run, { sumSold, netCredit, subjectOf }: AccountSums): void {
  // A loss leaves 121 with a debit balance, so its net credit is negative. Loans of 150 000 with a
  // result of -20 000 are reported. Loans of exactly 100 000 are not, nor are loans of any size
  // beside a result of zero.
  const [loans, result] = [sumSold('455', 'sfc'), netCredit('121')];
  report(run, antiFraudRules['AFR-002'], {
    findings: loans > 100_000 &&
      result < 0 && {
        details:
          markup`Sold creditor 455: ${loans} RON, Rezultat exercițiu (121): ${result} RON (pierdere). ` +
          'Comportament care ar putea face obiectul unei analize de risc antifrauda.',
        found: loans,
        subject: subjectOf('455'),
      },
  });
}

/** AFR-003: far more goods are bought than sold. On a shop's shelves they also bear its margin and its VAT. */
function verifyGoods(run: Run, { debited, credited, subjectOf }: AccountSums): void {
  const sold = credited('707');
  const margin = credited('378');
  // 4428 is taken off only where 378 shows a margin, the sign that stock is kept at selling price.
  // Without it, VAT on 4428 can have another source, such as VAT due on payment, and would make
  // the purchases look too small.
  const added = margin > 0 ? margin + credited('4428') : 0;
  // If 371 is debited with 200 000, 378 credited with 40 000 and 4428 with 30 000, then 130 000
  // was bought. Against sales of 100 000 that is exactly 1.3 times as much and passes; one ban
  // more is reported. Both sides are rounded, so that binary fractions don't decide at the bound.
  const bought = round2(debited('371') - added);
  const without = added > 0 ? ' fără adaos și TVA' : '';
  report(run, antiFraudRules['AFR-003'], {
    findings: sold > 0 &&
      bought > round2(1.3 * sold) && {
        details:
          markup`RD 371${without} (achiziții): ${bought}, RC 707 (vânzări): ${sold}. ` +
          'Se fiscalizează toate vânzările?',
        expected: sold,
        found: bought,
        subject: subjectOf('371'),
      },
  });
}

/** AFR-004 and AFR-005: large sums wait for an explanation or a debtor. */
function verifyUnclear(run: Run, { accountsOn, sumSold, subjectOf }: AccountSums): void {
  // Each account on 473 is judged by itself and by the larger of its two sides, so an unexplained
  // credit counts like an unexplained debit. Exactly 10 000 passes on either side.
  report(run, antiFraudRules['AFR-004'], {
    findings: accountsOn('473')
      .filter(({ sfd, sfc }) => Math.max(sfd, sfc) > 10_000)
      .map(({ account_id, description, sfd, sfc }) => ({
        title: text`Sume în curs de clarificare semnificative: cont ${account_id}`,
        details:
          markup`Cont ${account_id} (${description}): SFD=${sfd}, SFC=${sfc}. ` +
          'Aveți 3 luni să le clarificați.',
        expected: 0,
        found: sfd + sfc,
        subject: { kind: 'account', code: account_id },
      })),
  });
  // For 461 one total is judged, where 473 goes account by account. Only the debit side counts,
  // since this is about money still to come in.
  const debtors = sumSold('461', 'sfd');
  report(run, antiFraudRules['AFR-005'], {
    findings: debtors > 10_000 && {
      details: markup`Sold final debitor 461: ${debtors} RON`,
      found: debtors,
      subject: subjectOf('461'),
    },
  });
}

/** AFR-006: a profitable company sets aside a reserve, when its year ends. */
function verifyReserve(
  run: Run,
  { sumSold, credited, subjectOf }: AccountSums,
  { end, lastMonth }: Period,
): void {
  const [capital, reserve] = [sumSold('1012', 'sfc'), sumSold('1061', 'sfc')];
  // With no share in force the least becomes 0. A reserve of zero or more is never below that, so
  // the rule stays silent.
  const share = inForce(legalLimits.legalReserve, end) ?? 0;
  // The share is a percentage: were it 20, a capital of 50 000 would need a reserve of 10 000.
  const least = round2((capital * share) / 100);
  // Profit carried forward on 117 counts in any month, but the profit on 121 only in December.
  // Before that the year's result can still change, and nothing has to be set aside from it yet.
  const hadProfit = sumSold('117', 'sfc') > 0 || (lastMonth === 12 && sumSold('121', 'sfc') > 0);
  // A debit balance on either account silences the rule, even beside a profit: losses still to be
  // covered come before the reserve.
  const hasLoss = sumSold('117', 'sfd') + sumSold('121', 'sfd') !== 0;
  // It grows by a part of each year's profit: where the capital was raised, it is below its least for years.
  const isSetAside = lastMonth === 12 ? credited('1061') > 0 : reserve > 0;
  // All four conditions must hold. Once something was set aside, the finding drops to a mere
  // notice, because a reserve below its least is then normal. Otherwise the status is left unset
  // here and the rule's own warning stands.
  report(run, antiFraudRules['AFR-006'], {
    findings: capital > 0 &&
      hadProfit &&
      !hasLoss &&
      reserve < least && {
        status: isSetAside ? 'info' : undefined,
        details:
          markup`Rezerve existente (1061): ${reserve}, minime necesare (${percent(share)} din capital ${capital}): ` +
          markup`${least}. Până la acest prag se repartizează la rezerve minimum 5% din profitul contabil al fiecărui an.`,
        law: newerLaw(legalLimits.legalReserve, end),
        expected: least,
        found: reserve,
        subject: subjectOf('1061', '1012'),
      },
  });
}

/** AFR-007: what is sold leaves the stock. */
function verifyDischarge(run: Run, { debited, credited, subjectOf }: AccountSums): void {
  const sold = credited('707');
  // Only a complete lack of discharge is reported. Any debit on 607, however small beside the
  // sales, ends the check; whether its size fits is not judged here.
  report(run, antiFraudRules['AFR-007'], {
    findings: sold > 0 &&
      debited('607') === 0 && {
        details:
          markup`RC 707 (venituri marfă): ${sold} RON, dar RD 607 (cheltuieli marfă) = 0. ` +
          'Profitul ar fi eronat (mai mare decât cel real).',
        found: sold,
        subject: subjectOf('707'),
      },
  });
}

/**
 * A line debited to a fee account, with the date and description of its entry, either of which may
 * be null. The query for reversed fees selects just account_id and amount, so the helper below
 * relies on no other field.
 */
interface Fee {
  account_id: string;
  tranzactie_id: number;
  transaction_id: string;
  date: string | null;
  description: string | null;
  amount: number;
}

/** AFR-009: bank fees are small beside what came in, if less so for card payments. A large one that nobody took back may be something else. */
async function verifyBankFees(run: Run): Promise<void> {
  const { turnover } = run.books;
  const [income, byCard] = [(await turnover.of('512')).debit, (await turnover.of('5125')).debit];
  // The bound grows with receipts but never falls below 500. Receipts of 1 000 000 with 100 000 by
  // card give 3 000 + 2 000 = 5 000. Receipts of 100 000 without cards give 300, so 500 applies.
  const least = Math.max(500, 0.003 * income + 0.02 * byCard);
  // Has to finish before the fees are read: a reversal may be booked after the fee it cancels, so
  // the count must cover the whole ledger first.
  const isTakenBack = await feesTakenBack(run, least);
  // Read in slices, so that a large ledger need not be held at once; each slice is reported by
  // itself. A fee equal to the bound is included. A line with an empty description borrows that of
  // its entry.
  for await (const fees of run.books.slices<Fee>({
    select: `line.account_id, line.tranzactie_id, line.transaction_id, entry.transaction_date AS date,
      COALESCE(NULLIF(line.description, ''), entry.description) AS description, line.debit_amount AS amount`,
    from: 'transaction_lines',
    join: 'JOIN tranzactii AS entry ON entry.id = line.tranzactie_id',
    where: `${prefixCondition('line.account_id', ['627'])} AND line.debit_amount >= ?`,
    parameters: [least],
  })) {
    // The predicate uses up a reversal each time it says yes, so it must be asked exactly once for
    // each fee. A second pass over the same fees would give other answers.
    const kept = fees.filter((fee) => !isTakenBack(fee));
    report(run, antiFraudRules['AFR-009'], {
      findings: kept.map(({ tranzactie_id, transaction_id, date, description, amount }) => ({
        title: text`Comision bancar suspect de mare: ${amount} RON`,
        details:
          markup`Tranzacția ${transaction_id}${optional(' din ', date && text`${date}`)}: ` +
          markup`${optional('', description, ', ')}suma: ${amount} RON. ` +
          'Posibil înregistrare eronată.',
        found: amount,
        subject: { kind: 'transaction', code: transaction_id, id: tranzactie_id },
      })),
    });
  }
}

/** Each fee in red cancels one of its size: the earliest that is asked for. */
async function feesTakenBack(
  { books }: Run,
  least: number,
): Promise<(fee: Pick<Fee, 'account_id' | 'amount'>) => boolean> {
  // How many reversals are still unused, by account and amount. The map outlives this function
  // inside the predicate it returns, and is shared by all slices of fees.
  const left = new Map<string, number>();
  const keyOf = ({ account_id, amount }: Pick<Fee, 'account_id' | 'amount'>) => `${account_id} ${amount}`;
  // The sign is turned, so that a debit of -600 gets the same key as a fee of 600. Smaller
  // reversals can be skipped: a match needs equal amounts, and no fee below the bound is ever
  // asked for.
  for await (const fees of books.slices<Fee>({
    select: 'account_id, -debit_amount AS amount',
    from: 'transaction_lines',
    where: `${prefixCondition('account_id', ['627'])} AND debit_amount <= ?`,
    parameters: [-least],
  })) {
    for (const fee of fees) left.set(keyOf(fee), (left.get(keyOf(fee)) ?? 0) + 1);
  }
  return (fee) => {
    const count = left.get(keyOf(fee)) ?? 0;
    // With two fees of 600 and one reversal, the first finds 1 and is cancelled, the second finds
    // 0 and is kept. The count may sink below zero, which changes nothing, since the answer asks
    // for more than zero.
    left.set(keyOf(fee), count - 1);
    return count > 0;
  };
}

/** AFR-013: sponsorship is deductible up to a part of the turnover and of the profit tax. */
async function verifySponsorship(run: Run, { subjectOf }: AccountSums, period: Period): Promise<void> {
  const year = await yearTurnover(run, period);
  const given = year.spentOn('6582', '6584');
  // Without sponsorship or without turnover in the year there is nothing to measure, and the
  // question about profit tax need not be asked.
  if (given <= 0 || year.credited('70') <= 0) return;
  const profitTax = await paysProfitTax(run);
  // Only a plain no ends the check. Any other answer goes on, and ifItIsPaid can word the doubt in
  // the finding.
  if (profitTax === 'no') return;
  const { most, of, inWords } = sponsorshipLimit(year, period);
  // Spending just at the limit passes. With 12 000 given and a limit of 9 500, the excess shown is
  // 2 500.
  report(run, antiFraudRules['AFR-013'], {
    findings: given > most && {
      title: `Cheltuieli sponsorizare peste limita deductibilă (${of})`,
      details:
        markup`Cheltuieli sponsorizare (RD 6582, 6584): ${given} RON. ` +
        `${inWords} ` +
        markup`Depășire: ${round2(given - most)} RON nedeductibilă fiscal${ifItIsPaid(profitTax)}.` +
        year.remark,
      law: newerLaw(legalLimits.sponsorship, period.end),
      expected: most,
      found: given,
      subject: subjectOf('6582', '6584'),
    },
  });
}
