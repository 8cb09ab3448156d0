import { useTranslation } from '../i18n/use-translation.ts';
import { BrandMark } from '../shared/brand-mark.tsx';

/** Stands in for a conversation until its history has loaded. */
export function Syncing() {
  const { t } = useTranslation();
  return (
    <div className="stage-syncing" aria-busy="true">
      <BrandMark />
      <strong>{t('welcome.syncing')}</strong>
      <p>{t('welcome.syncingDetail')}</p>
    </div>
  );
}
