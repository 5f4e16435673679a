/*
 * Checks the label for an account's origin, from campaign parameters down to no trace at all.
 */
import { expect, it } from 'vitest';
import { signupSourceLabel } from './signupSource.ts';

it('tells where an account came from', () => {
  // A named campaign source wins over the referrer, and a lone percent sign that cannot be decoded
  // stays as typed. A referrer that is no address still counts as a trace, hence "(direct)" and
  // not the dash.
  const cases: [utm: string | null, referrer: string | null, landing: string | null, label: string][] = [
    ['utm_medium=x&utm_source=revista%20noua&y', 'https://www.google.com/', null, 'revista noua'],
    ['utm_source=100%', null, null, '100%'],
    ['gclid=1', null, null, 'google-ads'],
    ['fbclid=1', null, null, 'facebook-ads'],
    ['utm_medium=x', 'https://www.google.ro/', null, 'google'],
    [null, 'https://m.facebook.com/x', null, 'facebook'],
    [null, 'https://blog.corvanta.ro/', null, '(intern)'],
    [null, 'https://www.exemplu.ro/articol', null, 'exemplu.ro'],
    [null, 'nu e o adresă', null, '(direct)'],
    [null, null, '/preturi', '(direct)'],
    [null, null, null, '—'],
  ];
  for (const [signup_utm, signup_referrer, signup_landing, label] of cases) {
    const source = { signup_utm, signup_referrer, signup_landing };
    expect(signupSourceLabel(source, 'www.corvanta.ro')).toBe(label);
  }
});
