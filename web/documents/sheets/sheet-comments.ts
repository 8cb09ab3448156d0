import type { OfficeArchive } from '../office/office-archive.ts';
import { readXml, relationsOf } from '../office/office-xml.ts';
import { withSigns } from '../office/xml-text.ts';
import { areaOf } from './sheet-reader.ts';

export interface SheetComment {
  readonly row: number;
  readonly column: number;
  readonly text: string;
}

/** Reads the comments on a sheet's cells. */
export async function readComments(archive: OfficeArchive, sheetPath: string): Promise<readonly SheetComment[]> {
  const [[, path = ''] = []] = await relationsOf(archive, sheetPath, 'comments');
  if (!path) return [];
  return Array.from((await readXml(archive, path)).getElementsByTagNameNS('*', 'comment'), (comment) => {
    const { top: row, left: column } = areaOf(comment.getAttribute('ref') ?? 'A1');
    const text = Array.from(comment.getElementsByTagNameNS('*', 't'), ({ textContent }) => textContent).join('');
    return { row, column, text: withSigns(text).trim() };
  });
}
