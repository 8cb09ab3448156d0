/** The part of a `Content-Disposition` header that names a file in any script. */
export function encodedFilename(name: string): string {
  // A name that was cut inside a character holds half of one, which the encoding refuses; a buffer replaces it.
  return `filename*=UTF-8''${encodeURIComponent(Buffer.from(name).toString())}`;
}
