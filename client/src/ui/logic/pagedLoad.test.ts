/*
 * Checks which page and which rows `usePagedLoad` shows when a request fails, and what `reload`
 * then repeats. The requests answer at once, so waiting one timer turn is enough to see the
 * outcome.
 */
import { effectScope } from 'vue';
import { expect, it } from 'vitest';
import { usePagedLoad } from './pagedLoad.ts';

const settled = () => new Promise((resolve) => setTimeout(resolve));

it('counts a page as turned only when it came', async () => {
  const broken = new Set([3]);
  const scope = effectScope();
  const list = scope.run(() =>
    usePagedLoad((page) =>
      broken.has(page) ? Promise.reject(new Error('oprit')) : Promise.resolve({ page }),
    ),
  );
  if (!list) expect.fail();
  const { page, error, data, reload } = list;

  page.value = 2;
  await settled();
  page.value = 3;
  // The page asked for shows at once; after the failure it falls back to 2, the page named in the
  // last reply.
  expect(page.value).toBe(3);
  await settled();
  expect([page.value, data.value, error.value]).toEqual([2, { page: 2 }, 'oprit']);

  broken.clear();
  // Page 3 is still the one wanted, so the reload asks for it and not for page 2.
  await reload();
  await settled();
  expect([page.value, error.value]).toEqual([3, null]);
  scope.stop();
});

it('shows nothing of an earlier search beside a later one, which alone is asked again', async () => {
  let text = 'ciment';
  let isBroken = false;
  const scope = effectScope();
  const { page, error, data, reload } =
    scope.run(() =>
      usePagedLoad(
        (page, search) => (isBroken ? Promise.reject(new Error('oprit')) : Promise.resolve({ page, search })),
        () => text,
      ),
    ) ?? expect.fail();
  page.value = 2;
  await settled();
  isBroken = true;
  text = 'vopsea';
  page.value = 1;
  // The list does not blink with each search while one types.
  expect(data.value).toEqual({ page: 2, search: 'ciment' });
  await settled();
  // Rows of another search are dropped only once the new one has failed.
  expect([data.value, error.value]).toEqual([undefined, 'oprit']);

  // It may be typed on meanwhile.
  text = 'vopsea albă';
  // The reload repeats the search stored with the last request, so the newly typed text is not
  // used.
  isBroken = false;
  await reload();
  expect([data.value, error.value]).toEqual([{ page: 1, search: 'vopsea' }, null]);
  scope.stop();
});
