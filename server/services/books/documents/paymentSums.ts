import { extractCui } from '../../../../contract/companyCodes.ts';
import { getDatabase } from '../../../config/database.ts';
import { prefixCondition } from '../accountCodes.ts';
import { slices } from '../slices.ts';
import { storeByDocument } from './storeByDocument.ts';

const account = "COALESCE(line.account_id, '')";
const isMoney = prefixCondition(account, ['5']);
const [ofSupplier, ofCustomer] = [prefixCondition(account, ['40']), prefixCondition(account, ['41'])];

/** Whom a line names, as columns of a statement over `line`. */
interface Named {
  supplier: string;
  customer: string;
  /** -1 for a supplier, 1 for a customer, 0 where nothing tells. */
  side: string;
}

/**
 * "0" stands for nobody, and so does the firm's own code. Where a program names the same partner as supplier and as
 * customer, or none, the account tells who it is.
 */
async function namedIn(importId: number): Promise<Named> {
  const file = await getDatabase().get<{ cui: string | null }>('SELECT cui FROM imports WHERE id = ?', [
    importId,
  ]);
  const own = extractCui(file?.cui);
  const nobody = ['0', ...(own ? ['', '00', 'RO', '00RO'].map((prefix) => prefix + own) : [])]
    .map((one) => `'${one}'`)
    .join(', ');
  const code = (column: string) =>
    `(CASE WHEN line.${column} NOT IN (${nobody}) THEN line.${column} ELSE '' END)`;
  const [supplier, customer] = [code('supplier_id'), code('customer_id')];
  return {
    supplier: `(CASE WHEN ${customer} = ${supplier} AND ${ofCustomer} THEN '' ELSE ${supplier} END)`,
    customer: `(CASE WHEN ${customer} = ${supplier} AND ${ofSupplier} THEN '' ELSE ${customer} END)`,
    side: `(CASE WHEN (${supplier} = '') = (${customer} = '')
        THEN CASE WHEN ${ofSupplier} THEN -1 WHEN ${ofCustomer} THEN 1 ELSE 0 END
      WHEN ${customer} = '' THEN -1 ELSE 1 END)`,
  };
}

interface MarkUse {
  mark: string;
  /** On accounts of class 5. */
  money: number;
  /** How many lines speak of suppliers, and how many of customers; those below zero count against the others. */
  paid: number;
  received: number;
}

/**
 * Some programs mark a payment from the side of the bank, others from the partner's, and lines of class 5 may follow
 * another custom than the rest. Those that name partners tell: most suppliers are paid, and most customers pay.
 */
async function directions(importId: number, side: string): Promise<{ money: string; others: string }> {
  const uses: MarkUse[] = [];
  const count = (which: number) =>
    `SUM(CASE WHEN ${side} <> ${which} THEN 0 WHEN line.amount < 0 THEN -1 ELSE 1 END)`;
  for await (const rows of slices<MarkUse>(importId, {
    select: `UPPER(COALESCE(line.debit_credit_indicator, '')) AS mark, ${isMoney} AS money,
      ${count(-1)} AS paid, ${count(1)} AS received`,
    from: 'payment_lines',
    where: `${side} <> 0`,
    groupBy: 'mark, money',
  })) {
    uses.push(...rows);
  }
  return {
    money: directionBy(
      uses.filter(({ money }) => money),
      side,
    ),
    others: directionBy(
      uses.filter(({ money }) => !money),
      side,
    ),
  };
}

/** As a column: 1 for what is received, -1 for what is paid. */
function directionBy(uses: MarkUse[], side: string): string {
  const sum = (direction: 'paid' | 'received', mark?: string) =>
    uses.reduce(
      (total, use) => total + ([undefined, use.mark].includes(mark) ? Number(use[direction]) : 0),
      0,
    );
  const byPartner = `CASE WHEN ${side} < 0 THEN -1 ELSE 1 END`;
  if (uses.every(({ mark }) => mark === uses[0]?.mark)) {
    const [paid, received] = [sum('paid'), sum('received')];
    // Amounts have signs, as on a bank statement.
    if (paid < 0 && received >= 0) return '1';
    if (received < 0 && paid >= 0) return '-1';
    // One mark for everything tells nothing.
    if (paid > 0 && received > 0) return `(${byPartner})`;
  }
  const isDebitReceived = sum('received', 'D') + sum('paid', 'C') >= sum('paid', 'D') + sum('received', 'C');
  const [received, paid] = isDebitReceived ? ['D', 'C'] : ['C', 'D'];
  return `(CASE UPPER(COALESCE(line.debit_credit_indicator, ''))
    WHEN '${received}' THEN 1 WHEN '${paid}' THEN -1 ELSE ${byPartner} END)`;
}

/**
 * One row for each account and partner of a payment, above zero what was received. Each payment counts once: where other
 * lines name somebody, those on class 5 are only their other side; else they are all there is.
 */
export async function storePaymentSums(importId: number): Promise<void> {
  const { supplier, customer, side } = await namedIn(importId);
  const { money, others } = await directions(importId, side);
  const ofPayment = 'OVER (PARTITION BY part.payment_id)';
  // Of one who stands in both places on any other account, the money tells what he is.
  const namedWhere = (kind: 'supplier' | 'customer', condition: string) =>
    `CASE WHEN part.supplier_id <> part.customer_id OR ${condition} THEN part.${kind}_id ELSE '' END`;
  const isNamed = `(part.money = 0 AND (part.supplier_id <> '' OR part.customer_id <> ''))`;
  await storeByDocument(importId, 'payments', (ofRange) => ({
    sql: `INSERT INTO payment_sums
        (import_id, payment_id, nr, account_id, supplier_id, customer_id, amount, counts)
      SELECT ?, part.payment_id, ROW_NUMBER() OVER (PARTITION BY part.payment_id ORDER BY part.first_line),
        part.account_id, ${namedWhere('supplier', 'part.amount < 0')}, ${namedWhere('customer', 'part.amount > 0')},
        part.amount,
        CASE WHEN MAX(${isNamed}) ${ofPayment} = 1 THEN 1 - part.money
          WHEN MAX(part.money) ${ofPayment} = 1 THEN part.money ELSE 1 END
      FROM (
        SELECT line.payment_id, ${account} AS account_id, ${supplier} AS supplier_id, ${customer} AS customer_id,
          MIN(line.id) AS first_line, MAX(${isMoney}) AS money,
          SUM(COALESCE(line.amount, 0) * CASE WHEN ${isMoney} THEN ${money} ELSE ${others} END) AS amount
        FROM payment_lines line WHERE ${ofRange('line.payment_id')}
        GROUP BY line.payment_id, line.account_id, line.supplier_id, line.customer_id
      ) part`,
    parameters: [importId],
    lines: { table: 'payment_lines', document: 'payment_id' },
  }));
}
