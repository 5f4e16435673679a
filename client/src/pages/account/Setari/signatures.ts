/*
 * Turns the end of a signature's renewal into a date, a warning flag and a text for the time left.
 */
import type { Signature } from '../../../../../contract/efactura.ts';
import { countRo, formatDateRo } from '../../../ui/index.ts';

/** Until when a signature's access renews itself; afterwards only the certificate can. */
export function renewalOf({ refresh_expires_at }: Pick<Signature, 'refresh_expires_at'>, now = Date.now()) {
  const until = dateOf(refresh_expires_at);
  // Without an end the time left is infinite, which passes the 30-day check and gives no warning.
  const left = refresh_expires_at ? Date.parse(refresh_expires_at) - now : Infinity;
  // Only whole days count: 23 hours give 0, which has its own wording below.
  const days = Math.floor(left / 86_400_000);
  if (days > 30) return { until, isNear: false, left: '' };
  if (left <= 0) return { until, isNear: true, left: ' — expirată' };
  return { until, isNear: true, left: ` (${days ? countRo(days, 'zi', 'zile') : 'mai puțin de o zi'})` };
}

export function dateOf(moment: string | null): string {
  return moment ? formatDateRo(moment) : '—';
}
