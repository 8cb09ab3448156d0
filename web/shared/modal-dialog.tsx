import * as Dialog from '@radix-ui/react-dialog';
import { type ComponentProps, type ReactNode, useId, useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button, IconButton } from './button.tsx';
import { isInputMethodKey } from './key-guard.ts';

type SurfaceProps = Omit<ComponentProps<typeof Dialog.Content>, 'title' | 'children'>;

/**
 * The dialog that every dialog of the workbench is made of. Its open state is the caller's (`open`) or its own
 * (`defaultOpen`). The focus goes into a field that asks for it, and back to where it was when the dialog closes.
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
  ...surface
}: SurfaceProps & {
  title: string;
  children: ReactNode;
  footer?: ReactNode;
  open?: boolean;
  defaultOpen?: boolean;
  onOpenChange?: (open: boolean) => void;
}) {
  const { t } = useTranslation();
  const [isOpenItself, setOpenItself] = useState(defaultOpen);
  const isOpen = open ?? isOpenItself;

  // Asked while rendering, since a field with autofocus has the focus as soon as the dialog is drawn.
  const [wasOpen, setWasOpen] = useState(false);
  const [opener, setOpener] = useState<HTMLElement | null>(null);
  if (isOpen !== wasOpen) {
    setWasOpen(isOpen);
    if (isOpen) setOpener(document.activeElement instanceof HTMLElement ? document.activeElement : null);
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
            // Without a field that asks for it the dialog itself takes the focus, not its close button.
            event.preventDefault();
            if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus();
          }}
          onCloseAutoFocus={(event) => {
            onCloseAutoFocus?.(event);
            if (event.defaultPrevented || !opener) return;
            event.preventDefault();
            // What was opened from here may have taken the focus already.
            if (!document.activeElement || document.activeElement === document.body) opener.focus();
          }}
          onEscapeKeyDown={(event) => {
            // This Escape ends the composition of an input method.
            if (isInputMethodKey(event)) event.preventDefault();
            else onEscapeKeyDown?.(event);
          }}
        >
          <header className="modal-header">
            <Dialog.Title className="modal-title">{title}</Dialog.Title>
            <Dialog.Description className="visually-hidden">{t('dialog.description', { title })}</Dialog.Description>
            <Dialog.Close asChild>
              <IconButton icon="close" label={t('common.close')} />
            </Dialog.Close>
          </header>
          <div className="modal-body">{children}</div>
          {footer && <footer className="modal-footer">{footer}</footer>}
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/** Asks before something happens. Confirming leaves the dialog open: the caller closes it once its work succeeded. */
export function ConfirmationDialog({
  open,
  title,
  description,
  confirmLabel,
  children,
  isBusy = false,
  onOpenChange,
  onConfirm,
}: {
  open: boolean;
  title: string;
  description: string;
  confirmLabel: string;
  children?: ReactNode;
  /** The confirmed work is under way: it can't be started again. */
  isBusy?: boolean;
  onOpenChange: (open: boolean) => void;
  onConfirm: () => void;
}) {
  const { t } = useTranslation();
  const descriptionId = useId();
  return (
    <ModalDialog
      open={open}
      onOpenChange={onOpenChange}
      title={title}
      aria-describedby={descriptionId}
      footer={
        <>
          <Button variant="quiet" onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button variant="danger" disabled={isBusy} onClick={onConfirm}>
            {confirmLabel}
          </Button>
        </>
      }
    >
      <p id={descriptionId}>{description}</p>
      {children}
    </ModalDialog>
  );
}
