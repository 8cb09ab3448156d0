/*
 * Renders one catalog entry together with facts about the module behind it: features, tool checks,
 * assets, errors, technical details and a switch to turn the module on or off. Data only flows
 * down from the entry, and changes go through the shared module actions. The parts keep no state
 * of their own, and sections without content are left out. The center mounts the inspector under
 * the entry's id, so opened details are closed again when another entry is shown.
 */
import type { PlatformOverview, SkillFilePreview, ToolDiagnostic } from '../../contracts/platform-overview.ts';
import { desktopAdapter } from '../desktop/desktop-adapter.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Alert } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { MODULE_TYPE_LABELS } from '../shared/module-presentation.ts';
import { formatMoment } from '../shared/moment.ts';
import { focusWhileScrolling } from '../shared/scroll-focus.ts';
import type { CapabilityEntry, NamedAsset } from './capability-catalog.ts';
import { StatusChip } from './status-chip.tsx';
import type { ModuleActions } from './use-module-actions.ts';

/** Shows a capability with everything known about its module. */
export function CapabilityInspector({
  entry,
  errors,
  actions,
}: {
  /**
   * An entry for an asset brings the facts of its whole module, so the resources listed are the
   * same for all entries of that module.
   */
  entry: CapabilityEntry;
  /**
   * Already narrowed by the caller to the errors of this entry's module.
   */
  errors: PlatformOverview['errors'];
  /**
   * Shared by all entries. While a directory is being opened or a module is being switched, the
   * matching button is disabled, whichever entry is shown.
   */
  actions: ModuleActions;
}) {
  const { t } = useTranslation();
  return (
    <>
      <header>
        <span className="capability-card-head">
          <small>{t(`capability.category.${entry.category}`)}</small>
          <StatusChip state={entry.status}>{entry.statusLabel}</StatusChip>
        </span>
        <h3>{entry.name}</h3>
      </header>
      <section>
        <h4>{t('capability.functionOverview')}</h4>
        <p className="capability-description">{entry.description}</p>
        {entry.features.length > 0 && (
          <ul className="capability-features">
            {entry.features.map((feature) => (
              <li key={feature}>{feature}</li>
            ))}
          </ul>
        )}
      </section>
      {entry.toolDiagnostics && <ToolVerification diagnostics={entry.toolDiagnostics} />}
      {desktopAdapter.nativeActions && (
        <Button
          variant="outline"
          disabled={actions.isOpening}
          onClick={() => void actions.openDirectory(entry.moduleId)}
        >
          {t('capability.openDirectory')}
        </Button>
      )}
      {entry.moduleAssets.length > 0 && (
        <section>
          <h4>{t('capability.resources')}</h4>
          <ul className="capability-assets">
            {entry.moduleAssets.map((asset) => (
              <AssetItem key={asset.id} asset={asset} />
            ))}
          </ul>
        </section>
      )}
      {errors.map(({ message }) => (
        <Alert key={message}>{failureText(message)}</Alert>
      ))}
      <TechnicalDetails entry={entry} />
      <ModuleSwitch entry={entry} actions={actions} />
      <Alert>{actions.error}</Alert>
    </>
  );
}

