import { createHash } from 'node:crypto';
import type { JsonRecord } from '../../contracts/common.ts';

/** Under which key the thinking time of a message is kept, since the message itself doesn't carry it. */
export function thinkingKey({ responseId, role, timestamp, content }: JsonRecord): string {
  if (typeof responseId === 'string' && responseId !== '') return `thinking:response:${responseId}`;
  const signature = createHash('sha256').update(JSON.stringify({ role, timestamp, content }));
  return `thinking:message:${signature.digest('hex').slice(0, 24)}`;
}
