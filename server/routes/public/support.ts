/*
 * Turns public posts into support tickets and records page views. A ticket has its fields trimmed
 * and checked, is tied to an account when its email matches one, and is then opened; its id goes
 * back to the sender. A page view is handed to noteVisit and answered with an empty 204. Each
 * route has its own limiter, and only the ticket route runs inside failingAs.
 */
import type { Response } from 'express';
import type { PageViewRoutes, PublicTicketRoutes } from '../../../contract/tickets.ts';
import { safeEmail } from '../../base/mail/address.ts';
import { readJson } from '../../middleware/jsonBodies.ts';
import { findAccount } from '../../services/accounts/accounts.ts';
import { noteVisit } from '../../services/support/siteVisits.ts';
import { openTicket } from '../../services/support/tickets.ts';
import { Refusal } from '../../utils/refusal.ts';
import { messageOf, subjectLimit } from '../api/tickets.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, writtenText } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';
import { pageviewLimiter, ticketLimiter } from './limits.ts';

/** Questions from the desktop application, and who opens the public pages. */
export const supportRoutes = routesOf<PublicTicketRoutes & PageViewRoutes>({
  'POST /tickets': [ticketLimiter, failingAs('Public tickets', ask, 'Eroare la trimiterea tichetului')],
  'POST /pageview': [pageviewLimiter, readJson(4 * 1024), countView],
});

async function ask(request: RequestTo<'POST /tickets'>) {
  const fields = fieldsOf(request);
  const email = safeEmail(writtenText(fields.email))?.toLowerCase();
  // Trimming comes before the cut to 255 characters, so leading spaces use up none of them. A
  // blank name becomes null, not empty text.
  const name = writtenText(fields.name).trim().slice(0, 255) || null;
  const subject = writtenText(fields.subject).trim().slice(0, subjectLimit);
  const message = messageOf(fields).trim();
  if (!email) throw new Refusal(400, 'Adresa de email nu este validă');
  if (subject === '' || message === '') throw new Refusal(400, 'Subiectul și mesajul sunt obligatorii');

  // An account is optional here: without a match userId is null, and the ticket still carries the
  // email and name of its sender.
  const account = await findAccount(email);
  const sender = { email, name };
  const userId = account?.user.id ?? null;
  return { ...done, id: await openTicket({ userId, sender, subject, message, source: 'desktop' }) };
}

/** Visitors are told nothing, whatever happens. */
function countView(request: RequestTo<'POST /pageview'>) {
  const { path, referrer, utm } = fieldsOf(request);
  noteVisit({ path, referrer, utm, ua: request.get('User-Agent'), ip: request.ip });
  return (response: Response<''>) => response.status(204).end();
}
