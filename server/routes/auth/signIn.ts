import { Router, type Request, type Response } from 'express';
import type { SecondStepWanted } from '../../../contract/account.ts';
import { settings } from '../../config/settings.ts';
import {
  forgotPassword,
  login,
  register,
  resendVerification,
  resetPassword,
} from '../../services/accounts/authService.ts';
import { exchangeSsoToken } from '../../services/accounts/singleSignOn.ts';
import { checkSignInCode } from '../../services/accounts/twoStep.ts';
import { signInAtWebService } from '../../services/accounts/webAccount.ts';
import { messageOf, toldMessage } from '../../utils/errors.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, limitedText } from '../frame/fields.ts';

/** What nobody needs to be signed in for. */
export const signInRoutes = Router();
signInRoutes.post('/register', registerAccount);
signInRoutes.post('/login', signIn);
signInRoutes.post('/resend-verification', sendConfirmationAgain);
signInRoutes.post('/forgot-password', mailResetLink);
signInRoutes.post('/reset-password', setForgottenPassword);
signInRoutes.get('/sso-exchange', enterFromPortal);

async function registerAccount(request: Request, response: Response) {
  if (settings.desktop) {
    throw new Refusal(
      400,
      `Înregistrarea se face pe ${settings.webServiceUrl}. Accesează site-ul pentru a crea un cont.`,
    );
  }
  const { email, password } = credentialsOf(request);
  if (password.length < 6) throw new Refusal(400, 'Parola trebuie să aibă minim 6 caractere');
  const fields = fieldsOf(request);
  response.json(
    await register({
      email: limitedText(email, 'Email', 255),
      password,
      name: limitedText(fields.name, 'Nume', 255),
      companyName: limitedText(fields.companyName, 'Firmă', 255),
      cui: limitedText(fields.cui, 'CUI', 20),
      signupSource: fields.signupSource,
    }),
  );
}

async function signIn(request: Request, response: Response) {
  const credentials = credentialsOf(request);
  if (settings.desktop) {
    response.json(await signInAtWebService(credentials));
    return;
  }
  const signedIn = await login(credentials);
  if (signedIn.user.totp_enabled === 1) {
    if (credentials.totpCode === '') {
      response.json({ needs2FA: true, email: credentials.email } satisfies SecondStepWanted);
      return;
    }
    await checkSignInCode(signedIn.user.id, credentials.totpCode);
  }
  response.json(signedIn);
}

async function sendConfirmationAgain(request: Request, response: Response) {
  const email = addressOf(request);
  await refusingFailures(400, () => resendVerification(email));
  response.json({ success: true, message: 'Email de verificare retrimis. Verifică inbox-ul.' });
}

async function mailResetLink(request: Request, response: Response) {
  const email = addressOf(request);
  await refusingFailures(500, () => forgotPassword(email), 'Eroare internă');
  response.json({ success: true, message: 'Dacă adresa există, vei primi un email cu instrucțiuni.' });
}

async function setForgottenPassword(request: Request, response: Response) {
  const { token, password, newPassword } = fieldsOf(request);
  await refusingFailures(400, () => resetPassword(textOf(token), textOf(password) || textOf(newPassword)));
  response.json({ success: true, message: 'Parola a fost resetată cu succes.' });
}

async function enterFromPortal(request: Request, response: Response) {
  response.json(await exchangeSsoToken(request.query.token));
}

function credentialsOf(request: Request) {
  const fields = fieldsOf(request);
  const email = textOf(fields.email);
  const password = textOf(fields.password);
  if (email === '' || password === '') throw new Refusal(400, 'Email și parola sunt obligatorii');
  return { email, password, totpCode: textOf(fields.totpCode) };
}

function addressOf(request: Request): string {
  const email = textOf(fieldsOf(request).email);
  if (email === '') throw new Refusal(400, 'Emailul este obligatoriu');
  return email;
}

/** These routes answer every failure with one status; what went wrong inside stands in the log. */
async function refusingFailures(status: number, work: () => Promise<unknown>, message?: string) {
  try {
    await work();
  } catch (error) {
    if (!(error instanceof Refusal)) console.error('[Auth Error]', messageOf(error));
    throw new Refusal(status, message ?? toldMessage(error));
  }
}
