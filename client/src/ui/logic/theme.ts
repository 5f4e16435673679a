import { onScopeDispose, shallowRef, type ShallowRef } from 'vue';

/** Reads the tokens of `tokens.css` for what CSS cannot reach; the reader changes when the theme does. */
export function useTokens(): Readonly<ShallowRef<(name: string) => string>> {
  const newReader = () => {
    const style = getComputedStyle(document.documentElement);
    return (name: string) => style.getPropertyValue(name).trim();
  };
  const readToken = shallowRef(newReader());
  const observer = new MutationObserver(() => (readToken.value = newReader()));
  observer.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  onScopeDispose(() => observer.disconnect());
  return readToken;
}
