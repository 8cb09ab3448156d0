/*
 * Renders a module as a row with its texts, a status chip, a line of facts, its contributions and,
 * if it is removable, its buttons. `moduleStatus` reduces the module's flags and assets to one
 * status. For that it needs the asset kinds active in the whole plan, so the caller works them out
 * and passes them in. The row holds no state of its own and reports clicks through callbacks.
 */
import type { ModuleAsset, ModulePresentation } from '../../contracts/module.ts';
import type { OverviewModule } from '../../contracts/platform-overview.ts';
import { StatusChip } from '../capabilities/status-chip.tsx';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from '../shared/button.tsx';
import { localizedModulePresentation, MODULE_TYPE_LABELS } from '../shared/module-presentation.ts';

/** A module with its state. Only modules that the user has installed can be disabled or removed here. */
export function ModuleRow({
  module,
  activeKinds,
  isToggling,
  isUninstalling,
  onToggle,
  onUninstall,
}: {
  module: OverviewModule;
  /** The kinds of assets that the current plan includes, from any module. */
  activeKinds: ReadonlySet<ModuleAsset['kind']>;
  /**
   * Each flag disables its own button, so a running toggle doesn't block uninstalling.
   */
  isToggling: boolean;
  isUninstalling: boolean;
  onToggle: () => void;
  onUninstall: () => void;
}) {
  const { t } = useTranslation();
  const { id, version, type, origin, enabled, removable } = module;
  // Decides both the label and the look of the chip. `active`, `substituted` and `enabled` look
  // ready, while `disabled` and `missing` ask for attention.
  const status = moduleStatus(module, activeKinds);
  return (
    <li className="settings-module">
      <ModuleTexts module={module} />
      <StatusChip state={enabled && status !== 'missing' ? 'ready' : 'attention'}>
        {t(`settings.module.status.${status}`)}
      </StatusChip>
      <small>{[version, t(MODULE_TYPE_LABELS[type]), t(`settings.module.origin.${origin}`), id].join(' · ')}</small>
      <Contributions module={module} />
      {removable && (
        <span className="module-actions">
          <Button variant="outline" disabled={isToggling} onClick={onToggle}>
            {t(enabled ? 'common.disable' : 'common.enable')}
          </Button>
          <Button variant="quiet" disabled={isUninstalling} onClick={onUninstall}>
            {t('settings.module.uninstall')}
          </Button>
        </span>
      )}
    </li>
  );
}

/**
 * Asks for just these fields, so that installed modules and archive candidates both fit.
 */
export function ModuleTexts({
  module,
}: {
  module: { readonly id: string; readonly name: string; readonly presentation?: ModulePresentation };
}) {
  const { language } = useTranslation();
  const { name, description, features } = localizedModulePresentation(module, language);
  return (
    <span className="module-texts">
      <b>{name}</b>
      {description && <span>{description}</span>}
      {features.length > 0 && <small>{features.join(' · ')}</small>}
    </span>
  );
}

function Contributions({ module: { skills, extensions, nativeRuntimes, assets } }: { module: OverviewModule }) {
  const { t } = useTranslation();
  const counts = [
    [skills, t('settings.module.metrics.skills', { count: skills })],
    [extensions, t('settings.module.metrics.extensions', { count: extensions })],
    [nativeRuntimes, t('settings.module.metrics.runtime', { count: nativeRuntimes })],
  ] as const;
  // Counts share one chip per metric, but every asset gets its own, so two data assets give two
  // chips with the same text. That is why assets use their id as the key. The counts use their
  // translated word, so these words must differ.
  const chips = [
    ...counts.filter(([count]) => count > 0).map(([count, word]) => ({ key: word, text: `${count} ${word}` })),
    ...assets.map(({ id, kind }) => ({ key: id, text: t(`capability.category.${kind}`) })),
  ];
  // Avoids an empty chip container in the row.
  if (chips.length === 0) return null;
  return (
    <span className="module-chips">
      {chips.map(({ key, text }) => (
        <span key={key}>{text}</span>
      ))}
    </span>
  );
}

/** Returns the most important thing to know about a module. */
export function moduleStatus({ enabled, assets }: OverviewModule, activeKinds: ReadonlySet<ModuleAsset['kind']>) {
  // The order of the checks is the order of importance: a disabled module stays `disabled` even
  // with an active asset, and one active asset outweighs others that are not configured.
  if (!enabled) return 'disabled';
  if (assets.some(({ active }) => active)) return 'active';
  const unconfigured = assets.filter(({ configured }) => !configured);
  // An active asset of the same kind makes up for one that isn't configured. If only `knowledge`
  // is active, an unconfigured data asset gives `missing`, while an unconfigured knowledge asset
  // alone gives `substituted`.
  if (unconfigured.some(({ kind }) => !activeKinds.has(kind))) return 'missing';
  return unconfigured.length > 0 ? 'substituted' : 'enabled';
}
