/*
 * Holds the starting values and the choices of a ranked search, and adjusts the order to the type
 * of company asked for.
 */
import { counties } from '../../../../../contract/counties.ts';

/* What a ranked search may ask for. */

const thisYear = new Date().getFullYear();

/**
 * The year before the current one is preselected. The year is read once, when the module loads.
 */
export const usualCriteria = {
  an: thisYear - 1,
  caen: '',
  judet: '',
  tip: '',
  q: '',
  min_ca: '',
  min_sal: '',
  order: 'cifra_afaceri',
  dir: 'desc',
  limita: 50,
};
export type Criteria = typeof usualCriteria;

const optionsOf = (labels: Record<string, string>) =>
  Object.entries(labels).map(([value, label]) => ({ value, label }));
/**
 * Keeps the values as numbers, as `an` and `limita` are in the criteria; `optionsOf` would turn
 * them into strings.
 */
const numbers = (values: number[]) => values.map((value) => ({ value, label: String(value) }));

export const choices = {
  an: numbers(Array.from({ length: 7 }, (_, ago) => thisYear - ago)),
  judet: optionsOf({ '': 'Toate', ...Object.fromEntries(counties.map((name) => [name, name])) }),
  tip: optionsOf({
    '': 'Toate',
    comercial: 'Comerciale (SRL/SA)',
    ong: 'ONG-uri',
    banca: 'Bănci',
    asigurari: 'Asigurări',
    broker: 'Brokeri',
    ifn: 'IFN',
    sif: 'SIF',
    pensii: 'Pensii',
  }),
  order: optionsOf({
    cifra_afaceri: 'Cifra de afaceri',
    profit_net: 'Profit net',
    nr_salariati: 'Nr. salariați',
    venituri_totale: 'Venituri totale',
    capitaluri: 'Capitaluri',
  }),
  dir: optionsOf({ desc: 'Descrescător', asc: 'Crescător' }),
  limita: numbers([50, 100, 200, 500]),
};

/** Only companies have a turnover: others are ranked by their income. */
export function orderFor({ tip, order }: Criteria): string {
  // With "banca" a ranking by "cifra_afaceri" becomes "venituri_totale", while "profit_net" stays.
  // An empty type covers all companies and keeps its order.
  return tip !== '' && tip !== 'comercial' && order === 'cifra_afaceri' ? 'venituri_totale' : order;
}
