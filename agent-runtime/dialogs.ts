/*
 * Turns an extension's UI calls into `extension_ui_request` events with fresh ids, and brings the
 * answers back to the promises waiting for them. A question keeps a settle function in a shared
 * map under its id. An answer, the time limit and `closeAll` all end a dialog through that
 * function, which removes its own entry, so whatever comes second finds nothing.
 */
import { randomUUID } from 'node:crypto';
import type { JsonRecord } from '../contracts/common.ts';
import type { DialogRequest, ExtensionUi } from '../contracts/extension.ts';

/**
 * What extensions show and ask the user. The workbench watches a dialog's time limit. A dialog that nobody sees is
 * ended here a little later.
 */

const UNSEEN_GRACE_MS = 5_000;

export class Dialogs {
  private readonly announce: (event: JsonRecord) => void;
  private readonly open = new Map<string, (answer: JsonRecord) => void>();

  constructor(announce: (event: JsonRecord) => void) {
    this.announce = announce;
  }

  readonly ui: ExtensionUi = {
    select: (request) => this.ask('select', request, textValue),
    // A "no" gives false, while null means that the dialog was cancelled or `confirmed` wasn't a
    // boolean.
    confirm: (request) =>
      this.ask('confirm', request, ({ confirmed }) => (typeof confirmed === 'boolean' ? confirmed : null)),
    input: (request) => this.ask('input', request, textValue),
    editor: (request) => this.ask('editor', request, textValue),
    notify: (message, type = 'info') => this.tell('notify', { message, notifyType: type }),
    setStatus: (key, text) => this.tell('setStatus', { statusKey: key, statusText: text }),
    setEditorText: (text) => this.tell('set_editor_text', { text }),
  };

  /** Takes the user's answer. Answers to a dialog that has already ended are ignored. */
  answer(response: JsonRecord): void {
    this.open.get(String(response.id))?.(response);
  }

  closeAll(): void {
    // Settling deletes from the map, so the loop walks a copy.
    for (const settle of [...this.open.values()]) settle({ cancelled: true });
  }

  private tell(method: string, members: JsonRecord): string {
    const id = randomUUID();
    this.announce({ type: 'extension_ui_request', id, method, ...members });
    return id;
  }

  private ask<Answer>(
    method: string,
    request: DialogRequest,
    read: (answer: JsonRecord) => Answer | null,
  ): Promise<Answer | null> {
    return new Promise((resolve) => {
      const id = this.tell(method, { ...request });
      // A `timeout` of 10,000 ms ends the dialog here after 15,000 ms. Without one, it waits for
      // an answer or `closeAll`.
      const timer =
        request.timeout === undefined
          ? undefined
          : setTimeout(() => this.answer({ id, cancelled: true }), request.timeout + UNSEEN_GRACE_MS);
      this.open.set(id, (answer) => {
        clearTimeout(timer);
        this.open.delete(id);
        resolve(answer.cancelled === true ? null : read(answer));
      });
    });
  }
}

function textValue({ value }: JsonRecord): string | null {
  return typeof value === 'string' ? value : null;
}
