/*
 * Replaces both browser storages with fresh in-memory maps before each test, so nothing that one
 * test stores reaches the next.
 */
import { beforeEach, vi } from 'vitest';

/** Gives tests of client modules an empty browser storage each. */
export function withBrowserStorage(): void {
  beforeEach(() => {
    vi.stubGlobal('localStorage', emptyStorage());
    vi.stubGlobal('sessionStorage', emptyStorage());
  });
}

function emptyStorage() {
  const values = new Map<string, string>();
  return {
    // A missing key gives null, as in a browser, not undefined.
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => void values.set(key, value),
    removeItem: (key: string) => void values.delete(key),
  };
}
