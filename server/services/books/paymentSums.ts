import { prefixCondition } from './accountCodes.ts';
import { slices } from './slices.ts';
import { storeByDocument } from './storeByDocument.ts';

const account = "COALESCE(line.account_id, '')";
const isMoney = prefixCondition(account, ['5']);
/** "0" stands for nobody. */
const partnerOf = (column: 'supplier_id' | 'customer_id') =>
  `(CASE WHEN line.${column} <> '0' THEN COALESCE(line.${column}, '') ELSE '' END)`;
const [supplier, customer] = [partnerOf('supplier_id'), partnerOf('customer_id')];

interface MarkUse {
  mark: string;
  /** On accounts of class 5. */
  money: number;
  paid: number;
  received: number;
}

/**
 * Some programs mark a payment from the side of the bank, others from the partner's, and lines of class 5 may follow
 * another custom than the rest. Those that name partners tell: most suppliers are paid, and most customers pay.
 */
async function directions(importId: number): Promise<{ money: string; others: string }> {
  const uses: MarkUse[] = [];
  for await (const rows of slices<MarkUse>(importId, {
    select: `UPPER(COALESCE(line.debit_credit_indicator, '')) AS mark, ${isMoney} AS money,
      SUM(${customer} = '') AS paid, SUM(${supplier} = '') AS received`,
    from: 'payment_lines',
    where: `(${supplier} = '') <> (${customer} = '')`,
    groupBy: 'mark, money',
  })) {
    uses.push(...rows);
  }
  return {
    money: directionBy(uses.filter(({ money }) => money)),
    others: directionBy(uses.filter(({ money }) => !money)),
  };
}

/** As a column: 1 for what is received, -1 for what is paid. */
function directionBy(uses: MarkUse[]): string {
  const sum = (marks: string[], direction: 'paid' | 'received') =>
    uses.reduce((total, use) => total + (marks.includes(use.mark) ? Number(use[direction]) : 0), 0);
  const isDebitReceived =
    sum(['D'], 'received') + sum(['C'], 'paid') >= sum(['D'], 'paid') + sum(['C'], 'received');
  const [received, paid] = isDebitReceived ? ['D', 'C'] : ['C', 'D'];
  const byPartner = `CASE WHEN ${supplier} <> '' AND ${customer} = '' THEN -1 ELSE 1 END`;
  // One mark for everything tells nothing.
  const [first] = uses;
  const isTold =
    uses.some(({ mark }) => mark !== first?.mark) || !sum(['D', 'C'], 'paid') || !sum(['D', 'C'], 'received');
  if (!isTold) return `(${byPartner})`;
  return `(CASE UPPER(COALESCE(line.debit_credit_indicator, ''))
    WHEN '${received}' THEN 1 WHEN '${paid}' THEN -1 ELSE ${byPartner} END)`;
}

/**
 * One row for each account and partner of a payment, above zero what was received. Each payment counts once: where other
 * lines name somebody, those on class 5 are only their other side; else they are all there is.
 */
export async function storePaymentSums(importId: number): Promise<void> {
  const { money, others } = await directions(importId);
  const ofPayment = 'OVER (PARTITION BY part.payment_id)';
  const isNamed = `(part.money = 0 AND (part.supplier_id <> '' OR part.customer_id <> ''))`;
  await storeByDocument(importId, 'payments', (ofRange) => ({
    sql: `INSERT INTO payment_sums
        (import_id, payment_id, nr, account_id, supplier_id, customer_id, amount, counts)
      SELECT ?, part.payment_id, ROW_NUMBER() OVER (PARTITION BY part.payment_id ORDER BY part.first_line),
        part.account_id, part.supplier_id, part.customer_id, part.amount,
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
  }));
}
