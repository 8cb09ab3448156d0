import { createInstance } from 'i18next';
import { MESSAGES_EN_US, MESSAGES_ZH_CN, type MessageKey, type Placeholder, SINGULARS_EN_US } from './messages.ts';

export const LOCALE_STORAGE_KEY = 'brelk-locale';

export type Locale = 'zh-CN' | 'en-US';
export type LocalePreference = Locale | 'system';

/** See `composedKey`. */
type ComposedKey = string & { readonly composed: true };

type MessageValues = Readonly<Record<string, string | number | undefined>>;

/** Returns a text in the current language. The compiler requires a value for every placeholder in the text. */
export type Translate = <Key extends MessageKey | ComposedKey>(
  key: Key,
  ...values: [Placeholder<Key>] extends [never]
    ? [values?: MessageValues]
    : [values: Readonly<Record<Placeholder<Key>, string | number>> & MessageValues]
) => string;

export interface Translation {
  readonly language: Locale;
  readonly t: Translate;
}

const library = createInstance();
const listeners = new Set<() => void>();

setDocumentLanguage(resolveLocale(readLocalePreference()));
void library.init({
  resources: {
    'zh-CN': { translation: MESSAGES_ZH_CN },
    'en-US': { translation: { ...MESSAGES_EN_US, ...SINGULARS_EN_US } },
  },
  lng: resolveLocale(readLocalePreference()),
  fallbackLng: 'zh-CN',
  // Keys contain dots and colons. If a text is missing, its whole key is shown.
  keySeparator: false,
  nsSeparator: false,
  returnNull: false,
  // Views insert texts as plain text, so nothing needs escaping.
  interpolation: { escapeValue: false },
  initAsync: false,
});

let current = translationIn(resolveLocale(readLocalePreference()));

/** The page's language and texts, for code outside components. Components use `useTranslation`. */
export const i18n = {
  get language(): Locale {
    return current.language;
  },

  t: ((key, ...values) => current.t(key, ...values)) as Translate,

  /** Stays the same object until the language changes. */
  get current(): Translation {
    return current;
  },

  changeLanguage(language: Locale): void {
    if (language === current.language) return;
    current = translationIn(language);
    for (const listener of listeners) listener();
  },

  subscribe(listener: () => void): () => void {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
};

/** Marks a key that was composed from a value of the host. If there is no such text, the key itself is shown. */
export function composedKey(text: string): ComposedKey {
  return text as ComposedKey;
}

export function readLocalePreference(): LocalePreference {
  const stored = storedPreference();
  return stored === 'zh-CN' || stored === 'en-US' ? stored : 'system';
}

export function resolveLocale(preference: LocalePreference): Locale {
  if (preference !== 'system') return preference;
  const languages = globalThis.navigator?.languages ?? [];
  for (const language of languages) {
    if (language.toLowerCase().startsWith('zh')) return 'zh-CN';
    if (language.toLowerCase().startsWith('en')) return 'en-US';
  }
  return 'zh-CN';
}

export function setDocumentLanguage(language: Locale): void {
  if (globalThis.document) document.documentElement.lang = language;
}

function translationIn(language: Locale): Translation {
  const translate = library.getFixedT(language);
  // The same texts are needed at every render, and the library is slow.
  const plainTexts = new Map<string, string>();
  return {
    language,
    t(key, ...[values]) {
      if (values) return translate(key, values as MessageValues);
      const text = plainTexts.get(key) ?? translate(key);
      plainTexts.set(key, text);
      return text;
    },
  };
}

function storedPreference(): string | null {
  try {
    return globalThis.window?.localStorage.getItem(LOCALE_STORAGE_KEY) ?? null;
  } catch {
    return null;
  }
}
