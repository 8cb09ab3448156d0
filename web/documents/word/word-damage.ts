import { strToU8, unzipSync, zipSync } from 'fflate';
import { parseXml } from '../office/office-xml.ts';

const TEXT_PART = /^word\/\w+\.xml$/i;
/** Without one of these, the Word library can't open the file. */
const NEEDED = ['graphicData', 'blip', 'spPr'];

/**
 * Empties incomplete pictures, which damaged files contain and office programs pass over. Returns nothing if the file
 * has no such picture.
 */
export function emptyBrokenPictures(bytes: Uint8Array): Uint8Array<ArrayBuffer> | undefined {
  const parts = unzipSync(bytes);
  let isChanged = false;
  for (const [path, part] of Object.entries(parts)) {
    if (!TEXT_PART.test(path)) continue;
    const xml = parseXml(new TextDecoder().decode(part));
    const broken = [...xml.querySelectorAll('graphic')].filter((graphic) => {
      const needed = graphic.querySelector('graphicData > :not(pic)') ? [] : NEEDED;
      return needed.some((name) => !graphic.querySelector(name));
    });
    if (broken.length === 0) continue;
    for (const graphic of broken) graphic.replaceChildren(xml.createElementNS(graphic.namespaceURI, 'graphicData'));
    parts[path] = strToU8(new XMLSerializer().serializeToString(xml));
    isChanged = true;
  }
  return isChanged ? zipSync(parts, { level: 0 }) : undefined;
}
