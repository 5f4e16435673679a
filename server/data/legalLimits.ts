/** The legal limit of a day's cash-desk balance, in lei. */
export const SOLD_CASA_LEGAL = 50_000;
