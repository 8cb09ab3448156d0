import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { LocaleProvider } from './i18n/locale-provider.tsx';
import { startHostConnection } from './runtime/page.ts';
import { applyTheme, readTheme } from './shared/theme.ts';
import { App } from './shell/app.tsx';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');

const parameters = new URLSearchParams(location.search);
// This parameter only made the browser request the page from the host instead of using a cached one.
if (parameters.has('opened')) history.replaceState(null, '', '/');
const platform = parameters.get('desktop-platform');
if (platform) document.documentElement.dataset.desktopPlatform = platform;
applyTheme(readTheme());
startHostConnection();

createRoot(root).render(
  <StrictMode>
    <LocaleProvider>
      <App />
    </LocaleProvider>
  </StrictMode>,
);
