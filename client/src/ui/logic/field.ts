import { inject, provide, useId, type InjectionKey } from 'vue';

/** What a field tells the input inside it. */
interface FieldLink {
  id: string;
  describedBy: () => string | undefined;
  invalid: () => boolean;
}

const key: InjectionKey<FieldLink> = Symbol('field');

/** Ties label, hint and error of a field to whatever input stands in it. */
export function provideField(texts: { hint: () => boolean; error: () => boolean }) {
  const id = useId();
  const hintId = `${id}-hint`;
  const errorId = `${id}-error`;
  provide(key, {
    id,
    describedBy: () => (texts.error() ? errorId : texts.hint() ? hintId : undefined),
    invalid: texts.error,
  });
  return { id, hintId, errorId };
}

/** Attributes for the input itself; nothing when it stands outside a field. */
export function useField() {
  const field = inject(key, undefined);
  return () =>
    field && {
      id: field.id,
      'aria-describedby': field.describedBy(),
      'aria-invalid': field.invalid() || undefined,
    };
}
