import { createHash } from 'node:crypto';

/** Returns the digest in hexadecimal. For files use `hashFile`, which reads them block by block. */
export function sha256(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}
