/** What the figures of a year up to an import's end are made of. */
export interface YearToDate {
  an: number;
  pana_la_luna: number;
  nr_importuri: number;
  /** In the order of their months. */
  importuri: { id: number; perioada: string | null }[];
}
