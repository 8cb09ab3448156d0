/**
 * Lets an element take the focus while it can scroll, so that the keyboard can scroll it. At other times, the focus
 * skips it.
 */
export function focusWhileScrolling(element: Element | null): void {
  if (element) sizes.observe(element);
}

/** The observer doesn't keep elements alive that have left the page. */
const sizes = new ResizeObserver((entries) => {
  for (const { target } of entries) {
    const isCut = target.scrollWidth > target.clientWidth || target.scrollHeight > target.clientHeight;
    if (isCut) target.setAttribute('tabindex', '0');
    else target.removeAttribute('tabindex');
  }
});
