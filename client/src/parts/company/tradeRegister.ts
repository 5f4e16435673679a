import type { RouteLocationRaw } from 'vue-router';
import { withShownDays } from '../../../../contract/calendar.ts';
import type { ResultStatus } from '../../../../contract/results.ts';
import type { OnrcHeadline, OnrcState } from '../../../../contract/tradeRegister.ts';

/* How pages show what the trade register says of firms. */

/** The states of a row; one that lists none has at most its headline. */
export type ShownStates = Partial<OnrcHeadline> & { stari?: OnrcState[] };

/** Active, negative, or moved away to another county; any other state has no colour. */
export function onrcStateClass(code: number | null | undefined): ResultStatus | undefined {
  return stateClasses[code ?? 0];
}

const stateClasses: Record<number, ResultStatus> = {
  1048: 'ok',
  1049: 'eroare',
  1052: 'eroare',
  1070: 'eroare',
  1084: 'eroare',
  1107: 'eroare',
  2083: 'eroare',
  1053: 'avertisment',
  1097: 'avertisment',
};

/** A row with any negative state stands out, also while it counts as active. */
export function rowStateClass({ stari = [], stare_cod }: ShownStates): { status?: ResultStatus } {
  const codes = stari.length > 0 ? stari.map(({ cod }) => cod) : [stare_cod];
  return codes.some((code) => onrcStateClass(code) === 'eroare') ? { status: 'eroare' } : {};
}

/** What a warning calls a firm. One that goes on trading under a seizure has a headline that is no warning. */
export function negativeStanding({ stare_cod, stare_denumire }: OnrcHeadline): string {
  return (onrcStateClass(stare_cod) === 'eroare' && stare_denumire) || 'cu statut negativ';
}

/** By its company code, or by its registration number when it has none. */
export function firmSheet(firm: { cui: string | null; cod_inmatriculare: string }): RouteLocationRaw {
  return firm.cui
    ? { name: 'OnrcFirmaCui', params: { cui: firm.cui } }
    : { name: 'OnrcFirmaInm', params: { cod: firm.cod_inmatriculare } };
}

/** "Str. Horea, nr. 21, Cluj-Napoca, Cluj" */
export function addressLine(address: Partial<Record<string, string | null>>): string {
  return addressParts
    .flatMap(([part, prefix]) => (address[part] ? [`${prefix}${address[part]}`] : []))
    .join(', ');
}

const addressParts = [
  ['strada', 'Str. '],
  ['nr', 'nr. '],
  ['bloc', 'bl. '],
  ['scara', 'sc. '],
  ['apartament', 'ap. '],
  ['localitate', ''],
  ['judet', ''],
] as const;

/** The day of a date with or without a time. */
export function dayText(text: string | null | undefined): string {
  return withShownDays((text || '—').slice(0, 10));
}
