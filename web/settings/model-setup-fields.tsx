/*
 * Draws the fields for a built-in provider, a service at a local address and a custom service. All
 * of them read the one draft in `setup` and write to it through `change` or through a more
 * specific method, such as changeService for a local address or key. The draft also contains the
 * details of the model, so the shared detail fields edit it directly. The local fields do more
 * than the others: they reveal the advanced section when needed and decide whether Enter searches
 * or saves.
 */
import { useEffect, useRef } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from '../shared/button.tsx';
import { Icon } from '../shared/icon.tsx';
import { ListboxSelect } from '../shared/listbox-select.tsx';
import { FormField, KeyField } from './form-field.tsx';
import { AbilityFields, ContextWindowField, DisplayNameField, MaximumOutputField } from './model-details.tsx';
import type { LocalPreset, ModelSetup } from './use-model-setup.ts';

/** The protocols that a service can use. */
const PI_MODEL_APIS = [
  { value: 'openai-responses', label: 'OpenAI Responses', descriptionKey: 'model.api.responses' },
  { value: 'openai-completions', label: 'OpenAI Chat Completions', descriptionKey: 'model.api.completions' },
  { value: 'anthropic-messages', label: 'Anthropic Messages', descriptionKey: 'model.api.anthropic' },
  { value: 'google-generative-ai', label: 'Google Generative AI', descriptionKey: 'model.api.google' },
] as const;

/**
 * Asks for a provider and its key. An empty list can mean that loading is still under way or that
 * it brought nothing; isLoading tells these apart, and the retry button appears only in the second
 * case.
 */
export function ProviderFields({ setup }: { setup: ModelSetup }) {
  const { t } = useTranslation();
  const { draft, change, providers, isLoading } = setup;
  // Undefined until the draft names a provider from the list, and the summary stays hidden until
  // then. For a connected provider it says that the key will be replaced; for others it gives the
  // number of models.
  const provider = providers.find(({ id }) => id === draft.provider);
  return (
    <>
      <ListboxSelect
        portal
        label={t('model.setup.provider')}
        value={draft.provider}
        options={providers.map(({ id, name, connected, modelCount: count }) => ({
          value: id,
          label: name,
          metadata: t(connected ? 'model.setup.connectedMetadata' : 'model.setup.modelCount', { count }),
        }))}
        placeholder={t(isLoading ? 'common.loading' : 'model.setup.selectProvider')}
        disabled={providers.length === 0}
        onChange={(id) => change({ provider: id })}
      />
      {providers.length === 0 && !isLoading && (
        <Button variant="outline" className="form-retry" onClick={setup.reloadProviders}>
          {t('common.retry')}
        </Button>
      )}
      {provider && (
        <p className="provider-summary" data-connected={provider.connected || undefined}>
          <b>{provider.name}</b> <code>{provider.id}</code>
          <span>
            {provider.connected
              ? t('model.setup.replaceKey')
              : t('model.setup.providerReady', { count: provider.modelCount })}
          </span>
        </p>
      )}
      <KeyField
        required
        autoFocus
        placeholder={t('model.setup.apiKeyPlaceholder')}
        help={t('model.setup.providerHelp')}
        value={draft.apiKey}
        onChange={(apiKey) => change({ apiKey })}
      />
    </>
  );
}

/**
 * Leads from an address to a model: the search sets `found`, and the list of models appears only
 * if it has entries. A search that finds a service without models shows a message in place of the
 * count, and the search button remains the next step.
 */
