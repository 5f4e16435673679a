/*
 * Compares what a declaration says of one partner with what the tax authority answered for the
 * first and the last day of the month. checkStanding adds the name to show and runs the partner
 * through the rules in partnerRules, each of which gives one finding or null. The rules read the
 * two answers through small predicates that tell a clear no from a missing answer, and sum the
 * tallies they concern with volumeOf. withPartner then completes each finding with category, law
 * and totals. No state is kept from one partner to the next.
 */
import type { DeclarationCheckResult } from '../../../../contract/declarations.ts';
import { round2 } from '../../../utils/money.ts';
import { counted, text } from '../../corelatii/texts.ts';
import type { AnafSupplierStatus } from '../../registries/anafApi.ts';
import { volumeOf, type DeclaredPartner, type Volume } from './d394Partners.ts';

/** A declared month, or a longer period, by its first and last day, "YYYY-MM-DD". */
export interface Month {
  /**
   * Both days belong to the period, and dates are compared with them as text, so they must have
   * the same form.
   */
  first: string;
  last: string;
  /** "toată luna" and "în cursul lunii", or the same of a period. */
  whole: string;
  during: string;
}

type Status = Omit<AnafSupplierStatus<unknown>, 'suppliers' | 'cui'>;

/** A partner with what the tax authority says of him on both days, as far as it answered. */
export interface Standing {
  partner: DeclaredPartner;
  /**
   * Undefined means that there is no answer for that day, which is not the same as an answer of
   * no.
   */
  first?: Status;
  last?: Status;
  month: Month;
  /** Whether the declarant itself pays VAT at collection. */
  appliesCashVat: boolean;
}

type Finding = Pick<DeclarationCheckResult, 'cod_regula' | 'regula' | 'status' | 'detalii'>;

/** Where the declaration and the tax authority differ about a partner, and what changed in its month. */
export function checkStanding(standing: Standing): DeclarationCheckResult[] {
  const { partner, first, last } = standing;
  // The name comes from the last day's answer, or from the first day's if there is no last; the
  // declared name stands in when that answer has none.
  const shown = { ...standing, name: (last ?? first)?.denumire || partner.name };
  return partnerRules.flatMap((rule) => {
    const finding = rule(shown);
    return finding ? [withPartner(partner, shown.name, stateAtAuthority(standing), finding)] : [];
  });
}

/** Sales to nobody are the buyer's trouble; purchases from nobody are the declarant's. */
export function isUnknownAtBothDates(partner: DeclaredPartner, month: Month): DeclarationCheckResult[] {
  const { cui, name } = partner;
  // The caller must already know that the authority has nothing on either day; only the declared
  // types are looked at here, and without one of these four there is no result.
  const { count, base } = volumeOf(partner.tallies, ({ type }) => ['A', 'AI', 'C', 'N'].includes(type));
  if (count === 0) return [];
  const finding: Finding = {
    cod_regula: 'D394-005',
    regula: text`Partener RADIAT/INEXISTENT: ${name}`,
    status: 'eroare',
    detalii:
      text`CUI ${cui} (${name}) nu există în baza ANAF nici la ${month.first}, nici la ${month.last}. ` +
      text`${operations(count)}, baza totală: ${base} RON.`,
  };
  return [withPartner(partner, name, 'Radiat / Inexistent', finding)];
}

interface Shown extends Standing {
  name: string;
}

/** In the order in which a partner's results stand. */
const partnerRules: ((standing: Shown) => Finding | null)[] = [
  changedDuringMonth,
  inactive,
  deductedWithoutPayer,
  boughtUnderReverseCharge,
  soldUnderReverseCharge,
  cashVatDeclaredAsUsual,
  usualDeclaredAsCashVat,
];

function changedDuringMonth(standing: Shown): Finding | null {
  const changes = changesOf(standing);
  // The text is empty when nothing changed or one day has no answer, so a single answer never
  // leads to this finding.
  if (!changes) return null;
  const { count, base, vat } = standing.partner.total;
  // The status drops to info when the partner was inactive on either day and is unregistered on
  // the last.
  return {
    cod_regula: 'D394-007',
    regula: text`Schimbare status ${standing.month.during}: ${standing.partner.name}`,
    status: some(standing, isInactive) && isUnregistered(standing.last) ? 'info' : 'avertisment',
    detalii:
      `${changes}. Verificați dacă facturile cu TVA sunt din perioada în care partenerul era plătitor de TVA ` +
      text`(${operations(count)}, bază ${base} RON, TVA ${vat} RON).`,
  };
}

