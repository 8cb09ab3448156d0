/*
 * Loads the available models and the agent's state when the dialog opens, and applies the chosen
 * model and level when the form is submitted. The fields first show what the page knows about the
 * conversation, then what the host answers. Saving sets the model, then the level, and finally
 * reads the agent's state back, so that the page shows what is in use and not what was asked for.
 * A refresh can replace the list in between, and saving is disabled while it runs.
 */
import { type FormEvent, useEffect, useId, useState } from 'react';
import type { AvailableModel } from '../../contracts/model.ts';
import { modelLabel, normalizeModel } from '../../contracts/model-spec.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import { FailureLine } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { modelReference } from '../shared/conversation-labels.ts';
import { ListboxSelect, type SelectOption } from '../shared/listbox-select.tsx';
import { ModalDialog } from '../shared/modal-dialog.tsx';
import { modelOptionLabel, THINKING_LEVELS } from '../shared/models.ts';
import { ModelRefreshButton } from './model-refresh-button.tsx';

/**
 * Chooses the model and the reasoning level for the conversation in view. The running agent uses them from its next
 * message on.
 */
export function ModelReasoningDialog({
  open,
  onOpenChange,
  onChosen,
  session,
  onAddModel,
}: {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  /**
   * Called after a complete save, just before the dialog asks to be closed.
   */
  onChosen: () => void;
  /**
   * While this is undefined, nothing is loaded, and neither the model list nor the Save button can
   * be used.
   */
  session: ConversationView | undefined;
  onAddModel: () => void;
}) {
  const { t } = useTranslation();
  const form = useId();
  const [models, setModels] = useState<readonly AvailableModel[]>([]);
  const [model, setModel] = useState('');
  const [level, setLevel] = useState('off');
  const [isLoading, setLoading] = useState(false);
  const [isRefreshing, setRefreshing] = useState(false);
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState('');
  const { agent, platform } = browserKernel.commands;
  const conversationId = session?.id;
  // Counting this up runs the loading effect again; the number has no other meaning.
  const [attempt, setAttempt] = useState(0);
  useHostReturn(() => {
    // Loads again only if an error is shown and there is no list. With models at hand, another
    // load would overwrite a choice that the user hasn't saved yet.
    if (error && models.length === 0) setAttempt(attempt + 1);
  });

  // Depends on the conversation's ID and not on the session object, because a new object for the
  // same conversation would otherwise reset the user's choice while the dialog is open.
  useEffect(() => {
    if (!open || !session) return;
    // Each run has its own flag, which its cleanup clears. An answer that arrives after the dialog
    // was closed or the conversation changed is then dropped instead of replacing newer values.
    let isShown = true;
    setModel(modelReference(session.model) || session.modelSpec || '');
    setLevel(session.thinkingLevel || 'off');
    setLoading(true);
    setError('');
    // Both requests must succeed. If either fails, the list stays as it was and the fields keep
    // the values from the session.
    Promise.all([platform.getAvailableModels(session.id), agent.getState(session.id)])
      .then(([available, state]) => {
        if (!isShown) return;
        setModels(available);
        // A state without a `model` key leaves the model from the session selected. In the same
        // way, a missing or empty level doesn't replace the one set above.
        if ('model' in state) setModel(modelReference(state.model));
        if (typeof state.thinkingLevel === 'string' && state.thinkingLevel) setLevel(state.thinkingLevel);
      })
      .catch((cause) => {
        if (isShown) setError(failureText(cause, t('model.error.list')));
      })
      .finally(() => {
        // An outdated run must not end the loading display of the run that followed it.
        if (isShown) setLoading(false);
      });
    return () => {
      isShown = false;
    };
  }, [open, conversationId, attempt]);

  async function save(event: FormEvent) {
    event.preventDefault();
    if (!conversationId || !model || isSaving) return;
    setSaving(true);
    setError('');
    try {
      // The model goes first. If it is refused, the level isn't sent and the page isn't updated,
      // so both stay as they were.
      await agent.setModel({ sessionId: conversationId, model });
      try {
        await agent.setThinkingLevel({ sessionId: conversationId, level });
      } finally {
        // Even if the level was refused, the new model is in use.
        await showChoice(conversationId);
      }
      // Not reached if the level was refused: the page is updated in the inner `finally`, but the
      // error goes on to `catch`, and the dialog stays open to show it.
      onChosen();
      onOpenChange(false);
    } catch (cause) {
      setError(failureText(cause, t('model.error.update')));
    } finally {
      // Needed after a success too, because the owner controls `open` and may keep the component
      // mounted for the next use.
      setSaving(false);
    }
  }

  const options = modelOptions(models, model, t('model.current'));
  return (
    <ModalDialog
      open={open}
      onOpenChange={onOpenChange}
      title={t('model.dialog.title')}
      footer={
        <>
          <Button variant="outline" className="footer-start" onClick={onAddModel}>
            {t('sessions.addModel')}
          </Button>
          <Button variant="quiet" onClick={() => onOpenChange(false)}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form={form} disabled={!session || !model || isSaving || isRefreshing}>
            {t(isSaving ? 'common.saving' : 'common.save')}
          </Button>
        </>
      }
    >
      <form id={form} className="model-form" onSubmit={save}>
        {/* Create the control again once it can take the focus. */}
        <ListboxSelect
          key={String(isLoading)}
          portal
          autoFocus
          label={t('sessions.model')}
          value={model}
          options={options}
          placeholder={t(
            isLoading
              ? 'sessions.loadingModels'
              : options.length > 0
                ? 'model.dialog.selectModel'
                : 'model.dialog.noModels',
          )}
          disabled={isLoading || !session || options.length === 0}
          onChange={setModel}
        />
        <ListboxSelect
          portal
          compact
          label={t('model.dialog.thinkingLevel')}
          value={level}
          options={THINKING_LEVELS.map(({ value, labelKey }) => ({ value, label: t(labelKey) }))}
          placeholder={t('model.dialog.selectThinking')}
          onChange={setLevel}
        />
      </form>
      <ModelRefreshButton
        sessionId={conversationId}
        disabled={isLoading || isSaving}
        onBusy={setRefreshing}
        onModels={(refreshed) => {
          setModels(refreshed);
          setError('');
        }}
      />
      <FailureLine text={error} />
      <p className="note">{t('model.dialog.help')}</p>
    </ModalDialog>
  );
}

