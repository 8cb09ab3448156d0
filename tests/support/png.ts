/** Returns a file with the dimensions and the size of a PNG, but without a picture in it. */
export function pngOf(width: number, height: number, size = 64): Buffer {
  const bytes = Buffer.alloc(size);
  bytes.write('89504e470d0a1a0a0000000d49484452', 'hex');
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return bytes;
}
