/** Whether a check result counts: not those that a run is writing or has replaced. */
export const isCurrent = (result: string) =>
  `${result}.id >= COALESCE(owner.results_from, 0) AND ${result}.id <= COALESCE(owner.results_to, ${2 ** 31 - 1})
    AND NOT (${result}.id <= COALESCE(owner.replaced_to, 0) AND ${result}.categorie = owner.replaced_category)`;

/** Stands for the table of check results, with those alone that count. */
export const currentResults = `(SELECT result.* FROM imports owner JOIN verificari result
    ON result.import_id = owner.id AND ${isCurrent('result')}) verificari`;
