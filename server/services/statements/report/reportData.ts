import type { ImportRow } from '../../../../contract/imports.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { round2 } from '../../../utils/money.ts';
import {
  isGuarantee,
  openBooks,
  startsWithAny,
  type Account,
  type Balances,
  type Turnover,
} from '../../books/index.ts';
import { importRecord } from '../../books/record.ts';
import { statementsOf, stocksIn } from '../statementData.ts';
import type { Statement } from '../statementRows.ts';
import { repaidLoans } from './repaidLoans.ts';

/** What an account's turnover or balance comes to. */
export interface AccountSum {
  account_id: string;
  account_description: string | null;
  sold: number;
}

/** A stored account with its opening (si) and closing (sf) balances. */
export interface AccountBalances {
  account_id: string;
  account_description: string | null;
  si_debit: number;
  si_credit: number;
  sf_debit: number;
  sf_credit: number;
}

export type SaftReportData = Awaited<ReturnType<typeof gatherReportData>>;

/** Everything that the report of an import, its forms and the official form are made of. */
export async function gatherReportData(importId: number) {
  const imp: ImportRow = await importRecord(importId, 'ledger');
  const books = openBooks(importId);
  const allAccounts = await books.chartOfAccounts();
  await turnOfEventLoop();
  const turnovers = await books.turnoverWithoutClosing.byAccount();
  await turnOfEventLoop();
  const describe = descriptions(allAccounts);

  const revenues = sumsOf(turnovers, '7', describe);
  await turnOfEventLoop();
  const expenses = sumsOf(turnovers, '6', describe);
  const among = (sums: AccountSum[], ...prefixes: string[]) =>
    sums.filter(({ account_id }) => startsWithAny(account_id, prefixes));
  await turnOfEventLoop();

  const byStart = groupedByStart(allAccounts);
  const accountsOf = (...prefixes: string[]) =>
    [...new Set(prefixes.map(startOf))]
      .flatMap((start) => byStart.get(start) ?? [])
      .filter(({ account_id }) => startsWithAny(account_id, prefixes));
  const shownBalances = (accounts: Account[]) => accounts.map(accountBalances).sort(byCode);
  const balancesOf = (...prefixes: string[]) => shownBalances(accountsOf(...prefixes));
  const closing = (side: 'debit' | 'credit', ...prefixes: string[]): AccountSum[] =>
    balancesOf(...prefixes).map(({ account_id, account_description, sf_debit, sf_credit }) => ({
      account_id,
      account_description,
      sold: round2(side === 'debit' ? sf_debit - sf_credit : sf_credit - sf_debit),
    }));

  await turnOfEventLoop();
  const forms = await statementsOf(books);
  await turnOfEventLoop();
  const balantaAltman = altmanBalance(allAccounts, forms.f10);
  await turnOfEventLoop();
  return {
    imp,
    cifraAfaceri: among(revenues, '701', '702', '703', '704', '705', '706', '707', '708'),
    venituri: [...revenues].sort(largestFirst),
    cheltuieli: [...expenses].sort(largestFirst),
    contCreante: balancesOf('4424', '4482', '4484', '4485', '4487'),
    contImpozite: balancesOf('441', '4423', '444', '446', '447', '4481'),
    contContributii: balancesOf('431', '436', '437', '438'),
    imprumuturiLT: shownBalances(
      accountsOf('161', '162', '166', '167', '168').filter((account) => !isGuarantee(account)),
    ),
    imprumuturiST: balancesOf('519'),
    imprumuturiRambursate: await repaidLoans(importId, accountsOf('167').filter(isGuarantee)),
    contSalarii: balancesOf('421', '423', '424', '425', '426', '427', '428'),
    cheltuieliSalarii: among(expenses, '641', '642', '643', '644', '645', '646'),
    contTrezorerie: balancesOf('511', '512', '531', '532'),
    contAsociati: balancesOf('455', '456', '457'),
    contDebitoriDiversi: closing('debit', '461'),
    contCreditoriDiversi: closing('credit', '462'),
    contAvansuriTrezorerie: closing('debit', '542'),
    contFurnizori: closing('credit', '401', '403', '404'),
    contClienti: closing('debit', '411', '413'),
    cheltuieliGrupate: byGroup(expenses),
    balantaAltman,
    allAccounts,
    /** The balance sheet and the profit-and-loss account, row by row. */
    forms,
    /** What the journal debits and credits, closing entries included. */
    rulaje: await books.turnover.byAccount(),
  };
}

