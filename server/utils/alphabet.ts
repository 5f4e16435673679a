/** Alphabetical order as Romanian readers expect it, the same on both back ends; no name comes first. */
export function sortedByName<Row>(rows: Row[], nameOf: (row: Row) => string | null): Row[] {
  return rows
    .map((row) => ({ row, key: sortKey(nameOf(row)) }))
    .sort((a, b) => (a.key === b.key ? 0 : a.key < b.key ? -1 : 1))
    .map(({ row }) => row);
}

/** Keys compare as plain texts: a collator takes seconds for the customers of a large shop. */
export function sortKey(name: string | null): string {
  return (name ?? '')
    .toLowerCase()
    .replace(/[ăâîșşțţ]/g, (letter) => ownPlaces[letter] ?? letter)
    .normalize('NFD')
    .replace(/\p{M}/gu, '');
}

/** The sign after "z": "ă" follows all that begins with "a". */
const ownPlaces: Record<string, string> = {
  ă: 'a{',
  â: 'a{{',
  î: 'i{',
  ș: 's{',
  ş: 's{',
  ț: 't{',
  ţ: 't{',
};
