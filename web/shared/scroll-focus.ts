/** Lets the keyboard into an element while there is more in it than it shows; otherwise it would be one stop more for nothing. */
export function focusWhileScrolling(element: Element | null): void {
  if (element) sizes.observe(element);
}

/** It holds no element that has left the page. */
const sizes = new ResizeObserver((entries) => {
  for (const { target } of entries) {
    const isCut = target.scrollWidth > target.clientWidth || target.scrollHeight > target.clientHeight;
    if (isCut) target.setAttribute('tabindex', '0');
    else target.removeAttribute('tabindex');
  }
});
