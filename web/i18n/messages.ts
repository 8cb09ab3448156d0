/*
 * Merges the tables of texts into one object, from which the exports are derived. When the module
 * loads, `tableOf` splits it into one table for each language, and the third texts become entries
 * such as `document.unknownCitations_one`. At compile time the same object yields the permitted
 * keys and the placeholders for which `i18n.t` demands values. If two tables had the same key, the
 * one spread later would win.
 */
import { appMessages } from './messages/app.ts';
import { canvasMessages } from './messages/canvas.ts';
import { capabilityMessages } from './messages/capability.ts';
import { citationMessages } from './messages/citation.ts';
import { commandsMessages } from './messages/commands.ts';
import { commonMessages } from './messages/common.ts';
import { conversationMessages } from './messages/conversation.ts';
import { dialogMessages } from './messages/dialog.ts';
import { documentMessages } from './messages/document.ts';
import { extensionMessages } from './messages/extension.ts';
import { geoMessages } from './messages/geo.ts';
import { headerMessages } from './messages/header.ts';
import { modelMessages } from './messages/model.ts';
import { officeMessages } from './messages/office.ts';
import { sessionsMessages } from './messages/sessions.ts';
import { settingsMessages } from './messages/settings.ts';
import { shellMessages } from './messages/shell.ts';
import { updateMessages } from './messages/update.ts';
import { videoMessages } from './messages/video.ts';
import { welcomeMessages } from './messages/welcome.ts';
import { windowMessages } from './messages/window.ts';
import { workspaceMessages } from './messages/workspace.ts';
import { workspaceFlowMessages } from './messages/workspace-flow.ts';

/**
 * Every text of the workbench, in Chinese and English side by side, so that none can be missing in one language. If the
 * English text contains a count, a third text is its singular.
 */
const MESSAGES = {
  ...appMessages,
  ...headerMessages,
  ...windowMessages,
  ...shellMessages,
  ...dialogMessages,
  ...commandsMessages,
  ...commonMessages,
  ...updateMessages,
  ...workspaceFlowMessages,
  ...sessionsMessages,
  ...settingsMessages,
  ...modelMessages,
  ...capabilityMessages,
  ...welcomeMessages,
  ...conversationMessages,
  ...extensionMessages,
  ...citationMessages,
  ...canvasMessages,
  ...documentMessages,
  ...officeMessages,
  ...geoMessages,
  ...videoMessages,
  ...workspaceMessages,
};

export type MessageKey = keyof typeof MESSAGES;
type MessageTable = Readonly<Record<MessageKey, string>>;

/**
 * The position within an entry decides the language: 0 is Chinese, 1 is English.
 */
export const MESSAGES_ZH_CN = tableOf(0);
export const MESSAGES_EN_US = tableOf(1);
/** The library looks for singulars under these keys. */
export const SINGULARS_EN_US: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(MESSAGES).flatMap(([key, [, , singular]]: [string, readonly string[]]) =>
    singular ? [[`${key}_one`, singular]] : [],
  ),
);

/** The names of the placeholders in a key's texts. */
export type Placeholder<Key extends string> = Key extends MessageKey ? PlaceholderIn<(typeof MESSAGES)[Key][1]> : never;

/**
 * Takes the first name and repeats with the rest: 'a {{x}} b {{y}}' gives 'x' | 'y'. This needs
 * the literal types that `as const` keeps in the tables; for a plain `string` the result is
 * `never`, and no value would be required.
 */
type PlaceholderIn<Text extends string> = Text extends `${string}{{${infer Name}}}${infer Rest}`
  ? Name | PlaceholderIn<Rest>
  : never;

/**
 * `Object.fromEntries` forgets the keys, so the cast restores them. It holds only while each entry
 * has a text in both columns.
 */
function tableOf(column: 0 | 1): MessageTable {
  const texts = Object.entries(MESSAGES).map(([key, pair]) => [key, pair[column]]);
  return Object.fromEntries(texts) as MessageTable;
}
