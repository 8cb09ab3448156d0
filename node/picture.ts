import { imageDimensionsFromData } from 'image-dimensions';

/** Pictures as the model services take them: of four types, and neither too long in bytes nor at a side. */

/** In characters of Base64, as services count. */
const LONGEST_DATA = 5 * 1024 * 1024;
export const LARGEST_PICTURE = (LONGEST_DATA / 4) * 3;
const LONGEST_SIDE = 8_000;

const TYPES: { mimeType: string; isStart: (bytes: Buffer) => boolean }[] = [
  { mimeType: 'image/png', isStart: (bytes) => bytes.subarray(1, 4).equals(Buffer.from('PNG')) },
  { mimeType: 'image/jpeg', isStart: (bytes) => bytes.readUIntBE(0, 3) === 0xffd8ff },
  { mimeType: 'image/gif', isStart: (bytes) => bytes.toString('latin1', 0, 4) === 'GIF8' },
  {
    mimeType: 'image/webp',
    isStart: (bytes) => bytes.toString('latin1', 0, 4) === 'RIFF' && bytes.toString('latin1', 8, 12) === 'WEBP',
  },
];

/** What the first bytes of a file show, whatever its name or its sender says. Nothing for what no service takes. */
export function pictureType(start: Buffer): string | undefined {
  return start.length < 12 ? undefined : TYPES.find(({ isStart }) => isStart(start))?.mimeType;
}

/** What is too large about a picture, to be said behind its name; nothing when a service takes it. */
export function oversizeOf(picture: Buffer, longestSide = LONGEST_SIDE): string | undefined {
  if (picture.length > LARGEST_PICTURE) return `has ${picture.length} bytes`;
  const { width = 0, height = 0 } = imageDimensionsFromData(picture) ?? {};
  return Math.max(width, height) > longestSide ? `has ${width} × ${height} pixels` : undefined;
}