function inactive(standing: Shown): Finding | null {
  // Inactivity on one day is enough for a finding, but it is an error only if
  // contradictsDeclaration finds a mismatch as well.
  if (!some(standing, isInactive)) return null;
  const { partner, first, last, month, name } = standing;
  const since = (last ?? first)?.dataInactivare ?? '';
  const period = onDays(standing, isInactive, {
    both: text`INACTIV ${month.whole} (${month.first} – ${month.last})`,
    first: text`INACTIV la ${month.first}, activ la ${month.last}`,
    last: text`Activ la ${month.first}, INACTIV la ${month.last}`,
    only: (day) => text`INACTIV la ${day}`,
  });
  return {
    cod_regula: 'D394-001',
    regula: text`Partener INACTIV: ${partner.name}`,
    status: contradictsDeclaration(standing) ? 'eroare' : 'info',
    detalii:
      text`CUI ${partner.cui} (${name}) — ${period}. ${since && text`Inactivat din ${since}. `}` +
      text`${operations(partner.total.count)}, baza: ${partner.total.base} RON, TVA: ${partner.total.vat} RON.`,
  };
}

/** Who pays no VAT can charge none. A partner who left or joined in between was registered for a while. */
function deductedWithoutPayer(standing: Shown): Finding | null {
  const { partner, first, last, month, name } = standing;
  // Purchases whose VAT rounds to zero are left out, as nothing was deducted: a tally with 0.004
  // of VAT does not count.
  const { count, base, vat } = volumeOf(
    partner.tallies,
    ({ type, vat }) => (type === 'A' || type === 'AI') && round2(vat) !== 0,
  );
  // Both days must be a clear no, so a day without an answer prevents the finding, and a change in
  // between is left to changedDuringMonth.
  if (count === 0 || !isUnregistered(first) || !isUnregistered(last) || vatChangeOf(standing)) return null;
  return {
    cod_regula: 'D394-002',
    regula: text`TVA dedus de la neplătitor TVA: ${partner.name}`,
    status: 'eroare',
    detalii:
      text`CUI ${partner.cui} (${name}) — neplătitor TVA atât la ${month.first}, cât și la ${month.last}. Apar ` +
      text`achiziții cu TVA (tip "A" sau "AI"): ${operations(count)}, baza: ${base} RON, TVA: ${vat} RON. TVA se ` +
      'deduce numai din facturi emise cât timp furnizorul era înregistrat în scopuri de TVA: verificați data lor.',
  };
}

/** An inactive partner is an error only where the declaration tells of him what the authority does not. */
function contradictsDeclaration(standing: Standing): boolean {
  const { partner } = standing;
  const isDeclared = (partnerType: number) =>
    partner.tallies.some((tally) => tally.partnerType === partnerType);
  // Declared as a payer while the authority says no on at least one day and yes on neither. A
  // partner registered on the first day and not on the last contradicts neither this nor the
  // opposite case.
  const asPayer = isDeclared(1) && some(standing, isUnregistered) && !some(standing, isRegistered);
  const asNonPayer =
    isDeclared(2) && !isDeclared(1) && some(standing, isRegistered) && !some(standing, isUnregistered);
  const isOnCashVat = some(standing, hasCashVat);
  // With cash VAT on either day, type A does not fit; with a clear no and cash VAT on neither day,
  // type AI does not.
  return (
    asPayer ||
    asNonPayer ||
    (isOnCashVat && has(partner, 'A')) ||
    (!isOnCashVat && some(standing, isOffCashVat) && has(partner, 'AI'))
  );
}

function boughtUnderReverseCharge(standing: Shown): Finding | null {
  const volume = volumeOf(
    standing.partner.tallies,
    ({ type, partnerType }) => type === 'C' && partnerType === 1,
  );
  return reverseCharge(standing, volume, {
    cod_regula: 'D394-004',
    title: 'Taxare inversă achiziție de la neplătitor TVA',
    what: 'Apar achiziții cu taxare inversă (tip "C", tip_partener="1")',
  });
}

