/*
 * Keeps support tickets and their messages, and tells each side by mail or notification when the
 * other has written. Access is decided on loading: ownTicket looks for id and owner together,
 * anyTicket for the id alone, and both refuse with 404 when no row comes back. Writes then pass
 * through addMessage and touch inside a transaction that the calling function opens, so a message
 * and the ticket's new state are stored together or not at all. Mails stay outside the
 * transactions.
 */
import type {
  SupportTicket,
  TicketConversation,
  TicketMessage,
  TicketPriority,
  TicketSender,
  TicketStatus,
} from '../../../contract/tickets.ts';
import { runInBackground } from '../../base/work/background.ts';
import { getDatabase, type Statements } from '../../config/database.ts';
import { databaseTime } from '../../utils/clock.ts';
import { Refusal } from '../../utils/refusal.ts';
import { sendNewTicketNotification, sendTicketReplyDirect, sendTicketReplyEmail } from './mails.ts';

/** The latest change first. */
export function ticketsOf(userId: number) {
  return getDatabase().all<SupportTicket>(
    'SELECT * FROM support_tickets WHERE user_id = ? ORDER BY updated_at DESC, id DESC',
    [userId],
  );
}

export function allTickets() {
  return getDatabase().all<SupportTicket & TicketSender>(
    `SELECT ${withSender} ORDER BY ticket.updated_at DESC, ticket.id DESC`,
  );
}

/** With its first message; the support mailbox hears of it. */
export async function openTicket({ sender, userId, subject, message, ...more }: NewTicket): Promise<number> {
  const { priority = 'normal', source = 'web' } = more;
  // Just desktop tickets keep name and address in their own row. A web ticket stores null in both,
  // and withSender takes them from the account instead.
  const contact = source === 'desktop' ? sender : { name: null, email: null };
  // The message needs the id that the first insert gives. Sharing one transaction means that a
  // failing message takes the ticket with it, so no ticket is left without its first message.
  const id = await getDatabase().runTransaction(async (transaction) => {
    const { lastInsertRowid } = await transaction.run(
      `INSERT INTO support_tickets (user_id, subject, priority, source, contact_name, contact_email)
       VALUES (?, ?, ?, ?, ?, ?)`,
      [userId, subject, priority, source, contact.name, contact.email],
    );
    await addMessage(transaction, { ticketId: lastInsertRowid, userId, message });
    return lastInsertRowid;
  });
  // Started after the commit and not awaited: the id comes back without waiting for the mail, and
  // says nothing about whether it went out.
  void sendNewTicketNotification(sender.email, sender.name, subject, message);
  return id;
}

export interface NewTicket {
  /** Null when the sender has no account here. */
  userId: number | null;
  sender: { name: string | null; email: string };
  subject: string;
  message: string;
  priority?: TicketPriority;
  source?: SupportTicket['source'];
}

/** One account must not fill the mailbox, nor use up the mail server that registrations need. */
export async function refuseFlood(userId: number): Promise<void> {
  // Counts a sliding hour (3,600,000 ms) of web tickets; desktop ones are left out. With 19 found
  // the next may still be opened, with 20 it is refused. openTicket does not call this itself, so
  // it has to run before it.
  const sent = await getDatabase().get<{ tickets: number }>(
    "SELECT COUNT(*) AS tickets FROM support_tickets WHERE user_id = ? AND source = 'web' AND created_at > ?",
    [userId, databaseTime(new Date(Date.now() - 3_600_000))],
  );
  if (sent && sent.tickets >= 20) {
    throw new Refusal(429, 'Prea multe tichete trimise. Încercați din nou peste o oră.');
  }
}

/** The ticket of this user with what was written, or refused. */
export async function conversationOf(userId: number, ticketId: number | null): Promise<TicketConversation> {
  const ticket = await ownTicket(userId, ticketId);
  return { ...ticket, messages: await messagesOf(ticket) };
}

export async function anyConversation(ticketId: number | null): Promise<TicketConversation & TicketSender> {
  const ticket = await anyTicket(ticketId);
  return { ...ticket, messages: await messagesOf(ticket) };
}

/**
 * The text is handed over as a function and read after the ticket was found and is open. A missing
 * or closed ticket is therefore reported before anything that is wrong with the message.
 */
export async function writeMessage(userId: number, ticketId: number | null, readMessage: () => string) {
  const ticket = await ownTicket(userId, ticketId);
  if (ticket.status === 'closed') throw new Refusal(400, 'Tichetul este închis');
  const message = readMessage();
  await getDatabase().runTransaction(async (transaction) => {
    await addMessage(transaction, { ticketId: ticket.id, userId, message });
    // The status is written back as it was read; what changes is updated_at, by which the ticket
    // lists are sorted.
    await touch(transaction, ticket.id, ticket.status);
  });
}

