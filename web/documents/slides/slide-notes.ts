import type { OfficeArchive } from '../office/office-archive.ts';
import { readXml, relationsOf } from '../office/office-xml.ts';

/** Returns the speaker's notes of a slide, with a line for each paragraph. */
export async function notesOfSlide(archive: OfficeArchive, slidePath: string): Promise<string> {
  const [notes] = await relationsOf(archive, slidePath.replace(/^\//, ''), 'notesSlide');
  if (!notes) return '';
  const [, path] = notes;
  const shapes = [...(await readXml(archive, path)).getElementsByTagNameNS('*', 'sp')];
  const placeholderOf = (shape: Element) => shape.getElementsByTagNameNS('*', 'ph')[0];
  // The notes also contain a picture of the slide and its number.
  const body = shapes.find((shape) => placeholderOf(shape)?.getAttribute('type') === 'body');
  // Converted presentations may have them in a text box.
  const texts = body ? [body] : shapes.filter((shape) => !placeholderOf(shape));
  const paragraphs = texts.flatMap((text) => [...text.getElementsByTagNameNS('*', 'p')]);
  return paragraphs
    .map((paragraph) => Array.from(paragraph.getElementsByTagNameNS('*', 't'), (text) => text.textContent).join(''))
    .join('\n')
    .trim();
}
