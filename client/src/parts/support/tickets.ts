import type { TicketPriority, TicketStatus } from '../../../../contract/tickets.ts';

const statuses: Record<TicketStatus, string> = {
  open: 'Deschis',
  in_progress: 'În lucru',
  closed: 'Închis',
};

const priorities: Record<TicketPriority, string> = { low: 'Scăzută', normal: 'Normală', high: 'Ridicată' };

/** For choosing among them. */
export const statusOptions = optionsOf(statuses);
export const priorityOptions = optionsOf(priorities);

/** Rows written before these lists held may have other words: they are shown as they are. */
export const toldStatus = (status: TicketStatus): string => statuses[status] ?? status;
export const toldPriority = (priority: TicketPriority): string => priorities[priority] ?? priority;

function optionsOf<Value extends string>(labels: Record<Value, string>) {
  return (Object.entries(labels) as [Value, string][]).map(([value, label]) => ({ value, label }));
}
