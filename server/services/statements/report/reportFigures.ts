/*
 * Boils the balances of one import down to the totals that the report's sections print and the
 * recommendations judge. Most amounts pass through sum, which rounds the finished total and not
 * its items. Debts count as credit minus debit and cash as debit minus credit, so a positive
 * figure is a debt in the one and money in the other. The helpers at the end turn an account into
 * what is owed on it, and openingDebt and closingDebt are exported so that the sections apply the
 * same signs. Nothing here writes to the data it reads.
 */
import { round2 } from '../../../utils/money.ts';
import { importAsPeriod, perYear } from '../../books/index.ts';
import { purposeOf } from '../../corelatii/purpose.ts';
import type { AccountBalances, AccountSum, SaftReportData } from './reportData.ts';

/**
 * Derived from what the function returns, so a field added or dropped there reaches the readers of
 * this type without a second edit.
 */
export type ReportFigures = ReturnType<typeof reportFigures>;

/** The figures that the cover, the sections and the recommendations share. */
export function reportFigures(data: SaftReportData) {
  const totalCifraAfaceri = total(data.cifraAfaceri);
  const totalVenituri = total(data.venituri);
  const totalCheltuieli = total(data.cheltuieli);
  const profit = round2(totalVenituri - totalCheltuieli);

  // Accounts are filtered one by one before they are added up, so a tax account in the company's
  // favour does not lessen what is owed on another: 500 and -200 make 500.
  const taxeDePlata = [...data.contImpozite, ...data.contContributii].map(owedAtEnd).filter(isPresent);
  // A debit balance of 300 has a closing debt of -300, and the change of sign makes it a claim of
  // 300. Accounts on which the company owes turn negative and drop out.
  const creanteStat = data.contCreante.map((account) => negated(owedAtEnd(account))).filter(isPresent);
  const totalTaxeDePlata = total(taxeDePlata);
  const totalImprumuturiLT = totalOwed(data.imprumuturiLT);
  const totalImprumuturiST = totalOwed(data.imprumuturiST);
  const totalImprumuturi = round2(totalImprumuturiLT + totalImprumuturiST);
  const totalSalariiDePlata = totalOwed(data.contSalarii);
  // Not held at zero, unlike the debts: an overdrawn account lowers the cash of the others, and
  // the total may be negative.
  const totalCashSF = sum(data.contTrezorerie, ({ sf_debit, sf_credit }) => sf_debit - sf_credit);
  const totalCashSI = sum(data.contTrezorerie, ({ si_debit, si_credit }) => si_debit - si_credit);
  // A balance below zero counts as nothing, so it cannot hide what is owed to other suppliers: 800
  // and -300 make 800.
  const totalFurnizori = sum(data.contFurnizori, ({ sold }) => Math.max(0, sold));
  const totalClienti = sum(data.contClienti, ({ sold }) => Math.max(0, sold));

  // A group without any expense is absent from the list and counts as 0.
  const expense = (group: string) => data.cheltuieliGrupate.find(({ grupa }) => grupa === group)?.sold ?? 0;
  const [amortizare, provizioane, dobanzi] = [expense('681'), expense('686'), expense('666')];
  const [impozitProfit, impozitMicro] = [expense('691'), expense('698')];
  // The profit already bears interest and taxes, so they are added back: a profit of 100 with
  // interest of 20 and tax of 16 gives 136. With amortizare of 30 and provizioane of 4, ebitda
  // comes to 170.
  const ebit = round2(profit + dobanzi + impozitProfit + impozitMicro);
  const ebitda = round2(ebit + amortizare + provizioane);

  // Each account is held at zero here, whereas sold457 below nets the same accounts and may be
  // negative.
  const totalDividende = totalOwed(
    data.contAsociati.filter(({ account_id }) => account_id.startsWith('457')),
  );
  const totalCreditoriDiversi = sum(data.contCreditoriDiversi, ({ sold }) => Math.max(0, sold));
  const totalDebitoriDiversi = sum(data.contDebitoriDiversi, ({ sold }) => Math.max(0, sold));
  // Long-term loans stay out, since this total is set against what can soon be paid with. With
  // 1000 here and 700 in disponibil, baniDeAdus is 300; a surplus gives 0.
  const obligatiiPeTL = round2(
    totalTaxeDePlata +
      totalSalariiDePlata +
      totalFurnizori +
      totalImprumuturiST +
      totalDividende +
      totalCreditoriDiversi,
  );
  const capital = data.allAccounts.filter(({ account_id }) => account_id.startsWith('101'));
  const paidIn = { sic: sum(capital, ({ sic }) => sic), sfc: sum(capital, ({ sfc }) => sfc) };
  const disponibil = round2(totalCashSF + totalClienti + totalDebitoriDiversi);
  return {
    /** A charity, or a company that is wound up: a loss is no trouble, nor is money that goes out. */
    earnsForNobody: purposeOf(data.imp.company_name, paidIn) !== 'profit',
    /** How many such periods make a year: balances are measured by what a whole year brings in. */
    perYear: perYear(importAsPeriod(data.imp)),
    totalCifraAfaceri,
    totalVenituri,
    totalCheltuieli,
    /** Below zero: a loss. */
    profit,
    marjaProfit: percent(profit, totalVenituri),
    taxeDePlata,
    totalTaxeDePlata,
    creanteStat,
    totalCreanteStat: total(creanteStat),
    totalTaxePlatite: taxesPaid(data),
    totalImprumuturiLT,
    totalImprumuturiST,
    totalImprumuturi,
    rambursatInPerioda: data.imprumuturiRambursate,
    totalSalariiDePlata,
    totalCheltuieliSalarii: total(data.cheltuieliSalarii),
    totalCashSF,
    totalCashSI,
    amortizare,
    provizioane,
    dobanzi,
    impozitProfit,
    impozitMicro,
    ebitda,
    ebit,
    marjaEbitda: percent(ebitda, totalVenituri),
    totalFurnizori,
    totalClienti,
    totalDividende,
    totalCreditoriDiversi,
    totalDebitoriDiversi,
    totalAsociati: sum(data.contAsociati, ({ sf_debit, sf_credit }) => sf_credit - sf_debit),
    obligatiiPeTL,
    /** What can soon be paid with: cash, and what customers and others owe. */
    disponibil,
    baniDeAdus: round2(Math.max(0, obligatiiPeTL - disponibil)),
    sold457: sum(
      data.contAsociati.filter(({ account_id }) => account_id.startsWith('457')),
      ({ sf_debit, sf_credit }) => sf_credit - sf_debit,
    ),
    sold461: total(data.contDebitoriDiversi),
    sold542: total(data.contAvansuriTrezorerie),
  };
}

