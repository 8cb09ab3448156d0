/** Returns the part of a `Content-Disposition` header that can name a file in any script. */
export function encodedFilename(name: string): string {
  // A name that was cut inside a character ends with half of it, which `encodeURIComponent` refuses. The buffer
  // replaces it.
  return `filename*=UTF-8''${encodeURIComponent(Buffer.from(name).toString())}`;
}
