/*
 * Corrects one model in a modal form. The model's record is turned into field values once, and
 * from then on the edits live in `details`, where each change is merged. Saving sends them through
 * detailsBody together with the provider and the model's ID, which is shown but can't be edited.
 * After a success the owner hears onSaved and then onClose; after a failure the dialog stays open
 * with the entries and a message.
 */
import { type FormEvent, useId, useState } from 'react';
import type { JsonRecord } from '../../contracts/common.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { FailureLine } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { formatTokensK } from '../shared/conversation-labels.ts';
import { ModalDialog } from '../shared/modal-dialog.tsx';
import {
  AbilityFields,
  ContextWindowField,
  DisplayNameField,
  detailsBody,
  MaximumOutputField,
  type ModelDetails,
} from './model-details.tsx';
import { contextWindowOf, isSet } from './model-groups.ts';

/** Corrects the details of a model, which may also be one that its provider supplies. */
export function ModelEditDialog({
  provider,
  model,
  onClose,
  onSaved,
}: {
  provider: string;
  /** The model as the host sent it. */
  model: JsonRecord;
  onClose: () => void;
  onSaved: () => void;
}) {
  const { t } = useTranslation();
  const form = useId();
  // The function runs on the first render only, so a new `model` doesn't replace what the user has
  // typed. To edit another model, the owner has to mount the dialog afresh.
  const [details, setDetails] = useState(() => detailsOf(model));
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState('');
  // Empty if the record has neither field, which disables the Save button and makes save return
  // early.
  const modelId = String(model.id || model.model || '');
  const fields = {
    details,
    // Merges with the latest state, not the rendered one, so two changes before the next render
    // are both kept.
    onChange: (change: Partial<ModelDetails>) => setDetails((former) => ({ ...former, ...change })),
  };

  async function save(event: FormEvent) {
    event.preventDefault();
    if (!modelId || isSaving) return;
    setSaving(true);
    setError('');
    try {
      await browserKernel.commands.platform.updateModel({ provider, modelId, ...detailsBody(details) });
      onSaved();
      onClose();
    } catch (cause) {
      setError(failureText(cause, t('settings.error.updateModel')));
      // Only a failure makes the form usable again. After a success it is up to the owner to close
      // the dialog.
      setSaving(false);
    }
  }

  return (
    <ModalDialog
      open
      onOpenChange={onClose}
      title={t('settings.editModel')}
      footer={
        <>
          <Button variant="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form={form} disabled={!modelId || isSaving}>
            {t(isSaving ? 'common.saving' : 'common.save')}
          </Button>
        </>
      }
    >
      <form id={form} className="model-form" onSubmit={save}>
        <div>
          <span className="field-label">{t('settings.model.id')}</span>
          <code>
            {provider}/{modelId}
          </code>
        </div>
        <DisplayNameField {...fields} autoFocus />
        <ContextWindowField
          {...fields}
          aside={<small>{formatTokensK(Number(details.contextWindow)) || t('settings.model.notSet')}</small>}
        />
        <MaximumOutputField {...fields} />
        <AbilityFields {...fields} />
      </form>
      <FailureLine text={error} />
    </ModalDialog>
  );
}

/**
 * Fills the fields from the host's record. A context window counts only as a finite number above
 * 0, so 0 or null leaves the field blank, and 128000 becomes '128000'.
 */
function detailsOf(model: JsonRecord): ModelDetails {
  const context = contextWindowOf(model);
  return {
    name: String(model.name || model.label || ''),
    contextWindow: typeof context === 'number' && Number.isFinite(context) && context > 0 ? String(context) : '',
    maxTokens: String(model.maxOutput || ''),
    reasoning: isSet(model.thinking),
    images: isSet(model.images),
  };
}
