/** Characters are counted as the database does, so none is cut in half. */
export function cutText(text: string | null, length: number, end = ''): string | null {
  if (text === null || text.length <= length) return text;
  const characters = [...text];
  return characters.length <= length ? text : characters.slice(0, length - end.length).join('') + end;
}
