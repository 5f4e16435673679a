/** "300101-300103 300201" as single codes; all have as many digits as the first of their range. */
export function codesIn(list: string): string[] {
  return list.split(/\s+/).flatMap((part) => {
    const [first = '', last = first] = part.split('-');
    return Array.from({ length: Number(last) - Number(first) + 1 }, (_, i) =>
      String(Number(first) + i).padStart(first.length, '0'),
    );
  });
}
