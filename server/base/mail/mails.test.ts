/*
 * Builds mails of the accounts, monitoring, intake and support services and compares their
 * subject, visible text and raw markup with fixed expectations. A table of cases covers templates
 * that return a `Mail`; two further tests cover the fallback addresses of links and logo, and real
 * sends to a test SMTP server. They share the one `settings` object, which is filled before a test
 * and put back after it, so a mail has to be built while its test runs.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { settings } from '../../config/settings.ts';
import { startSmtpServer } from '../../../test/peers/smtpServer.ts';
import { confirmationMail } from '../../services/accounts/mails.ts';
import {
  followupDay10,
  followupDay30Review,
  sendFollowupDay3,
} from '../../services/accounts/followupMails.ts';
import type { Mail } from './frame.ts';
import { anafAlert, courtCaseUpdate, monitoringDigest } from '../../services/monitoring/mails.ts';
import { d394Summary, verificationSummary } from '../../services/intake/mails.ts';
import {
  sendNewTicketNotification,
  sendTicketReplyDirect,
  ticketReply,
} from '../../services/support/mails.ts';

/**
 * Taken when the module loads, before the first beforeEach writes to `settings`.
 */
const configured = { ...settings, smtp: { ...settings.smtp } };

beforeEach(() => {
  settings.appUrl = 'https://cont.test';
  settings.supportEmail = 'ajutor@corvanta.test';
});

afterEach(() => Object.assign(settings, configured));

