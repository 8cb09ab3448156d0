import { type KeyboardEvent, type RefObject, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from '../i18n/use-translation.ts';
import { isInputMethodKey } from '../shared/key-guard.ts';
import { ModalDialog } from '../shared/modal-dialog.tsx';

export interface Command {
  readonly id: string;
  readonly label: string;
  readonly description: string;
  /** Only for display. The shortcut itself is handled elsewhere. */
  readonly shortcut?: string;
  readonly disabled?: boolean;
  readonly action: () => void | Promise<void>;
}

/** Lets the user search all the workbench's commands. */
export function CommandPalette({
  open,
  onOpenChange,
  commands,
}: {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  commands: readonly Command[];
}) {
  const { t } = useTranslation();
  const field = useRef<HTMLInputElement>(null);
  return (
    <ModalDialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('commands.title')}
      className="command-palette"
      // With autofocus, a dialog beneath would take the focus back, and select the text that its user was writing.
      onOpenAutoFocus={(event) => {
        event.preventDefault();
        field.current?.focus();
      }}
    >
      <CommandSearch commands={commands} field={field} onClose={() => onOpenChange(false)} />
    </ModalDialog>
  );
}

/** Created again whenever the palette opens, so that the search starts empty. */
function CommandSearch({
  commands,
  field,
  onClose,
}: {
  commands: readonly Command[];
  field: RefObject<HTMLInputElement | null>;
  onClose: () => void;
}) {
  const { t, language } = useTranslation();
  const [query, setQuery] = useState('');
  const [wanted, setWanted] = useState(0);
  const list = useRef<HTMLDivElement>(null);

  const fold = (text: string) => text.toLocaleLowerCase(language);
  const found = commands.filter(({ label, description }) =>
    fold(`${label} ${description}`).includes(fold(query.trim())),
  );
  const active = Math.max(0, Math.min(wanted, found.length - 1));

  function run(command: Command | undefined) {
    if (!command || command.disabled) return;
    // As long as the palette is there, it would take the focus back from what the command opens.
    flushSync(onClose);
    void command.action();
  }

  function moveTo(index: number) {
    const next = Math.max(0, Math.min(index, found.length - 1));
    setWanted(next);
    list.current?.querySelectorAll<HTMLElement>('[role="option"]')[next]?.focus();
  }

  function onKeyDown(event: KeyboardEvent) {
    if (isInputMethodKey(event.nativeEvent)) return;
    const react = {
      ArrowDown: () => moveTo(active + 1),
      ArrowUp: () => moveTo(active - 1),
      Enter: () => run(found[active]),
    }[event.key];
    if (!react) return;
    event.preventDefault();
    react();
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: handles the keys of the field and the list inside it.
    <div className="command-search" onKeyDown={onKeyDown}>
      <input
        ref={field}
        className="text-field"
        placeholder={t('commands.searchPlaceholder')}
        aria-label={t('commands.search')}
        value={query}
        onChange={(event) => {
          setQuery(event.target.value);
          setWanted(0);
        }}
      />
      {found.length === 0 && <p className="note">{t('commands.empty')}</p>}
      <div ref={list} role="listbox" aria-label={t('commands.list')} className="command-list">
        {found.map((command, index) => (
          <button
            key={command.id}
            type="button"
            role="option"
            aria-selected={index === active}
            aria-disabled={command.disabled}
            tabIndex={index === active ? 0 : -1}
            onPointerMove={() => setWanted(index)}
            onClick={() => run(command)}
          >
            <span>
              <b>{command.label}</b>
              <small>{command.description}</small>
            </span>
            <kbd>{command.shortcut ?? '↗'}</kbd>
          </button>
        ))}
      </div>
    </div>
  );
}
