import { canon } from '../../../../../contract/companyCodes.ts';

/** Collect a firm's money by card or online, and must settle all of it. */
export const knownPaymentProcessors = [
  { nume: 'NETOPIA Payments', cui: 'RO15565496' },
  { nume: 'NETOPIA Financial Services', cui: 'RO43131360' },
  { nume: 'Stripe Payments Europe', cui: 'IE3206488LH' },
  { nume: 'PayU România', cui: 'RO33159402' },
  { nume: 'PayU S.A. (Polonia)', cui: 'PL7792308495' },
];

/** Who knows a code as it is typed: the tax authority a Romanian one, VIES one with the letters of its country. */
export function registerOf(typed: string): 'ANAF' | 'VIES' | null {
  const code = canon(typed);
  if (/^\d{2,10}$/.test(code)) return 'ANAF';
  return /^[A-Z]{2}\w+$/.test(code) ? 'VIES' : null;
}
