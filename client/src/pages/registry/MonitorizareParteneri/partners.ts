import type { Flag, MonitoredPartner } from '../../../../../contract/monitoring.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';
import { holdsText } from '../../../../../contract/searchText.ts';

/** The columns of flags: what yes and no mean for who buys from the partner. */
export const flagColumns = [
  { key: 'status_tva', label: 'TVA', yes: 'ok', no: 'eroare' },
  { key: 'status_activ', label: 'Activ', yes: 'ok', no: 'eroare' },
  { key: 'status_inactiv', label: 'Inactiv fiscal', yes: 'eroare', no: 'ok' },
  { key: 'status_tva_incasare', label: 'TVA încasare', yes: 'avertisment', no: 'ok' },
] as const satisfies { key: keyof MonitoredPartner; label: string; yes: ResultStatus; no: ResultStatus }[];

export function flagText(flag: Flag): string {
  return flag === null ? '—' : flag === 1 ? 'DA' : 'NU';
}

/** One letter finds nearly everybody, so it does not search yet. */
export function foundPartners<Partner extends Pick<MonitoredPartner, 'cui' | 'company_name' | 'nota'>>(
  partners: readonly Partner[],
  text: string,
): Partner[] {
  if (text.length < 2) return [...partners];
  return partners.filter(({ cui, company_name, nota }) => holdsText(text, [cui, company_name, nota]));
}
