import { onScopeDispose } from 'vue';

/** Of each part of the window what a change of page leaves alone, and a reload would lose. */
const keepers = new Set<() => string | null>();

/** Names such a thing, or null while there is none; what a component names goes with it. */
export function tellKept(what: () => string | null): void {
  keepers.add(what);
  onScopeDispose(() => keepers.delete(what), true);
}

export const keptInWindow = (): string[] => [...keepers].flatMap((what) => what() ?? []);
