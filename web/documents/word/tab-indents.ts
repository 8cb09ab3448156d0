/**
 * Turns the indents of paragraphs with tabs into padding while the Word library measures their tab stops, because it
 * counts from the wrong edge where there is a margin. Returns a function that gives the margins back.
 */
export function padTabs(main: HTMLElement): () => void {
  const indented = [...main.querySelectorAll<HTMLElement>('p:has(.docx-tab-stop)')].flatMap((paragraph) => {
    const [margin = 0, padding = 0] = (['marginLeft', 'paddingLeft'] as const).map((side) =>
      Number.parseFloat(getComputedStyle(paragraph)[side]),
    );
    return margin > 0 ? [{ style: paragraph.style, indent: margin + padding }] : [];
  });
  for (const { style, indent } of indented) Object.assign(style, { marginLeft: '0', paddingLeft: `${indent}px` });
  return () => {
    for (const { style } of indented) Object.assign(style, { marginLeft: '', paddingLeft: '' });
  };
}
