/*
 * Builds the module settings from three groups: totals, the ways to install, and the list of
 * modules with any errors. All of them work on the same `data`. Commands run through `operations`,
 * and the overview that the host returns goes to `setOverview`, so that totals and list change
 * together without a separate reload. Each command has a marker, and the same string passed to
 * `isRunning` tells the buttons whether it is under way.
 */
import { type FormEvent, useState } from 'react';
import type { OverviewModule, PlatformOverview } from '../../contracts/platform-overview.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { Alert } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { localizedModulePresentation } from '../shared/module-presentation.ts';
import { LoadingRows, SettingsGroup, Tiles } from '../shared/settings-parts.tsx';
import { FormField } from './form-field.tsx';
import { ModuleArchiveInstaller } from './module-archive-installer.tsx';
import { ModuleRow } from './module-row.tsx';
import type { SettingsData } from './use-settings-data.ts';

/** Shows what the modules provide, and lets the user install, disable and remove modules. */
export function ModulesSection({ data }: { data: SettingsData }) {
  const { t } = useTranslation();
  const { overview, isOverviewLoading } = data;
  // Either `false` or the loading rows, so that `loading || …` falls through to the note once
  // loading has ended without an overview.
  const loading = isOverviewLoading && <LoadingRows label={t('settings.loadingModules')} />;
  // An existing overview stays visible while a new one loads. In the list, a length of 0 takes the
  // same branch as an absent overview, so `!overview` is checked again there: an empty overview
  // says that there are no modules, and an absent one shows the loading rows or the note.
  return (
    <>
      <SettingsGroup title={t('settings.capabilityOverview')}>
        {overview ? (
          <OverviewTiles modules={overview.modules} />
        ) : (
          loading || <p className="note">{t('settings.modulesUnavailable')}</p>
        )}
      </SettingsGroup>
      <SettingsGroup title={t('settings.moduleSettings')} help={t('settings.moduleHelp')}>
        <ModuleArchiveInstaller data={data} />
        <FolderInstaller data={data} />
      </SettingsGroup>
      <SettingsGroup title={t('settings.connectedModules')}>
        {overview?.modules.length ? (
          <ModuleList overview={overview} data={data} />
        ) : (
          (!overview && loading) || (
            <p className="settings-empty">{t(overview ? 'settings.noModules' : 'settings.modulesUnavailable')}</p>
          )
        )}
        {overview && overview.errors.length > 0 && (
          <Alert>{overview.errors.map(({ message }) => failureText(message)).join(t('common.semicolon'))}</Alert>
        )}
      </SettingsGroup>
    </>
  );
}

function OverviewTiles({ modules }: { modules: readonly OverviewModule[] }) {
  const { t } = useTranslation();
  // Adds up one number per module. Starting at 0 gives 0 for an empty list.
  const sum = (count: (module: OverviewModule) => number) =>
    modules.reduce((total, module) => total + count(module), 0);
  // Counts assets whether or not they are active or configured: modules with 1 and 2 data assets
  // give 3.
  const assetsOf = (wanted: string) => sum(({ assets }) => assets.filter(({ kind }) => kind === wanted).length);
  return (
    <Tiles
      tiles={[
        [t('settings.module.metrics.modules'), modules.length],
        [t('settings.module.metrics.extensions'), sum(({ extensions }) => extensions)],
        [t('settings.module.metrics.skills'), sum(({ skills }) => skills)],
        [t('settings.module.metrics.data'), assetsOf('data')],
        [t('settings.module.metrics.knowledge'), assetsOf('knowledge')],
      ]}
    />
  );
}

function FolderInstaller({ data: { operations, setOverview } }: { data: SettingsData }) {
  const { t } = useTranslation();
  const [path, setPath] = useState('');
  const { platform } = browserKernel.commands;
  const isInstalling = operations.isRunning('module-install');
  const isMigrating = operations.isRunning('module-migrate');

  function install(event: FormEvent) {
    // Keeps the browser from submitting the form itself, which would reload the page.
    event.preventDefault();
    void operations.run('module-install', t('settings.error.installModule'), async () => {
      // Removes spaces around a pasted path. The submit button trims in the same way to decide
      // whether there is a path at all.
      setOverview(await platform.installModule(path.trim()));
      // Reached only after a successful installation, so a failed one keeps the typed path for
      // another try.
      setPath('');
    });
  }

  // Needs no path and has its own marker, so the state of the installation doesn't affect its
  // button.
  function migrate() {
    void operations.run('module-migrate', t('settings.error.migrateModules'), async () =>
      setOverview(await platform.migrateLegacyModules()),
    );
  }

  return (
    <form className="folder-installer" onSubmit={install}>
      <FormField
        label={t('settings.modulePath')}
        placeholder={t('settings.modulePathPlaceholder')}
        value={path}
        onChange={setPath}
      />
      <Button type="submit" disabled={!path.trim() || isInstalling}>
        {t(isInstalling ? 'settings.installing' : 'settings.install')}
      </Button>
      <Button variant="outline" disabled={isMigrating} onClick={migrate}>
        {t(isMigrating ? 'settings.migrating' : 'settings.migrateLegacy')}
      </Button>
    </form>
  );
}

function ModuleList({
  overview: { modules },
  data: { operations, setOverview },
}: {
  overview: PlatformOverview;
  data: SettingsData;
}) {
  const { t, language } = useTranslation();
  const { platform } = browserKernel.commands;
  // Gathered across all modules, because an active asset in one can stand in for an unconfigured
  // asset in another. If one module has an active data asset and another an inactive knowledge
  // asset, the set holds just `data`.
  const activeKinds = new Set(
    modules.flatMap(({ assets }) => assets.filter(({ active }) => active).map(({ kind }) => kind)),
  );

  function toggle({ id, enabled }: OverviewModule) {
    // The id in the marker limits the running state to this module's row. The string must stay
    // equal to the one passed to `isRunning` below. The call sends the wanted state, not a request
    // to flip it, so repeating it from the same render asks for the same result.
    void operations.run(`module-enable:${id}`, t('settings.error.moduleStatus'), async () =>
      setOverview(await platform.setModuleEnabled(id, !enabled)),
    );
  }

  function uninstall(module: OverviewModule) {
    // Uses the localized name, so that the question names the module as its row does.
    const { name } = localizedModulePresentation(module, language);
    // Cancelling returns before an operation starts.
    if (!window.confirm(t('settings.confirm.uninstall', { name }))) return;
    // Differs from the toggle's marker, so each button follows its own operation.
    void operations.run(`module-uninstall:${module.id}`, t('settings.error.uninstallModule'), async () =>
      setOverview(await platform.uninstallModule(module.id)),
    );
  }

  return (
    <ul className="settings-card">
      {modules.map((module) => (
        <ModuleRow
          key={module.id}
          module={module}
          activeKinds={activeKinds}
          isToggling={operations.isRunning(`module-enable:${module.id}`)}
          isUninstalling={operations.isRunning(`module-uninstall:${module.id}`)}
          onToggle={() => toggle(module)}
          onUninstall={() => uninstall(module)}
        />
      ))}
    </ul>
  );
}
