import type { RouteLocationRaw } from 'vue-router';
import { withShownDays } from '../../../../contract/calendar.ts';
import type { ResultStatus } from '../../../../contract/results.ts';
import {
  isActiveCode,
  isNegativeState,
  isTransferCode,
  ownStates,
  statesOfFirm,
  type OnrcHeadline,
  type OnrcState,
} from '../../../../contract/tradeRegister.ts';

/* How pages show what the trade register says of firms. */

/** The states of a row; one that lists none has at most its headline. */
export type ShownStates = Partial<OnrcHeadline> & { stari?: OnrcState[] };

export function statesOf({ stari = [], stare_cod, stare_denumire = null }: ShownStates): OnrcState[] {
  return stari.length > 0 || !stare_cod ? stari : [{ cod: stare_cod, denumire: stare_denumire }];
}

/**
 * Of one of a firm's states: good only where nothing else is wrong with the firm, negative, or moved away to another
 * county. Any other state has no colour, and neither has what the register only mentions.
 */
export function onrcStateClass(state: OnrcState, all: OnrcState[] = [state]): ResultStatus | undefined {
  if (!ownStates(statesOfFirm(all)).some(({ cod }) => cod === state.cod)) return undefined;
  if (isNegativeState({ stari: [state] })) return 'eroare';
  if (isTransferCode(state.cod)) return 'avertisment';
  return isActiveCode(state.cod) && !isNegativeState({ stari: all }) ? 'ok' : undefined;
}

/** The row of a firm that is struck off or insolvent stands out, also while it counts as active. */
export function rowStateClass(row: ShownStates): { status?: ResultStatus } {
  return isNegativeState({ stari: statesOf(row) }) ? { status: 'eroare' } : {};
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
