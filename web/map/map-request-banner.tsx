/*
 * Shows the agent's request with a countdown and the buttons to submit or cancel. The time left is
 * derived on each render from a clock that ticks once a second. Reaching zero only stops the
 * display at 0:00; it calls neither callback.
 */
import { useEffect, useState } from 'react';
import type { GeoInteractionRequest } from '../../contracts/geo-interaction.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from '../shared/button.tsx';

/** Shows what the agent wants the user to select on the map, and how long it will wait. */
export function MapRequestBanner({
  request,
  isBusy,
  canSubmit,
  onSubmit,
  onCancel,
}: {
  /**
   * Its mode picks the translated name in the title, and expiresAt feeds the countdown.
   */
  request: GeoInteractionRequest;
  isBusy: boolean;
  canSubmit: boolean;
  onSubmit: () => void;
  onCancel: () => void;
}) {
  const { t } = useTranslation();
  const seconds = useSecondsLeft(request.expiresAt);
  return (
    <div className="map-request">
      <div role="alert">
        <strong>{t('geo.requestTitle', { mode: t(`geo.mode.${request.mode}`) })}</strong>
        <p>{request.prompt}</p>
      </div>
      <time>
        {Math.floor(seconds / 60)}:{String(seconds % 60).padStart(2, '0')}
      </time>
      <Button variant="outline" disabled={isBusy} onClick={onCancel}>
        {t('geo.cancel')}
      </Button>
      <Button disabled={!canSubmit || isBusy} onClick={onSubmit}>
        {t('geo.submit')}
      </Button>
    </div>
  );
}

function useSecondsLeft(expiresAt: string): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1_000);
    return () => clearInterval(timer);
  }, []);
  // Rounds up, so 61.2 seconds left give 62, shown as 1:02, and zero appears only once the time is
  // over. The lower bound keeps a late tick from showing negative time.
  return Math.max(0, Math.ceil((Date.parse(expiresAt) - now) / 1_000));
}
