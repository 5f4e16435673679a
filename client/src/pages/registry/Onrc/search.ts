import type { OnrcSearchRow, OnrcState } from '../../../../../contract/tradeRegister.ts';
import type { BilantIndicators } from '../../../../../contract/bilant.ts';
import { digitsOfCode, typedCui } from '../../../../../contract/companyCodes.ts';
import { publicRegistries, RegistryRefusal } from '../../../api/publicRegistries.ts';
import type { ShownStates } from '../../../parts/company/tradeRegister.ts';

/* Finds firms in the trade register; the tax authority then tells more about each. */

export const searchModes = [
  { value: 'auto', label: 'Auto-detectare', example: 'CUI, denumire firmă sau nume reprezentant…' },
  { value: 'cui', label: 'CUI', example: 'Ex: 12345678 sau RO12345678' },
  { value: 'nume', label: 'Denumire firmă', example: 'Ex: SC EXEMPLU SRL' },
  { value: 'reprezentant', label: 'Reprezentant legal', example: 'Ex: POPESCU ION' },
  { value: 'vies', label: 'VIES (TVA în UE)', example: 'Ex: DE123456789, IT12345678901, RO12345678' },
  { value: 'eu', label: 'Vezi info firme EU+UK', example: 'Denumire firmă' },
];

/** A firm as the list shows it. */
export interface RegistryRow extends ShownStates {
  id: number;
  cui: string | null;
  cod_inmatriculare: string;
  denumire: string;
  fosta_denumire?: string;
  adr_judet: string | null;
  stari: OnrcState[];
  persoana_imputernicita?: string;
  calitate?: string | null;
  /** The tax authority is being asked. */
  _anafLoading?: boolean;
  /** It told nothing. */
  _anafMissing?: boolean;
  scpTVA?: boolean;
  tva_la_incasare?: boolean;
  inactiv_fiscal?: boolean;
  _bilantLoading?: boolean;
  /** The last year with figures. */
  ultim_bilant_an?: number | null;
  /** The trade register does not hold it. */
  _anafOnly?: true;
}

/** Whether one code is asked for, rather than words. */
export function isCuiQuery(query: string, mode: string): boolean {
  return (
    mode === 'cui' || (mode === 'auto' && /^(RO)?[\d\s]+$/i.test(query.trim()) && typedCui(query) !== null)
  );
}

/** The firms found; a code that only the tax authority knows makes a row too. */
export async function searchRegister(q: string, type: string, judet: string): Promise<RegistryRow[]> {
  const firms = publicRegistries.searchFirme({ q, type, limit: 50, judet });
  const canBePerson = type === 'auto' && !/\d/.test(q);
  const [{ results }, led] = await Promise.all([
    firms,
    // One word alone is taken for a person's name where no firm has it.
    canBePerson && (/\S\s+\S/.test(q) || (await firms).results.length === 0) ? firmsLedBy(q) : [],
  ]);
  const found = mergeRegistryRows(results);
  const named = new Set(found.map((row) => row.cod_inmatriculare));
  found.push(...led.filter((row) => !named.has(row.cod_inmatriculare)));
  if (found.length > 0) return found;
  const code = isCuiQuery(q, type) ? typedCui(q) : null;
  if (!code) return [];
  const known = await publicRegistries.lookupAnaf(code).catch((failure: unknown) => {
    // A code that is none. Any other failure does not mean that nobody has the code.
    const { status } = failure as RegistryRefusal;
    if (status === 400) return { found: false as const };
    // Our own server is silent, or has been asked too often.
    if (status < 500) throw failure;
    throw new RegistryRefusal(
      503,
      `CUI-ul ${code} nu este în Registrul Comerțului, iar ANAF nu a răspuns. Încercați din nou.`,
    );
  });
  if (!known.found) return [];
  const { date_generale: general, adresa_sediu_social: seat } = known;
  return [
    {
      id: 0,
      cui: code,
      cod_inmatriculare: general?.nrRegCom || '—',
      denumire: general?.denumire || '—',
      adr_judet: seat?.sdenumire_Judet || '—',
      stari: [],
      stare_cod: null,
      stare_denumire: 'Doar ANAF (neînregistrată la ONRC)',
      _anafOnly: true,
    },
  ];
}

async function firmsLedBy(name: string): Promise<RegistryRow[]> {
  const { results } = await publicRegistries.searchFirme({ q: name, type: 'reprezentant', limit: 50 });
  return mergeRegistryRows(results);
}

/** The rows of one registration become one, with the states of all. */
export function mergeRegistryRows(rows: OnrcSearchRow[]): RegistryRow[] {
  const merged = new Map<string, RegistryRow>();
  for (const row of rows) {
    const key = row.cod_inmatriculare || (row.cui ? `cui-${row.cui}` : `id-${row.id}`);
    const one = merged.get(key) ?? { ...row, stari: [] };
    merged.set(key, one);
    const headline = { cod: row.stare_cod ?? 0, denumire: row.stare_denumire };
    for (const state of row.stari.length > 0 ? row.stari : [headline]) {
      if (state.cod && !one.stari.some(({ cod }) => cod === state.cod)) one.stari.push({ ...state });
    }
  }
  return [...merged.values()];
}

/** Five at a time, in the order of the list, for as long as the list is shown. */
export async function enrichRowsWithTaxStatus(rows: RegistryRow[], isShown: () => boolean): Promise<void> {
  const waiting = rows.filter(({ cui }) => cui);
  for (const row of waiting) row._anafLoading = true;
  const work = async () => {
    for (let row = waiting.shift(); row && isShown(); row = waiting.shift()) {
      const known = await publicRegistries.lookupAnaf(digitsOfCode(row.cui)).catch(() => null);
      if (known?.found) {
        row.scpTVA = known.inregistrare_scop_Tva?.scpTVA === true;
        row.tva_la_incasare = known.inregistrare_RTVAI?.statusTvaIncasare === true;
        row.inactiv_fiscal = known.stare_inactiv?.statusInactivi === true;
      } else row._anafMissing = true;
      row._anafLoading = false;
    }
  };
  await Promise.all(Array.from({ length: 5 }, work));
}

/** One after the other: each answer covers five years and takes seconds. */
export async function fillLastFinancialYear(rows: RegistryRow[], isShown: () => boolean): Promise<void> {
  const waiting = rows.filter(({ cui }) => cui);
  for (const row of waiting) row._bilantLoading = true;
  for (const row of waiting) {
    if (!isShown()) return;
    const filed = await publicRegistries.getBilant(digitsOfCode(row.cui)).catch(() => null);
    if (filed) row.ultim_bilant_an = lastFinancialYear(filed.indicators);
    row._bilantLoading = false;
  }
}

export function lastFinancialYear(years: BilantIndicators[]): number | null {
  const hasFigures = (year: BilantIndicators) =>
    year.venituriTotale || year.cifraAfaceri || year.activeImobilizate || year.activeCirculante;
  return years.findLast(hasFigures)?.an ?? null;
}
