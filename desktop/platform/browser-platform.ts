import { execFile } from 'node:child_process';
import { copyFileSync, existsSync, lstatSync, mkdirSync, readlinkSync, rmSync } from 'node:fs';
import { homedir, hostname } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { Failure } from '../../node/failure.ts';
import { openNativeTarget } from '../../node/host-platform.ts';
import { installedBrowser } from '../../node/installed-browser.ts';
import { ownProcess } from '../../node/lease-owner.ts';
import { printInBrowser } from '../../node/print-in-browser.ts';
import { openBrowserWindow, PAGE_STORAGE } from './browser-window.ts';
import { chooseDirectory, confirm, showError } from './native-dialogs.ts';
import { becomeOnlyInstance } from './only-instance.ts';
import type { DesktopPlatform } from './platform.ts';
import { browserDataFolder } from './snap-browser.ts';

const NO_SCREEN =
  'There is no screen for the window. "npm start" opens the workbench for a browser, also for one on another machine';

export interface BrowserPlatformOptions {
  /** For the window's own settings and, where the browser may use it, the browser's data. */
  profileDirectory: string;
  /** Additional switches for that browser. */
  switches?: readonly string[];
}

/**
 * The desktop platform built from what a user's machine already has: a Chromium-based browser in application mode, and
 * programs that show dialogs.
 */
export function browserPlatform({ profileDirectory: usual, switches = [] }: BrowserPlatformOptions): DesktopPlatform {
  const locale = systemLocale();
  let profileDirectory = usual;
  return {
    locale,
    framesWindows: true,
    downloadsDirectory,
    async becomeOnlyInstance(dataDirectory, onSecondStart) {
      const instance = await becomeOnlyInstance(dataDirectory, onSecondStart);
      // A browser refuses to share its data with one on another machine, even if that one was killed long ago.
      if (instance === 'elsewhere') {
        profileDirectory = `${usual}-${ownProcess().machineId}`;
        inheritStorage(usual, profileDirectory);
      }
      return instance !== 'second';
    },
    openWindow(options) {
      // The setting may name a release channel, which works for printing but isn't a command that could be started
      // here.
      const executable = installedBrowser() ?? installedBrowser('');
      if (!executable) throw new Error('No browser was found. Install Chromium, Chrome or Edge.');
      const dataDirectory = browserDataFolder(executable, profileDirectory);
      forgetOtherMachine(dataDirectory);
      const browser = {
        executable,
        dataDirectory,
        storageFile: join(profileDirectory, PAGE_STORAGE),
        locale,
        switches,
        openExternally: openNativeTarget,
      };
      return openBrowserWindow(browser, options).catch((error) => {
        throw hasScreen() ? error : new Failure(NO_SCREEN, { code: 'no_screen' });
      });
    },
    printToPdf: printInBrowser,
    showError,
    confirm,
    chooseDirectory,
  };
}

function hasScreen(): boolean {
  return process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
}

/** The workbench looks the same on every machine, at least at first. */
function inheritStorage(from: string, to: string): void {
  if (existsSync(to) || !existsSync(join(from, PAGE_STORAGE))) return;
  mkdirSync(to, { recursive: true, mode: 0o700 });
  copyFileSync(join(from, PAGE_STORAGE), join(to, PAGE_STORAGE));
}

/** The browser marks its data with the machine's name and its process id. */
function forgetOtherMachine(dataDirectory: string): void {
  const mark = join(dataDirectory, 'SingletonLock');
  const isOther = lstatSync(mark, { throwIfNoEntry: false })?.isSymbolicLink() && !isOwn(readlinkSync(mark));
  if (isOther) rmSync(mark, { force: true });
}

function isOwn(mark: string): boolean {
  return mark.slice(0, mark.lastIndexOf('-')) === hostname();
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
