/*
 * Carries support tickets for both sides, users under `/tickets` and staff under `/admin/tickets`.
 * `body` unwraps the responses, so callers get the reply without reading `data`; failures still
 * reject as they do elsewhere.
 */
import type {
  AdminTicketRoutes,
  TicketPriority,
  TicketRoutes,
  TicketStatus,
} from '../../../contract/tickets.ts';
import { body, requestsTo, type Id } from './requests.ts';

const { request } = requestsTo<TicketRoutes & AdminTicketRoutes>();

export interface NewTicket {
  subject: string;
  message: string;
  priority: TicketPriority;
}

/** Questions to support, and its answers; all resolve with the reply's body. */
export const support = {
  getTickets: () => body(request('GET /tickets')),
  getTicket: (id: Id) => body(request('GET /tickets/:id', { id })),
  openTicket: (ticket: NewTicket) => body(request('POST /tickets', { body: ticket })),
  writeToTicket: (id: Id, message: string) =>
    body(request('POST /tickets/:id/messages', { id, body: { message } })),
  getAdminTickets: () => body(request('GET /admin/tickets')),
  getAdminTicket: (id: Id) => body(request('GET /admin/tickets/:id', { id })),
  // The answer and the ticket's new status travel in one request, so neither can be sent without
  // the other.
  answerTicket: (id: Id, answer: { message: string; status: TicketStatus }) =>
    body(request('POST /admin/tickets/:id/reply', { id, body: answer })),
};
