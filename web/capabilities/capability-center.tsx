/*
 * Shows the catalog in a dialog with a search field, category filters, a grid of cards and the
 * details of one entry. The search and the category narrow the catalog on each render, and the
 * entry to show is derived from that result and the remembered id. The overview and the catalog
 * come from the caller, so this component keeps only the state of the filters and the selection.
 * Module actions are created here and handed to the inspector, with their last error cleared when
 * the user selects an entry or picks a category filter.
 */
import { useRef, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Alert } from '../shared/alert.tsx';
import { Button, IconButton } from '../shared/button.tsx';
import { Icon } from '../shared/icon.tsx';
import { ModalDialog } from '../shared/modal-dialog.tsx';
import {
  CAPABILITY_CATEGORIES,
  CAPABILITY_CATEGORY_ICONS,
  type CapabilityCategory,
  type CapabilityEntry,
} from './capability-catalog.ts';
import { CapabilityInspector } from './capability-inspector.tsx';
import { OverviewState } from './overview-state.tsx';
import { StatusChip } from './status-chip.tsx';
import { useModuleActions } from './use-module-actions.ts';
import type { OverviewReload } from './use-platform-overview.ts';

/** Up to this width, the details are shown below the catalog. */
const NARROW_WINDOW = 700;

/** Everything that the agent can do, with a search and details. */
export function CapabilityCenter({
  initialCategory,
  source,
  catalog,
  onClose,
  onManageModules,
}: {
  /**
   * Read only when the dialog is mounted. A later change has no effect, so the caller has to
   * unmount the center and mount it again to start with another category.
   */
  initialCategory: CapabilityCategory | 'all';
  /**
   * Carries the overview with its errors, the loading state and the reload function.
   */
  source: OverviewReload;
  /**
   * The complete catalog. The numbers on the filter buttons are counted from it and not from the
   * search result, so they stay the same while the user types.
   */
  catalog: readonly CapabilityEntry[];
  /**
   * The dialog is always rendered open and can't hide itself; the caller must stop rendering it.
   */
  onClose: () => void;
  onManageModules: () => void;
}) {
  const { t } = useTranslation();
  const [category, setCategory] = useState(initialCategory);
  const [query, setQuery] = useState('');
  // An id rather than an entry, because each new catalog has new entry objects. After a reload,
  // the id still finds its entry if that exists.
  const [selectedId, setSelectedId] = useState<string>();
  const actions = useModuleActions(source);
  // The section with the details, needed to scroll to it. It is null while no entry matches the
  // filters.
  const details = useRef<HTMLElement>(null);

  // The whole query is one piece of text, not a list of words. "Road network" finds the entry
  // "road network 2026", but "network road" doesn't find it by that name. A query of spaces
  // becomes empty and matches everything.
  const words = query.trim().toLocaleLowerCase();
  const filtered = catalog.filter(
    (entry) => (category === 'all' || entry.category === category) && (!words || searchedText(entry).includes(words)),
  );
  // If a filter hides the selected entry, show the first one. The selection returns when the filter is removed.
  const shown = filtered.find(({ id }) => id === selectedId) ?? filtered[0];

  // The filter may change which entry is shown, so an error from an earlier action must not stay
  // below the details of another one.
  function choose(next: CapabilityCategory | 'all') {
    setCategory(next);
    actions.forgetError();
  }

  function select({ id }: CapabilityEntry) {
    setSelectedId(id);
    actions.forgetError();
    // At exactly 700 pixels the window still counts as narrow.
    if (window.innerWidth <= NARROW_WINDOW) {
      // Waits for the next frame so that React can render the newly selected entry first. The
      // details may be gone by then, hence the optional call.
      requestAnimationFrame(() => details.current?.scrollIntoView({ behavior: 'smooth', block: 'start' }));
    }
  }

  const errors = source.overview?.errors ?? [];
  // Before the overview has loaded, this is an empty set, since `Set` accepts undefined.
  const knownModules = new Set(source.overview?.modules.map(({ id }) => id));
  // Errors without a module id, or with the id of a module that isn't in the overview, can't
  // appear in the details of an entry. They are shown at the bottom of the dialog instead. An
  // error of a known module goes to the inspector when one of its entries is shown.
  const strayErrors = errors.filter(({ moduleId }) => !moduleId || !knownModules.has(moduleId));

  return (
    <ModalDialog
      open
      className="capability-center"
      title={t('capability.center')}
      onOpenChange={(isOpen) => !isOpen && onClose()}
    >
      <div className="capability-intro">
        <p className="note">{t('capability.centerHint')}</p>
        <Button
          variant="outline"
          onClick={() => {
            // Both callbacks belong to the caller: the first makes it drop this dialog, the second
            // leads on to the module management.
            onClose();
            onManageModules();
          }}
        >
          {t('capability.manage')}
        </Button>
      </div>
      <div className="capability-toolbar">
        <label className="search-field capability-search">
          <Icon name="search" />
          <input
            value={query}
            aria-label={t('capability.search')}
            placeholder={t('capability.searchPlaceholder')}
            onChange={({ target }) => setQuery(target.value)}
          />
          {query && <IconButton icon="close" label={t('capability.clearSearch')} onClick={() => setQuery('')} />}
        </label>
        <IconButton
          icon="refresh"
          label={t('capability.refresh')}
          disabled={source.isLoading || actions.isToggling}
          onClick={source.reload}
        />
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: a field set belongs to a form. */}
      <div className="capability-filters" role="group" aria-label={t('capability.categories')}>
        <button type="button" aria-pressed={category === 'all'} onClick={() => choose('all')}>
          {t('capability.all')} <small>{catalog.length}</small>
        </button>
        {CAPABILITY_CATEGORIES.map((name) => (
          <button key={name} type="button" aria-pressed={category === name} onClick={() => choose(name)}>
            {t(`capability.category.${name}`)}{' '}
            <small>{catalog.filter((entry) => entry.category === name).length}</small>
          </button>
        ))}
      </div>
      <OverviewState source={source}>
        <div className="capability-columns">
          <section aria-label={t('capability.catalog')}>
            <p className="note" role="status">
              {t('capability.resultCount', { count: filtered.length })}
            </p>
            <div className="capability-grid">
              {filtered.map((entry) => (
                <button
                  key={entry.id}
                  type="button"
                  className="capability-card"
                  aria-pressed={entry === shown}
                  onClick={() => select(entry)}
                >
                  <span className="capability-card-head">
                    <Icon name={CAPABILITY_CATEGORY_ICONS[entry.category]} />
                    <StatusChip state={entry.status}>{entry.statusLabel}</StatusChip>
                  </span>
                  <b>{entry.name}</b>
                  <span className="capability-card-text">{entry.description}</span>
                  <small>
                    {t(`capability.category.${entry.category}`)} · {entry.moduleName}
                  </small>
                </button>
              ))}
            </div>
            {filtered.length === 0 && (
              <div className="workspace-empty-state">
                <strong>{t('capability.noResults')}</strong>
                <p>{t('capability.noResultsHint')}</p>
                <Button
                  variant="outline"
                  onClick={() => {
                    // Both filters have to go, since either of them alone can leave the list
                    // empty. The selected id is kept, so the entry chosen before is shown again.
                    setQuery('');
                    setCategory('all');
                  }}
                >
                  {t('capability.resetFilters')}
                </Button>
              </div>
            )}
          </section>
          {shown && (
            <section ref={details} className="capability-detail" aria-label={t('capability.detail')}>
              <CapabilityInspector
                key={shown.id}
                entry={shown}
                errors={errors.filter(({ moduleId }) => moduleId === shown.moduleId)}
                actions={actions}
              />
            </section>
          )}
        </div>
      </OverviewState>
      {strayErrors.map(({ message }) => (
        <Alert key={message}>{failureText(message)}</Alert>
      ))}
    </ModalDialog>
  );
}

/**
 * Joins everything that a search may match, in lower case like the query. It includes the names in
 * other languages, so a module can be found by a name that isn't on the screen. The default for
 * `assetId` keeps the word "undefined" out of the text of entries without an asset.
 */
function searchedText(entry: CapabilityEntry): string {
  const { name, description, searchText, moduleName, moduleId, assetId = '' } = entry;
  return [name, description, searchText, moduleName, moduleId, assetId].join(' ').toLocaleLowerCase();
}
