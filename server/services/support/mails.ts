/*
 * Builds the mails about support tickets and sends them. The sending functions pass the Mail from
 * a builder on to sendMail, so the wording can be had without sending anything. Which address a
 * direct answer reaches is decided by replyTo, and the footers tell the reader the same, so the
 * two must change together.
 */
import { settings } from '../../config/settings.ts';
import { escHtml } from '../../utils/html.ts';
import { sendMail } from '../../base/mail/emailService.ts';
import { appPage, button, lines, wrapTemplate, type Mail } from '../../base/mail/frame.ts';

export function sendTicketReplyEmail(email: string, ticketSubject: string, _ticketId: number) {
  return sendMail(email, ticketReply(ticketSubject));
}

export function sendTicketReplyDirect(email: string, ticketSubject: string, replyMessage: string) {
  return sendMail(email, ticketReplyDirect(ticketSubject, replyMessage));
}

/** Goes to the support mailbox; an answer goes to the user. */
export function sendNewTicketNotification(
  userEmail: string,
  userName: string | null,
  subject: string,
  message: string,
) {
  return sendMail(settings.supportEmail, newTicket(userEmail, userName, subject, message));
}

/**
 * Carries no text of the answer, just a link to the conversation in the app.
 */
export function ticketReply(ticketSubject: string): Mail {
  // The subject line is plain text and takes the title as it is; in the HTML the same title has to
  // be escaped, or a "<" in it would be read as markup.
  return {
    subject: `Răspuns la tichet: ${ticketSubject}`,
    html: wrapTemplate(`<h2>Răspuns la tichetul tău</h2>
      <p>Ai primit un răspuns nou la tichetul <strong>"${escHtml(ticketSubject)}"</strong>.</p>
      <p class="action">${button('Vezi conversația →', appPage('/app/suport'))}</p>`),
  };
}

/** For tickets sent from the desktop build, whose senders cannot see the conversation on the server. */
export function ticketReplyDirect(ticketSubject: string, replyMessage: string): Mail {
  // The footer invites the user to answer this mail, and replyTo is what brings that answer to the
  // support mailbox.
  return {
    subject: `Răspuns la tichet: ${ticketSubject}`,
    replyTo: settings.supportEmail,
    html: wrapTemplate(
      `<h2>Răspuns la tichetul tău</h2>
      <p>Ai primit un răspuns la tichetul <strong>"${escHtml(ticketSubject)}"</strong>, trimis din aplicația Corvanta:</p>
      <div class="message">${lines(replyMessage)}</div>`,
      { footer: 'Poți continua conversația răspunzând direct la acest email.' },
    ),
  };
}

export function newTicket(
  userEmail: string,
  userName: string | null | undefined,
  subject: string,
  message: string,
): Mail {
  // An empty name falls back to the address just as null does, because of || rather than ??.
  return {
    subject: `Tichet nou: ${subject}`,
    replyTo: userEmail,
    html: wrapTemplate(
      `<h2>🎫 Tichet nou de suport</h2>
      <p>Utilizatorul <strong>${escHtml(userName || userEmail)}</strong> (${escHtml(userEmail)}) a deschis un tichet:</p>
      <p><strong>Subiect:</strong> ${escHtml(subject)}</p>
      <div class="message">${lines(message)}</div>
      <p class="action">${button('Deschide tichetele →', appPage('/app/admin?tab=tickets'))}</p>`,
      { footer: `Răspunsul la acest email ajunge la ${escHtml(userEmail)}.` },
    ),
  };
}
