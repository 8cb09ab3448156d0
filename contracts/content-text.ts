import { asRecord } from './common.ts';

/** Returns the text of a message in the history: its text blocks, one below the other. */
export function contentText(content: unknown): string {
  if (!Array.isArray(content)) return typeof content === 'string' ? content : '';
  const blocks = content.map(asRecord).filter((block) => block?.type === 'text');
  return blocks.map((block) => (typeof block?.text === 'string' ? block.text : '')).join('\n');
}