function soldUnderReverseCharge(standing: Shown): Finding | null {
  const volume = volumeOf(standing.partner.tallies, ({ type }) => type === 'V');
  return reverseCharge(standing, volume, {
    cod_regula: 'D394-006',
    title: 'Taxare inversă vânzare către neplătitor TVA',
    what: 'Apar vânzări cu taxare inversă (tip "V")',
  });
}

function reverseCharge(
  standing: Shown,
  { count, base, vat }: Volume,
  { cod_regula, title, what }: { cod_regula: string; title: string; what: string },
): Finding | null {
  // One unregistered day is enough here, unlike in deductedWithoutPayer, which asks for both.
  if (count === 0 || !some(standing, isUnregistered)) return null;
  const { partner, month, name } = standing;
  // Also true for a partner who joined and left between the two days, though both answers are then
  // the same.
  const hasChanged = vatChangeOf(standing) !== '';
  const period = onDays(standing, isUnregistered, {
    both: `neplătitor TVA ${month.whole}`,
    first: text`neplătitor TVA la ${month.first}, plătitor la ${month.last}`,
    last: text`plătitor TVA la ${month.first}, neplătitor la ${month.last}`,
    only: (day) => text`neplătitor TVA la ${day}`,
  });
  return {
    cod_regula,
    regula: text`${title}: ${partner.name}`,
    // The declaration does not tell when he invoiced: he may have been registered that day.
    status: hasChanged ? 'avertisment' : 'eroare',
    detalii:
      text`CUI ${partner.cui} (${name}) — ${period}. ${what}: ` +
      text`${operations(count)}, baza: ${base} RON, TVA: ${vat} RON.${noteOf(standing)}` +
      (hasChanged
        ? ' Verificați dacă facturile sunt din perioada în care partenerul era plătitor de TVA.'
        : ''),
  };
}

/** VAT of such a supplier may be deducted only when he is paid. */
function cashVatDeclaredAsUsual(standing: Shown): Finding | null {
  const { partner, first, last, month, name } = standing;
  const { count, base, vat } = volumeOf(partner.tallies, ({ type }) => type === 'A');
  // A firm on cash VAT itself deducts all VAT when it pays, and may declare either type.
  if (count === 0 || standing.appliesCashVat || !some(standing, hasCashVat)) return null;
  // The empty first argument leaves a space in front, so the text can be appended directly;
  // without a date it is empty altogether. The last day's date is preferred to the first day's.
  const since = dated('', 'din', last?.dataInceputTvaInc || first?.dataInceputTvaInc);
  const period = onDays(standing, hasCashVat, {
    both: `aplică TVA la încasare ${month.whole}${since}`,
    first: `a ieșit din TVA la încasare ${month.during}`,
    last: `a intrat în TVA la încasare ${month.during}${since}`,
    only: (day) => text`aplică TVA la încasare la ${day}${since}`,
  });
  return {
    cod_regula: 'D394-008',
    regula: text`Furnizor cu TVA la încasare raportat ca achiziție normală: ${partner.name}`,
    status: 'avertisment',
    detalii:
      text`CUI ${partner.cui} (${name}) — ${period}. Apar achiziții raportate ca tip "A" (TVA la facturare), ` +
      'dar furnizorul aplică sistemul TVA la încasare. Achizițiile trebuie raportate cu tip "AI" și TVA se deduce ' +
      'DOAR la momentul plății facturii. Dacă facturile nu au fost achitate în lună, TVA a fost dedus eronat. ' +
      text`${operations(count)}, baza: ${base} RON, TVA: ${vat} RON.${noteOf(standing)}`,
  };
}

function usualDeclaredAsCashVat(standing: Shown): Finding | null {
  const { partner, first, last, name } = standing;
  const { count, base, vat } = volumeOf(partner.tallies, ({ type }) => type === 'AI');
  // Cash VAT on either day rules this out, so this finding and that of cashVatDeclaredAsUsual
  // never meet in one partner.
  const isOff = some(standing, isOffCashVat) && !some(standing, hasCashVat);
  if (count === 0 || standing.appliesCashVat || !isOff) return null;
  const until = last?.dataSfarsitTvaInc || first?.dataSfarsitTvaInc;
  const left = until ? text` (a ieșit din TVA la încasare la ${until})` : '';
  return {
    cod_regula: 'D394-009',
    regula: text`Achiziție raportată ca TVA la încasare de la furnizor cu TVA la facturare: ${partner.name}`,
    status: 'avertisment',
    detalii:
      text`CUI ${partner.cui} (${name}) NU aplică sistemul TVA la încasare${left}, dar achizițiile sunt raportate ca ` +
      'tip "AI" (deducere amânată la plată). Beneficiarul aplică TVA la facturare, deci TVA putea fi dedus la data ' +
      text`facturii (mai devreme), nu la momentul plății. ${operations(count)}, baza: ${base} RON, TVA: ${vat} RON. ` +
      'Recomandare: raportați achizițiile cu tip "A" și deduceți TVA la data facturii.',
  };
}

