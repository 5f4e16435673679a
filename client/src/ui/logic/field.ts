import { inject, provide, ref, useId, type InjectionKey } from 'vue';

/** What a field tells the input inside it. */
interface FieldLink {
  id: string;
  describedBy: () => string | undefined;
  invalid: () => boolean;
  /** Says under the input why it takes no notice of what stands there; null once it does. */
  refuse: (why: string | null) => void;
}

const key: InjectionKey<FieldLink> = Symbol('field');

/** Ties label, hint and error of a field to whatever input stands in it. */
export function provideField(texts: { hint: () => boolean; error: () => boolean }) {
  const refusal = ref<string | null>(null);
  const hasError = () => refusal.value !== null || texts.error();
  const id = useId();
  const hintId = `${id}-hint`;
  const errorId = `${id}-error`;
  provide(key, {
    id,
    describedBy: () => (hasError() ? errorId : texts.hint() ? hintId : undefined),
    invalid: hasError,
    refuse: (why) => (refusal.value = why),
  });
  return { id, hintId, errorId, refusal };
}

/** For an input that reads what is typed: its field shows why it could not. */
export function useRefusal(): FieldLink['refuse'] {
  return inject(key, undefined)?.refuse ?? (() => undefined);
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
