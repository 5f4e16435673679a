/*
 * Builds the three mails that follow a sign-up and passes each to sendMail. A sender pairs with
 * the builder of the same day, and the builders share followup, which sets the greeting, closing,
 * reply address and stop link around their text. Who is due, and whether a mail already went out,
 * is decided in sendFollowups, which calls the senders through its table. Nothing is stored here.
 */
import { settings } from '../../config/settings.ts';
import { escHtml } from '../../utils/html.ts';
import { sendMail } from '../../base/mail/emailService.ts';
import { button, greet, publicPage, wrapTemplate, type Mail } from '../../base/mail/frame.ts';

/**
 * The result must be returned: sendFollowups takes a falsy one as a failure and leaves the sent
 * column empty, so a later run tries again while the account is 3 to 7 days old.
 */
export function sendFollowupDay3(email: string, userName: string, stopAddress: string) {
  return sendMail(email, followupDay3(userName, stopAddress));
}

export function sendFollowupDay10(email: string, userName: string, stopAddress: string) {
  return sendMail(email, followupDay10(userName, stopAddress));
}

export function sendFollowupDay30Review(email: string, userName: string, stopAddress: string) {
  return sendMail(email, followupDay30Review(userName, stopAddress));
}

/**
 * The mails after sign-up ask for an answer, so an answer reaches the support mailbox; who wants no more of them stops
 * them at this address.
 */
function followup(
  stopAddress: string,
  subject: string,
  userName: string,
  body: string,
  closing: string,
): Mail {
  // Body and closing go into the HTML as they are, so a builder must escape any value it puts
  // there. The stop address is passed on twice: as a field of the mail and, escaped, as the link
  // in the footer. The footer also names days 3, 10 and 30, which must stay in step with the table
  // in followups.ts.
  return {
    subject,
    replyTo: settings.supportEmail,
    stopAddress,
    html: wrapTemplate(
      `<h2>${greet(userName)}</h2>
      ${body}
      <p>${closing}<br><strong>Echipa Corvanta</strong></p>`,
      {
        footer: `Poți răspunde oricând la acest email — ajunge direct la noi (${escHtml(settings.supportEmail)}).<br>
          Îți scriem așa doar la 3, 10 și 30 de zile de la înregistrare. <a href="${escHtml(stopAddress)}" style="color:#6b7280">Oprește aceste emailuri</a>`,
      },
    ),
  };
}

/**
 * Its links are relative paths that link completes. The name goes to followup alone, so the body
 * holds fixed text only.
 */
export function followupDay3(userName: string, stopAddress: string): Mail {
  return followup(
    stopAddress,
    'Cum te descurci cu Corvanta? Pot să te ajut cu ceva?',
    userName,
    `<p>Au trecut câteva zile de când ți-ai făcut cont și vrem să știm cum merge, fie că lucrezi în browser, fie în aplicația de pe calculator.</p>
      <p>Dacă te-ai lovit de ceva — un fișier SAF-T care nu se încarcă, o eroare care nu e clară, o funcție pe care nu o găsești — răspunde la acest email. Îți răspundem personal.</p>
      <p>Ca să prinzi repede firul:</p>
      <ul>
        <li>${link('Pornește turul ghidat al aplicației', '/app?tour=1')} — câțiva pași prin paginile principale (în browser)</li>
        <li>${link('Manual de utilizare (PDF)', '/api/public/manual/pdf')} — toate funcțiile, explicate pe rând</li>
        <li>${link('Suport', '/app/suport')} — ne scrii direct din aplicație</li>
      </ul>
      <p>Mulțumim că ai ales să încerci Corvanta.</p>`,
    'Cu prietenie,',
  );
}

export function followupDay10(userName: string, stopAddress: string): Mail {
  // Asks for a written answer, which replyTo brings to the support mailbox; the button merely
  // opens the application.
  return followup(
    stopAddress,
    'Ce părere ai despre Corvanta? Feedback-ul tău contează',
    userName,
    `<p>Lucrezi cu Corvanta de aproape zece zile. Ne-ar ajuta mult să aflăm trei lucruri:</p>
      <ul>
        <li><strong>Cum ți se pare aplicația?</strong> Ce merge bine și ce te încurcă.</li>
        <li><strong>Ce ar trebui îmbunătățit?</strong> O pagină, un mesaj, un pas care durează prea mult.</li>
        <li><strong>Ce ți-ai dori să adăugăm?</strong> Verificarea sau raportul care ți-ar scurta munca.</li>
      </ul>
      <p>Răspunde la acest email, oricât de pe scurt. Și un singur rând ne e de folos.</p>
      <p>Îți mulțumim pentru timpul tău.</p>
      <p class="action">${button('Deschide Corvanta →', publicPage('/app'))}</p>`,
    'Cu respect,',
  );
}

export function followupDay30Review(userName: string, stopAddress: string): Mail {
  // The button opens a new message to the support mailbox instead of a page. The subject is
  // encoded because a space may not stand in a mailto address: "Review Corvanta" becomes
  // "Review%20Corvanta".
  return followup(
    stopAddress,
    'Ne-ai ajuta cu un review pentru Corvanta?',
    userName,
    `<p>Îți mulțumim pentru luna petrecută cu Corvanta. Ai vrea să povestești în câteva rânduri cum ți-a fost?</p>
      <p>Dacă nu știi de unde să începi:</p>
      <ul>
        <li>Ce problemă aveai înainte și cum o rezolvi acum?</li>
        <li>Care este funcția ta preferată?</li>
        <li>Cui i-ai recomanda Corvanta?</li>
      </ul>
      <p>Poți trimite review-ul ca răspuns la acest email sau îl poți publica pe un site de recenzii. Dacă ne scrii nouă, te rugăm să ne spui și dacă îl putem publica pe site, cu numele tău sau al firmei.</p>
      <p class="action">${button('Trimite review-ul →', `mailto:${settings.supportEmail}?subject=${encodeURIComponent('Review Corvanta')}`)}</p>`,
    'Mulțumim mult!',
  );
}

/**
 * The address is escaped for the href, but the label is not, so pass fixed text only as the label.
 */
function link(label: string, path: string): string {
  return `<a href="${escHtml(publicPage(path))}">${label}</a>`;
}
