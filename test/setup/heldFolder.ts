type Files = typeof import('node:fs/promises');

/** A folder that another program holds, as Windows tells it; "" for none. */
export const held = { path: '' };

/** For `vi.mock('node:fs/promises', …)`: nobody can remove the held folder. */
export async function withHeldFolder(original: () => Promise<Files>): Promise<Files> {
  const files = await original();
  const rm: Files['rm'] = (path, options) =>
    path === held.path
      ? Promise.reject(Object.assign(new Error('resource busy or locked'), { code: 'EBUSY' }))
      : files.rm(path, options);
  return { ...files, rm };
}