/** What every account of a class comes to, revenues and expenses both above zero, by code. */
function sumsOf(
  turnovers: Map<string, Turnover>,
  accountClass: '6' | '7',
  describe: (accountId: string) => string | null,
): AccountSum[] {
  return [...turnovers]
    .filter(([accountId]) => accountId.startsWith(accountClass))
    .map(([accountId, { debit, credit }]) => ({
      account_id: accountId,
      account_description: describe(accountId),
      sold: round2(accountClass === '6' ? debit - credit : credit - debit),
    }))
    .filter(({ sold }) => sold !== 0)
    .sort(byCode);
}

/** A chart may have many thousands of accounts, and the report asks for some twenty groups of them. */
function groupedByStart(accounts: Account[]): Map<string, Account[]> {
  const groups = new Map<string, Account[]>();
  for (const account of accounts) {
    const group = groups.get(startOf(account.account_id));
    if (group) group.push(account);
    else groups.set(startOf(account.account_id), [account]);
  }
  return groups;
}

const startOf = (accountId: string) => accountId.slice(0, 3);

/** A file may list an account twice, under two names: the first of them in the alphabet. */
function descriptions(accounts: Account[]): (accountId: string) => string | null {
  const known = new Map<string, string>();
  for (const { account_id, description } of accounts) {
    const other = known.get(account_id);
    if (description && (other === undefined || description < other)) known.set(account_id, description);
  }
  return (accountId) => shown(known.get(accountId));
}

function accountBalances({ account_id, description, sid, sic, sfd, sfc }: Account): AccountBalances {
  return {
    account_id,
    account_description: shown(description),
    si_debit: sid,
    si_credit: sic,
    sf_debit: sfd,
    sf_credit: sfc,
  };
}

const shown = (description: string | null | undefined) =>
  description ? decodeXmlReferences(description) : null;

/** Expenses by the first three digits of their accounts, the largest first. */
function byGroup(cheltuieli: AccountSum[]): { grupa: string; sold: number }[] {
  const groups = new Map<string, number>();
  for (const { account_id, sold } of cheltuieli) {
    const grupa = account_id.slice(0, 3);
    groups.set(grupa, (groups.get(grupa) ?? 0) + sold);
  }
  return [...groups]
    .map(([grupa, sold]) => ({ grupa, sold: round2(sold) }))
    .filter(({ sold }) => Math.abs(sold) > 0.01)
    .sort(largestFirst);
}

/**
 * What the Altman score reads. Assets, debts and equity are those of the balance sheet, as with the ratios: a debt
 * that the score does not know, such as a loan of the owners, would flatter it.
 */
function altmanBalance(accounts: Account[], f10: Statement) {
  const liabilities = (...prefixes: string[]) => round2(-net(accounts, prefixes));
  const rowOf = (rd: number) => round2(f10.get(rd)?.closing ?? 0);
  const stocuri = stocksIn(f10);
  // What the banks lend for a short time is a debt, and counts there.
  const trezorerie = round2(net(accounts, ['5']) - net(accounts, ['519']));
  const datorii_lt = liabilities('16');
  return {
    active_imobilizate: rowOf(25),
    stocuri,
    trezorerie,
    creante: round2(rowOf(41) - stocuri - trezorerie),
    capitaluri_proprii: rowOf(86),
    capital_social: liabilities('101'),
    rezultat_reportat: liabilities('117'),
    datorii_lt,
    datorii_curente: round2(rowOf(51) + rowOf(62) - datorii_lt),
  };
}

/** Closing balances added up, above zero on the debit side. */
function net(accounts: (Balances & { account_id: string })[], prefixes: string[]): number {
  return accounts
    .filter(({ account_id }) => startsWithAny(account_id, prefixes))
    .reduce((sum, { sfd, sfc }) => sum + sfd - sfc, 0);
}

const byCode = (a: { account_id: string }, b: { account_id: string }) =>
  a.account_id < b.account_id ? -1 : a.account_id > b.account_id ? 1 : 0;
const largestFirst = (a: { sold: number }, b: { sold: number }) => b.sold - a.sold;
