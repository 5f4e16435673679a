import { getCurrentInstance, isVNode, ref, type ComponentInternalInstance, type Ref } from 'vue';

const printing = ref(false);
let application: ComponentInternalInstance | undefined;

/** Whether the page is being printed: paper neither scrolls nor narrows, so whatever is drawn in part is drawn whole. */
export function usePrinting(): Readonly<Ref<boolean>> {
  if (!application) {
    application = getCurrentInstance()?.root;
    window.addEventListener('beforeprint', begin);
    window.addEventListener('afterprint', () => (printing.value = false));
  }
  return printing;
}

function begin(): void {
  printing.value = true;
  if (application) drawNow(application);
}

/** Firefox copies the page for its sheets before Vue's next turn comes, so what has changed is drawn at once. */
function drawNow(component: ComponentInternalInstance): void {
  if (component.effect.dirty) component.update();
  drawBelow(component.subTree);
}

function drawBelow(node: unknown): void {
  if (Array.isArray(node)) node.forEach(drawBelow);
  else if (isVNode(node) && node.component) drawNow(node.component);
  else if (isVNode(node)) drawBelow(node.children);
}
