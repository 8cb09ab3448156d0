/** A number with its unit, such as "≈ 1,820", "45 km/h" or "120 m2", but no name or day such as "3号线" or "1 North". */
const VALUE = /^[^\p{L}\d]{0,3}\d+(?:[\s.,]\d{3})*(?:[.,]\d+)?\s?(?![号路年月日]|\p{Lu}\p{Ll}{3})[^\s\d]*(?:m[23])?$/u;

/** Whether this is all that a cell says. Spreadsheets can calculate with it if nothing else is copied along. */
export function isValue(text: string): boolean {
  return VALUE.test(text.trim());
}

/** Returns the text of an element without the parts that match the selector. */
export function textWithout(element: Element, parts: string): string {
  const copy = element.cloneNode(true) as Element;
  for (const part of copy.querySelectorAll(parts)) part.remove();
  return copy.textContent;
}

/**
 * Lets the browser copy another text than some elements show. They contain it only while the browser copies, so nobody
 * sees it. Returns how to end this.
 */
export function copyAs(root: Element, selector: string, textOf: (element: Element) => string): () => void {
  const page = root.ownerDocument;
  const changes: (() => void)[] = [];
  const restore = () => {
    for (const undo of changes.splice(0)) undo();
  };
  function exchange(event: ClipboardEvent) {
    // The page may not have been drawn since the last time.
    restore();
    const selection = page.getSelection();
    if (!selection?.rangeCount) return;
    const range = selection.getRangeAt(0);
    for (const element of root.querySelectorAll(selector)) {
      if (!range.intersectsNode(element)) continue;
      if (element.contains(range.commonAncestorContainer)) {
        // Somebody may want only a piece of it. But in several lines, as in a fraction, that would be another number.
        if (!String(selection).includes('\n')) return;
        event.clipboardData?.setData('text/plain', textOf(element));
        event.preventDefault();
        return;
      }
      const shown = [...element.children] as HTMLElement[];
      const text = page.createTextNode(isReached(range, element) ? textOf(element) : '');
      // A selection may begin or end within the element, and would change if its own text were replaced.
      if (element.contains(range.endContainer)) element.prepend(text);
      else element.append(text);
      for (const part of shown) part.style.display = 'none';
      changes.push(() => {
        text.remove();
        for (const part of shown) part.style.display = '';
      });
    }
    // The browser copies right after this event, and draws after that.
    requestAnimationFrame(restore);
  }
  page.addEventListener('copy', exchange);
  return () => page.removeEventListener('copy', exchange);
}

/** Whether any letter of the element is selected. Selections often begin or end just beside the first or last one. */
function isReached(range: Range, element: Element): boolean {
  // What comes before is for screen readers only.
  const visible = element.lastElementChild ?? element;
  const part = range.cloneRange();
  if (!element.contains(range.startContainer)) part.setStartBefore(visible);
  if (!element.contains(range.endContainer)) part.setEndAfter(visible);
  return /[^\s\u200b]/.test(String(part));
}