/** What the reader sees. */
function textOf({ html }: Mail): string {
  // The order matters: tags go first and signs are decoded afterwards, so an escaped `&lt;b&gt;`
  // survives as the text `<b>` while real markup vanishes. Tags leave no space behind, so
  // neighbouring table cells run together, as in "Total135".
  return html
    .replace(/^[^]*<body/, '<body')
    .replace(/<br>/g, '\n')
    .replace(/<[^>]+>/g, '')
    .replace(/&(lt|gt|amp|quot|#39);/g, (_, name: string) => signs[name] ?? '')
    .replace(/ +/g, ' ');
}
const signs: Record<string, string> = { lt: '<', gt: '>', amp: '&', quot: '"', '#39': "'" };

const stop = 'https://cont.test/stop?token=x';
/**
 * The name holds `&` and a tag on purpose: the subject is plain text and must keep them raw, the
 * body must escape them.
 */
const company = { companyName: 'Țiglă & Fier <b>S.R.L.</b>', cui: '12345674' };
/**
 * The counts stand apart from the lists: 3 partners with alerts are reported although `partners`
 * is empty.
 */
const digest = {
  frequency: 'weekly' as const,
  total: 44,
  withAlerts: 3,
  noAlerts: 41,
  partners: [],
  changes: [],
};

// `mail` is a function so that the template runs inside the test, after beforeEach has set
// `appUrl`; a mail built in the table itself would carry the address from before. `shows` and
// `hides` are matched against the visible text, `html` against the markup.
test.each<{
  name: string;
  mail: () => Mail;
  subject: string;
  shows: string[];
  html?: string[];
  hides?: string[];
}>([
  {
    name: 'a clean audit file',
    // The total is 0 + 4 + 131 = 135. Warnings alone still count as free of errors and give the
    // green box.
    mail: () => verificationSummary({ ...company, perioada: '03/2026', errors: 0, warnings: 4, ok: 131 }),
    subject: 'Verificare SAF-T: Țiglă & Fier <b>S.R.L.</b> — ✅ Fără erori',
    shows: ['Țiglă & Fier <b>S.R.L.</b> (CUI: 12345674)', 'Perioada: 03/2026', 'Total135'],
    html: ['<div class="alert-box alert-ok">', 'Țiglă &amp; Fier &lt;b&gt;'],
  },
  {
    name: 'an audit file with errors and without a name',
    // Without a name the subject falls back to the CUI, whereas the body says N/A.
    mail: () => verificationSummary({ cui: '12345674', errors: 3, warnings: 0, ok: 1 }),
    subject: 'Verificare SAF-T: 12345674 — ❌ 3 erori detectate',
    shows: ['N/A (CUI: 12345674)', 'Perioada: N/A', '❌ 3 erori detectate'],
    html: ['<div class="alert-box alert-err">'],
  },
  {
    name: 'a D394 without differences',
    mail: () => d394Summary({ ...company, luna: 3, an: 2026, operatiuni: 12, diferente: 0 }),
    subject: 'Verificare D394: Țiglă & Fier <b>S.R.L.</b> 3/2026',
    shows: ['12 operațiuni procesate', '✅ Fără diferențe'],
    html: ['alert-ok', 'href="https://cont.test/app/d394"'],
  },
  {
    name: 'a changed partner',
    mail: () => anafAlert('"Alfa" & Fiii', '12345674', ['TVA: <DA>', 'Inactiv']),
    subject: 'Alertă ANAF: "Alfa" & Fiii (12345674)',
    shows: ['partenerul "Alfa" & Fiii (CUI: 12345674):'],
    html: [
      '<ul><li>TVA: &lt;DA&gt;</li><li>Inactiv</li></ul>',
      'href="https://cont.test/app/partener/12345674"',
    ],
  },
  {
    name: 'a court case without a number',
    // A dash stands in for the missing number in both subject and text, and the institution's
    // run-together key is spread into words.
    mail: () => courtCaseUpdate({ institutie: 'CurteadeApelCLUJ' }, ['Termen nou']),
    subject: 'Actualizare dosar -',
    shows: ['modificări la dosarul - (Curtea de Apel CLUJ):'],
    hides: ['urmărit pentru'],
  },
  {
    name: 'a court case of a firm, on whose sheet it stands',
    // The name travels as a query value: `&` must become %26, or it would end `q` early, and "Ț"
    // takes two UTF-8 bytes, %C8%9A.
    mail: () => courtCaseUpdate({ numar: '1/2/2026', nume_cautat: 'Țiglă & Fier' }, ['Termen nou']),
    subject: 'Actualizare dosar 1/2/2026',
    shows: ['urmărit pentru Țiglă & Fier:'],
    html: ['href="https://cont.test/app/onrc?q=%C8%9Aigl%C4%83+%26+Fier"'],
  },
  {
    name: 'what a load of the trade register has changed',
    // The fourth argument replaces the "Alertă ANAF" at the start of the subject.
    mail: () => anafAlert('Alfa', '12345674', ['Sediu social schimbat la ONRC'], 'Alertă ONRC'),
    subject: 'Alertă ONRC: Alfa (12345674)',
    shows: ['Sediu social schimbat la ONRC'],
  },
  {
    name: 'a quiet week',
    mail: () => monitoringDigest(null, digest),
    subject: 'Raport săptămânal — 3 parteneri cu alerte din 44 monitorizați',
    shows: ['Bună! Iată situația', 'Nicio modificare de status în această săptămână.'],
    hides: ['Parteneri cu alerte active', 'Modificări săptămâna aceasta'],
  },
  {
    name: 'a week with news',
    // The cells join in `textOf`: a change without a company name shows its CUI in the name's
    // place too, hence the number twice, while a partner without one gets a dash.
    mail: () =>
      monitoringDigest('Ana', {
        ...digest,
        changes: [{ cui: '23456785', change_type: 'Radiere TVA' }],
        partners: [{ cui: '12345674', alerta: 'Inactiv' }],
      }),
    subject: 'Raport săptămânal — 3 parteneri cu alerte din 44 monitorizați',
    shows: ['Bună, Ana!', '2345678523456785Radiere TVA', '—12345674Inactiv'],
    hides: ['Nicio modificare'],
  },
  {
    name: 'a day with more news than a mail holds',
    // The 12 further changes are handed in as `moreChanges`; the 2 further partners are the 3 with
    // alerts less the 1 listed.
    mail: () =>
      monitoringDigest('Ana', {
        ...digest,
        frequency: 'daily',
        changes: [{ cui: '23456785', change_type: 'Radiere TVA' }],
        moreChanges: 12,
        partners: [{ cui: '12345674', alerta: 'Inactiv' }],
      }),
    subject: 'Raport zilnic — 3 parteneri cu alerte din 44 monitorizați',
    shows: [
      'Modificări de la ultimul raport',
      '… și încă 12 modificări.',
      '… și încă 2 parteneri cu alerte, în pagina de monitorizare.',
    ],
  },
  ...(
    [
      [1, 1, '1 partener cu alerte din 1 monitorizat'],
      [20, 200, '20 de parteneri cu alerte din 200 monitorizați'],
      [119, 200, '119 parteneri cu alerte din 200 monitorizați'],
    ] as const
  ).map(([withAlerts, total, counts]) => ({
    name: `${withAlerts} alerts`,
    // Romanian puts "de" after a number whose last two digits are 00 or 20 to 99, but not after 01
    // to 19: 20 takes it, 119 does not, and 1 needs the singular.
    mail: () => monitoringDigest(null, { ...digest, withAlerts, total }),
    subject: `Raport săptămânal — ${counts}`,
    shows: [],
  })),
  {
    name: 'an answered ticket',
    // The last expected sentence comes from the default footer of `wrapTemplate`, so this template
    // must not pass one of its own.
    mail: () => ticketReply('Import <lent>'),
    subject: 'Răspuns la tichet: Import <lent>',
    shows: ['la tichetul "Import <lent>".', 'Nu răspundeți la acest mesaj.'],
  },
  {
    name: 'ten days after sign-up',
    // An empty name is greeted like an unknown one.
    mail: () => followupDay10('', stop),
    subject: 'Ce părere ai despre Corvanta? Feedback-ul tău contează',
    shows: ['Bună!', 'Cu respect,\nEchipa Corvanta', 'ajunge direct la noi (ajutor@corvanta.test).'],
    html: ['href="https://cont.test/app"'],
  },
  {
    name: 'a month after sign-up',
    // A mailto subject needs %20 for a space, since a plus sign would stay a plus there.
    mail: () => followupDay30Review('Ștefan', stop),
    subject: 'Ne-ai ajuta cu un review pentru Corvanta?',
    shows: ['Bună, Ștefan!', 'Mulțumim mult!\nEchipa Corvanta'],
    html: ['href="mailto:ajutor@corvanta.test?subject=Review%20Corvanta"'],
  },
  {
    name: 'the confirmation of an address',
    // The line break right after "automat." tells this footer from the default one, which goes on
    // in the same line with the request not to answer.
    mail: () => confirmationMail('https://cont.test/x?a=1&b=2', '<b>Ana</b>'),
    subject: 'Confirmă adresa de email — Corvanta',
    shows: ['Bună <b>Ana</b>,', 'https://cont.test/x?a=1&b=2', 'Acest email a fost generat automat.\n'],
    html: ['href="https://cont.test/x?a=1&amp;b=2"'],
  },
])('$name', ({ mail, subject, shows, html = [], hides = [] }) => {
  const written = mail();
  const text = textOf(written);
  expect(written.subject).toBe(subject);
  for (const part of shows) expect(text).toContain(part);
  for (const part of html) expect(written.html).toContain(part);
  for (const part of hides) expect(text).not.toContain(part);
});

test('without an address of its own, the mails to people outside link to the web service', () => {
  // Empty strings are falsy, so `||` moves on to the next address: `publicPage` and the logo end
  // at `webServiceUrl`, `appPage` at localhost.
  settings.appUrl = '';
  settings.webServiceUrl = 'https://serviciu.test';
  settings.publicBaseUrl = '';
  expect(courtCaseUpdate({}, []).html).toContain('href="https://serviciu.test/app/onrc"');
  expect(followupDay10('', stop).html).toContain('href="https://serviciu.test/app"');
  expect(ticketReply('x').html).toContain('href="http://localhost:3000/app/suport"');
  expect(ticketReply('x').html).toContain('src="https://serviciu.test/logo-email.png"');
});

test('an answer to a support or onboarding mail reaches the right person', async () => {
  const server = await startSmtpServer();
  // Host and port are known only once the server has started, so this must come after it and
  // before the first send.
  Object.assign(settings.smtp, {
    host: server.host,
    port: server.port,
    user: server.user,
    pass: server.password,
  });
  // With no user name the address takes its place, which is why it appears twice below. The text
  // has a Windows line end, and \r\n must give one `<br>`, not two.
  await sendNewTicketNotification('ana@firma.test', null, 'Nu merge', 'Rândul 1\r\nRândul <2>');
  await sendTicketReplyDirect('ana@firma.test', 'Nu merge', 'Unu\nDoi\nTrei');
  await sendFollowupDay3('ana@firma.test', 'Ana', stop);
  await server.close();

  // Sends were awaited one after another, so the order is fixed. A new ticket goes to support and
  // is answered to the customer; the other two go the opposite way.
  expect(server.mails.map((mail) => [mail.recipients, mail.replyTo?.text])).toEqual([
    [['ajutor@corvanta.test'], 'ana@firma.test'],
    [['ana@firma.test'], 'ajutor@corvanta.test'],
    [['ana@firma.test'], 'ajutor@corvanta.test'],
  ]);
  const [ticket, reply] = server.mails;
  expect(ticket?.html).toContain('<strong>ana@firma.test</strong> (ana@firma.test)');
  expect(ticket?.html).toContain('Rândul 1<br>Rândul &lt;2&gt;');
  expect(reply?.html).toContain('Unu<br>Doi<br>Trei');
  // These mails have a Reply-To, so the default footer, which asks readers not to answer, would
  // contradict it.
  for (const mail of server.mails) expect(mail.html).not.toContain('Nu răspundeți');
});
