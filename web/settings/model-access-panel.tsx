/*
 * Shows the available models grouped by provider, with totals, a search and ways to add, edit,
 * refresh and remove them. Models and providers belong to the shared settings data; rows and
 * groups are derived from them and never changed directly. A removal or a saved edit therefore
 * ends in `reload`, which replaces both lists, while a refresh brings its own models and fetches
 * just the providers. The panel keeps which removal awaits confirmation and which model is being
 * edited, and the list below it reports clicks back.
 */
import { useMemo, useState } from 'react';
import type { AvailableModel } from '../../contracts/model.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { Button } from '../shared/button.tsx';
import { Icon } from '../shared/icon.tsx';
import { ConfirmationDialog } from '../shared/modal-dialog.tsx';
import { LoadingRows, SettingsGroup, Tiles } from '../shared/settings-parts.tsx';
import { ModelEditDialog } from './model-edit-dialog.tsx';
import {
  type AbilityFilter,
  type ModelRow,
  matchingGroups,
  normalizeModelEntry,
  type ProviderGroup,
  providerGroups,
} from './model-groups.ts';
import { ModelRefreshButton } from './model-refresh-button.tsx';
import { carryOut, type Removal, removalMarker } from './model-removal.ts';
import { ProviderCard } from './provider-card.tsx';
import type { SettingsData } from './use-settings-data.ts';

/**
 * Pairs of filter value and label key. The values become those of the select, whose choice is cast
 * to `AbilityFilter` unchecked, so an entry here must be one that `matchingGroups` knows.
 */
const FILTERS = [
  ['all', 'settings.filter.all'],
  ['reasoning', 'settings.model.reasoning'],
  ['images', 'settings.model.images'],
] as const;

/** All available models, grouped by provider. */
export function ModelAccessPanel({
  data,
  sessionId,
  onAddModel,
}: {
  data: SettingsData;
  sessionId: string | undefined;
  onAddModel: () => void;
}) {
  const { t, language } = useTranslation();
  const { models, providers, areModelsLoading, operations } = data;
  const [removal, setRemoval] = useState<Removal>();
  // The dialog opens only if the row has a `raw` entry, because that is what it edits.
  const [edited, setEdited] = useState<ModelRow>();
  // Depends on `t` as well as on the models, since the rows are built with translated text. New
  // rows in turn make the groups below be computed again.
  const rows = useMemo(() => (models ?? []).map((model) => normalizeModelEntry(model, t)), [models, t]);
  const groups = useMemo(() => providerGroups(rows, providers, language), [rows, providers, language]);
  const { platform } = browserKernel.commands;
  // Tells "not loaded" from "none": before the models have arrived a tile gets undefined, and
  // after an empty list has arrived it gets 0.
  const known = (count: number) => (models ? count : undefined);

  async function reload() {
    // Both requests run at the same time, and neither list is replaced until both have succeeded.
    // If one fails, the page keeps the old pair instead of mixing new models with old providers.
    const [nextModels, nextProviders] = await Promise.all([
      platform.getAvailableModels(),
      platform.getModelProviders(),
    ]);
    data.setModels(nextModels);
    data.setProviders(nextProviders);
  }

  // The refresh has already delivered the models, so they are shown at once and an earlier error
  // is cleared. The providers follow in a second step; if that request fails, the new models stay
  // and the rejection goes to the caller.
  async function takeRefreshed(refreshed: readonly AvailableModel[]) {
    data.setModels(refreshed);
    operations.setError('');
    data.setProviders(await platform.getModelProviders());
  }

  // Closes the confirmation first, then runs the removal under a marker made from it, so that
  // cards can ask `isRunning` about that one removal. The lists are loaded again only after the
  // removal has succeeded, and the operation doesn't end before they are.
  function remove(confirmed: Removal) {
    setRemoval(undefined);
    void operations.run(removalMarker(confirmed), t(`settings.error.${confirmed.kind}`), async () => {
      await carryOut(confirmed);
      await reload();
    });
  }

  return (
    <SettingsGroup title={t('settings.modelAccess')} help={t('settings.connectedModelsHelp')}>
      <Tiles
        label={t('settings.modelSummary', { providers: groups.length, models: rows.length })}
        tiles={[
          [t('settings.modelStat.providers'), known(groups.length)],
          [t('settings.modelStat.models'), known(rows.length)],
          [t('settings.modelStat.reasoning'), known(rows.filter(({ reasoning }) => reasoning).length)],
          [t('settings.modelStat.images'), known(rows.filter(({ images }) => images).length)],
        ]}
      />
      <div className="model-access-actions">
        <Button onClick={onAddModel}>
          <Icon name="plus" />
          {t('sessions.addModel')}
        </Button>
        <ModelRefreshButton
          sessionId={sessionId}
          disabled={areModelsLoading || operations.isRunning()}
          onModels={takeRefreshed}
        />
      </div>
      {areModelsLoading ? (
        <LoadingRows label={t('settings.loadingModels')} />
      ) : groups.length > 0 ? (
        <ModelList groups={groups} isRunning={operations.isRunning} onEdit={setEdited} onRemove={setRemoval} />
      ) : (
        <p className="settings-empty">{t(models ? 'settings.noConnectedModels' : 'settings.error.partial')}</p>
      )}
      <p className="note">{t('settings.modelRestartNote')}</p>
      {removal && (
        <ConfirmationDialog
          open
          onOpenChange={() => setRemoval(undefined)}
          title={t(`settings.${removal.kind}`)}
          description={t(`settings.confirm.${removal.kind}`, { name: removal.name })}
          confirmLabel={t(`settings.${removal.kind}`)}
          onConfirm={() => remove(removal)}
        />
      )}
      {edited?.raw && (
        <ModelEditDialog
          provider={edited.provider}
          model={edited.raw}
          onClose={() => setEdited(undefined)}
          // The change has been saved. If this fails, the next reload will show it.
          onSaved={() => void reload().catch(() => undefined)}
        />
      )}
    </SettingsGroup>
  );
}

