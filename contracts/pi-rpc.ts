/** Readers for those requests and events of the agent runtime that every client treats alike. */

const DIALOG_METHODS = ['select', 'confirm', 'input', 'editor'];

export interface PiMessageQueue {
  steering: string[];
  followUp: string[];
}

/** Whether an extension's request waits for the user's answer. Its other requests are only shown. */
export function isPiExtensionDialogRequest(request: { type?: unknown; method?: unknown }): boolean {
  return request.type === 'extension_ui_request' && DIALOG_METHODS.includes(String(request.method));
}

/** Returns the complete queue of pending messages from a `queue_update` event. Empty lists mean an empty queue. */
export function parsePiMessageQueue(event: unknown): PiMessageQueue | undefined {
  if (typeof event !== 'object' || event === null) return undefined;
  const { steering, followUp } = event as { steering?: unknown; followUp?: unknown };
  return isTextList(steering) && isTextList(followUp)
    ? { steering: [...steering], followUp: [...followUp] }
    : undefined;
}

function isTextList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === 'string');
}
