import { Router, type Request, type Response } from 'express';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { setUpTwoStep, switchTwoStepOff, switchTwoStepOn } from '../../services/accounts/twoStep.ts';
import { twoStepAtWebService } from '../../services/accounts/webAccount.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf } from '../frame/fields.ts';

/** In the desktop setting the second step is the web service's, and so are the answers. */
export const twoStepRoutes = Router();
twoStepRoutes.post('/2fa-prompt', answerInvitation);
twoStepRoutes.post('/2fa/setup', setUp);
twoStepRoutes.post('/2fa/verify', switchOn);
twoStepRoutes.post('/2fa/disable', switchOff);

const answersToInvitation = new Map([
  ['dismiss', 'twofa_prompt_dismissed = 1'],
  ['snooze', 'twofa_remind_after = DATE_ADD(NOW(), INTERVAL 7 DAY)'],
]);

async function answerInvitation(request: Request, response: Response) {
  const change = answersToInvitation.get(textOf(fieldsOf(request).action));
  if (!change) throw new Refusal(400, 'Acțiune invalidă');
  await getDatabase().run(`UPDATE users SET ${change} WHERE id = ?`, [signedInUser(request).id]);
  response.json({ success: true });
}

async function setUp(request: Request, response: Response) {
  const { id } = signedInUser(request);
  if (settings.desktop) passOn(response, await twoStepAtWebService(id, 'setup'));
  else response.json(await setUpTwoStep(id));
}

async function switchOn(request: Request, response: Response) {
  const { id } = signedInUser(request);
  const code = textOf(fieldsOf(request).code);
  if (code === '') throw new Refusal(400, 'Codul este obligatoriu');
  if (settings.desktop) {
    passOn(response, await twoStepAtWebService(id, 'verify', { code }));
    return;
  }
  await switchTwoStepOn(id, code);
  response.json({ success: true });
}

async function switchOff(request: Request, response: Response) {
  const { id } = signedInUser(request);
  const password = textOf(fieldsOf(request).password);
  if (password === '') throw new Refusal(400, 'Parola este obligatorie');
  if (settings.desktop) {
    passOn(response, await twoStepAtWebService(id, 'disable', { password }));
    return;
  }
  await switchTwoStepOff(id, password);
  response.json({ success: true });
}

function passOn(response: Response, { status, body }: { status: number; body: object }): void {
  response.status(status).json(body);
}
