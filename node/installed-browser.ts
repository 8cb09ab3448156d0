/*
 * Looks for a browser by its command on the search path first, and only then in the folders where
 * macOS and Windows usually have one. A browser that is asked for by name skips both lists, so the
 * result is undefined if it isn't found, and not a substitute.
 */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { onSearchPath } from './search-path.ts';

/** In order of preference. */
const COMMANDS = ['google-chrome', 'google-chrome-stable', 'chromium', 'chromium-browser', 'microsoft-edge'];
const MAC_APPLICATIONS = ['Google Chrome', 'Chromium', 'Microsoft Edge'];
const WINDOWS_PROGRAMS = [
  ['Google', 'Chrome', 'Application', 'chrome.exe'],
  ['Chromium', 'Application', 'chrome.exe'],
  ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
];

/**
 * Finds a Chromium-based browser on this machine. If `wanted` names one, by its command or its path, no other is
 * considered.
 */
export function installedBrowser(wanted = process.env.BRELK_BROWSER_CHANNEL): string | undefined {
  if (wanted) return onSearchPath(wanted);
  // The preference counts within each step: `chromium` on the search path wins over a Google
  // Chrome in `/Applications`.
  return COMMANDS.map(onSearchPath).find(Boolean) ?? usualPlaces().find((file) => existsSync(file));
}

function usualPlaces(): string[] {
  if (process.platform === 'darwin') {
    const folders = ['/Applications', join(homedir(), 'Applications')];
    return MAC_APPLICATIONS.flatMap((name) =>
      folders.map((folder) => join(folder, `${name}.app`, 'Contents', 'MacOS', name)),
    );
  }
  if (process.platform !== 'win32') return [];
  const { ProgramFiles, 'ProgramFiles(x86)': olderPrograms, LOCALAPPDATA } = process.env;
  // `join` throws on undefined, so variables that aren't set must go.
  const folders = [ProgramFiles, olderPrograms, LOCALAPPDATA].filter((folder) => folder !== undefined);
  return WINDOWS_PROGRAMS.flatMap((program) => folders.map((folder) => join(folder, ...program)));
}
