/*
 * The preference lives in React state, while the language in use lives in `i18n`. A call of
 * `setPreference` starts the effect, which stores the preference, resolves it and calls
 * `i18n.changeLanguage`. That notifies `useTranslation`, so the provider renders again and hands
 * the new `locale` to the users of `useLocale`.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from 'react';
import {
  i18n,
  LOCALE_STORAGE_KEY,
  type Locale,
  type LocalePreference,
  readLocalePreference,
  resolveLocale,
  setDocumentLanguage,
} from './i18n.ts';
import { store } from './stored-value.ts';
import { useTranslation } from './use-translation.ts';

interface LocaleChoice {
  readonly locale: Locale;
  readonly preference: LocalePreference;
  readonly setPreference: (preference: LocalePreference) => void;
}

const LocaleContext = createContext<LocaleChoice | undefined>(undefined);

/** Holds the user's choice of language, and applies it to the page, its texts and the stored setting. */
export function LocaleProvider({ children }: { children: ReactNode }) {
  const [preference, setPreference] = useState(readLocalePreference);
  const { language: locale } = useTranslation();

  useEffect(() => {
    function apply() {
      const language = resolveLocale(preference);
      setDocumentLanguage(language);
      i18n.changeLanguage(language);
    }
    store(LOCALE_STORAGE_KEY, preference);
    apply();
    // A fixed choice doesn't depend on the browser, so only 'system' listens. When the preference
    // changes, the cleanup removes the old `apply`, which would still resolve the earlier one.
    if (preference !== 'system') return;
    window.addEventListener('languagechange', apply);
    return () => window.removeEventListener('languagechange', apply);
  }, [preference]);

  const choice = useMemo(() => ({ locale, preference, setPreference }), [locale, preference]);
  return <LocaleContext value={choice}>{children}</LocaleContext>;
}

export function useLocale(): LocaleChoice {
  const choice = useContext(LocaleContext);
  if (!choice) throw new Error('LocaleProvider is missing');
  return choice;
}
