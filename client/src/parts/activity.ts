import type { ActivityEntry } from '../../../contract/activity.ts';
import type { ResultStatus } from '../../../contract/results.ts';
import { countRo, formatDateRo, readDateTime } from '../ui/index.ts';

const actions: Record<string, { label: string; icon: string }> = {
  export_excel: { label: 'Export Excel', icon: '📥' },
  export_audit_pdf: { label: 'Raport Audit', icon: '📄' },
  add_firma: { label: 'Firmă adăugată', icon: '➕' },
  delete_firma: { label: 'Firmă ștearsă', icon: '🗑️' },
  upload_saft: { label: 'Upload SAF-T', icon: '📤' },
  upload_d394: { label: 'Upload D394', icon: '📤' },
  edit_firma: { label: 'Firmă modificată', icon: '✏️' },
  refresh_anaf_firma: { label: 'Firmă actualizată ANAF', icon: '🔄' },
  edit_email_client: { label: 'Email client salvat', icon: '📧' },
  delete_import: { label: 'Import șters', icon: '🗑️' },
  export_zip: { label: 'Export ZIP', icon: '📦' },
  save_report: { label: 'Raport salvat', icon: '💾' },
  email_report: { label: 'Raport trimis pe email', icon: '✉️' },
  issue_client_key: { label: 'Conector emis', icon: '🔌' },
  create_ticket: { label: 'Ticket creat', icon: '🎫' },
  admin_update_user: { label: 'Utilizator actualizat', icon: '👤' },
};

/** For choosing among them. */
export const activityActions = Object.entries(actions).map(([value, { label }]) => ({ value, label }));

const entities: Partial<Record<string, string>> = {
  import: 'Import SAF-T',
  d394_import: 'Import D394',
  firma: 'Firmă',
  saved_report: 'Raport',
  ticket: 'Ticket',
  user: 'Utilizator',
};

/** What an entry is about. */
export function toldEntity(type: string | null): string {
  return type ? (entities[type] ?? type) : '-';
}

/** What was taken along, by the name that the journal keeps. */
const exports: Record<string, string> = {
  balanta: 'Balanța',
  jurnal: 'Jurnalul',
  facturi_purchase: 'Facturile de achiziție',
  facturi_sales: 'Facturile de vânzare',
  verificari: 'Verificările',
  taxe: 'Taxele',
  operatiuni: 'Operațiunile declarației',
  'Bulk export ZIP': 'Toate documentele',
};

/** Of which firm and month, and what. */
export function toldDetails({ action, details }: Pick<ActivityEntry, 'action' | 'details'>): string | null {
  if (!details || !action.startsWith('export_')) return details;
  const [what = '', ...about] = details.split(' — ');
  return [exports[what] ?? what, ...about].join(' — ');
}

const colours: [RegExp, ResultStatus][] = [
  [/^delete/, 'eroare'],
  [/^export/, 'info'],
  [/^(add|upload|save)/, 'ok'],
];

/** How an entry of the journal is told: an action without words of its own keeps its code. */
export function toldActivity(
  { action, created_at }: Pick<ActivityEntry, 'action' | 'created_at'>,
  now = Date.now(),
) {
  const { label, icon } = actions[action.replace(/_multi$/, '')] ?? { label: action, icon: '📝' };
  const status = colours.find(([start]) => start.test(action))?.[1];
  return { label, icon, status, age: activityAge(created_at, now) };
}

/** "Acum", "Acum 5 min", "Acum 3h", "Acum 2 zile", and after a week the date. */
function activityAge(createdAt: string, now: number): string {
  const moment = readDateTime(createdAt);
  if (!moment) return '';
  const minutes = Math.floor((now - moment.getTime()) / 60_000);
  const hours = Math.floor(minutes / 60);
  const days = Math.floor(hours / 24);
  if (minutes < 1) return 'Acum';
  if (minutes < 60) return `Acum ${minutes} min`;
  if (hours < 24) return `Acum ${hours}h`;
  return days < 7
    ? `Acum ${countRo(days, 'zi', 'zile')}`
    : formatDateRo(createdAt, { day: '2-digit', month: 'short' });
}
