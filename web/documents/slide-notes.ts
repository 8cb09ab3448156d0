/*
 * Finds the notes page through the relations of a slide and returns the text of its body
 * placeholder. An absent part, relation or body gives an empty string.
 */
import type { OfficeArchive } from './office-archive.ts';

/** What the speaker wrote below a slide, a line a paragraph. */
export async function notesOfSlide(archive: OfficeArchive, slidePath: string): Promise<string> {
  const [, folder = '', name = ''] = /^\/?(.*\/)([^/]+)$/.exec(slidePath) ?? [];
  const relations = parse(await archive.text(`${folder}_rels/${name}.rels`));
  const relation = [...relations.querySelectorAll('Relationship')].find((element) =>
    element.getAttribute('Type')?.endsWith('/notesSlide'),
  );
  const target = relation?.getAttribute('Target');
  if (!target) return '';
  // Targets are relative to the slide's folder: from ppt/slides/, ../notesSlides/notesSlide1.xml
  // becomes ppt/notesSlides/notesSlide1.xml.
  const path = new URL(target, `http://package/${folder}`).pathname.slice(1);
  const shapes = [...parse(await archive.text(path)).getElementsByTagNameNS('*', 'sp')];
  // Beside the text there are the slide's picture and its number.
  const body = shapes.find((shape) => shape.getElementsByTagNameNS('*', 'ph')[0]?.getAttribute('type') === 'body');
  const paragraphs = [...(body?.getElementsByTagNameNS('*', 'p') ?? [])];
  return paragraphs
    .map((paragraph) => Array.from(paragraph.getElementsByTagNameNS('*', 't'), (text) => text.textContent).join(''))
    .join('\n')
    .trim();
}

/**
 * An absent part arrives as undefined and becomes an empty document, in which queries find
 * nothing.
 */
function parse(xml = '<none/>'): Document {
  return new DOMParser().parseFromString(xml, 'application/xml');
}
