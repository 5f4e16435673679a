import type { Done } from './replies.ts';

/** A question or complaint sent to those who run the service. */
export interface SupportTicket {
  id: number;
  /** Null when it came from the desktop application of somebody without an account. */
  user_id: number | null;
  subject: string;
  status: TicketStatus;
  priority: TicketPriority;
  created_at: string;
  /** Of the latest message or change of status. */
  updated_at: string;
  source: 'web' | 'desktop';
  contact_name: string | null;
  contact_email: string | null;
}

export const ticketStatuses = ['open', 'in_progress', 'closed'] as const;
export type TicketStatus = (typeof ticketStatuses)[number];

export const ticketPriorities = ['low', 'normal', 'high'] as const;
export type TicketPriority = (typeof ticketPriorities)[number];

export interface TicketMessage {
  id: number;
  message: string;
  /** 1 when support wrote it: the author's address or role says nothing about that. */
  is_admin: 0 | 1;
  created_at: string;
  /** The author's. */
  name: string | null;
  email: string | null;
  role: string | null;
}

export interface TicketConversation extends SupportTicket {
  /** The oldest first. */
  messages: TicketMessage[];
}

/** Who asks: the account, or what somebody without one has typed. */
export interface TicketSender {
  name: string | null;
  email: string | null;
}

/** Below /api: the user's own. */
export interface TicketRoutes {
  /** The latest change first. */
  'GET /tickets': SupportTicket[];
  'POST /tickets': Done & { id: number };
  'GET /tickets/:id': TicketConversation;
  'POST /tickets/:id/messages': Done;
}

/** Below /api, for administrators: everybody's. */
export interface AdminTicketRoutes {
  'GET /admin/tickets': (SupportTicket & TicketSender)[];
  'GET /admin/tickets/:id': TicketConversation & TicketSender;
  /** Whoever wrote from the desktop application gets the answer by mail, or it is refused. */
  'POST /admin/tickets/:id/reply': Done;
}

/** Below /api/public: from the desktop application, whose user may have no account here. */
export interface PublicTicketRoutes {
  'POST /tickets': Done & { id: number };
}

/** Below /api/public: tells that a public page was opened. */
export interface PageViewRoutes {
  'POST /pageview': '';
}
