/*
 * Loads the platform overview, builds the catalog from it and shows how many entries each category
 * has. The buttons open the capability center, either for one category or for everything. The
 * panel owns both the source and the catalog and passes them on, so its counts and the center are
 * based on the same data. The center is rendered apart from the collapsible part and therefore
 * stays open if the panel is collapsed.
 */
import { useMemo, useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { IconButton } from '../shared/button.tsx';
import { Icon } from '../shared/icon.tsx';
import {
  buildCapabilityCatalog,
  CAPABILITY_CATEGORIES,
  CAPABILITY_CATEGORY_ICONS,
  type CapabilityCategory,
} from './capability-catalog.ts';
import { CapabilityCenter } from './capability-center.tsx';
import { OverviewState } from './overview-state.tsx';
import { usePlatformOverview } from './use-platform-overview.ts';

/** A summary of what the agent can do, at the top of the sidebar. The capability center shows the details. */
export function CapabilityPanel({
  collapsed,
  onToggleCollapsed,
  onManageModules,
}: {
  /**
   * Held by the caller, so the panel only reports a click on the arrow and waits for the new
   * value.
   */
  collapsed: boolean;
  onToggleCollapsed: () => void;
  /**
   * Passed through to the center, which calls it after asking to be closed.
   */
  onManageModules: () => void;
}) {
  const { t, language } = useTranslation();
  // One value holds two facts: undefined means that the center is closed, and a category or "all"
  // means that it is open with that filter. Closing sets it back to undefined, which unmounts the
  // center and drops its search and selection.
  const [opened, setOpened] = useState<CapabilityCategory | 'all'>();
  // The hook is told whether the center is open.
  const source = usePlatformOverview(opened !== undefined);
  const { overview } = source;
  // Rebuilt only if the overview or the language changes, not when the center opens or the panel
  // collapses. Until there is an overview, the catalog is empty.
  const catalog = useMemo(
    () => (overview ? buildCapabilityCatalog(overview, t, language) : []),
    [overview, t, language],
  );
  // Counts entries, not modules. A tool module with one unconfigured asset adds two, since both
  // its own entry and that of the asset need attention. Disabled modules add nothing.
  const attention = catalog.filter(({ status }) => status === 'attention').length;

  return (
    <section className="capability-panel" aria-label={t('capability.region')}>
      <header className="sidebar-heading">
        <h2>
          <button type="button" className="capability-open" onClick={() => setOpened('all')}>
            {t('capability.center')}
          </button>
        </h2>
        <IconButton
          icon="chevron"
          label={t(collapsed ? 'capability.expand' : 'capability.collapse')}
          aria-expanded={!collapsed}
          onClick={onToggleCollapsed}
        />
      </header>
      {!collapsed && (
        <OverviewState source={source}>
          <p className="note">{t('capability.sidebarHint')}</p>
          <div className="capability-shortcuts">
            {CAPABILITY_CATEGORIES.map((category) => {
              const count = catalog.filter((entry) => entry.category === category).length;
              // Empty categories get no shortcut here, while the center shows a filter for each
              // category, even with a count of 0.
              if (count === 0) return null;
              return (
                <button key={category} type="button" onClick={() => setOpened(category)}>
                  <Icon name={CAPABILITY_CATEGORY_ICONS[category]} />
                  {t(`capability.category.${category}`)} <small>{count}</small>
                </button>
              );
            })}
          </div>
          <button
            type="button"
            className="capability-browse"
            data-state={attention > 0 ? 'attention' : undefined}
            onClick={() => setOpened('all')}
          >
            {attention > 0 ? t('capability.needsAttention', { count: attention }) : t('capability.browse')}
          </button>
        </OverviewState>
      )}
      {opened && (
        <CapabilityCenter
          initialCategory={opened}
          source={source}
          catalog={catalog}
          onClose={() => setOpened(undefined)}
          onManageModules={onManageModules}
        />
      )}
    </section>
  );
}
