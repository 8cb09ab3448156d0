import { stripAttachmentContext } from './attachments.ts';
import { stripCanvasContextPrompt } from './canvas.ts';
import { asRecord } from './common.ts';
import { stripGeoContextPrompt } from './geo-interaction.ts';

/** What people read of a message: its text without the blocks that the host adds for the agent. */
export function messageText(content: unknown): string {
  return stripAttachmentContext(stripGeoContextPrompt(stripCanvasContextPrompt(plainText(content))));
}

function plainText(content: unknown): string {
  if (!Array.isArray(content)) return typeof content === 'string' ? content : '';
  const blocks = content.map(asRecord).filter((block) => block?.type === 'text');
  return blocks.map((block) => (typeof block?.text === 'string' ? block.text : '')).join('\n');
}
