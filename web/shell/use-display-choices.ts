/*
 * Holds the theme and two flags for the settings page. Each change updates the state, so that the
 * page renders at once, and is then passed on to `applyTheme` or the stored values.
 */
import { useState } from 'react';
import { readStored, store } from '../i18n/stored-value.ts';
import type { DisplayChoices } from '../settings/general-section.tsx';
import { applyTheme, readTheme } from '../shared/theme.ts';

/** How the user wants the workbench to look. These choices outlive the page. */
export function useDisplayChoices(): DisplayChoices {
  const [theme, setTheme] = useState(readTheme);
  const [showThinking, setShowThinking] = useStoredFlag('brelk-show-execution-details');
  const [expandThinking, setExpandThinking] = useStoredFlag('brelk-expand-thinking');
  return {
    theme,
    onThemeChange(next) {
      setTheme(next);
      applyTheme(next);
    },
    showThinking,
    onShowThinkingChange: setShowThinking,
    expandThinking,
    onExpandThinkingChange: setExpandThinking,
  };
}

/**
 * The stored value is read once, on the first render. Only the text `true` sets the flag, so a
 * missing or unknown value means false.
 */
function useStoredFlag(key: string): [boolean, (isSet: boolean) => void] {
  const [flag, setFlag] = useState(() => readStored(key) === 'true');
  return [
    flag,
    (isSet) => {
      setFlag(isSet);
      store(key, String(isSet));
    },
  ];
}