/** Shows whether the running agent really has the tools that the module declares. */
function ToolVerification({ diagnostics }: { diagnostics: readonly ToolDiagnostic[] }) {
  // The language is needed only for the time of an observation. A tool without an observed
  // revision shows no such line, but revision 0 does, because the check is against undefined. If
  // the revision is known and the time isn't, a text says so.
  const { t, language } = useTranslation();
  return (
    <section>
      <h4>{t('capability.tools.title')}</h4>
      <p className="note">{t('capability.tools.scope')}</p>
      <ul className="capability-tools">
        {diagnostics.map(({ toolId, piName, state, reason, observedRevision, observedAt }) => (
          <li key={toolId} data-state={state}>
            <code>{piName}</code>
            <strong>{t(`capability.tools.state.${state}`)}</strong>
            <span>{t(`capability.tools.reason.${reason}`)}</span>
            {observedRevision !== undefined && (
              <small>
                {t('capability.tools.observation', {
                  revision: observedRevision,
                  time: observedAt ? formatMoment(observedAt, language) : t('capability.tools.timeUnknown'),
                })}
              </small>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * An error outranks the configuration: a configured asset with an error gets the chip "attention",
 * the label for a resource error and the message below. The full id is in the tooltip, because the
 * visible name may be shortened or translated.
 */
function AssetItem({ asset: { id, name, configured, error } }: { asset: NamedAsset }) {
  const { t } = useTranslation();
  // Used as the label only if the asset has no error.
  const state = configured ? 'capability.configured' : 'capability.pendingConfig';
  return (
    <li>
      <span title={id}>{name}</span>
      <StatusChip state={configured && !error ? 'ready' : 'attention'}>
        {t(error ? 'capability.resourceError' : state)}
      </StatusChip>
      {error && <p className="alert">{failureText(error)}</p>}
    </li>
  );
}

/**
 * Collapsed at first. It names the module that provides the capability, with its version, id, type
 * and origin, and lists previews of the module's skill files.
 */
function TechnicalDetails({ entry }: { entry: CapabilityEntry }) {
  const { t } = useTranslation();
  // The module's own entry has no `assetId`, so nothing is found and the row about the asset's
  // status is left out. For an asset, that row tells only whether it is configured; errors are
  // shown in the list of resources.
  const asset = entry.moduleAssets.find(({ id }) => id === entry.assetId);
  return (
    <details>
      <summary>{t('capability.technical')}</summary>
      <p>{t('capability.providedBy', { name: entry.moduleName, version: entry.moduleVersion })}</p>
      <dl className="capability-facts">
        <dt>{t('capability.moduleId')}</dt>
        <dd>
          <code>{entry.moduleId}</code>
        </dd>
        <dt>{t('capability.moduleType')}</dt>
        <dd>{t(MODULE_TYPE_LABELS[entry.moduleType])}</dd>
        <dt>{t('capability.origin')}</dt>
        <dd>{t(`settings.module.origin.${entry.moduleOrigin}`)}</dd>
        {asset && (
          <>
            <dt>{t('capability.assetStatus')}</dt>
            <dd>{t(asset.configured ? 'capability.configured' : 'capability.pendingConfig')}</dd>
          </>
        )}
      </dl>
      {entry.skillFiles.length > 0 && (
        <section>
          <h4>{t('capability.skillFiles')}</h4>
          {entry.skillFiles.map((file) => (
            <SkillFile key={file.entryPath} file={file} />
          ))}
        </section>
      )}
    </details>
  );
}

/**
 * An error takes the place of the content. A file that was read but is empty shows a note rather
 * than a blank box. The hint about the preview limit depends only on `truncated`.
 */
function SkillFile({ file: { name, entryPath, content, truncated, error } }: { file: SkillFilePreview }) {
  const { t } = useTranslation();
  return (
    <details className="capability-skill">
      <summary>
        {name} <small>{entryPath}</small>
      </summary>
      {error ? (
        <p className="alert">{failureText(error)}</p>
      ) : (
        <pre ref={focusWhileScrolling} className="raw-text">
          {content || t('capability.emptyFile')}
        </pre>
      )}
      {truncated && <p className="note">{t('capability.previewLimit')}</p>}
    </details>
  );
}

/**
 * Offers the switch only for removable modules. The others get a note that explains why there is
 * none, with one text for built-in modules and another for all other origins.
 */
function ModuleSwitch({ entry, actions }: { entry: CapabilityEntry; actions: ModuleActions }) {
  const { t } = useTranslation();
  if (!entry.moduleRemovable) {
    const note = entry.moduleOrigin === 'builtin' ? 'capability.builtinNote' : 'capability.externalNote';
    return <p className="note">{t(note)}</p>;
  }
  // The entry's status can stand in for the module's, because the catalog gives "disabled" to all
  // entries of a disabled module and to no others. An entry with the status "attention" belongs to
  // an enabled module, so it offers to disable it.
  const action = entry.status === 'disabled' ? 'capability.enable' : 'capability.disable';
  return (
    <div className="capability-switch">
      <p className="note">{t('capability.toggleNote')}</p>
      <Button variant="outline" disabled={actions.isToggling} onClick={() => void actions.toggle(entry)}>
        {t(actions.isToggling ? 'capability.updating' : action)}
      </Button>
    </div>
  );
}
