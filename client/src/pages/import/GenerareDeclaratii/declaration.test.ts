/*
 * Takes one `useDeclaration` through its whole life in a single effect scope: the first answer, a
 * failure, a reload, a change beside the period, and a period with nothing to ask for. The
 * reactive form drives it, and `asked` records each call of `again`, so the steps build on one
 * another and their order matters.
 */
import { effectScope, reactive } from 'vue';
import { expect, it } from 'vitest';
import { useDeclaration } from './declaration.ts';

/**
 * A timer fires only after the pending promise callbacks, so Vue's watchers and the mocked answers
 * have run by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

it('makes the declaration of the chosen period, also after a failure, and shows no other one as its own', async () => {
  const form = reactive({ luna: 1, tip: 'L', choice: '' });
  const asked: string[] = [];
  let isDown = false;
  const scope = effectScope();
  const { latest, current, error, reload } =
    scope.run(() =>
      useDeclaration({
        first: () => {
          // The first answer changes the period itself, yet `asked` stays empty: the watcher
          // ignores the change from no declaration to one.
          Object.assign(form, { luna: 12, tip: 'T' });
          return Promise.resolve('trimestrul');
        },
        period: () => [form.luna, form.tip],
        dependsOn: () => form.choice,
        again: () => {
          asked.push(`${form.luna} ${form.tip} ${form.choice}`);
          if (form.luna > 12) return null;
          return isDown ? Promise.reject(new Error('oprit')) : Promise.resolve(`luna ${form.luna}`);
        },
      }),
    ) ?? expect.fail();
  await settled();
  expect([current.value, asked]).toEqual(['trimestrul', []]);

  isDown = true;
  Object.assign(form, { luna: 11, tip: 'L' });
  await settled();
  // The failed question leaves the old declaration in `latest`, but that one is of month 12, so
  // `current` is empty.
  expect([current.value, latest.value, error.value]).toEqual([undefined, 'trimestrul', 'oprit']);
  isDown = false;
  await reload();
  expect([form.luna, form.tip, current.value, error.value]).toEqual([11, 'L', 'luna 11', null]);

  // What else is chosen leaves the figures of the period in sight while they are made anew.
  form.choice = 'AS';
  expect(current.value).toBe('luna 11');
  await settled();
  // The first two entries are the failed question and its reload; the third comes from the choice
  // alone.
  expect(asked).toEqual(['11 L ', '11 L ', '11 L AS']);

  form.luna = 13;
  await settled();
  // For month 13 `again` returns null: the declaration of month 11 is kept under its own period,
  // and no error arises.
  expect([current.value, latest.value, error.value]).toEqual([undefined, 'luna 11', null]);
  scope.stop();
});
