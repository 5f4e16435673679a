import { visitorSource, type SignUpSource } from '../../../../../contract/administration.ts';

/** Where somebody came from who made an account, in a word; "—" when the site noted nothing. */
export function signupSourceLabel(
  { signup_utm, signup_referrer, signup_landing }: SignUpSource,
  ownHost = window.location.hostname,
): string {
  const source = visitorSource(signup_utm, signup_referrer, ownHost.replace(/^(www|app)\./, ''));
  return source ?? (signup_referrer || signup_landing ? '(direct)' : '—');
}