/** What changed between the two days, in words; empty when nothing did or one of them is not known. */
function changesOf(standing: Standing): string {
  return [activityChangeOf(standing), vatChangeOf(standing)].filter(Boolean).join('; ');
}

function activityChangeOf({ first, last, month }: Standing): string {
  if (!first || !last || isInactive(first) === isInactive(last)) return '';
  const field = isInactive(first) ? 'dataReactivare' : 'dataInactivare';
  const date = last[field] || first[field];
  // A change dated on the first day covers the whole period, so it is not told as a change within
  // it. Without a date the bare word is returned, since the two answers still differ.
  return date === month.first ? '' : dated(isInactive(first) ? 'Reactivat' : 'Inactivat', 'din', date);
}

/** Whether he joined or left VAT. */
function vatChangeOf({ first, last, month }: Standing): string {
  if (!first || !last) return '';
  const start = last.dataInceputTVA || first.dataInceputTVA;
  const end = last.dataSfarsitTVA || first.dataSfarsitTVA;
  const isInMonth = (date?: string) => !!date && date >= month.first && date <= month.last;
  // Whoever was off VAT from the first day on was registered on none, and nothing changed.
  const wasOff = end === month.first && isUnregistered(first);
  const [left, entered] = ['Ieșit din evidența TVA', 'Intrat în evidența TVA'];
  // Leaving is tested before joining, so a partner who joined and then left within the month is
  // told by his leaving. For March 2025, an end of 2025-03-15 with a yes on the first day and a no
  // on the last gives "Ieșit din evidența TVA pe 2025-03-15".
  if (isInMonth(end) && !wasOff && (isUnregistered(first) || isUnregistered(last))) {
    return dated(left, 'pe', end);
  }
  // A start within the month counts even if both answers say yes, as the registration then began
  // anew after the first day's answer or on that day.
  if (isInMonth(start) && (isRegistered(last) || isUnregistered(first))) return dated(entered, 'pe', start);
  // The dates did not settle it, so the answers decide: the same on both days is no change, and a
  // difference is told with whatever date there is.
  if (isRegistered(first) === isRegistered(last)) return '';
  return isRegistered(first) ? dated(left, 'pe', end) : dated(entered, 'pe', start);
}

function noteOf(standing: Standing): string {
  const changes = changesOf(standing);
  // An empty text passes through and the note adds nothing; otherwise it begins with a space,
  // because it is appended right after a sentence.
  return changes && ` ATENȚIE, SCHIMBARE ${standing.month.during.toUpperCase()}: ${changes}.`;
}

/** The partner's VAT state as the declaration has it. */
function declaredState(partner: DeclaredPartner): string {
  const isDeclared = (partnerType: number) =>
    partner.tallies.some((tally) => tally.partnerType === partnerType);
  // Type 1 without 2 makes a payer, 1 with 2 a mixed one, and anything without 1 a non-payer. With
  // an AI tally a plain payer becomes "Plătitor TVA la încasare", and the others get the words as
  // an addition.
  const state = !isDeclared(1)
    ? 'Neplătitor TVA'
    : isDeclared(2)
      ? 'Plătitor TVA / Neplătitor TVA (mixt)'
      : 'Plătitor TVA';
  if (!has(partner, 'AI')) return state;
  return state === 'Plătitor TVA' ? 'Plătitor TVA la încasare' : `${state}, TVA la încasare`;
}

