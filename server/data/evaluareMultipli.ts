/*
 * What small and medium European companies are worth, by the first two digits of their activity code. The ranges are
 * wide on purpose: the valuation picks a point within them. Other figures may take their place without a change elsewhere.
 */

export interface MultipliDiviziune {
  /** Enterprise value ÷ turnover, from and to. */
  evs: [number, number];
  /** Equity value ÷ normalised net profit, from and to. */
  pe: [number, number];
  eticheta: string;
}

const of = (evs: [number, number], pe: [number, number], eticheta: string) => ({ evs, pe, eticheta });

/** For divisions that the table lacks. */
export const IMPLICIT: MultipliDiviziune = of([0.35, 0.9], [3.5, 7], 'Activități generale');

export const PE_DIVIZIUNE: Record<string, MultipliDiviziune> = {
  '01': of([0.4, 1], [4, 7], 'Agricultură'),
  '10': of([0.35, 0.9], [4, 7.5], 'Industria alimentară'),
  '16': of([0.35, 0.85], [3.5, 6.5], 'Prelucrarea lemnului'),
  '22': of([0.4, 1], [4, 7.5], 'Cauciuc și mase plastice'),
  '23': of([0.45, 1.1], [4, 7.5], 'Materiale de construcții'),
  '25': of([0.4, 1], [4, 7.5], 'Construcții metalice'),
  '28': of([0.45, 1.1], [4.5, 8], 'Mașini și echipamente'),
  '29': of([0.35, 0.9], [4, 7], 'Industria auto'),
  '31': of([0.35, 0.9], [3.5, 6.5], 'Mobilă'),
  '33': of([0.4, 1], [4, 7.5], 'Reparații și întreținere echipamente'),
  '35': of([0.6, 1.4], [5, 9], 'Energie'),
  '41': of([0.25, 0.7], [3, 6], 'Construcții clădiri'),
  '42': of([0.25, 0.7], [3, 6], 'Construcții inginerești'),
  '43': of([0.25, 0.7], [3, 6], 'Lucrări speciale de construcții'),
  '45': of([0.15, 0.45], [3.5, 6.5], 'Comerț și service auto'),
  '46': of([0.15, 0.45], [3.5, 7], 'Comerț cu ridicata'),
  '47': of([0.15, 0.5], [3.5, 7], 'Comerț cu amănuntul'),
  '49': of([0.3, 0.8], [3.5, 6.5], 'Transporturi terestre'),
  '52': of([0.4, 1], [4, 7.5], 'Depozitare și logistică'),
  '55': of([0.8, 1.8], [5, 9], 'Hoteluri și cazare'),
  '56': of([0.3, 0.8], [3.5, 6.5], 'Restaurante și alimentație'),
  '58': of([1, 2.5], [6, 11], 'Editare, inclusiv software'),
  '62': of([1, 2.5], [6, 11], 'IT — servicii software'),
  '63': of([0.9, 2.2], [6, 10.5], 'Servicii informaționale'),
  '68': of([1.2, 3], [6, 11], 'Tranzacții imobiliare'),
  '69': of([0.6, 1.4], [4.5, 8], 'Servicii juridice și contabile'),
  '70': of([0.6, 1.4], [4.5, 8], 'Consultanță în management'),
  '71': of([0.55, 1.3], [4.5, 8], 'Arhitectură și inginerie'),
  '73': of([0.5, 1.2], [4.5, 8], 'Publicitate'),
  '77': of([0.7, 1.6], [4.5, 8], 'Închirieri și leasing'),
  '81': of([0.3, 0.8], [3.5, 6.5], 'Servicii pentru clădiri'),
  '86': of([0.8, 1.8], [5.5, 10], 'Sănătate'),
  '96': of([0.35, 0.9], [3.5, 6.5], 'Alte servicii personale'),
};

/** The range of an activity code; statements hold 0111 as 111. */
export function multipliPentruCaen(caen: number | string | null | undefined) {
  const div = String(caen ?? '')
    .padStart(4, '0')
    .slice(0, 2);
  const known = PE_DIVIZIUNE[div];
  return { ...(known ?? IMPLICIT), div, implicit: !known };
}

/** Small companies sell for less: they are harder to sell, and live by a few people. */
export function discountMarime(cifraAfaceriAnuala: number | null | undefined) {
  const turnover = Number(cifraAfaceriAnuala) || 0;
  const [, factor, procent] = sizes.find(([below]) => turnover < below) ?? largest;
  return { factor, procent };
}

const largest: [below: number, factor: number, percent: number] = [Infinity, 0.9, 10];
const sizes = [[1_000_000, 0.6, 40], [5_000_000, 0.7, 30], [20_000_000, 0.8, 20], largest] as const;