/**
 * Search and filter are kept here, not in the panel, so the totals above go on counting all models
 * while the list is narrowed. Both start afresh whenever loading rows have taken the list's place,
 * because that unmounts it.
 */
function ModelList({
  groups,
  ...actions
}: {
  groups: readonly ProviderGroup[];
  isRunning: (marker: string) => boolean;
  onEdit: (model: ModelRow) => void;
  onRemove: (removal: Removal) => void;
}) {
  const { t } = useTranslation();
  const [search, setSearch] = useState('');
  const [ability, setAbility] = useState<AbilityFilter>('all');
  // Computed from the complete groups on every render, so clearing the search brings everything
  // back. An empty result here means that nothing matches; the panel handles the case of no groups
  // at all before it renders this list.
  const shown = matchingGroups(groups, search, ability);
  return (
    <>
      <div className="model-access-toolbar">
        <label className="search-field">
          <Icon name="search" />
          <input
            type="search"
            aria-label={t('settings.searchModels')}
            placeholder={t('settings.searchModelsPlaceholder')}
            value={search}
            onChange={({ target }) => setSearch(target.value)}
          />
        </label>
        <select
          className="text-field"
          aria-label={t('settings.filterModels')}
          value={ability}
          onChange={({ target }) => setAbility(target.value as AbilityFilter)}
        >
          {FILTERS.map(([value, labelKey]) => (
            <option key={value} value={value}>
              {t(labelKey)}
            </option>
          ))}
        </select>
      </div>
      {shown.length === 0 && <p className="settings-empty">{t('settings.noMatchingModels')}</p>}
      {shown.map((group) => (
        <ProviderCard key={group.id} group={group} {...actions} />
      ))}
    </>
  );
}
