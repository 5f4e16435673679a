export function startsWithAny(text: string | null, prefixes: readonly string[]): boolean {
  return text !== null && prefixes.some((prefix) => text.startsWith(prefix));
}

/** `startsWithAny` as a condition of a statement: ranges, which can use an index. For codes written in the source. */
export function prefixCondition(column: string, prefixes: readonly string[]): string {
  const ranges = prefixes.map((prefix) => {
    const next = prefix.slice(0, -1) + String.fromCharCode(prefix.charCodeAt(prefix.length - 1) + 1);
    return `${column} >= '${prefix}' AND ${column} < '${next}'`;
  });
  return `(${ranges.join(' OR ')})`;
}
