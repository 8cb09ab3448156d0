import { execFile } from 'node:child_process';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { openNativeTarget } from '../../node/host-platform.ts';
import { installedBrowser } from '../../node/installed-browser.ts';
import { printInBrowser } from '../../node/print-in-browser.ts';
import { openBrowserWindow } from './browser-window.ts';
import { chooseDirectory, confirm, showError } from './native-dialogs.ts';
import { becomeOnlyInstance } from './only-instance.ts';
import type { DesktopPlatform } from './platform.ts';

export interface BrowserPlatformOptions {
  /** Where the window's browser keeps its own data. */
  profileDirectory: string;
  /** For the window's browser, beside our own. */
  switches?: readonly string[];
}

/** The desktop platform made of what a user's machine has: a Chromium-like browser in application mode, and dialog programs. */
export function browserPlatform({ profileDirectory, switches = [] }: BrowserPlatformOptions): DesktopPlatform {
  const locale = systemLocale();
  return {
    locale,
    framesWindows: true,
    downloadsDirectory,
    becomeOnlyInstance,
    openWindow(options) {
      // A browser that was named for printing by its release channel is no command that could be started here.
      const executable = installedBrowser() ?? installedBrowser('');
      if (!executable) throw new Error('No browser was found. Install Chromium, Chrome or Edge.');
      const browser = { executable, profileDirectory, locale, switches, openExternally: openNativeTarget };
      return openBrowserWindow(browser, options);
    },
    printToPdf: printInBrowser,
    showError,
    confirm,
    chooseDirectory,
  };
}

/** As the system's own programs find it. Node takes a variable that is set to nothing for a language. */
function systemLocale(): string {
  const { LC_ALL, LC_MESSAGES, LANG } = process.env;
  const [, language, region] = /^([a-z]{2,3})(?:_([A-Z]{2}))?/.exec(LC_ALL || LC_MESSAGES || LANG || '') ?? [];
  if (!language) return Intl.DateTimeFormat().resolvedOptions().locale;
  return region ? `${language}-${region}` : language;
}

/** Linux names the folder in the user's language. */
async function downloadsDirectory(): Promise<string> {
  const usual = join(homedir(), 'Downloads');
  if (process.platform !== 'linux') return usual;
  try {
    const { stdout } = await promisify(execFile)('xdg-user-dir', ['DOWNLOAD']);
    const directory = stdout.trim();
    // The home directory stands for "none".
    return directory && directory !== homedir() ? directory : usual;
  } catch {
    return usual;
  }
}
