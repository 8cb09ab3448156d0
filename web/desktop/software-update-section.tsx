/*
 * Draws the update state that the desktop application reports, and passes the user's clicks to its
 * update service. A click changes nothing here except the flag for a failed request. Progress,
 * versions and phases come back through the state hook, which then draws the section again.
 */
import { useState } from 'react';
import type { DesktopUpdates, UpdateState } from '../../contracts/desktop-bridge.ts';
import { WEBSITE_URL } from '../../contracts/release-page.ts';
import { composedKey } from '../i18n/i18n.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Alert } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { Icon } from '../shared/icon.tsx';
import { SettingsGroup } from '../shared/settings-parts.tsx';
import { desktopUpdateBridge, useDesktopUpdateState } from './updates.ts';

/**
 * In these phases the buttons to check and to download are disabled.
 */
const BUSY_PHASES = ['checking', 'downloading', 'preparing', 'installing'];

/** Shows the installed and the latest version, and the steps to update. The user starts each step. */
export function SoftwareUpdateSection() {
  const state = useDesktopUpdateState();
  // There is no state in a browser, nor before the desktop application has first reported one, and
  // the section is left out.
  return state ? <SoftwareUpdate state={state} /> : null;
}

function SoftwareUpdate({ state }: { state: UpdateState }) {
  const { t } = useTranslation();
  const [hasRequestFailed, setRequestFailed] = useState(false);
  const { currentVersion, latestVersion, targetVersion, phase, releaseNotes, errorCode } = state;
  const isBusy = BUSY_PHASES.includes(phase);
  // A failed request takes precedence over the error in the state, so only one alert appears.
  const error = hasRequestFailed ? 'request_failed' : errorCode;

  // The outcome arrives as a new state.
  const start = (action: keyof Pick<DesktopUpdates, 'check' | 'download' | 'install'>) => async () => {
    // Clears the earlier failure, so that an error code from the state can show again.
    setRequestFailed(false);
    try {
      // Without a bridge the optional chain yields undefined, and the click has no effect.
      await desktopUpdateBridge()?.[action]();
    } catch {
      // Covers a request that itself fails. Errors that the service reports arrive as errorCode.
      setRequestFailed(true);
    }
  };

  // The phase decides which steps are offered: download when a version is available, install once
  // it is downloaded. The download button tests errorCode rather than the combined error, so it
  // stays on offer after a failed download even if the next request fails too. The link to the
  // website is there in every phase.
  return (
    <SettingsGroup title={t('update.title')}>
      <div className="settings-card software-update">
        <div className="update-versions">
          <b>{t('update.currentVersion', { version: currentVersion })}</b>
          <span>{t('update.latestVersion', { version: latestVersion ?? t('update.versionUnknown') })}</span>
          <p className="note" role="status">
            {t(composedKey(`update.phase.${phase}`), { version: targetVersion })}
          </p>
          <Button
            variant="outline"
            disabled={isBusy || phase === 'disabled' || phase === 'downloaded'}
            onClick={start('check')}
          >
            {t('update.check')}
          </Button>
        </div>
        {releaseNotes && <pre className="release-notes">{releaseNotes}</pre>}
        {phase === 'downloading' && <DownloadProgress percent={state.percent ?? 0} />}
        {error && <Alert>{t(composedKey(`update.error.${error}`))}</Alert>}
        <div className="update-actions">
          {(phase === 'available' || errorCode === 'download_failed') && (
            <Button disabled={isBusy} onClick={start('download')}>
              {t('update.download')}
            </Button>
          )}
          {phase === 'downloaded' && <Button onClick={start('install')}>{t('update.install')}</Button>}
          <a href={WEBSITE_URL} target="_blank" rel="noopener noreferrer">
            {t('update.manualDownload')}
            <Icon name="external" />
          </a>
        </div>
        <p className="note">{t('update.consent')}</p>
      </div>
    </SettingsGroup>
  );
}

/**
 * The bar takes the exact value, while the number is rounded down: 99.7 reads 99%, and 100%
 * appears only at the end.
 */
function DownloadProgress({ percent }: { percent: number }) {
  const { t } = useTranslation();
  return (
    <div className="update-progress">
      <progress aria-label={t('update.progress')} value={percent} max={100} />
      <span>{Math.floor(percent)}%</span>
    </div>
  );
}
