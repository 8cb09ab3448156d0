/**
 * Cuts sections that are longer than their paper into pages. A paragraph stays whole, a table is cut between its rows, and
 * each page gets the header and the footer of its section.
 */
export function paginate(sections: readonly HTMLElement[]): HTMLElement[] {
  return sections.flatMap((section) => {
    const page = section.getBoundingClientRect();
    const height = Number.parseFloat(getComputedStyle(section).minHeight);
    const articles = section.querySelectorAll<HTMLElement>(':scope > article');
    const [article] = articles;
    // Columns flow by themselves, and so does what several sections share.
    if (!article || articles.length > 1 || article.style.columnCount || !(page.height > height + 1)) return [section];

    const surroundings = page.height - article.getBoundingClientRect().height;
    const parts = cut(article, height - surroundings);
    const pages = parts.map((part, index) => {
      if (index === 0) return section;
      const next = section.cloneNode(false) as HTMLElement;
      for (const child of section.children) {
        if (child === article) next.append(part);
        else if (/^(?:HEADER|FOOTER)$/.test(child.tagName)) next.append(child.cloneNode(true));
      }
      return next;
    });
    section.after(...pages.slice(1));
    // Notes stand at the end of their section.
    const notes = section.querySelector(':scope > article ~ ol');
    if (notes) pages.at(-1)?.querySelector('article')?.after(notes);
    return pages;
  });
}

/** The article and those that follow it, none higher than `room` unless a single piece of it is. */
function cut(article: HTMLElement, room: number): HTMLElement[] {
  const pieces = [...article.children].flatMap((child) =>
    child.tagName === 'TABLE' ? [...child.querySelectorAll<HTMLElement>(':scope > tr, :scope > tbody > tr')] : [child],
  );
  // Everything is measured before anything moves: each move would lay out the whole document again.
  const places = pieces.map((piece) => piece.getBoundingClientRect());
  const firsts: Element[] = [];
  let top = places[0]?.top ?? 0;
  for (const [index, place] of places.entries()) {
    if (place.bottom - top <= room || place.top === top) continue;
    const first = pieces[index];
    if (first) firsts.push(first);
    top = place.top;
  }

  const parts = [article];
  for (const first of firsts.reverse()) {
    const part = article.cloneNode(false) as HTMLElement;
    const table = first.closest('table');
    let following: Element | null = first;
    if (table && table.parentElement === article) {
      following = table;
      if (first.previousElementSibling?.tagName === 'TR') {
        const rest = table.cloneNode(false) as HTMLElement;
        const columns = table.querySelector(':scope > colgroup');
        if (columns) rest.append(columns.cloneNode(true));
        rest.append(...followersOf(first));
        table.after(rest);
        following = rest;
      }
    }
    part.append(...followersOf(following));
    parts.splice(1, 0, part);
  }
  return parts;
}

function followersOf(first: Element): Element[] {
  const siblings = [...(first.parentElement?.children ?? [])];
  return siblings.slice(siblings.indexOf(first));
}
