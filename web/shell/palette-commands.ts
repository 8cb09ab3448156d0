/*
 * Builds the entries of the command palette from the state of the conversation in view. The caller
 * passes flags and callbacks, and each entry takes its label, its description and its disabled
 * state from them at the moment of the call, so the list must be built again when they change. The
 * shortcuts here are text to display. The key presses themselves are handled by `useShortcuts`, so
 * both places have to agree.
 */
import type { Translate } from '../i18n/i18n.ts';
import { shortcutText } from '../shared/shortcut-text.ts';
import type { Command } from './command-palette.tsx';

interface CommandContext {
  /** Whether an agent is running for the conversation in view. */
  readonly hasAgent: boolean;
  /** Whether the conversation in view is answering or compacting its context. */
  readonly isBusy: boolean;
  readonly isDockOpen: boolean;
  readonly isCanvasOpen: boolean;
  /**
   * While this is false, the canvas command stays in the list but is disabled.
   */
  readonly hasCanvas: boolean;
  /**
   * The callbacks are handed over as bare `action` functions, detached from this object, so they
   * must not depend on `this`.
   */
  startConversation(): void;
  toggleFiles(): void;
  toggleCanvas(): void;
  openModel(): void;
  compact(): Promise<void>;
  openSettings(): void;
}

/** Returns all commands of the command palette. */
export function paletteCommands(t: Translate, context: CommandContext): Command[] {
  // Browsers reserve these keys for their own windows.
  const inDesktop = (shortcut: string) => (window.orbanquelDesktop ? { shortcut } : {});
  // Undefined while an agent is running, so that `??` below falls through to the usual
  // description. Otherwise this text replaces it and explains why the command is disabled. A busy
  // conversation also disables compacting, but keeps the usual description.
  const needsAgent = context.hasAgent ? undefined : t('app.command.requiresSession');
  return [
    {
      id: 'new',
      label: t('app.command.new.label'),
      description: t('app.command.new.description'),
      ...inDesktop(shortcutText('N')),
      action: context.startConversation,
    },
    {
      id: 'files',
      label: t(context.isDockOpen ? 'app.command.files.close' : 'app.command.files.open'),
      description: t('app.command.files.description'),
      ...inDesktop(shortcutText('W', { withShift: true })),
      action: context.toggleFiles,
    },
    {
      id: 'canvas',
      label: t(context.isCanvasOpen ? 'canvas.hide' : 'canvas.show'),
      description: t('canvas.description'),
      disabled: !context.hasCanvas,
      action: context.toggleCanvas,
    },
    {
      id: 'model',
      label: t('app.command.model.label'),
      description: needsAgent ?? t('app.command.model.description'),
      disabled: !context.hasAgent,
      action: context.openModel,
    },
    {
      id: 'compact',
      label: t('app.command.compact.label'),
      description: needsAgent ?? t('app.command.compact.description'),
      disabled: !context.hasAgent || context.isBusy,
      action: context.compact,
    },
    {
      id: 'settings',
      label: t('app.command.settings.label'),
      description: t('app.command.settings.description'),
      shortcut: shortcutText(','),
      action: context.openSettings,
    },
  ];
}
