import { standingOf, type Flag, type MonitoredPartner } from '../../../../../contract/monitoring.ts';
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

/** Those with an alert first. One letter finds nearly everybody, so it does not search yet. */
export function foundPartners(
  partners: readonly MonitoredPartner[],
  text: string,
  standing = '',
): MonitoredPartner[] {
  const found = partners.filter(
    (partner) =>
      (standing === '' || standingOf(partner) === standing) &&
      (text.length < 2 || holdsText(text, [partner.cui, partner.company_name, partner.nota])),
  );
  return found.sort((one, other) => Number(Boolean(other.alerta)) - Number(Boolean(one.alerta)));
}
