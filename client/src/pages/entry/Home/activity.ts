/*
 * Puts a journal entry into words for the home page: a label, an icon, a colour status and its
 * age. toldActivity looks the action up by its exact code, while the status comes from how the
 * code begins, so a new action can be coloured before it has a label.
 */
import type { ActivityEntry } from '../../../../../contract/activity.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';
import { formatDateRo, readDateTime } from '../../../ui/index.ts';

const actions: Partial<Record<string, { label: string; icon: string }>> = {
  export_excel: { label: 'Export Excel', icon: '📥' },
  export_audit_pdf: { label: 'Raport Audit', icon: '📄' },
  add_firma: { label: 'Firmă adăugată', icon: '➕' },
  delete_firma: { label: 'Firmă ștearsă', icon: '🗑️' },
  upload_saft: { label: 'Upload SAF-T', icon: '📤' },
  upload_d394: { label: 'Upload D394', icon: '📤' },
  delete_import: { label: 'Import șters', icon: '🗑️' },
  export_zip: { label: 'Export ZIP', icon: '📦' },
  save_report: { label: 'Raport salvat', icon: '💾' },
  create_ticket: { label: 'Ticket creat', icon: '🎫' },
  admin_update_user: { label: 'Utilizator actualizat', icon: '👤' },
};

/**
 * The first pattern that matches wins. Codes with another beginning, such as create_ticket, get no
 * status.
 */
const colours: [RegExp, ResultStatus][] = [
  [/^delete/, 'eroare'],
  [/^export/, 'info'],
  [/^(add|upload|save)/, 'ok'],
];

/** How an entry of the journal is told: an action without words of its own keeps its code. */
export function toldActivity({ action, created_at }: ActivityEntry, now = Date.now()) {
  const { label, icon } = actions[action] ?? { label: action, icon: '📝' };
  const status = colours.find(([start]) => start.test(action))?.[1];
  return { label, icon, status, age: activityAge(created_at, now) };
}

/** "Acum", "Acum 5 min", "Acum 3h", "Acum 2 zile", and after a week the date. */
function activityAge(createdAt: string, now: number): string {
  const moment = readDateTime(createdAt);
  // A time that cannot be read leaves the age empty, and the entry is still shown.
  if (!moment) return '';
  const minutes = Math.floor((now - moment.getTime()) / 60_000);
  // Each unit is rounded down from the smaller one: 90 minutes are 1 hour.
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  // This also catches a moment slightly ahead of now, whose minutes are negative.
  if (minutes < 1) return 'Acum';
  if (minutes < 60) return `Acum ${minutes} min`;
  if (hours < 24) return `Acum ${hours}h`;
  return days < 7 ? `Acum ${days} zile` : formatDateRo(createdAt, { day: '2-digit', month: 'short' });
}
