import { asRecord } from './common.ts';

/** The text of a message as it stands in the history: its text blocks, one below the other. */
export function contentText(content: unknown): string {
  if (!Array.isArray(content)) return typeof content === 'string' ? content : '';
  const blocks = content.map(asRecord).filter((block) => block?.type === 'text');
  return blocks.map((block) => (typeof block?.text === 'string' ? block.text : '')).join('\n');
}
