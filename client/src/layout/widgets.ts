import type { Component } from 'vue';
import AiWidget from './aiWidget/AiWidget.vue';
import CifWidget from './cifWidget/CifWidget.vue';

/** The round buttons at the lower right and what they open. Each stands here once it is built. */
export const floatingWidgets: Partial<Record<'CifWidget' | 'AiWidget', Component>> = {
  AiWidget,
  CifWidget,
};
