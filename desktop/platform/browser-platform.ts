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
  /** Where the browser that shows the window keeps its own data. */
  profileDirectory: string;
  /** Additional switches for that browser. */
  switches?: readonly string[];
}

/**
 * The desktop platform built from what a user's machine already has: a Chromium-based browser in application mode, and
 * programs that show dialogs.
 */
export function browserPlatform({ profileDirectory, switches = [] }: BrowserPlatformOptions): DesktopPlatform {
  const locale = systemLocale();
  return {
    locale,
    framesWindows: true,
    downloadsDirectory,
    becomeOnlyInstance,
    openWindow(options) {
      // The setting may name a release channel, which works for printing but isn't a command that could be started
      // here.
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

/** Reads the locale as the system's own programs do. Node.js would treat an empty variable as a language. */
function systemLocale(): string {
  const { LC_ALL, LC_MESSAGES, LANG } = process.env;
  const [, language, region] = /^([a-z]{2,3})(?:_([A-Z]{2}))?/.exec(LC_ALL || LC_MESSAGES || LANG || '') ?? [];
  if (!language) return Intl.DateTimeFormat().resolvedOptions().locale;
  return region ? `${language}-${region}` : language;
}

/** On Linux the folder's name depends on the user's language. */
async function downloadsDirectory(): Promise<string> {
  const usual = join(homedir(), 'Downloads');
  if (process.platform !== 'linux') return usual;
  try {
    const { stdout } = await promisify(execFile)('xdg-user-dir', ['DOWNLOAD']);
    const directory = stdout.trim();
    // The system reports the home directory if no folder is set.
    return directory && directory !== homedir() ? directory : usual;
  } catch {
    return usual;
  }
}
