import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { LocaleProvider } from './i18n/locale-provider.tsx';
import { removeForeignFiles, startHostConnection } from './runtime/page.ts';
import { applyTheme, readTheme } from './shared/theme.ts';
import { App } from './shell/app.tsx';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no root element');

// If the address contains the login, browsers refuse every request of the page. They know it for the plain address too.
const address = new URL(document.baseURI);
if (address.username || address.password) location.replace(location.origin + location.pathname + location.search);

const parameters = new URLSearchParams(location.search);
// A page with this parameter takes none of its files from the browser's cache, where other programs may have left some
// for this port. Once those are removed, the plain address is safe too.
if (parameters.has('opened')) {
  removeForeignFiles().then(
    () => history.replaceState(null, '', '/'),
    () => {},
  );
}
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
