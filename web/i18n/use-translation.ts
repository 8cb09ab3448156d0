import { useSyncExternalStore } from 'react';
import { i18n, type Translation } from './i18n.ts';

/** Returns the current language and its texts. The component renders again when the language changes. */
export function useTranslation(): Translation {
  return useSyncExternalStore(i18n.subscribe, () => i18n.current);
}
