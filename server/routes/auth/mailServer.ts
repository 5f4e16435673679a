import type { MailServerRoutes } from '../../../contract/account.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import {
  isDefaultSmtpAvailable,
  sendEmail,
  verifySmtpConfig,
  wrapTemplate,
} from '../../base/mail/emailService.ts';
import {
  clearUserSmtpConfig,
  getStoredSmtpPassword,
  getUserSmtpConfigSafe,
  saveUserSmtpConfig,
} from '../../services/accounts/smtpConfig.ts';
import { escHtml } from '../../utils/html.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, limitedText, wholeNumberOf } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** The user's own mail server. */
export const mailServerRoutes = routesOf<MailServerRoutes>({
  'GET /smtp-config': showMailServer,
  'PUT /smtp-config': saveMailServer,
  'DELETE /smtp-config': forgetMailServer,
  'POST /smtp-config/test': testMailServer,
});

async function showMailServer(request: RequestTo<'GET /smtp-config'>) {
  const stored = await getUserSmtpConfigSafe(getDatabase(), signedInUser(request).id);
  return { ...stored, defaultAvailable: isDefaultSmtpAvailable() };
}

async function saveMailServer(request: RequestTo<'PUT /smtp-config'>) {
  const { id } = signedInUser(request);
  const { port, pass, ...rest } = formOf(request);
  const isPort = port !== null && port >= 1 && port <= 65_535;
  if (rest.enabled) {
    if (rest.host === '' || rest.user === '') throw new Refusal(400, 'Host și Utilizator sunt obligatorii');
    if (!isPort) throw new Refusal(400, 'Port invalid');
    if (pass === '' && !(await getUserSmtpConfigSafe(getDatabase(), id)).hasPassword) {
      throw new Refusal(400, 'Parola SMTP este obligatorie');
    }
  }
  await saveUserSmtpConfig(getDatabase(), id, { ...rest, port: isPort ? port : null, pass });
  return done;
}

async function forgetMailServer(request: RequestTo<'DELETE /smtp-config'>) {
  await clearUserSmtpConfig(getDatabase(), signedInUser(request).id);
  return done;
}

/** Tries what the form says, unsaved changes included; an untyped password is the stored one. */
async function testMailServer(request: RequestTo<'POST /smtp-config/test'>) {
  const { host, port, secure, user, pass, from } = formOf(request);
  const password = pass || (await getStoredSmtpPassword(getDatabase(), signedInUser(request).id));
  if (host === '' || user === '' || !password) {
    throw new Refusal(400, 'Configurare incompletă (host / user / parolă).');
  }
  const smtpConfig = { host, port: port || 587, secure, user, pass: password, from: from || user };
  const check = await verifySmtpConfig(smtpConfig);
  if (!check.ok) throw new Refusal(400, `Conexiune eșuată: ${check.error}`);

  const tested = { ...done, tested: true } as const;
  const sendTo = textOf(fieldsOf(request).sendTo);
  if (sendTo === '') return { ...tested, sent: false };
  const body = `<h2>✅ Test SMTP reușit</h2>
    <p>Acest email confirmă că serverul SMTP configurat în Corvanta funcționează corect.</p>
    <p><strong>Server:</strong> ${escHtml(host)}:${smtpConfig.port}<br>
    <strong>Utilizator:</strong> ${escHtml(user)}</p>`;
  const delivery = await sendEmail(sendTo, 'Test SMTP — Corvanta', wrapTemplate(body), { smtpConfig });
  if (!delivery) throw new Refusal(500, 'Conexiunea a reușit, dar trimiterea a eșuat.');
  return { ...tested, sent: true, messageId: delivery.messageId };
}

function formOf(request: Pick<Request, 'body'>) {
  const fields = fieldsOf(request);
  return {
    enabled: Boolean(fields.enabled),
    host: limitedText(fields.host, 'Host', 255),
    port: wholeNumberOf(fields.port),
    secure: Boolean(fields.secure),
    user: limitedText(fields.user, 'Utilizator', 255),
    pass: textOf(fields.pass),
    from: limitedText(fields.from, 'Adresa „De la”', 255),
  };
}
