/** The trimmed address, or null when it cannot be one. */
export function safeEmail(text: string | null | undefined): string | null {
  const address = (text ?? '').trim();
  // A long run of points would keep the pattern busy for hours.
  return address.length <= 254 && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address) ? address : null;
}