/** How many percent a part is of the whole; none of nothing. */
export function percent(part: number, whole: number): number {
  // The check keeps a period without revenue from yielding NaN or Infinity. A negative part gives
  // a negative percentage.
  return whole === 0 ? 0 : (part / whole) * 100;
}

/** More than what roundings leave behind. */
export const isAmount = (amount: number) => Math.abs(amount) > 0.01;

/**
 * Above zero the company owes, below zero it is owed: a credit of 500 and a debit of 200 make 300.
 */
export const openingDebt = ({ si_credit, si_debit }: AccountBalances) => round2(si_credit - si_debit);
export const closingDebt = ({ sf_credit, sf_debit }: AccountBalances) => round2(sf_credit - sf_debit);

/** What debts to the state went down by. VAT to recover is none: it grows without anybody paying. */
function taxesPaid({ contImpozite, contContributii }: SaftReportData): number {
  // Taken account by account: a debt that falls from 500 to 200 adds 300, and one that grows from
  // 100 to 400 adds 0 and takes nothing from the first.
  return sum([...contImpozite, ...contContributii], (account) =>
    Math.max(0, openingDebt(account) - closingDebt(account)),
  );
}

function owedAtEnd(account: AccountBalances): AccountSum {
  const { account_id, account_description } = account;
  return { account_id, account_description, sold: closingDebt(account) };
}

const negated = (account: AccountSum): AccountSum => ({ ...account, sold: -account.sold });
/**
 * Unlike isAmount, this looks at the sign too, so negative balances fail it.
 */
const isPresent = ({ sold }: AccountSum) => sold > 0.01;

const total = (accounts: AccountSum[]) => sum(accounts, ({ sold }) => sold);
const totalOwed = (accounts: AccountBalances[]) =>
  sum(accounts, (account) => Math.max(0, closingDebt(account)));

function sum<Item>(items: Item[], amountOf: (item: Item) => number): number {
  // An empty list gives 0, which lets a missing class of accounts pass through the formulas above.
  return round2(items.reduce((all, item) => all + amountOf(item), 0));
}
