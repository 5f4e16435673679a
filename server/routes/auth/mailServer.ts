/*
 * Stores, shows, tests and forgets the mail server that a user sends through. Saving and testing
 * read the same form through formOf, and both may fall back on the stored password when the field
 * is empty. That password counts only for the host and user it was saved with, so a changed form
 * has to bring its own. Tests take turns by user id, through testsOf.
 */
import type { MailServerRoutes } from '../../../contract/account.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { turnsOfEach } from '../../base/work/singleRuns.ts';
import { isDefaultSmtpAvailable, sendEmail, wrapTemplate } from '../../base/mail/emailService.ts';
import {
  clearUserSmtpConfig,
  decryptPassword,
  getStoredSmtpPassword,
  getUserSmtpConfigSafe,
  saveUserSmtpConfig,
  trySmtpConfig,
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
  'POST /smtp-config/test': (request) => testsOf(signedInUser(request).id, () => testMailServer(request)),
});

async function showMailServer(request: RequestTo<'GET /smtp-config'>) {
  const stored = await getUserSmtpConfigSafe(signedInUser(request).id);
  return { ...stored, defaultAvailable: isDefaultSmtpAvailable() };
}

/**
 * A switched-off form may be incomplete: the required fields are checked only when it is enabled,
 * and an unusable port is then stored as null. Ports 1 to 65535 count as usable, so 0 and 65536 do
 * not.
 */
async function saveMailServer(request: RequestTo<'PUT /smtp-config'>) {
  const { id } = signedInUser(request);
  const { port, pass, ...rest } = formOf(request);
  const isPort = port !== null && port >= 1 && port <= 65_535;
  if (rest.enabled) {
    if (rest.host === '' || rest.user === '') throw new Refusal(400, 'Host și Utilizator sunt obligatorii');
    if (!isPort) throw new Refusal(400, 'Port invalid');
    // An empty field means that the stored password is to be kept, which works only if one exists
    // for this host and user. The second lookup merely picks the message: a password of another
    // server, or none at all.
    if (pass === '' && !(await getStoredSmtpPassword(id, rest))) {
      const { hasPassword } = await getUserSmtpConfigSafe(id);
      throw new Refusal(400, hasPassword ? passwordOfAnother : 'Parola SMTP este obligatorie');
    }
  }
  await saveUserSmtpConfig(id, { ...rest, port: isPort ? port : null, pass });
  return done;
}

async function forgetMailServer(request: RequestTo<'DELETE /smtp-config'>) {
  await clearUserSmtpConfig(signedInUser(request).id);
  return done;
}

const passwordOfAnother = 'Parola salvată este a altui server sau utilizator. Introduceți parola celui nou.';

/** One at a time: each may wait for a silent server. */
const testsOf = turnsOfEach();

/** Tries what the form says, unsaved changes included; an untyped password is the stored one of this server. */
async function testMailServer(request: RequestTo<'POST /smtp-config/test'>) {
  const { id } = signedInUser(request);
  const form = formOf(request);
  const { host, secure, user, from } = form;
  // A missing port and 0 both become 587.
  const port = form.port || 587;
  const pass = form.pass || decryptPassword(await getStoredSmtpPassword(id, form));
  if (host === '' || user === '' || !pass) {
    const { hasPassword } = await getUserSmtpConfigSafe(id);
    // Blames the stored password only when host and user are filled in; otherwise the form itself
    // is incomplete.
    const isOthers = host !== '' && user !== '' && hasPassword;
    throw new Refusal(400, isOthers ? passwordOfAnother : 'Configurare incompletă (host / user / parolă).');
  }
  const smtpConfig = await trySmtpConfig({ host, port, secure, user, pass, from: from || user });

  const tested = { ...done, tested: true } as const;
  const sendTo = textOf(fieldsOf(request).sendTo);
  // Without a recipient the test ends once the connection has been tried, and no mail goes out.
  if (sendTo === '') return { ...tested, sent: false };
  const body = `<h2>✅ Test SMTP reușit</h2>
    <p>Acest email confirmă că serverul SMTP configurat în Corvanta funcționează corect.</p>
    <p><strong>Server:</strong> ${escHtml(host)}:${port}<br>
    <strong>Utilizator:</strong> ${escHtml(user)}</p>`;
  const html = wrapTemplate(body, { footer: 'Acest email a fost generat automat.' });
  const delivery = await sendEmail(sendTo, 'Test SMTP — Corvanta', html, { smtpConfig });
  if (!delivery) throw new Refusal(500, 'Conexiunea a reușit, dar trimiterea a eșuat.');
  return { ...tested, sent: true, messageId: delivery.messageId };
}

/**
 * Overlong text is refused here, before either handler sees it.
 */
function formOf(request: Pick<Request, 'body'>) {
  const fields = fieldsOf(request);
  return {
    enabled: Boolean(fields.enabled),
    host: limitedText(fields.host, 'Host', 255),
    port: wholeNumberOf(fields.port),
    secure: Boolean(fields.secure),
    user: limitedText(fields.user, 'Utilizator', 255),
    pass: limitedText(fields.pass, 'Parolă', 255),
    from: limitedText(fields.from, 'Adresa „De la”', 255),
  };
}
