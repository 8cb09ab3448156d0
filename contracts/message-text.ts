import { stripAttachmentContext } from './attachments.ts';
import { stripCanvasContextPrompt } from './canvas.ts';
import { contentText } from './content-text.ts';
import { stripGeoContextPrompt } from './geo-interaction.ts';

/** Returns what people should read of a message: its text without the blocks that the host adds for the agent. */
export function messageText(content: unknown): string {
  return stripAttachmentContext(stripGeoContextPrompt(stripCanvasContextPrompt(contentText(content))));
}
