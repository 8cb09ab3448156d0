import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { LocaleProvider } from './i18n/locale-provider.tsx';
import { startHostConnection } from './runtime/page.ts';
import { BrandMark } from './shared/brand-mark.tsx';
import { applyTheme, readTheme } from './shared/theme.ts';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');

const platform = new URLSearchParams(location.search).get('desktop-platform');
if (platform) document.documentElement.dataset.desktopPlatform = platform;
applyTheme(readTheme());
startHostConnection();

createRoot(root).render(
  <StrictMode>
    <LocaleProvider>
      <BrandMark />
    </LocaleProvider>
  </StrictMode>,
);
