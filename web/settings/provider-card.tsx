/*
 * Shows a provider as a card, with its state and a removal menu in the header and its models
 * below. What can be removed follows from the provider's summary and, for a model, also from its
 * `raw` entry. A choice becomes a `Removal` value that goes to `onRemove`, and `removalMarker`
 * turns the same value into the marker that disables its button while the removal runs. The card
 * passes the same actions on to the menu and to the models.
 */
import { type MouseEvent, useState } from 'react';
import { StatusChip } from '../capabilities/status-chip.tsx';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button, IconButton } from '../shared/button.tsx';
import { ContextMenu } from '../sidebar/context-menu.tsx';
import type { ModelRow, ProviderGroup } from './model-groups.ts';
import { type Removal, removalMarker } from './model-removal.ts';

/**
 * What the owner of the card supplies. The components here report choices through it and run no
 * commands themselves.
 */
interface ModelActions {
  /**
   * Expects a marker made by `removalMarker`.
   */
  readonly isRunning: (marker: string) => boolean;
  readonly onEdit: (model: ModelRow) => void;
  readonly onRemove: (removal: Removal) => void;
}

/** The width of a provider's menu, whose right edge is aligned with its button. */
const MENU_WIDTH = 180;

/** A provider with its models. Only what the user has set up here can be removed here. */
export function ProviderCard({ group, ...actions }: ModelActions & { group: ProviderGroup }) {
  const { t } = useTranslation();
  const { id, name, summary, models } = group;
  // The summary can be absent. The provider then counts as not custom, its credential as external
  // and, through `?? true` below, its state as connected. Without a summary there is also no
  // removal menu.
  const source = summary?.custom ? 'settings.providerSource.custom' : 'settings.providerSource.pi';
  const credential = summary?.credentialStored
    ? 'settings.providerCredential.local'
    : 'settings.providerCredential.external';
  // The avatar spreads the name into code points, so that a first character such as an emoji isn't
  // cut in half. A blank name falls back to the id, and a blank id to a question mark. In the
  // menu, `custom` wins over a stored credential: a custom provider is deleted, and another one
  // with a stored credential is disconnected.
  return (
    <section className="settings-card provider-card" aria-label={name}>
      <header>
        <span className="provider-avatar" aria-hidden="true">
          {([...(name.trim() || id.trim())][0] ?? '?').toLocaleUpperCase()}
        </span>
        <div className="provider-title">
          <h3>
            {name} {name !== id && <small>{id}</small>}
          </h3>
          <p className="note">
            {t(source)} · {t(credential)}
          </p>
        </div>
        <div className="provider-state">
          {(summary?.connected ?? true) && <StatusChip state="ready">{t('settings.providerConnected')}</StatusChip>}
          <small>{t('settings.modelCount', { count: models.length })}</small>
          {(summary?.custom || summary?.credentialStored) && (
            <ProviderMenu
              removal={{ kind: summary.custom ? 'deleteProvider' : 'disconnectProvider', provider: id, name }}
              {...actions}
            />
          )}
        </div>
      </header>
      {models.length > 0 && (
        <ul>
          {models.map((model) => (
            <ModelItem key={model.modelId} model={model} isCustom={summary?.custom === true} {...actions} />
          ))}
        </ul>
      )}
    </section>
  );
}

function ProviderMenu({ removal, isRunning, onRemove }: ModelActions & { removal: Removal }) {
  const { t } = useTranslation();
  // Where the menu opens, or undefined while it is closed.
  const [place, setPlace] = useState<{ x: number; y: number }>();

  function toggle({ currentTarget }: MouseEvent) {
    const { right, bottom } = currentTarget.getBoundingClientRect();
    // The place is measured at the click, in viewport coordinates. A button whose right edge is at
    // 900 and bottom at 200 puts the menu at x 720 and y 204. A second click closes it.
    setPlace(place ? undefined : { x: right - MENU_WIDTH, y: bottom + 4 });
  }

  return (
    <>
      <IconButton
        icon="more"
        label={t('settings.providerActions')}
        aria-haspopup="menu"
        aria-expanded={place !== undefined}
        disabled={isRunning(removalMarker(removal))}
        onClick={toggle}
      />
      {place && (
        <ContextMenu
          label={t('settings.providerActions')}
          {...place}
          height={44}
          items={[{ label: t(`settings.${removal.kind}`), isDangerous: true, action: () => onRemove(removal) }]}
          onClose={() => setPlace(undefined)}
        />
      )}
    </>
  );
}

function ModelItem({
  model,
  isCustom,
  isRunning,
  onEdit,
  onRemove,
}: ModelActions & { model: ModelRow; isCustom: boolean }) {
  const { t } = useTranslation();
  const { provider, modelId, name, context, reasoning, images } = model;
  // One value serves both the marker and the request, so the button is disabled for exactly the
  // removal that it asks for.
  const removal: Removal = { kind: 'deleteModel', provider, modelId, name };
  const yesOrNo = (is: boolean) => t(is ? 'common.yes' : 'common.no');
  // Each entry holds a label, a text and whether the fact counts as present. An empty `context`
  // shows the "not set" text and counts as absent. Below, `isOn || undefined` leaves out
  // `data-on`, since React would write `false` as the text "false", and a style for `[data-on]`
  // would still match.
  const facts = [
    [t('settings.model.contextShort'), context || t('settings.model.notSet'), context !== ''],
    [t('settings.model.reasoning'), yesOrNo(reasoning), reasoning],
    [t('settings.model.images'), yesOrNo(images), images],
  ] as const;
  // Both buttons need `raw`. Editing needs nothing more, but deleting also requires a custom
  // provider.
  return (
    <li>
      <span className="model-names">
        <b title={name}>{name}</b>
        {name !== modelId && <small title={modelId}>{modelId}</small>}
      </span>
      <span className="model-facts">
        {facts.map(([label, value, isOn]) => (
          <span key={label} data-on={isOn || undefined}>
            {label} <b>{value}</b>
          </span>
        ))}
      </span>
      {model.raw && (
        <span className="model-actions">
          <Button variant="quiet" onClick={() => onEdit(model)}>
            {t('settings.editModelShort')}
          </Button>
          {isCustom && (
            <Button variant="quiet" disabled={isRunning(removalMarker(removal))} onClick={() => onRemove(removal)}>
              {t('settings.deleteModelShort')}
            </Button>
          )}
        </span>
      )}
    </li>
  );
}
