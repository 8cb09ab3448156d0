/*
 * Frames the three ways to connect a model: tabs choose the set of fields, and one form, footer
 * and error line serve them all. The entries and the loading, detecting and saving belong to the
 * object from useModelSetup, which is handed on to the fields, so this component keeps no state
 * itself. Submitting the form saves a complete setup; in local mode, an incomplete one starts the
 * search for the service instead.
 */
import { type FormEvent, type KeyboardEvent, useId } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { FailureLine } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { ModalDialog } from '../shared/modal-dialog.tsx';
import { CustomServiceFields, LocalModelFields, ProviderFields } from './model-setup-fields.tsx';
import { type ModelSetup, useModelSetup } from './use-model-setup.ts';

/**
 * The tabs appear in this order. A mode without an entry here would have no tab, and the dialog
 * would show ProviderFields for it.
 */
const MODES = [
  { mode: 'provider', labelKey: 'model.setup.builtin', Fields: ProviderFields },
  { mode: 'local', labelKey: 'model.setup.local', Fields: LocalModelFields },
  { mode: 'custom', labelKey: 'model.setup.custom', Fields: CustomServiceFields },
] as const;

/** Connects a provider, a service on the user's own network, or any other service with a supported protocol. */
export function ModelSetupDialog({
  open,
  onOpenChange,
  onConfigured,
}: {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /** Receives the provider's name, or the model as "provider/id". */
  onConfigured: (name: string) => void;
}) {
  const { t } = useTranslation();
  const id = useId();
  const setup = useModelSetup(open, onConfigured);
  const { mode, error, isSaving, isComplete } = setup;
  // The capital letter matters: JSX would take a lower-case name for an HTML element.
  const Fields = MODES.find((candidate) => candidate.mode === mode)?.Fields ?? ProviderFields;

  // The footer's button is disabled until the setup is complete. An earlier submission can come
  // from the search button, which LocalModelFields makes a submit button for this purpose.
  function submit(event: FormEvent) {
    event.preventDefault();
    if (isComplete) void setup.save();
    // The service must be found before its model can be saved.
    else if (mode === 'local' && !setup.isDetecting) setup.detect();
  }

  return (
    <ModalDialog
      open={open}
      onOpenChange={onOpenChange}
      className="model-setup"
      data-mode={mode}
      title={t('model.setup.title')}
      footer={
        <>
          <Button variant="quiet" onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form={id} disabled={!isComplete}>
            {t(isSaving ? 'common.saving' : submitLabel(setup))}
          </Button>
        </>
      }
    >
      <div className="segments" role="tablist" aria-label={t('model.setup.mode')} onKeyDown={moveFocus}>
        {MODES.map((candidate) => (
          <button
            key={candidate.mode}
            type="button"
            role="tab"
            className="segment"
            aria-selected={candidate.mode === mode}
            disabled={isSaving}
            onClick={() => setup.switchMode(candidate.mode)}
          >
            <span>{t(candidate.labelKey)}</span>
          </button>
        ))}
      </div>
      <form id={id} className="model-form" onSubmit={submit}>
        <Fields setup={setup} />
      </form>
      <FailureLine text={error} />
    </ModalDialog>
  );
}

/**
 * Returns a translation key, not the text. Choosing a provider that is already connected gives
 * 'model.setup.updateKey'; an unconnected one, or none, gives 'model.setup.connect'.
 */
function submitLabel({ mode, draft, providers }: ModelSetup) {
  if (mode !== 'provider') return 'model.setup.save';
  const isConnected = providers.some(({ id, connected }) => connected && id === draft.provider);
  return isConnected ? 'model.setup.updateKey' : 'model.setup.connect';
}

/**
 * Moves only the focus. The mode changes when the focused tab is pressed.
 */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget } = event;
  const tabs = [...currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
  // Other keys give undefined and return before preventDefault, so they keep their usual effect.
  const step = { ArrowRight: 1, ArrowLeft: -1 }[key];
  if (!step) return;
  event.preventDefault();
  // Wraps around at both ends. With three tabs, ArrowRight on the last gives 3 % 3 = 0, the first;
  // ArrowLeft on the first gives -1 % 3 = -1, which `at` counts from the end.
  tabs.at((tabs.indexOf(document.activeElement as HTMLElement) + step) % tabs.length)?.focus();
}
