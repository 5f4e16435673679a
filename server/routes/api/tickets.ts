import type { SupportTicket, TicketRoutes } from '../../../contract/tickets.ts';
import { getDatabase } from '../../config/database.ts';
import { signedInUser } from '../../middleware/auth.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

/** What a user has asked of those who run the service. */
export const ticketsRoutes = routesOf<TicketRoutes>({
  'GET /tickets': listTickets,
});

function listTickets(request: RequestTo<'GET /tickets'>) {
  return getDatabase().all<SupportTicket>(
    'SELECT * FROM support_tickets WHERE user_id = ? ORDER BY updated_at DESC, id DESC',
    [signedInUser(request).id],
  );
}
