import { imageDimensionsFromData } from 'image-dimensions';

/**
 * Pictures in the form that the model services accept: one of four types, and limited in bytes and in the length of
 * each side.
 */

/** Services count the characters of the Base64 text. */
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

/**
 * Recognises the type by the first bytes of the file, whatever its name or its sender says. Returns nothing for types
 * that no service accepts.
 */
export function pictureType(start: Buffer): string | undefined {
  return start.length < 12 ? undefined : TYPES.find(({ isStart }) => isStart(start))?.mimeType;
}

/** Says in which way a picture is too large, worded to follow its name. Returns nothing if services accept it. */
export function oversizeOf(picture: Buffer, longestSide = LONGEST_SIDE): string | undefined {
  if (picture.length > LARGEST_PICTURE) return `has ${picture.length} bytes`;
  const { width = 0, height = 0 } = imageDimensionsFromData(picture) ?? {};
  return Math.max(width, height) > longestSide ? `has ${width} × ${height} pixels` : undefined;
}
