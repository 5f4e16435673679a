/** A question or complaint sent to those who run the service. */
export interface SupportTicket {
  id: number;
  /** Null when it came from the desktop application of somebody without an account. */
  user_id: number | null;
  subject: string;
  status: 'open' | 'in_progress' | 'closed';
  priority: 'low' | 'normal' | 'high';
  created_at: string;
  /** Of the latest message or change of status. */
  updated_at: string;
  source: 'web' | 'desktop';
  contact_name: string | null;
  contact_email: string | null;
}

/** Below /api. */
export interface TicketRoutes {
  /** The user's own, the latest change first. */
  'GET /tickets': SupportTicket[];
}
