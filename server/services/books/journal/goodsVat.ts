import { getDatabase } from '../../../config/database.ts';
import { placeholders, slicesOf } from '../../../utils/lists.ts';
import { round2 } from '../../../utils/money.ts';
import type { JournalLine } from '../figures.ts';

/**
 * Shops that keep their goods at the retail price have its VAT on 4428 until they are sold: it lowers the goods, and is
 * owed to nobody. On the same account others wait for an invoice or for a payment. What tells is the other side of the
 * entries.
 */
export class GoodsVat {
  /** Of each account of 4428 that the journal names: whether it is used for goods alone. */
  private readonly uses = new Map<string, boolean>();

  add(entry: JournalLine[]): void {
    if (!entry.some(isDeferred)) return;
    const opposites = oppositesIn(entry);
    for (const line of entry) {
      const net = netOf(line);
      if (!isDeferred(line) || net === 0) continue;
      this.uses.set(line.account, this.uses.get(line.account) !== false && opposites.areGoods(net));
    }
  }

  accounts(): string[] {
    return [...this.uses].flatMap(([account, isForGoods]) => (isForGoods ? account : []));
  }
}

/**
 * An entry may hold a day's notes: the line of the same amount tells. Without one, several lines stand opposite the goods,
 * and among them what was added to their price.
 */
function oppositesIn(entry: JournalLine[]): { areGoods: (net: number) => boolean } {
  const byAmount = new Map<number, 'goods' | 'others'>();
  const signs = { goods: new Set<number>(), markup: new Set<number>() };
  for (const line of entry) {
    const net = netOf(line);
    if (net === 0 || isDeferred(line)) continue;
    const isOfGoods = line.account.startsWith('371');
    if (isOfGoods || !byAmount.has(net)) byAmount.set(net, isOfGoods ? 'goods' : 'others');
    if (isOfGoods) signs.goods.add(Math.sign(net));
    if (line.account.startsWith('378')) signs.markup.add(Math.sign(net));
  }
  return {
    areGoods(net) {
      const opposite = byAmount.get(-net);
      if (opposite) return opposite === 'goods';
      return signs.goods.has(-Math.sign(net)) && signs.markup.has(Math.sign(net));
    },
  };
}

const isDeferred = ({ account }: JournalLine) => account.startsWith('4428');
const netOf = ({ debit, credit }: JournalLine) => round2(debit - credit);

/** Marks them among the turnovers of the import, which are stored already. */
export async function storeGoodsVat(importId: number, goodsVat: GoodsVat): Promise<void> {
  for (const accounts of slicesOf(goodsVat.accounts(), 500)) {
    await getDatabase().run(
      `UPDATE rulaje SET tva_marfuri = 1 WHERE import_id = ? AND account_id IN (${placeholders(accounts)})`,
      [importId, ...accounts],
    );
  }
}
