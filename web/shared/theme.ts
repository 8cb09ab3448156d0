/*
 * Reads and applies the page's theme, and keeps the choice under one storage key. A stored id
 * counts if it is in `THEMES`. Otherwise the former names are tried, and `sand` is the last
 * resort.
 */
import { readStored, store } from '../i18n/stored-value.ts';

export const THEMES = [
  { id: 'light', labelKey: 'settings.theme.light' },
  { id: 'dark', labelKey: 'settings.theme.dark' },
  { id: 'sand', labelKey: 'settings.theme.sand' },
] as const;

export type ThemeId = (typeof THEMES)[number]['id'];

const THEME_STORAGE_KEY = 'brelk-theme';

/** The names that earlier versions stored. */
const FORMER_THEMES = new Map<string, ThemeId>([
  ['clean', 'light'],
  ['sage', 'light'],
  ['night', 'dark'],
  ['dawn', 'dark'],
  ['midnight', 'dark'],
  ['terracotta', 'sand'],
]);

export function readTheme(): ThemeId {
  const stored = readStored(THEME_STORAGE_KEY);
  const theme = THEMES.find(({ id }) => id === stored)?.id;
  // A stored `night` is no current id, so the map makes it `dark`.
  return theme ?? FORMER_THEMES.get(stored ?? '') ?? 'sand';
}

/** Applies a theme to the page, and remembers it. */
export function applyTheme(theme: ThemeId): void {
  document.documentElement.dataset.theme = theme;
  store(THEME_STORAGE_KEY, theme);
}