function stateAtAuthority(standing: Standing): string {
  const { partner, first, last, month } = standing;
  // Prefers the last day's value, falls back to the first day's and ends in an empty text, which
  // dated() leaves out.
  const date = (field: keyof Status) => String(last?.[field] || first?.[field] || '');
  const states: string[] = [];
  if (some(standing, isInactive)) states.push(dated('Inactiv', 'din', date('dataInactivare')));
  const [since, until] = [date('dataInceputTvaInc'), date('dataSfarsitTvaInc')];
  // The last day decides the VAT state; the first serves to tell that cash VAT ended in between
  // and to fill in dates. With no VAT answer for the last day, only cash VAT can still be told.
  if (isRegistered(last)) {
    if (hasCashVat(last)) states.push(dated('Plătitor TVA la încasare', 'din', since));
    else states.push('Plătitor TVA');
    if (!hasCashVat(last) && hasCashVat(first)) {
      states.push(dated('ieșit din TVA la încasare', 'pe', until) + (until ? '' : ` ${month.during}`));
    } else if (isOffCashVat(last) && has(partner, 'AI')) {
      states.push(`TVA la facturare${until && text` (ieșit din TVA la încasare la ${until})`}`);
    }
  } else if (isUnregistered(last)) {
    states.push(dated('Neplătitor TVA', 'din', date('dataSfarsitTVA')));
  } else if (some(standing, hasCashVat)) {
    states.push(dated('TVA la încasare', 'din', since));
  }
  return states.join(', ') || 'Activ';
}

/**
 * These compare with true or false outright, so a missing answer fails both: with scpTVA
 * undefined, isRegistered and isUnregistered are both false, and negating one does not give the
 * other.
 */
const isInactive = (status?: Status) => status?.statusInactiv === true;
const isRegistered = (status?: Status) => status?.scpTVA === true;
const isUnregistered = (status?: Status) => status?.scpTVA === false;
const hasCashVat = (status?: Status) => status?.statusTvaIncasare === true;
const isOffCashVat = (status?: Status) => status?.statusTvaIncasare === false;

const some = ({ first, last }: Standing, is: (status?: Status) => boolean) => is(first) || is(last);
const has = ({ tallies }: DeclaredPartner, type: string) => tallies.some((tally) => tally.type === type);
const dated = (what: string, word: string, date?: string) => (date ? text`${what} ${word} ${date}` : what);
const operations = (count: number) => counted(count, 'operațiune', 'operațiuni');

/** On which of the two days something holds; of a day without an answer nothing is said. */
function onDays(
  { first, last, month }: Standing,
  holds: (status?: Status) => boolean,
  texts: Record<'both' | 'first' | 'last', string> & { only: (day: string) => string },
): string {
  // Callers first make sure with some() that the state holds on at least one day, because the text
  // for the last day is returned without a test of its own.
  if (!first || !last) return texts.only(first ? month.first : month.last);
  return holds(first) && holds(last) ? texts.both : holds(first) ? texts.first : texts.last;
}

/**
 * Looked up by cod_regula in withPartner. A new rule needs an entry here, or its results go out
 * with an empty category and law.
 */
const rules: Record<string, [category: string, law: string]> = {
  'D394-001': ['D394 - ANAF', 'Cod Fiscal art.11 alin.12'],
  'D394-002': ['D394 - TVA', 'Cod Fiscal art.299 alin.(1) - Condiții de exercitare a dreptului de deducere'],
  'D394-004': ['D394 - TVA', 'Cod Fiscal art.331 - Taxarea inversă'],
  'D394-005': ['D394 - ANAF', 'Cod Fiscal art.11'],
  'D394-006': ['D394 - TVA', 'Cod Fiscal art.331 - Taxarea inversă'],
  'D394-007': ['D394 - ANAF', 'Cod Fiscal art.11'],
  'D394-008': ['D394 - TVA', 'Cod Fiscal art.297 alin.(2)-(3) — Sistemul TVA la încasare'],
  'D394-009': ['D394 - TVA', 'Cod Fiscal art.297 alin.(1) — Exigibilitatea dreptului de deducere'],
};

function withPartner(
  partner: DeclaredPartner,
  name: string,
  stare_anaf: string,
  finding: Finding,
): DeclarationCheckResult {
  const [categorie = '', referinta_legala = ''] = rules[finding.cod_regula] ?? [];
  return {
    categorie,
    ...finding,
    referinta_legala,
    cui_partener: partner.cui,
    den_partener: name,
    stare_declaratie: declaredState(partner),
    stare_anaf,
    tip_rol: partner.role,
    total_baza: partner.total.base,
    total_tva: partner.total.vat,
  };
}
