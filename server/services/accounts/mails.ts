/*
 * Builds the confirmation mail and the password reset mail as subject and HTML. Sending is left to
 * authService.ts, which passes in a complete link with its token already inside. Both share one
 * greeting and one footer.
 */
import { escHtml } from '../../utils/html.ts';
import { button, wrapTemplate, type Mail } from '../../base/mail/frame.ts';

/** Asks a new user to confirm the address; the link also stands as text, for clients that break the button. */
export function confirmationMail(link: string, name?: string | null): Mail {
  const address = escHtml(link);
  return {
    subject: 'Confirmă adresa de email — Corvanta',
    html: wrapTemplate(
      `<h2>Confirmă adresa de email</h2>
      <p>${greeting(name)}</p>
      <p>Mulțumim pentru înregistrare! Te rugăm să confirmi adresa de email apăsând butonul de mai jos:</p>
      <p class="action" style="text-align:center">${button('✅ Confirmă emailul', link)}</p>
      <p class="note">Dacă butonul nu funcționează, copiază acest link în browser:<br><a href="${address}">${address}</a></p>
      <p class="note">Dacă nu ai creat un cont pe Corvanta, ignoră acest email.</p>`,
      { footer },
    ),
  };
}

/** Carries the link to the page where a new password is chosen. */
export function resetMail(link: string, name?: string | null): Mail {
  // The hour named in the text is the 3600_000 ms that mailResetLink adds for the expiry; change
  // both together.
  return {
    subject: 'Resetare parolă — Corvanta',
    html: wrapTemplate(
      `<h2>Resetare parolă</h2>
      <p>${greeting(name)}</p>
      <p>Am primit o cerere de resetare a parolei pentru contul tău. Apasă butonul de mai jos pentru a seta o parolă nouă:</p>
      <p class="action" style="text-align:center">${button('🔑 Resetează parola', link)}</p>
      <p class="note">Link-ul expiră în 1 oră.</p>
      <p class="note">Dacă nu ai solicitat resetarea parolei, ignoră acest email.</p>`,
      { footer },
    ),
  };
}

/**
 * Declared below its users, which works because they read it only when called, after the module
 * has loaded.
 */
const footer = 'Acest email a fost generat automat.';

/**
 * The name is whatever was typed at registration, so it is escaped. Null or empty gives "Bună,"
 * without a name.
 */
function greeting(name: string | null | undefined): string {
  return name ? `Bună ${escHtml(name)},` : 'Bună,';
}