/** Returns the host's models, preceded by the current one if the host no longer offers it. */
function modelOptions(models: readonly AvailableModel[], chosen: string, current: string): SelectOption[] {
  // The reference becomes the option's value, so models without one can't be chosen and are left
  // out.
  const options = models
    .map(modelOptionLabel)
    .filter(({ reference }) => reference)
    .map(({ reference, label, metadata }) => ({ value: reference, label, metadata }));
  // If 'a/x' is chosen and the host offers only 'a/y', the result is 'a/x' and then 'a/y', with
  // `current` as the metadata of the first. An empty choice adds nothing. While the list is still
  // empty, the chosen model is the sole option.
  const isKnown = !chosen || options.some(({ value }) => value === chosen);
  return isKnown ? options : [{ value: chosen, label: chosen, metadata: current }, ...options];
}

/** Updates the whole page to the model and the level that the agent now has. */
async function showChoice(id: string): Promise<void> {
  // Asks the agent instead of using the dialog's entries, which differ from its state if the level
  // was refused. A level that isn't a string is left out of the update.
  const { model, thinkingLevel } = await browserKernel.commands.agent.getState(id);
  browserKernel.dispatch({
    type: 'session/updated',
    session: {
      id,
      model: normalizeModel(model) ?? null,
      modelLabel: modelLabel(model),
      ...(typeof thinkingLevel === 'string' && { thinkingLevel }),
    },
  });
}
