/** The end of a prompt, which tells the agent which uploaded files belong to the turn. */

export const ATTACHMENT_CONTEXT_BEGIN = '<!-- orbanquel-attachment-context -->';
export const ATTACHMENT_CONTEXT_END = '<!-- /orbanquel-attachment-context -->';

export const MAX_ATTACHMENT_BYTES = 50 * 1024 * 1024;
export const ATTACHMENT_TOO_LARGE = "Attachment exceeds the 50 MB limit\nPlease provide the file's path.";

/** A file that a user uploaded into a workspace. All conversations of the workspace share it. */
export interface AttachmentRecord {
  id: string;
  name: string;
  /** Its form is `attachments/<id>/<name>`, relative to the workspace. */
  relativePath: string;
  mimeType: string;
  size: number;
  sha256: string;
  kind: 'image' | 'pdf' | 'table' | 'archive' | 'document' | 'other';
  source: 'picker' | 'drop' | 'clipboard';
  /** The conversation that uploaded it, or null if an earlier version didn't record that. */
  sourceConversationId: string | null;
  status: 'ready';
  createdAt: string;
}

interface PromptAttachment {
  name: string;
  /** Relative to the workspace directory, with forward slashes. */
  relativePath: string;
  mimeType: string;
  size: number;
}

/**
 * Returns an empty text if there are no attachments. The lines with the paths are also read back to match a message
 * with its files. `pictures` are the attachments that the message also contains as pictures, in their order.
 */
export function buildAttachmentContext(
  attachments: readonly PromptAttachment[],
  seesPictures = true,
  pictures: readonly PromptAttachment[] = [],
): string {
  if (attachments.length === 0) return '';
  const hasUnseen = !seesPictures && attachments.some(({ mimeType }) => mimeType.startsWith('image/'));
  const lines = [
    '本轮用户消息包含以下会话附件。文件均位于当前任务工作目录内：',
    ...attachments.flatMap((attachment, index) => [
      `${index + 1}. ${attachment.name}`,
      `   相对路径：${attachment.relativePath}`,
      `   类型：${attachment.mimeType}`,
      `   大小：${readableSize(attachment.size)}`,
      ...(seesPictures ? pictureLine(attachment, pictures.indexOf(attachment) + 1) : []),
    ]),
    '请根据用户请求读取所需附件。不要假定尚未读取的文件内容。',
    // The message stays in the conversation when its user chooses a model that sees pictures.
    ...(hasUnseen ? ['只要 read 的说明没有提到图片，就不要用 read 读取图片附件，也不要假定图片内容。'] : []),
  ];
  return `\n\n${ATTACHMENT_CONTEXT_BEGIN}\n${lines.join('\n')}\n${ATTACHMENT_CONTEXT_END}`;
}

/** Returns the message as the user wrote it, without the attachment block at its end. */
export function stripAttachmentContext(message: string): string {
  const begin = message.endsWith(ATTACHMENT_CONTEXT_END) ? message.lastIndexOf(`\n\n${ATTACHMENT_CONTEXT_BEGIN}`) : -1;
  return (begin < 0 ? message : message.slice(0, begin)).trimEnd();
}

/** Without it, a picture that is missing in the message would be taken for the next one. */
function pictureLine({ mimeType }: PromptAttachment, number: number): string[] {
  if (number > 0) return [`   图片：本消息中的第 ${number} 张`];
  return mimeType.startsWith('image/') ? ['   图片：不在本消息中'] : [];
}

function readableSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KiB` : `${(bytes / 1024 ** 2).toFixed(1)} MiB`;
}
