import { setImmediate as nextTurn } from 'node:timers/promises';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';

const [QUOTE, BACKSLASH, OPEN_LIST, CLOSE_LIST, OPEN_OBJECT, CLOSE_OBJECT] = [0x22, 0x5c, 0x5b, 0x5d, 0x7b, 0x7d];
/** How long the host may be busy with features before others are served. */
const TURN_MS = 8;

/**
 * Passes on the features of a GeoJSON collection one by one, and lets other work go on in between, because a published
 * file may have a hundred megabytes. Returns whether the text is a feature collection. If it isn't even valid JSON, the
 * parser's error is thrown.
 */
export async function readFeatures(text: Buffer, visit: (feature: JsonRecord) => void): Promise<boolean> {
  let depth = 0;
  let isInText = false;
  let objectStart = -1;
  /** The position of the list of features, once its brackets are found. */
  let listStart = -1;
  let listEnd = -1;
  /** The texts between the features, where only commas are allowed. */
  const gaps: string[] = [];
  let gapStart = 0;
  let key = '';
  let textStart = 0;
  let busySince = performance.now();

  for (let index = 0; index < text.length; index += 1) {
    const byte = text[index];
    if (isInText) {
      if (byte === BACKSLASH) index += 1;
      else if (byte === QUOTE) {
        isInText = false;
        if (depth === 1) key = text.toString('latin1', textStart, index);
      }
      continue;
    }
    if (byte === QUOTE) {
      isInText = true;
      textStart = index + 1;
    } else if (byte === OPEN_OBJECT || byte === OPEN_LIST) {
      if (depth === 1 && byte === OPEN_LIST && key === 'features' && listStart < 0) {
        listStart = index;
        gapStart = index + 1;
      }
      if (depth === 2 && byte === OPEN_OBJECT && listStart >= 0 && listEnd < 0) {
        objectStart = index;
        gaps.push(text.toString('utf8', gapStart, index));
      }
      depth += 1;
    } else if (byte === CLOSE_OBJECT || byte === CLOSE_LIST) {
      depth -= 1;
      if (depth === 1 && listStart >= 0 && listEnd < 0) listEnd = index;
      if (depth !== 2 || objectStart < 0) continue;
      visit(JSON.parse(text.toString('utf8', objectStart, index + 1)));
      objectStart = -1;
      gapStart = index + 1;
      if (performance.now() - busySince < TURN_MS) continue;
      await nextTurn();
      busySince = performance.now();
    }
  }
  if (listStart < 0) return false;
  if (listEnd < 0) throw new SyntaxError('Unexpected end of JSON input');
  gaps.push(text.toString('utf8', gapStart, listEnd));
  const frame = `${text.toString('utf8', 0, listStart)}[${gaps.join('{}')}]${text.toString('utf8', listEnd + 1)}`;
  // Programs on Windows often write a byte order mark at the beginning of a file.
  return asRecord(JSON.parse(frame.replace(/^\uFEFF/, '')))?.type === 'FeatureCollection';
}
