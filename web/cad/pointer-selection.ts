import type { CadViewer, SelectionAction } from './cad-viewer.ts';

export type CadToolMode = 'point' | 'box' | 'pan';

/** The selection box while it is drawn, in pixels from the drawing's top left corner. */
export interface SelectionRectangle {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** If the pointer moves no farther than this, it counts as a click. */
const CLICK_PIXELS = 4;

/**
 * Selects with the first button, by a click or by a box, unless the mode uses that button to move the view. Shift
 * removes from the selection, while Ctrl and Cmd add to it. Returns a function that ends this.
 */
export function installPointerSelection(
  viewer: CadViewer,
  currentMode: () => CadToolMode,
  showRectangle: (rectangle: SelectionRectangle | undefined) => void,
): () => void {
  const { element } = viewer;
  let start: PointerEvent | undefined;

  function swallow(event: Event): void {
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  function forget(): void {
    start = undefined;
    showRectangle(undefined);
  }

  function down(event: PointerEvent): void {
    if (event.button !== 0 || start || currentMode() === 'pan') return;
    swallow(event);
    start = event;
    element.setPointerCapture(event.pointerId);
  }

  function move(event: PointerEvent): void {
    if (event.pointerId !== start?.pointerId) return;
    swallow(event);
    if (currentMode() !== 'box') return;
    const { left, top } = element.getBoundingClientRect();
    showRectangle({
      left: Math.min(start.clientX, event.clientX) - left,
      top: Math.min(start.clientY, event.clientY) - top,
      width: Math.abs(event.clientX - start.clientX),
      height: Math.abs(event.clientY - start.clientY),
    });
  }

  function up(event: PointerEvent): void {
    const first = start;
    if (!first || event.pointerId !== first.pointerId) return;
    swallow(event);
    forget();
    if (element.hasPointerCapture(event.pointerId)) element.releasePointerCapture(event.pointerId);
    const isClick = Math.hypot(event.clientX - first.clientX, event.clientY - first.clientY) <= CLICK_PIXELS;
    const mode = currentMode();
    if (mode === 'box' && !isClick) viewer.selectBetween(first, event, actionOf(event));
    if (mode === 'point' && isClick) viewer.selectAt(event, actionOf(event));
  }

  const endings = [
    listen(element, 'pointerdown', down, true),
    listen(element, 'pointermove', move, true),
    listen(element, 'pointerup', up, true),
    listen(element, 'pointercancel', forget, false),
    listen(element, 'lostpointercapture', forget, false),
  ];
  return () => {
    forget();
    for (const end of endings) end();
  };
}

function actionOf({ shiftKey, ctrlKey, metaKey }: PointerEvent): SelectionAction {
  if (shiftKey) return 'remove';
  return ctrlKey || metaKey ? 'add' : 'replace';
}

function listen(
  element: HTMLElement,
  type: 'pointerdown' | 'pointermove' | 'pointerup' | 'pointercancel' | 'lostpointercapture',
  listener: (event: PointerEvent) => void,
  isFirst: boolean,
): () => void {
  element.addEventListener(type, listener, isFirst);
  return () => element.removeEventListener(type, listener, isFirst);
}
