/*
 * Lets a reader stop the mails sent after sign-up, by a token in the link. GET only checks the
 * token and shows a form, and POST stops the mails for the user it names. Both answer the same 404
 * page when readStopLink gives null.
 */
import type { FollowupRoutes } from '../../../contract/account.ts';
import { cardPage, outcomePage } from '../../base/html/page.ts';
import { readStopLink, stopFollowups } from '../../services/accounts/followups.ts';
import { page } from '../frame/page.ts';
import { routesOf } from '../frame/routes.ts';

/** Opening the link stops nothing: mail scanners do that, too. Its button does, and the mail program's own. */
export const followupRoutes = routesOf<FollowupRoutes>({
  'GET /followups/stop': ({ query }) => (readStopLink(query.token) === null ? invalid() : page(question)),
  'POST /followups/stop': async ({ query }) => {
    const userId = readStopLink(query.token);
    if (userId === null) return invalid();
    await stopFollowups(userId);
    const message = 'Gata, nu îți mai trimitem mesajele de după înregistrare.';
    return page(outcomePage(title, { success: true, message, link: toApplication }));
  },
});

const title = 'Emailuri după înregistrare';
const toApplication = { label: 'Deschide Corvanta', address: '/app/' };

function invalid() {
  const message = 'Link-ul este invalid sau a expirat.';
  return page(outcomePage(title, { success: false, message, link: toApplication }), 404);
}

/**
 * Built while the module loads, so title has to be defined above it. The form has no action and
 * therefore posts to the page's own address, which keeps the token in the query.
 */
const question = cardPage(
  title,
  `    <h1>Oprești mesajele de după înregistrare?</h1>
    <p>Sunt cele de la 3, 10 și 30 de zile. Contul tău și alertele rămân cum sunt.</p>
    <form method="post"><button class="button">Oprește emailurile</button></form>`,
);
