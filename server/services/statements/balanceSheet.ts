import { getDatabase } from '../../config/database.ts';
import { inForce, legalLimits } from '../../data/legalLimits.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { groupedBy, placeholders } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import {
  accountsOnce,
  chartOfPeriod,
  goodsVatOf,
  isGuarantee,
  startsWithAny,
  type Account,
  type FirmPeriod,
} from '../books/index.ts';
import { F10_ROWS, F10_SIDES, F10_STOCKS } from './f10Rows.ts';
import { buildAccountsMap, evaluateStatement, rowsWithin } from './statementRows.ts';

/** What an account brings to one side of the balance sheet, with its bani; below zero if it lowers it. */
export interface SheetAccount {
  account_id: string;
  /** Provisions and deferred income are debts here. */
  side: 'assets' | 'debts' | 'equity';
  amount: number;
  /** A debt that is no loan, though it stands among them. */
  isGuarantee: boolean;
  /** It stands among the stocks: those accounts, and the VAT in the price of goods. */
  isStock: boolean;
}

/** The balance sheet at a period's end, account by account: each counts once, on the side that the form gives it. */
export async function balanceSheetOf(period: Pick<FirmPeriod, 'imports'>): Promise<SheetAccount[]> {
  return sheetFrom(await chartOfPeriod(period), (await goodsVatOf([period]))(period));
}

/** The same of many periods, in their order. Several charts are read at once: one by one they take MySQL a second. */
export async function* balanceSheetsOf(periods: readonly FirmPeriod[]): AsyncGenerator<SheetAccount[]> {
  const goodsVat = await goodsVatOf(periods);
  const size = ({ imports }: FirmPeriod) =>
    imports.reduce((sum, { total_accounts }) => sum + total_accounts, 0);
  for (let next = 0; next < periods.length;) {
    const together: FirmPeriod[] = [];
    for (let room = 20_000; next < periods.length && room > 0; next += 1) {
      const period = periods[next] as FirmPeriod;
      together.push(period);
      room -= Math.max(size(period), 400);
    }
    const ids = together.flatMap(({ imports }) => imports.map(({ id }) => id));
    const charts = await chartsOf(ids);
    for (const period of together) {
      const accounts = accountsOnce(period.imports.map(({ id }) => charts.get(id) ?? []));
      yield sheetFrom(accounts, goodsVat(period));
    }
    await turnOfEventLoop();
  }
}

async function chartsOf(importIds: number[]): Promise<Map<number, BalancedAccount[]>> {
  const rows = await getDatabase().all<BalancedAccount & { import_id: number }>(
    `SELECT import_id, account_id, account_description AS description, opening_debit_balance AS sid, opening_credit_balance AS sic,
       closing_debit_balance AS sfd, closing_credit_balance AS sfc
     FROM conturi WHERE import_id IN (${placeholders(importIds)})`,
    importIds,
  );
  return groupedBy(rows, ({ import_id }) => import_id);
}

type BalancedAccount = Pick<Account, 'account_id' | 'description' | 'sid' | 'sic' | 'sfd' | 'sfc'>;

function sheetFrom(accounts: BalancedAccount[], goodsVat: ReadonlySet<string>): SheetAccount[] {
  const statement = evaluateStatement(F10_ROWS, buildAccountsMap(accounts, goodsVat), F10_SIDES);
  const guarantees = new Set(accounts.filter(isGuarantee).map(({ account_id }) => account_id));
  return Object.entries(sides).flatMap(([side, numbers]) =>
    [...rowsWithin(statement, numbers)].flatMap(([row, sign]) =>
      [...row.accounts].map(([account_id, { closing }]) => ({
        account_id,
        side: side as SheetAccount['side'],
        amount: sign * closing,
        isGuarantee: guarantees.has(account_id),
        isStock: F10_STOCKS.includes(row.row.rd),
      })),
    ),
  );
}

/** What the accounts that begin so bring to a side. */
export function amountOf(sheet: SheetAccount[], wanted: SheetAccount['side'], accounts: string[]): number {
  return round2(
    sheet.reduce(
      (total, { account_id, side, amount }) =>
        side === wanted && startsWithAny(account_id, accounts) ? total + amount : total,
      0,
    ),
  );
}

/**
 * What owners may get: losses of earlier years, and what was distributed already, lessen what there is, and the net
 * assets must stay above their least.
 */
export function profitToShare(sheet: SheetAccount[], lastDay: string): number {
  const capital = amountOf(sheet, 'equity', ['101']);
  const least = round2((capital * (inForce(legalLimits.netAssets, lastDay) ?? 0)) / 100);
  const left = amountOf(sheet, 'equity', ['117', '121', '129', '6', '7']);
  // Without a share capital there is nobody to share with: an association, a self-employed person.
  return capital > 0 && amountOf(sheet, 'equity', ['']) >= least ? Math.max(left, 0) : 0;
}

/** The total of capital and reserves. */
const EQUITY = 86;

const sides: Record<SheetAccount['side'], number[]> = {
  assets: F10_SIDES.left,
  debts: F10_SIDES.right.filter((rd) => rd !== EQUITY),
  equity: [EQUITY],
};
