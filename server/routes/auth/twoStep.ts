/*
 * Lets a signed-in user set up, confirm and switch off the second sign-in step, and put off or
 * dismiss the invitation to it. The three step handlers take the user from the request, insist on
 * a password or code, and then either ask the web service or work on the local account, depending
 * on the desktop setting. The invitation is written straight to the users table in both settings.
 */
import type { TwoStepRoutes } from '../../../contract/account.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { passwordLimits } from '../../middleware/passwordLimits.ts';
import { setUpTwoStep, switchTwoStepOff, switchTwoStepOn } from '../../services/accounts/twoStep.ts';
import { twoStepAtWebService } from '../../services/accounts/webAccount.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf } from '../frame/fields.ts';
import { done, routesOf, type ReplyWriter, type RequestTo } from '../frame/routes.ts';

/** In the desktop setting the second step is the web service's, and so are the answers. */
export const twoStepRoutes = routesOf<TwoStepRoutes>({
  'POST /2fa-prompt': answerInvitation,
  'POST /2fa/setup': [...passwordLimits, setUp],
  'POST /2fa/verify': switchOn,
  'POST /2fa/disable': [...passwordLimits, switchOff],
});

/**
 * These fragments go into the SQL text itself, so they must stay constants; the request only picks
 * one by name. A Map also finds nothing for inherited names such as "constructor". Snooze counts
 * by the database clock: asked on 3 March at 10:00, it ends on 10 March at 10:00.
 */
const answersToInvitation = new Map([
  ['dismiss', 'twofa_prompt_dismissed = 1'],
  ['snooze', 'twofa_remind_after = DATE_ADD(NOW(), INTERVAL 7 DAY)'],
]);

async function answerInvitation(request: RequestTo<'POST /2fa-prompt'>) {
  const change = answersToInvitation.get(textOf(fieldsOf(request).action));
  if (!change) throw new Refusal(400, 'Acțiune invalidă');
  await getDatabase().run(`UPDATE users SET ${change} WHERE id = ?`, [signedInUser(request).id]);
  return done;
}

async function setUp(request: RequestTo<'POST /2fa/setup'>) {
  const { id } = signedInUser(request);
  const password = passwordOf(request);
  if (settings.desktop) return passOn(await twoStepAtWebService(id, 'setup', { password }));
  return setUpTwoStep(id, password);
}

/**
 * An empty code is refused here, before the web service or the local account is asked.
 */
async function switchOn(request: RequestTo<'POST /2fa/verify'>) {
  const { id } = signedInUser(request);
  const code = textOf(fieldsOf(request).code);
  if (code === '') throw new Refusal(400, 'Codul este obligatoriu');
  if (settings.desktop) return passOn(await twoStepAtWebService(id, 'verify', { code }));
  await switchTwoStepOn(id, code);
  return done;
}

async function switchOff(request: RequestTo<'POST /2fa/disable'>) {
  const { id } = signedInUser(request);
  const password = passwordOf(request);
  if (settings.desktop) return passOn(await twoStepAtWebService(id, 'disable', { password }));
  await switchTwoStepOff(id, password);
  return done;
}

function passwordOf(request: Pick<Request, 'body'>): string {
  const password = textOf(fieldsOf(request).password);
  if (password === '') throw new Refusal(400, 'Parola este obligatorie');
  return password;
}

/**
 * Hands back a function instead of a body, because the status must be the web service's own,
 * refusals included.
 */
function passOn({ status, body }: { status: number; body: object }): ReplyWriter<never> {
  return (response) => void response.status(status).json(body as never);
}
