import { realpath } from 'node:fs/promises';
import { toPosixPath } from '../node/path.ts';
import type { PageRequest, PlatformWindow } from './platform/platform.ts';
import type { UpdateService } from './updates/update-service.ts';

/** The downloads that the host offers. The last three patterns count only if the address asks for a download. */
const REPORT_DOWNLOAD = /^\/api\/reports\/pdf\/download\/[a-f0-9-]+$/;
const FILE_DOWNLOADS = [
  /^\/api\/conversations\/[^/]+\/files\/raw$/,
  /^\/api\/conversations\/[^/]+\/attachments\/[^/]+\/file$/,
  /^\/api\/conversations\/[^/]+\/citation-resources\/[^/]+\/content$/,
];

export interface BridgeServices {
  updates: UpdateService;
  /** The current origin of the workbench. It changes whenever the host restarts. */
  workbenchOrigin(): string;
  window(): PlatformWindow | undefined;
  chooseDirectory(): Promise<string | undefined>;
  /** Returns the path of the saved file. */
  download(address: string): Promise<string>;
}

/** Answers requests from the workbench only. Other pages and frames can send requests too, but get no answer. */
export function bridgeRequests(services: BridgeServices): (request: PageRequest) => Promise<unknown> {
  const { updates } = services;
  const operations = new Map<string, (argument: unknown) => unknown>([
    ['orbanquel:update:getState', () => updates.getState()],
    ['orbanquel:update:check', () => updates.check()],
    ['orbanquel:update:download', () => updates.download()],
    ['orbanquel:update:install', () => updates.install()],
    ['orbanquel:window:minimize', () => services.window()?.minimize()],
    ['orbanquel:window:toggle-maximize', () => services.window()?.toggleMaximize()],
    ['orbanquel:window:is-maximized', () => services.window()?.isMaximized() ?? false],
    ['orbanquel:window:close', () => services.window()?.close()],
    ['orbanquel:workspace:select-directory', () => selectDirectory(services)],
    ['orbanquel:download', (address) => services.download(downloadAddress(address, services.workbenchOrigin()))],
  ]);
  return async ({ channel, argument, sender }) => {
    const operation = operations.get(channel);
    if (!operation || !sender.isMainFrame || sender.origin !== services.workbenchOrigin()) {
      throw new Error(channel === 'orbanquel:download' ? 'Invalid download request' : 'Invalid update request');
    }
    return operation(argument);
  };
}

async function selectDirectory({ chooseDirectory }: BridgeServices): Promise<string | null> {
  const directory = await chooseDirectory();
  return directory === undefined ? null : toPosixPath(await realpath(directory));
}

/** Returns the complete address of a download, which the page may give in any form. Throws for everything else. */
export function downloadAddress(value: unknown, origin: string): string {
  if (typeof value !== 'string') throw new Error('Invalid download request');
  const url = new URL(value, origin);
  const isFile = url.searchParams.get('download') === '1' && FILE_DOWNLOADS.some((path) => path.test(url.pathname));
  if (url.origin !== origin || !(isFile || REPORT_DOWNLOAD.test(url.pathname))) throw new Error('Invalid download URL');
  return url.href;
}
