import { onScopeDispose, watch, type Ref, type ShallowRef } from 'vue';

type ElementRef = Readonly<ShallowRef<HTMLElement | null>>;

const distance = 4;

/** Holds an open list (a `popover`) to its field: above everything, cut by nothing, on the side with more room. */
export function useFloating(field: ElementRef, list: ElementRef, open: Ref<boolean>): void {
  function place() {
    if (!field.value || !list.value) return;
    const { top, bottom, left, width } = field.value.getBoundingClientRect();
    const above =
      window.innerHeight - bottom < list.value.offsetHeight + distance && top > window.innerHeight - bottom;
    Object.assign(list.value.style, {
      left: `${left}px`,
      width: `${width}px`,
      top: above ? 'auto' : `${bottom + distance}px`,
      bottom: above ? `${window.innerHeight - top + distance}px` : 'auto',
    });
  }

  const release = () => {
    window.removeEventListener('scroll', place, true);
    window.removeEventListener('resize', place);
  };
  onScopeDispose(release);
  watch(
    open,
    (isOpen) => {
      list.value?.togglePopover(isOpen);
      release();
      if (!isOpen) return;
      place();
      // Captured, because any box around the field may scroll.
      window.addEventListener('scroll', place, true);
      window.addEventListener('resize', place);
    },
    { flush: 'post' },
  );
}
