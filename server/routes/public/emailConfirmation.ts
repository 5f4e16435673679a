/*
 * Confirms an email address by the token in its link and answers with an HTML page. outcomeOf
 * turns the token into a key of the outcomes table, and that row gives the page its status, tone
 * and text.
 */
import type { EmailConfirmationRoutes } from '../../../contract/account.ts';
import { outcomePage } from '../../base/html/page.ts';
import { confirmEmail } from '../../services/accounts/authService.ts';
import { messageOf } from '../../utils/errors.ts';
import { textOf } from '../../utils/records.ts';
import { page } from '../frame/page.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** Where the link of the confirmation mail leads. */
export const emailConfirmationRoutes = routesOf<EmailConfirmationRoutes>({
  'GET /verify-email': showOutcome,
});

/**
 * The keys are also the return type of outcomeOf, so a new result of confirmEmail does not compile
 * until it has a row here.
 */
const outcomes = {
  malformed: { status: 400, success: false, message: 'Token invalid.' },
  unknown: {
    status: 404,
    success: false,
    message: 'Link-ul de verificare este invalid sau a expirat.',
  },
  already: {
    status: 200,
    success: true,
    message: 'Emailul a fost deja verificat! Te poți autentifica.',
  },
  confirmed: {
    status: 200,
    success: true,
    message: 'Emailul a fost confirmat cu succes! Acum te poți autentifica.',
  },
  failed: {
    status: 500,
    success: false,
    message: 'Eroare internă. Te rugăm să încerci din nou.',
  },
};

async function showOutcome({ method, query }: RequestTo<'GET /verify-email'>) {
  // Programs that probe a link with HEAD must not confirm the address; they get the outcome
  // without the change.
  const onlyLook = method === 'HEAD';
  const { status, success, message } = outcomes[await outcomeOf(textOf(query.token), onlyLook)];
  const link = { label: 'Mergi la autentificare', address: '/app/login' };
  return page(outcomePage('Verificare Email', { success, message, link }), status);
}

async function outcomeOf(token: string, onlyLook: boolean): Promise<keyof typeof outcomes> {
  if (token.length < 10) return 'malformed';
  try {
    // The await matters: a promise returned bare would reject outside this try, and the visitor
    // would miss the "failed" page.
    return await confirmEmail(token, { onlyLook });
  } catch (error) {
    console.error('[Verify Email Error]', messageOf(error));
    return 'failed';
  }
}
