/** What a text box keeps free above and below its text, in pixels. */
const PADDING = 9.6;
const SMALLEST = 0.6;

/**
 * Makes text smaller that is longer than its box, because it would lie on the text around it. Few computers have all fonts
 * of a document, and the others are often wider.
 */
export function fitTexts(main: HTMLElement): void {
  const boxes = [...main.querySelectorAll<HTMLElement>('.shape-text')].map((box) => {
    const texts = [...box.children] as HTMLElement[];
    const [first, last] = [texts[0], texts.at(-1)];
    const height = first && last ? last.offsetTop + last.offsetHeight - first.offsetTop : 0;
    return { texts, share: (box.clientHeight - PADDING) / height };
  });
  for (const { texts, share } of boxes) {
    if (share >= 1 || share <= 0) continue;
    for (const { style } of texts) style.setProperty('zoom', String(Math.max(SMALLEST, share)));
  }
}
