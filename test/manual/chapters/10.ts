/*
 * Pairs sections 10.1 to 10.5 with the pages that show them: a path to open, steps to take there
 * and, for two scenes, a picture to frame. A step is either a label to press or a function that
 * gets the walk and does what a label cannot, such as filling in fields, answering a request
 * itself or writing to the server's database. Steps lean on those before them, so their order in
 * `press` counts.
 */
import { TOTP } from 'otpauth';
import QRCode from 'qrcode';
import type { TicketStatus } from '../../../contract/tickets.ts';
import { getDatabase } from '../../../server/config/database.ts';
import { hashPassword } from '../../../server/services/accounts/passwords.ts';
import { answerTicket } from '../../../server/services/support/tickets.ts';
import { createUser } from '../../fixtures/importFixture.ts';
import type { Scene, Walk } from '../scene.ts';

/** Its square says only a sentence: a reader who aims the telephone at the page must not pair with it. */
const examplePairing = async ({ page }: Walk) => {
  // The square encodes plain text and not an `otpauth:` address, which is what an authenticator
  // would need to pair.
  const qr = await QRCode.toDataURL(
    'Acesta este un exemplu din manual. Scanați codul de pe ecranul dumneavoastră.',
  );
  const reply = { secret: 'EXEMPLUDINMANUAL', qr };
  // The route must stand before 'Configurează 2FA' is pressed, so this step comes first in its
  // scene. The scene that really pairs leaves it out, because its code must fit a secret the
  // server knows.
  await page.route('**/api/auth/2fa/setup', (route) => route.fulfill({ json: reply }));
};

const password = 'parola din manual';

const typePassword = async ({ page }: Walk) => {
  // Without a WHERE the hash goes to all users, so the step need not know whose account the walk
  // uses. The form then accepts the password typed below.
  await getDatabase().run('UPDATE users SET password_hash = ?', [await hashPassword(password, 4)]);
  await page.getByLabel('Parola curentă (pentru activare)').fill(password);
};

const pair = async ({ page }: Walk) => {
  // Read from the page, so this can run only after 'Configurează 2FA' has brought the secret up.
  // The code made from it depends on the current time as well.
  const secret = await page.getByText('Sau introdu manual:').locator('code').innerText();
  await page.getByLabel('Introdu codul din 6 cifre').fill(new TOTP({ secret }).generate());
};

const ask = async ({ page }: Walk) => {
  await page.getByLabel('Subiect').fill('Eroarea corectată apare în continuare');
  await page
    .getByLabel('Mesaj')
    .fill(
      'Tâmplăria Făget SRL, martie 2025. Am șters a doua notă a facturii GA 2214 și am apăsat „Re-verificare”, ' +
        'dar „Factura cumpărare GA 2214 - 2 apariții” este încă în listă.',
    );
};

const narrower = ({ page }: Walk) => page.setViewportSize({ width: 1140, height: 760 });

const answer =
  (status: TicketStatus) =>
  async ({ page }: Walk) => {
    // The ticket's number stands in the page's address as `tichet`, so the ticket must have been
    // sent and be open. Without that parameter `Number(null)` would give 0.
    const id = Number(new URL(page.url()).searchParams.get('tichet'));
    const adminId = await createUser(getDatabase());
    await answerTicket(id, () => ({
      adminId,
      message:
        '„Re-verificare” lucrează cu fișierul încărcat deja. Exportați din nou fișierul SAF-T și încărcați-l: ' +
        'importul nou îl înlocuiește pe cel vechi.',
      status,
    }));
    // The answer was written past the page, straight through the service, so the page is loaded
    // again to show it.
    await page.reload();
  };

export const scenes: Scene[] = [
  { sections: ['10.1', '10.2', '10.4', '10.5'], at: '/app/' },
  { sections: ['10.1'], at: '/app/contul-meu', press: ['Editează'] },
  { sections: ['10.1'], at: '/app/import/:sample/verificari' },
  {
    sections: ['10.2'],
    by: 'newcomer',
    at: '/app/contul-meu',
    press: [examplePairing, typePassword, 'Configurează 2FA'],
    picture: '10-2fa',
    frame: ['text=Scanează codul QR', 'text=Notează acest cod', 'role=button[name="Activează 2FA"]'],
    marks: ['role=img[name="QR Code"]', 'p:has(.secret)', 'role=textbox[name="Introdu codul din 6 cifre"]'],
  },
  {
    sections: ['10.2'],
    by: 'newcomer',
    at: '/app/contul-meu',
    press: [typePassword, 'Configurează 2FA', pair, 'Activează 2FA'],
  },
  {
    sections: ['10.3', '10.4'],
    by: 'newcomer',
    at: '/app/suport',
    press: ['+ Tichet nou', ask, 'Trimite tichetul', answer('closed'), 'notificare necitită'],
  },
  {
    sections: ['10.4'],
    by: 'newcomer',
    at: '/app/suport',
    press: ['+ Tichet nou', ask, 'Trimite tichetul', answer('in_progress'), narrower],
    picture: '10-suport',
    frame: ['.card:has(.conversation)'],
  },
  { sections: ['10.5'], by: 'newcomer', at: '/app/contul-meu', press: ['Șterge-mi contul'] },
];
