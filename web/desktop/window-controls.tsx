import { useEffect, useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { IconButton } from '../shared/button.tsx';

/** On other systems, the window keeps the system's buttons. */
const FRAMELESS_PLATFORMS = ['win32', 'linux'];

/** The window's buttons, for systems on which it has no frame. */
export function WindowControls() {
  const { t } = useTranslation();
  const [isMaximized, setMaximized] = useState(false);
  const platform = document.documentElement.dataset.desktopPlatform ?? '';
  const controls = FRAMELESS_PLATFORMS.includes(platform) ? window.orbanquelDesktop?.window : undefined;

  useEffect(() => {
    if (!controls) return;
    let isShown = true;
    // The system can also maximize the window. Either way, the page is resized.
    function look() {
      controls?.isMaximized().then(
        (answer) => {
          if (isShown) setMaximized(answer);
        },
        () => undefined,
      );
    }
    look();
    window.addEventListener('resize', look);
    return () => {
      isShown = false;
      window.removeEventListener('resize', look);
    };
  }, [controls]);

  if (!controls) return null;
  const press = (action: 'close' | 'minimize' | 'toggleMaximize') => () => {
    controls[action]().catch(() => undefined);
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the fields of a form.
    <div className="window-controls" role="group" aria-label={t('window.controls')}>
      <IconButton icon="close" label={t('window.close')} className="window-close" onClick={press('close')} />
      <IconButton icon="minimize" label={t('window.minimize')} onClick={press('minimize')} />
      <IconButton
        icon={isMaximized ? 'restore' : 'maximize'}
        label={t('window.maximize')}
        title={t(isMaximized ? 'window.restore' : 'window.maximize')}
        data-maximized={isMaximized || undefined}
        onClick={press('toggleMaximize')}
      />
    </div>
  );
}
