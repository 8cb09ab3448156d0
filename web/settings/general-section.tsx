/*
 * Renders the general settings as a column of groups: theme, language, display of reasoning, login
 * and local directories. Theme and reasoning choices come in as props and go straight back through
 * their callbacks, while the language comes from the locale provider. Login and directories work
 * on the shared settings data, and their requests to the host go through its `operations`, under
 * the markers `auth` and `logs`. Those markers also disable the matching control while its request
 * runs.
 */
import type { PlatformOverview } from '../../contracts/platform-overview.ts';
import { desktopAdapter } from '../desktop/desktop-adapter.ts';
import { useLocale } from '../i18n/locale-provider.tsx';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { Button } from '../shared/button.tsx';
import { Icon } from '../shared/icon.tsx';
import { LoadingRows, RadioChoice, SettingsGroup, SwitchRow } from '../shared/settings-parts.tsx';
import { THEMES, type ThemeId } from '../shared/theme.ts';
import type { Operations } from '../shared/use-operations.ts';
import type { SettingsData } from './use-settings-data.ts';

/** Choices whose state belongs to `App`. */
export interface DisplayChoices {
  readonly theme: ThemeId;
  readonly onThemeChange: (theme: ThemeId) => void;
  readonly showThinking: boolean;
  readonly onShowThinkingChange: (show: boolean) => void;
  /**
   * The switch for this is disabled while `showThinking` is false, but it still shows this value.
   */
  readonly expandThinking: boolean;
  readonly onExpandThinkingChange: (expand: boolean) => void;
}

/**
 * The display choices are passed on whole to both `Appearance` and `Display`, which pick out what
 * they need. A new choice therefore needs no change here, only in the interface and in the group
 * that shows it.
 */
export function GeneralSection({ data, ...display }: DisplayChoices & { data: SettingsData }) {
  return (
    <>
      {desktopAdapter.softwareUpdate}
      <Appearance {...display} />
      <Language />
      <Display {...display} />
      <AccessControl data={data} />
      <LocalDirectories data={data} />
    </>
  );
}

function Appearance({ theme, onThemeChange }: DisplayChoices) {
  const { t } = useTranslation();
  return (
    <SettingsGroup title={t('settings.appearance')}>
      <div className="theme-choices" role="radiogroup" aria-label={t('settings.appearance')}>
        {THEMES.map(({ id, labelKey }) => (
          <RadioChoice
            key={id}
            group="theme"
            className="theme-choice"
            checked={id === theme}
            onChoose={() => onThemeChange(id)}
          >
            {/* Each theme is shown in its own colours, whatever theme the page has. */}
            <span className="theme-swatch" data-theme={id}>
              <i />
              <i />
            </span>
            {t(labelKey)}
          </RadioChoice>
        ))}
      </div>
    </SettingsGroup>
  );
}

/**
 * The buttons appear in this order. `as const` keeps the literal types, so that the preferences
 * and label keys are checked where they are used instead of being plain strings.
 */
const LANGUAGES = [
  { preference: 'system', labelKey: 'settings.language.system' },
  { preference: 'zh-CN', labelKey: 'settings.language.zhCN' },
  { preference: 'en-US', labelKey: 'settings.language.enUS' },
] as const;

/**
 * Takes no props, because both the current preference and its setter come from `useLocale`. What
 * is compared is the preference and not the resulting language: with `system` chosen, the first
 * button is the checked one, whichever language that leads to.
 */
function Language() {
  const { t } = useTranslation();
  const { preference: current, setPreference } = useLocale();
  return (
    <SettingsGroup title={t('settings.language')}>
      <div className="segments" role="radiogroup" aria-label={t('settings.language')}>
        {LANGUAGES.map(({ preference, labelKey }) => (
          <RadioChoice
            key={preference}
            group="language"
            className="segment"
            checked={preference === current}
            onChoose={() => setPreference(preference)}
          >
            <span>{t(labelKey)}</span>
          </RadioChoice>
        ))}
      </div>
      <p className="note">{t('settings.languageHelp')}</p>
    </SettingsGroup>
  );
}

