/** A stored date-time. Texts without a zone are UTC, as the server writes them. */
export function parseServerTime(text: string): Date {
  const hasZone = /(?:Z|[+-]\d{2}:?\d{2})$/i.test(text);
  const hasTime = /\d{2}:\d{2}/.test(text);
  return new Date(hasZone || !hasTime ? text : `${text.replace(' ', 'T')}Z`);
}
