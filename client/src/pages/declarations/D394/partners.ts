import { partnerKindName } from '../../../../../contract/d394Form.ts';
import type { DeclarationOperation, StoredDeclarationResult } from '../../../../../contract/declarations.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';

/** All that the checks say of one partner. */
export interface PartnerRow extends Pick<
  StoredDeclarationResult,
  'den_partener' | 'tip_rol' | 'stare_declaratie' | 'stare_anaf' | 'total_baza' | 'total_tva' | 'status'
> {
  cui: string;
  details: string[];
  laws: string[];
}

const severity: Record<string, number> = { eroare: 3, avertisment: 2, info: 1 };
const severityOf = (status: string) => severity[status] ?? 0;
const roles = ['Furnizor', 'Client'];

/** One row per partner, suppliers first; what concerns no single partner is left out. */
export function mergePartnerResults(results: StoredDeclarationResult[]): PartnerRow[] {
  const partners = new Map<string, PartnerRow>();
  for (const result of results) {
    const { cui_partener: cui, detalii, referinta_legala: law, status, stare_anaf } = result;
    if (!cui) continue;
    let partner = partners.get(cui);
    if (!partner) partners.set(cui, (partner = { ...result, cui, details: [], laws: [] }));
    if (detalii) partner.details.push(withoutPartner(detalii));
    if (law && !partner.laws.includes(law)) partner.laws.push(law);
    // The trade register's results, which may come first, know nothing of the declaration.
    partner.stare_declaratie ||= result.stare_declaratie;
    if (severityOf(status) > severityOf(partner.status)) partner.status = status;
    if (fullness(stare_anaf) > fullness(partner.stare_anaf)) partner.stare_anaf = stare_anaf;
  }
  const rank = ({ tip_rol }: PartnerRow) => (roles.indexOf(tip_rol ?? '') + 3) % 3;
  return [...partners.values()].sort((one, other) => rank(one) - rank(other));
}

/** The trade register's results only point to the tax authority's. */
function fullness(state: string | null): number {
  return state?.startsWith('Vezi') ? 1 : (state ?? '').length;
}

/** The row names the partner already. */
function withoutPartner(detail: string): string {
  return detail.replace(/^\s*CUI\s+\S+\s+\((?:[^()]|\([^()]*\))*\)\s*[—–-]?\s*/, '');
}

const longest = 150;

/** What a row shows until it is opened; null when it shows everything anyway. */
export function shortObservation({ details }: Pick<PartnerRow, 'details'>): string | null {
  const [first = ''] = details;
  if (first.length > longest) return `${first.slice(0, longest).replace(/\s*\S*$/, '')}…`;
  return details.length > 1 ? first : null;
}

/** The single states of a text that lists them. */
export function splitAnafStates(text: string | null): string[] {
  let states = (text ?? '')
    .split(/,\s*(?![^(]*\))/)
    .map((state) => state.trim())
    .filter(Boolean);
  const cashVat = states.find((state) => state.startsWith('TVA la încasare'));
  if (cashVat && states.includes('Plătitor TVA')) {
    const rest = cashVat.slice('TVA la încasare'.length).replace(/^\s*\([^)]*tip "AI"[^)]*\)/, '');
    states = states
      .filter((state) => state !== cashVat)
      .map((state) => (state === 'Plătitor TVA' ? `Plătitor TVA la încasare${rest}` : state));
  }
  const isNoPayer = states.some((state) => state.startsWith('Neplătitor'));
  return isNoPayer ? states.filter((state) => !state.startsWith('TVA la facturare')) : states;
}

type Look = [pattern: RegExp, status: ResultStatus | undefined];

/** The first that fits decides. */
const authorityLooks: Look[] = [
  [/Inactiv|Radiat/, 'eroare'],
  [/Neplătitor/, 'avertisment'],
  [/Plătitor/, 'ok'],
  [/^(ieșit|intrat) din TVA la încasare|TVA la facturare/, 'avertisment'],
  [/^TVA la încasare/, 'info'],
];
const declaredLooks: Look[] = [
  [/Plătitor.*Neplătitor|Neplătitor.*Plătitor/, undefined],
  [/Plătitor/, 'ok'],
  [/Neplătitor/, 'avertisment'],
  [/^TVA la încasare/, 'info'],
];
const lookOf = (looks: Look[]) => (state: string) => looks.find(([pattern]) => pattern.test(state))?.[1];

export const authorityLook = lookOf(authorityLooks);
export const declaredLook = lookOf(declaredLooks);

export const operationLooks: Record<string, ResultStatus> = {
  A: 'ok',
  AI: 'avertisment',
  C: 'eroare',
  V: 'eroare',
  L: 'info',
};

/** A D390 has the partner's country in place of his kind. */
export function partnerTypeLabel({ tip_partener }: Pick<DeclarationOperation, 'tip_partener'>): string {
  return partnerKindName(tip_partener) ?? tip_partener ?? '';
}
