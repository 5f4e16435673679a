type Files = typeof import('node:fs/promises');

/**
 * What another program holds, as Windows tells it; "" for nothing. Whoever removes it fails, or, where it is given back
 * some time, waits `until` then.
 */
export const held: { path: string; until?: Promise<void> } = { path: '' };

/** For `vi.mock('node:fs/promises', …)`: nobody can remove what is held. */
export async function withHeldFolder(original: () => Promise<Files>): Promise<Files> {
  const files = await original();
  const rm: Files['rm'] = async (path, options) => {
    if (path === held.path) {
      if (!held.until) throw Object.assign(new Error('resource busy or locked'), { code: 'EBUSY' });
      await held.until;
    }
    await files.rm(path, options);
  };
  return { ...files, rm };
}
