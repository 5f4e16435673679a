import { encoded, get } from './requests.ts';

/** Views over several periods or firms. */
export const analyses = {
  getComparatieFirme: () => get<unknown>('/comparatie/firme'),
  getComparatieEvolutie: (cui: string) => get<unknown>(`/comparatie/${encoded(cui)}/evolutie`),
  getIstoricVerificari: (cui: string) => get<unknown>(`/istoric-verificari/${encoded(cui)}`),
};
