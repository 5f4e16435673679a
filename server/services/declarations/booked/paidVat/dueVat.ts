import { round2, sumOf } from '../../../../utils/money.ts';
import { startsWithAny, type InvoiceKind } from '../../../books/index.ts';

/** VAT that fell due because an invoice was paid. */
export interface DueVat {
  /** Who charged it, or was charged, as the import names him; "" where nothing tells. */
  partner: string;
  rate: number;
  vat: number;
}

/** `givenUp` is where a debt goes that nobody will pay, and where it comes back from. */
export const accountsOf = {
  purchase: { due: '4426', partner: ['401', '403', '404', '405'], column: 'supplier_id', givenUp: ['758'] },
  sales: { due: '4427', partner: ['411', '413'], column: 'customer_id', givenUp: ['654', '754'] },
} as const;

/**
 * Tells which lines of an entry give up a partner's debt in place of a payment: what they take off it stands on the other
 * side as a loss, or as a gain, with its VAT or without.
 */
export function debtsGivenUp(
  kind: InvoiceKind,
  entry: readonly { account: string; net: number }[],
): (net: number, all: number) => boolean {
  const { due, givenUp } = accountsOf[kind];
  const opposite = entry.filter(({ account }) => startsWithAny(account, ['4428', due, ...givenUp]));
  if (!opposite.some(({ account }) => startsWithAny(account, givenUp))) return () => false;
  const whole = round2(sumOf(opposite, 'net'));
  const amounts = new Set(opposite.map(({ net }) => round2(-net)));
  return (net, all) => amounts.has(round2(net)) || round2(all) === -whole;
}
