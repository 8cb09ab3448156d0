import { createHash } from 'node:crypto';
import type { JsonRecord } from '../../contracts/common.ts';

/**
 * Returns the key under which the thinking time of a message is stored, because the message itself doesn't contain that
 * time. The key is the same for a message in an event and in the file, because its members have the same order.
 */
export function thinkingKey({ responseId, role, timestamp, content }: JsonRecord): string {
  if (typeof responseId === 'string' && responseId !== '') return `thinking:response:${responseId}`;
  const signature = createHash('sha256').update(JSON.stringify({ role, timestamp, content }));
  return `thinking:message:${signature.digest('hex').slice(0, 24)}`;
}
