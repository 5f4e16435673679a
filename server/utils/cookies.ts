/** The value of one cookie in a request's header; empty when it did not come. */
export function cookieIn(header: string | undefined, name: string): string {
  const cookies = (header ?? '').split(';').map((cookie) => cookie.trim().split('='));
  return cookies.find(([of]) => of === name)?.[1] ?? '';
}
