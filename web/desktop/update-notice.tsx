/*
 * Picks a text for the current phase and shows it until the user dismisses that version in that
 * phase.
 */
import { useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button, IconButton } from '../shared/button.tsx';
import { useIsNew } from '../shared/use-is-new.ts';
import { useDesktopUpdateState } from './updates.ts';

/**
 * A phase that isn't listed here shows no notice.
 */
const NOTICES = {
  available: 'update.noticeAvailable',
  'manual-available': 'update.noticeAvailable',
  downloaded: 'update.noticeReady',
} as const;

/** Announces a new version above the page, once for each step that needs the user. */
export function UpdateNotice({ onOpen }: { onOpen: () => void }) {
  const { t } = useTranslation();
  const state = useDesktopUpdateState();
  // Holds only the latest dismissal, and forgets it when the component unmounts.
  const [dismissed, setDismissed] = useState('');
  const { phase, latestVersion: version } = state ?? {};
  const notice = Object.entries(NOTICES).find(([announced]) => announced === phase)?.[1];
  // Dismissing '2.0.0:available' doesn't hide '2.0.0:downloaded', so the user still learns that
  // the update is ready.
  const occasion = `${version}:${phase}`;
  const isNew = useIsNew(occasion);
  if (!notice || !version || dismissed === occasion) return null;
  return (
    <div className="update-notice" data-new={isNew} role="status">
      <span>{t(notice, { version })}</span>
      <Button variant="outline" onClick={onOpen}>
        {t('update.view')}
      </Button>
      <IconButton icon="close" label={t('update.later')} onClick={() => setDismissed(occasion)} />
    </div>
  );
}