export function LocalModelFields({ setup }: { setup: ModelSetup }) {
  const { t } = useTranslation();
  const { draft, change, isSaving, isDetecting, found } = setup;
  // The draft has every field of ModelDetails, and `change` accepts a part of it, so no conversion
  // is needed in either direction.
  const details = { details: draft, onChange: change };
  // The section is opened through its element and not through state, so a later render doesn't
  // undo it when the user opens or closes the section.
  const advanced = useRef<HTMLDetailsElement>(null);
  // Takes the first number field in the section, which is the context window as long as it stands
  // before the maximum output. With 'nearest', nothing scrolls if the field is already in view.
  const showWindow = () => advanced.current?.querySelector('[type="number"]')?.scrollIntoView({ block: 'nearest' });
  // Nothing is entered for people without their seeing it.
  useEffect(() => {
    // Runs when the flag changes, not on each render, so the user can close the section again
    // while the flag stays set.
    if (!draft.isOllamaWindow || !advanced.current) return;
    // Must come before the scrolling, because a field in a closed section has no position to
    // scroll to.
    advanced.current.open = true;
    showWindow();
  }, [draft.isOllamaWindow]);
  // The list of models has pushed it down.
  useEffect(() => {
    // Effects run after the new list is on the page, so the scrolling takes its height into
    // account. Only a new result triggers this; a change of the flag is handled by the effect
    // above.
    if (found && draft.isOllamaWindow) showWindow();
  }, [found]);
  // Until there is a model to save, Enter looks for models at the address.
  const isNextStep = !found?.models.length && draft.baseUrl.trim() !== '';
  // The values must be members of LocalPreset: the cast in onChange below hides a wrong one from
  // the compiler.
  const presets = [
    { value: 'other', label: t('model.local.other') },
    { value: 'ollama', label: 'Ollama' },
    { value: 'lmstudio', label: 'LM Studio' },
  ];
  // While isNextStep holds, the search button submits the form and has no click handler, since a
  // click would otherwise ask for the search twice. Submitting also lets the browser check the
  // address first. With no result or 0 models and an address, isNextStep is true; with 3 models it
  // is false, and the button becomes an ordinary one, which leaves Enter to the Save button. With
  // a blank address it is false as well, and a click calls `detect` directly.
  return (
    <>
      <div className="field-pair local-service">
        <ListboxSelect
          portal
          label={t('model.local.service')}
          placeholder={t('model.local.service')}
          value={draft.preset}
          options={presets}
          disabled={isSaving}
          onChange={(preset) => setup.choosePreset(preset as LocalPreset)}
        />
        <FormField
          label={t('model.local.address')}
          type="url"
          required
          autoFocus
          placeholder="http://127.0.0.1:8000/v1"
          disabled={isSaving}
          value={draft.baseUrl}
          onChange={(baseUrl) => setup.changeService({ baseUrl })}
        />
      </div>
      <p className="note">{t('model.local.addressHelp')}</p>
      <KeyField
        label={t('model.local.apiKey')}
        placeholder={t('model.local.apiKeyPlaceholder')}
        disabled={isSaving}
        value={draft.apiKey}
        onChange={(apiKey) => setup.changeService({ apiKey })}
      />
      <div className="local-detection">
        <Button
          variant="outline"
          type={isNextStep ? 'submit' : 'button'}
          disabled={isSaving || isDetecting}
          onClick={isNextStep ? undefined : setup.detect}
        >
          <Icon name="search" />
          {t(isDetecting ? 'model.local.detecting' : 'model.local.detect')}
        </Button>
        {found && (
          <p className="local-found" role="status" data-empty={found.models.length === 0 || undefined}>
            {found.models.length > 0
              ? t('model.local.connected', { count: found.models.length })
              : t('model.local.empty')}
          </p>
        )}
      </div>
      {found && found.models.length > 0 && (
        <ListboxSelect
          portal
          label={t('model.local.model')}
          placeholder={t('model.local.model')}
          value={draft.modelId}
          options={found.models.map(({ id, name }) => ({
            value: id,
            label: name,
            ...(name !== id && { metadata: id }),
          }))}
          disabled={isSaving}
          onChange={setup.chooseModel}
        />
      )}
      {/* The browser can point out an invalid field only in an open section. */}
      <details
        ref={advanced}
        className="form-advanced"
        onInvalidCapture={({ currentTarget }) => {
          // Invalid events don't bubble, so the section catches them in the capture phase, on
          // their way down to the field. This happens before the browser moves the focus to the
          // field, which is visible by then.
          currentTarget.open = true;
        }}
      >
        <summary>{t('model.local.advanced')}</summary>
        <DisplayNameField {...details} />
        <div className="field-pair">
          <ContextWindowField {...details} />
          <MaximumOutputField {...details} />
        </div>
        <AbilityFields {...details} />
        <p className="note">{t('model.local.advancedHelp')}</p>
      </details>
    </>
  );
}

/**
 * Takes the IDs of the provider and the model as free text, because there is no list to choose
 * from. The provider's ID goes through typeProvider instead of `change`, unlike the other entries
 * here.
 */
export function CustomServiceFields({ setup }: { setup: ModelSetup }) {
  const { t } = useTranslation();
  // If hasCredential is true, the key may stay empty, and the placeholder and the help text change
  // along with that. These three must agree, or the form would demand a key that its own text
  // calls optional.
  const { draft, change, hasCredential } = setup;
  const details = { details: draft, onChange: change };
  return (
    <>
      <div className="field-pair">
        <FormField
          label="Provider ID"
          required
          autoFocus
          placeholder={t('model.setup.providerExample')}
          value={draft.provider}
          onChange={setup.typeProvider}
        />
        <FormField
          label="Model ID"
          required
          placeholder={t('model.setup.modelExample')}
          value={draft.modelId}
          onChange={(modelId) => change({ modelId })}
        />
      </div>
      <div className="field-pair">
        <DisplayNameField {...details} />
        <ContextWindowField {...details} />
      </div>
      <ListboxSelect
        portal
        label={t('model.setup.apiType')}
        placeholder={t('model.setup.selectApi')}
        value={draft.api}
        options={PI_MODEL_APIS.map(({ value, label, descriptionKey }) => ({
          value,
          label,
          metadata: t(descriptionKey),
        }))}
        onChange={(api) => change({ api })}
      />
      <FormField
        label="API Base URL"
        type="url"
        required
        placeholder="https://api.example.com/v1"
        value={draft.baseUrl}
        onChange={(baseUrl) => change({ baseUrl })}
      />
      <KeyField
        required={!hasCredential}
        placeholder={t(hasCredential ? 'model.setup.apiKeyOptional' : 'model.setup.apiKeyPlaceholder')}
        help={t(hasCredential ? 'model.setup.reuseCredentialHelp' : 'model.setup.help')}
        value={draft.apiKey}
        onChange={(apiKey) => change({ apiKey })}
      />
      <AbilityFields {...details} />
    </>
  );
}
