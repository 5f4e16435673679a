/**
 * The 8-bit code page in which some accounting programs write their files, or null. The XML declaration
 * names it but is often wrong: it counts unless the first letters beyond ASCII are UTF-8.
 */
export function declaredCodePage(start: Uint8Array): string | null {
  const declaration = new TextDecoder('latin1').decode(start.subarray(0, 200));
  const name = codePage.exec(declaration)?.[1];
  if (!name) return null;
  let from = 0;
  while (from < start.length && isAscii(start[from])) from += 1;
  let to = from;
  while (to < start.length && !isAscii(start[to])) to += 1;
  return from < to && isUtf8(start.subarray(from, to)) ? null : name;
}

const codePage = /^\s*<\?xml[^>]*\sencoding\s*=\s*["']((?:windows-|cp)125[0-8]|iso-8859-(?:1|2|15))["']/i;

function isAscii(byte = 0): boolean {
  return byte < 0x80;
}

function isUtf8(bytes: Uint8Array): boolean {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    return true;
  } catch {
    return false;
  }
}
