/*
 * Checks what users and administrators send about support tickets and passes it to the ticket
 * service. The user's routes hand over the signed-in id along with the ticket's, so the service
 * can tell whose ticket it is; the administrator's routes name the ticket alone. Messages go
 * through one length check and fixed choices through one lookup, so both sides refuse in the same
 * way. For messages on an existing ticket the check is passed on as a function and runs when the
 * service calls it.
 */
import {
  ticketPriorities,
  ticketStatuses,
  type AdminTicketRoutes,
  type TicketRoutes,
} from '../../../contract/tickets.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { logAction } from '../../services/accounts/auditService.ts';
import {
  allTickets,
  answerTicket,
  anyConversation,
  conversationOf,
  openTicket,
  refuseFlood,
  ticketsOf,
  writeMessage,
} from '../../services/support/tickets.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fieldsOf, idOf, limitedText, oneOf } from '../frame/fields.ts';
import { done, routesOf, type RequestTo } from '../frame/routes.ts';

/** What a user asks of those who run the service. */
export const ticketsRoutes = routesOf<TicketRoutes>({
  'GET /tickets': (request) => ticketsOf(signedInUser(request).id),
  'POST /tickets': ask,
  'GET /tickets/:id': (request) => conversationOf(signedInUser(request).id, idOf(request.params.id)),
  'POST /tickets/:id/messages': write,
});

/** Where they answer. */
export const adminTicketsRoutes = routesOf<AdminTicketRoutes>({
  'GET /admin/tickets': () => allTickets(),
  'GET /admin/tickets/:id': (request) => anyConversation(idOf(request.params.id)),
  'POST /admin/tickets/:id/reply': answer,
});

async function ask(request: RequestTo<'POST /tickets'>) {
  const { id: userId, email } = signedInUser(request);
  const fields = fieldsOf(request);
  // Two limits apply: more than 10,000 letters is refused, anything shorter is cut to the column.
  // A subject of 317 letters is stored as its first 255.
  const subject = limitedText(fields.subject, 'Subiect', messageLimit).slice(0, subjectLimit);
  const message = messageOf(fields);
  if (subject === '' || message === '') throw new Refusal(400, 'Subiectul și mesajul sunt obligatorii');
  // 'normal' stands in for a missing priority only, since an unknown one has already been refused
  // by then.
  const priority = listed(fields.priority, ticketPriorities, 'Prioritate necunoscută') ?? 'normal';
  // Comes after the checks and before the first write, so a flood leaves no ticket behind.
  await refuseFlood(userId);

  const user = await getDatabase().get<{ name: string | null }>('SELECT name FROM users WHERE id = ?', [
    userId,
  ]);
  const sender = { email, name: user?.name ?? null };
  const id = await openTicket({ userId, sender, subject, message, priority });
  // Not awaited, so the answer does not wait for the log entry.
  void logAction(userId, 'create_ticket', 'ticket', id, subject, request.ip);
  return { ...done, id };
}

async function write(request: RequestTo<'POST /tickets/:id/messages'>) {
  // Passed as a function so that the service can look at the ticket before the text is judged.
  const message = () => requiredMessage(fieldsOf(request));
  await writeMessage(signedInUser(request).id, idOf(request.params.id), message);
  return done;
}

async function answer(request: RequestTo<'POST /admin/tickets/:id/reply'>) {
  const fields = fieldsOf(request);
  // Text and status are likewise checked when the service asks for them. The status is null when
  // the administrator leaves it out.
  await answerTicket(idOf(request.params.id), () => ({
    adminId: signedInUser(request).id,
    message: requiredMessage(fields),
    status: listed(fields.status, ticketStatuses, 'Status necunoscut'),
  }));
  return done;
}

/** As many letters as the column of the subject takes. */
export const subjectLimit = 255;
/**
 * Also bounds the raw subject. The handlers above read it when a request comes, long after the
 * module has loaded.
 */
const messageLimit = 10_000;

/** Refused when it is too long: what was cut off would never be read. */
export function messageOf({ message }: Record<string, unknown>): string {
  return limitedText(message, 'Mesaj', messageLimit);
}

function requiredMessage(fields: Record<string, unknown>): string {
  const message = messageOf(fields);
  // Opening a ticket checks for an empty message itself, because its refusal names the subject as
  // well.
  if (message === '') throw new Refusal(400, 'Mesajul este obligatoriu');
  return message;
}

/** Null when nothing is given. */
function listed<Choice extends string>(value: unknown, choices: readonly Choice[], refusal: string) {
  // Null means both 'nothing given' and 'not among the choices'. The condition below separates
  // them: undefined, null and '' pass as null, while a priority such as 'urgent' is refused.
  const choice = oneOf(value, choices);
  if (choice === null && value !== undefined && value !== null && value !== '') {
    throw new Refusal(400, refusal);
  }
  return choice;
}
