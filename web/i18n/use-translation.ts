import { useSyncExternalStore } from 'react';
import { i18n, type Translation } from './i18n.ts';

/** The current language and its texts; the component renders again when the language changes. */
export function useTranslation(): Translation {
  return useSyncExternalStore(i18n.subscribe, () => i18n.current);
}
