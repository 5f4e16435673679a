import { nextTick, onMounted, onUnmounted, shallowRef, watch, type Ref } from 'vue';
import { useRoute } from 'vue-router';

export interface Box {
  top: number;
  left: number;
  width: number;
  height: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface CardPlace {
  left: number;
  top: number;
  width: number;
}

export type Placement = 'right' | 'left' | 'bottom' | 'top';

/**
 * Keeps the box of one element of the page up to date while `shown`, so that a card can point at it.
 * Null when the element is missing, has no size or is hidden: the card then stands in the middle.
 */
export function useSpotlight(shown: Ref<boolean>, findTarget: () => Element | null) {
  const route = useRoute();
  const box = shallowRef<Box | null>(null);
  const follow = () => void place(false);
  const contentSize = new ResizeObserver(follow);

  async function place(scrollThere: boolean): Promise<void> {
    if (!shown.value) return;
    await nextTick();
    if (scrollThere)
      findTarget()?.scrollIntoView({ behavior: scrolling(), block: 'center', inline: 'nearest' });
    requestAnimationFrame(() => (box.value = visibleBox(findTarget())));
  }

  onMounted(() => {
    window.addEventListener('resize', follow);
    window.addEventListener('scroll', follow, true);
    // A page that arrives late changes the body only once it is higher than the window.
    for (const part of document.querySelectorAll('body, #page')) contentSize.observe(part);
  });
  onUnmounted(() => {
    window.removeEventListener('resize', follow);
    window.removeEventListener('scroll', follow, true);
    contentSize.disconnect();
  });
  watch(() => route.fullPath, follow);

  return { box, place };
}

function scrolling(): ScrollBehavior {
  return window.matchMedia('(prefers-reduced-motion: reduce)').matches ? 'instant' : 'smooth';
}

function visibleBox(element: Element | null): Box | null {
  if (!element || getComputedStyle(element).visibility === 'hidden') return null;
  const { top, left, width, height } = element.getBoundingClientRect();
  return width && height ? { top, left, width, height } : null;
}

/** The frame around a box, never cut by the upper or left edge of the window. */
export function frameAround(box: Box, margin: number, edge = 0): Box {
  return {
    top: Math.max(edge, box.top - margin),
    left: Math.max(edge, box.left - margin),
    width: box.width + 2 * margin,
    height: box.height + 2 * margin,
  };
}

/** Where the tour's card stands beside the element that it explains. */
export function tourCardPlace(box: Box, placement: Placement, cardHeight: number, window: Size): CardPlace {
  const gap = 18;
  const edge = 16;
  const width = Math.min(430, window.width - 2 * edge);
  const height = Math.min(Math.max(320, cardHeight), window.height - 2 * edge);
  const centred = box.left + box.width / 2 - width / 2;
  const { left, top } = {
    right: { left: box.left + box.width + gap, top: box.top },
    left: { left: box.left - width - gap, top: box.top },
    bottom: { left: centred, top: box.top + box.height + gap },
    top: { left: centred, top: box.top - height - gap },
  }[placement];
  return {
    left: Math.min(Math.max(left, edge), window.width - width - edge),
    top: Math.min(Math.max(top, edge), window.height - height - edge),
    width,
  };
}

/** Where the card of an announcement stands beside its menu link. */
export function newsCardPlace(link: Box, window: Size): CardPlace {
  const width = Math.min(380, window.width - 24);
  return {
    left: Math.max(12, Math.min(link.left + link.width + 18, window.width - width - 12)),
    top: Math.max(12, Math.min(link.top - 12, window.height - 340)),
    width,
  };
}
