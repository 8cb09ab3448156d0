import * as Dialog from '@radix-ui/react-dialog';
import { type ComponentProps, type ComponentType, type ReactNode, useId, useRef, useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button, IconButton } from './button.tsx';
import { isInputMethodKey } from './key-guard.ts';

type SurfaceProps = Omit<ComponentProps<typeof Dialog.Content>, 'title' | 'children'>;

export type ModalDialogProps = SurfaceProps & {
  title: string;
  children: ReactNode;
  footer?: ReactNode;
  open?: boolean;
  defaultOpen?: boolean;
  onOpenChange?: (open: boolean) => void;
};

/**
 * The base of all the workbench's dialogs. Either the caller controls whether it is open (`open`), or the dialog does
 * (`defaultOpen`). When it opens, a field with autofocus gets the focus. When it closes, the focus returns to where it
 * was. A click beside it closes it too, unless it holds a form, whose contents would be lost.
 */
export function ModalDialog({
  title,
  children,
  footer,
  className,
  open,
  defaultOpen = false,
  onOpenChange,
  onOpenAutoFocus,
  onCloseAutoFocus,
  onEscapeKeyDown,
  onPointerDownOutside,
  ...surface
}: ModalDialogProps) {
  const { t } = useTranslation();
  const [isOpenItself, setOpenItself] = useState(defaultOpen);
  const isOpen = open ?? isOpenItself;
  const body = useRef<HTMLDivElement>(null);

  // Remember the focused element while rendering, because a field with autofocus takes the focus as soon as the dialog
  // appears.
  const [wasOpen, setWasOpen] = useState(false);
  // A dialog that made room for another one comes back from there, and that one is gone when it closes.
  const [openers, setOpeners] = useState<readonly HTMLElement[]>([]);
  if (isOpen !== wasOpen) {
    setWasOpen(isOpen);
    const { activeElement } = document;
    if (isOpen && activeElement instanceof HTMLElement) setOpeners([activeElement, ...openers.slice(0, 1)]);
  }

  function changeOpen(next: boolean) {
    setOpenItself(next);
    onOpenChange?.(next);
  }

  return (
    <Dialog.Root open={isOpen} onOpenChange={changeOpen}>
      <Dialog.Portal>
        <Dialog.Overlay className="modal-overlay" />
        <Dialog.Content
          {...surface}
          className={className ? `modal-dialog ${className}` : 'modal-dialog'}
          onOpenAutoFocus={(event) => {
            onOpenAutoFocus?.(event);
            if (event.defaultPrevented) return;
            // If no field asks for the focus, the dialog itself takes it instead of its close button.
            event.preventDefault();
            if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus();
          }}
          onCloseAutoFocus={(event) => {
            onCloseAutoFocus?.(event);
            const opener = openers.find(({ isConnected }) => isConnected);
            if (event.defaultPrevented || !opener) return;
            event.preventDefault();
            // Something that was opened from here may already have the focus.
            if (!document.activeElement || document.activeElement === document.body) opener.focus();
          }}
          onEscapeKeyDown={(event) => {
            // This Escape belongs to an input method that is composing text.
            if (isInputMethodKey(event)) event.preventDefault();
            else onEscapeKeyDown?.(event);
          }}
          onPointerDownOutside={(event) => {
            onPointerDownOutside?.(event);
            if (body.current?.querySelector('form')) event.preventDefault();
          }}
        >
          <header className="modal-header">
            <Dialog.Title className="modal-title">{title}</Dialog.Title>
            <Dialog.Description className="visually-hidden">{t('dialog.description', { title })}</Dialog.Description>
            <Dialog.Close asChild>
              <IconButton icon="close" label={t('common.close')} />
            </Dialog.Close>
          </header>
          <div ref={body} className="modal-body">
            {children}
          </div>
          {footer && <footer className="modal-footer">{footer}</footer>}
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/**
 * Asks the user to confirm something. The dialog stays open after that, and the caller closes it once the work has
 * succeeded.
 */
export function ConfirmationDialog({
  open,
  title,
  description,
  confirmLabel,
  children,
  isBusy = false,
  dialog: Dialog = ModalDialog,
  isHarmless = false,
  onOpenChange,
  onConfirm,
}: {
  open: boolean;
  title: string;
  description: string;
  confirmLabel: string;
  children?: ReactNode;
  /** The confirmed work is running, so it can't be started again. */
  isBusy?: boolean;
  dialog?: ComponentType<ModalDialogProps>;
  /** What is confirmed can be undone. */
  isHarmless?: boolean;
  onOpenChange: (open: boolean) => void;
  onConfirm: () => void;
}) {
  const { t } = useTranslation();
  const descriptionId = useId();
  return (
    <Dialog
      open={open}
      onOpenChange={onOpenChange}
      title={title}
      aria-describedby={descriptionId}
      footer={
        <>
          <Button variant="quiet" onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button variant={isHarmless ? 'primary' : 'danger'} disabled={isBusy} onClick={onConfirm}>
            {confirmLabel}
          </Button>
        </>
      }
    >
      <p id={descriptionId}>{description}</p>
      {children}
    </Dialog>
  );
}
