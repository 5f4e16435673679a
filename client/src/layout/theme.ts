/*
 * Keeps the chosen theme for code to read and mirrors it on the root element.
 */
import { readonly, ref } from 'vue';
import type { StoredUser } from '../stores/session.ts';

type Theme = StoredUser['theme'];

const theme = ref<Theme>('light');

/**
 * Changes go through `applyTheme`, which keeps both in step.
 */
export const currentTheme = readonly(theme);

export function applyTheme(chosen: Theme): void {
  theme.value = chosen;
  document.documentElement.dataset.theme = chosen;
}