/** An administrator's answer. Whoever wrote from the desktop reads it in a mail alone, so that goes first. */
export async function answerTicket(
  ticketId: number | null,
  readAnswer: () => { adminId: number; message: string; status: TicketStatus | null },
): Promise<void> {
  const ticket = await anyTicket(ticketId);
  // Read after the ticket was found, so an unknown ticket gives 404 even when the answer itself
  // would be refused.
  const { adminId, message, status } = readAnswer();
  const { id, subject, user_id, email } = ticket;
  const byMail = ticket.source === 'desktop' ? ticket.contact_email : null;
  // Nothing is stored yet when this mail fails, so the administrator can send the answer again
  // without leaving it twice in the conversation.
  if (byMail && !(await sendTicketReplyDirect(byMail, subject, message))) {
    throw new Refusal(
      502,
      `Răspunsul nu a fost salvat: emailul către ${byMail} nu a putut fi trimis. Încercați din nou.`,
    );
  }
  await getDatabase().runTransaction(async (transaction) => {
    await addMessage(transaction, { ticketId: id, userId: adminId, message, is_admin: 1 });
    // A null status means that the administrator chose none, and the ticket keeps the one it had.
    await touch(transaction, id, status ?? ticket.status);
  });
  // Without an account there is nobody to show a notification to.
  if (user_id === null) return;
  runInBackground('Tickets', async () => notifyOwner(user_id, subject));
  // A desktop ticket may belong to an account too. Its answer has already gone out above, and the
  // test of byMail prevents a second mail.
  if (!byMail && email) void sendTicketReplyEmail(email, subject, id);
}

async function notifyOwner(userId: number, subject: string): Promise<void> {
  await getDatabase().run(
    `INSERT INTO notifications (user_id, type, title, message, link)
     VALUES (?, 'ticket_reply', 'Răspuns la tichet', ?, '/suport')`,
    [userId, `Ai primit un răspuns la "${subject}"`],
  );
}

/**
 * Somebody else's ticket gives the same 404 as one that does not exist. A null id is refused as
 * well, because in SQL "id = NULL" holds for no row.
 */
async function ownTicket(userId: number, ticketId: number | null): Promise<SupportTicket> {
  return found(
    await getDatabase().get<SupportTicket>('SELECT * FROM support_tickets WHERE id = ? AND user_id = ?', [
      ticketId,
      userId,
    ]),
  );
}

/**
 * The owner is not part of the condition, so whether the caller may see everybody's tickets must
 * be settled before this is called.
 */
async function anyTicket(ticketId: number | null): Promise<SupportTicket & TicketSender> {
  return found(
    await getDatabase().get<SupportTicket & TicketSender>(`SELECT ${withSender} WHERE ticket.id = ?`, [
      ticketId,
    ]),
  );
}

/**
 * Starts within the column list and ends after the join: callers put SELECT before it and WHERE or
 * ORDER BY after it, using the alias "ticket". The left join keeps tickets whose user_id is null;
 * for those COALESCE falls back to the contact stored with the ticket.
 */
const withSender = `ticket.*, COALESCE(owner.email, ticket.contact_email) AS email,
  COALESCE(owner.name, ticket.contact_name) AS name
  FROM support_tickets ticket LEFT JOIN users owner ON owner.id = ticket.user_id`;

function found<Ticket>(ticket: Ticket | null): Ticket {
  if (!ticket) throw new Refusal(404, 'Tichet negăsit');
  return ticket;
}

/** What was written without an account bears the name and address that came with the ticket. */
function messagesOf({ id, contact_name, contact_email }: SupportTicket) {
  // The values follow the order of the question marks: both contact fields stand in the column
  // list, before the id in WHERE. Messages of the same second are put in order by their id.
  return getDatabase().all<TicketMessage>(
    `SELECT written.id, written.message, written.is_admin, written.created_at, author.role,
       COALESCE(author.name, ?) AS name, COALESCE(author.email, ?) AS email
     FROM ticket_messages written LEFT JOIN users author ON author.id = written.user_id
     WHERE written.ticket_id = ? ORDER BY written.created_at, written.id`,
    [contact_name, contact_email, id],
  );
}

interface NewMessage {
  ticketId: number;
  userId: number | null;
  message: string;
  is_admin?: 1;
}

/**
 * Takes the caller's transaction instead of opening its own, so that the message shares the fate
 * of the other writes. Without is_admin it is stored as 0, a user's message.
 */
async function addMessage(transaction: Statements, { ticketId, userId, message, is_admin }: NewMessage) {
  await transaction.run(
    'INSERT INTO ticket_messages (ticket_id, user_id, message, is_admin) VALUES (?, ?, ?, ?)',
    [ticketId, userId, message, is_admin ?? 0],
  );
}

async function touch(transaction: Statements, ticketId: number, status: TicketStatus): Promise<void> {
  await transaction.run('UPDATE support_tickets SET status = ?, updated_at = NOW() WHERE id = ?', [
    status,
    ticketId,
  ]);
}