/**
 * Holds no state of its own. A switch moves once the owner of the choices passes the new value
 * down.
 */
function Display({ showThinking, onShowThinkingChange, expandThinking, onExpandThinkingChange }: DisplayChoices) {
  const { t } = useTranslation();
  return (
    <SettingsGroup title={t('settings.display')}>
      <div className="settings-card">
        <SwitchRow
          label={t('settings.showThinking')}
          help={t('settings.showThinkingHelp')}
          checked={showThinking}
          onChange={onShowThinkingChange}
        />
        <SwitchRow
          label={t('settings.expandThinking')}
          help={t('settings.expandThinkingHelp')}
          checked={expandThinking}
          disabled={!showThinking}
          onChange={onExpandThinkingChange}
        />
      </div>
    </SettingsGroup>
  );
}

/**
 * Without a configured login there is nothing to require, so the whole group is left out instead
 * of being shown disabled.
 */
function AccessControl({ data: { login, setLoginEnabled, operations } }: { data: SettingsData }) {
  const { t } = useTranslation();
  if (!login.configured) return null;

  function change(enabled: boolean) {
    void operations.run('auth', t('settings.error.auth'), async () => {
      // The new state is taken from the host's answer, not from the requested value. If the
      // request fails, this setter is never reached and the switch keeps its old position, so
      // nothing has to be undone.
      setLoginEnabled((await browserKernel.commands.platform.setAuth(enabled)).enabled);
    });
  }

  return (
    <SettingsGroup title={t('settings.accessControl')}>
      <div className="settings-card">
        <SwitchRow
          label={t('settings.requireLogin')}
          help={t('settings.requireLoginHelp')}
          checked={login.enabled}
          disabled={operations.isRunning('auth')}
          onChange={change}
        />
      </div>
    </SettingsGroup>
  );
}

/**
 * Each `key` names a member of the overview's `storage`, where `Directories` looks up the path.
 * The order here is the order on the page.
 */
const DIRECTORIES = [
  { key: 'root', labelKey: 'settings.appData' },
  { key: 'scenario', labelKey: 'settings.taskWorkspace' },
  { key: 'models', labelKey: 'settings.modelConfig' },
  { key: 'modules', labelKey: 'settings.installedModules' },
  { key: 'logs', labelKey: 'settings.logs' },
] as const;

/**
 * An overview that is already there wins over the loading flag, so the paths stay visible while it
 * is loaded again. The placeholder rows appear only when there is nothing to show yet, and the
 * note only when loading has ended without a result.
 */
function LocalDirectories({ data: { overview, isOverviewLoading, operations } }: { data: SettingsData }) {
  const { t } = useTranslation();
  return (
    <SettingsGroup title={t('settings.localDirectories')}>
      {overview ? (
        <Directories storage={overview.storage} operations={operations} />
      ) : isOverviewLoading ? (
        <LoadingRows label={t('settings.loadingDirectories')} />
      ) : (
        <p className="note">{t('settings.directoriesUnavailable')}</p>
      )}
    </SettingsGroup>
  );
}

/**
 * The paths are plain text everywhere. The button that opens the logs needs the desktop
 * application's native actions, and it stays disabled while the path of the logs is empty or an
 * earlier click is still being handled.
 */
function Directories({ storage, operations }: { storage: PlatformOverview['storage']; operations: Operations }) {
  const { t } = useTranslation();
  const openLogs = () => browserKernel.commands.platform.openLogsDirectory();
  return (
    <>
      <dl className="settings-card settings-directories">
        {DIRECTORIES.map(({ key, labelKey }) => (
          <div key={key}>
            <dt>{t(labelKey)}</dt>
            <dd>
              <code>{storage[key]}</code>
            </dd>
          </div>
        ))}
      </dl>
      {desktopAdapter.nativeActions && (
        <Button
          variant="outline"
          disabled={operations.isRunning('logs') || !storage.logs}
          onClick={() => void operations.run('logs', t('settings.error.openLogs'), openLogs)}
        >
          <Icon name="folder" />
          {t('settings.openLogs')}
        </Button>
      )}
    </>
  );
}
