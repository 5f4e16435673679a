/* One line about each block of a tax-authority record, for a badge or a table cell. */

export interface StatusText {
  status: boolean;
  text: string;
}

type DateText = string | null;

export interface VatRegistration {
  scpTVA?: boolean | null;
  perioade_TVA?: { data_inceput_ScpTVA?: DateText; data_sfarsit_ScpTVA?: DateText }[] | null;
}

export interface VatOnCollection {
  statusTvaIncasare?: boolean | null;
  dataInceputTvaInc?: DateText;
  dataSfarsitTvaInc?: DateText;
  dataAnulareTvaInc?: DateText;
}

export interface Inactivity {
  statusInactivi?: boolean | null;
  dataInactivare?: DateText;
  dataPublicare?: DateText;
}

export function vatStatusText(block?: VatRegistration | null): StatusText {
  const periods = block?.perioade_TVA ?? [];
  if (block?.scpTVA === true) return yesSince(periods[0]?.data_inceput_ScpTVA);
  const ended = latestDay(periods.map((period) => period.data_sfarsit_ScpTVA));
  return no(ended ? `radiat din ${ended}` : 'Niciodată');
}

export function vatOnCollectionStatusText(block?: VatOnCollection | null): StatusText {
  if (block?.statusTvaIncasare === true) return yesSince(block.dataInceputTvaInc);
  const end = day(block?.dataSfarsitTvaInc) || day(block?.dataAnulareTvaInc);
  if (end) return no(`până la ${end}`);
  return no(day(block?.dataInceputTvaInc) ? '' : 'Niciodată');
}

export function inactiveStatusText(block?: Inactivity | null): StatusText {
  return block?.statusInactivi === true ? yesSince(inactiveSinceDate(block)) : no('');
}

export function inactiveSinceDate(block?: Inactivity | null): string | null {
  return latestDay([block?.dataInactivare, block?.dataPublicare]);
}

function yesSince(date?: DateText): StatusText {
  return { status: true, text: day(date) ? `DA — din ${day(date)}` : 'DA' };
}

function no(reason: string): StatusText {
  return { status: false, text: reason ? `NU — ${reason}` : 'NU' };
}

function latestDay(dates: (DateText | undefined)[]): string | null {
  return dates.map(day).filter(Boolean).sort().at(-1) ?? null;
}

function day(date?: DateText): string {
  return (date ?? '').slice(0, 10);
}
