/** The length of name that every file system accepts, with room for additions. */
const MAXIMUM_BYTES = 235;

/**
 * Shortens a name to at most `maximum` UTF-16 units, and further if it would still be too long for a disk, where a
 * Chinese character takes three bytes. No character is split, and `ending` is kept after the cut.
 */
export function cutFileName(name: string, maximum: number, ending = ''): string {
  const stem = name.slice(0, name.length - ending.length);
  let units = ending.length;
  let bytes = Buffer.byteLength(ending);
  let kept = 0;
  for (const character of stem) {
    units += character.length;
    bytes += Buffer.byteLength(character);
    if (units > maximum || bytes > MAXIMUM_BYTES) return stem.slice(0, kept) + ending;
    kept += character.length;
  }
  return name;
}
